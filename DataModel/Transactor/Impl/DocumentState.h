#pragma once
// The state of a document, beside its entities, that its history records.
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/AssetList.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Refs/PassiveRef.h"

#include <boost/uuid/uuid.hpp>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace Qv {
class DocTransactorEntity;

struct DocumentState {
  explicit DocumentState(const Document* document);  // as it is now
  friend bool operator==(const DocumentState&, const DocumentState&) = default;

  std::vector<Asset*> assetsNotIn(const DocumentState& other) const;  // only open assets, but also hidden ones

  AssetList assets, hiddenAssets;
  AssetHandle activeAsset;
  std::shared_ptr<const JSONNode> componentReferenceData, properties;
  EChangeType changeType;
  // The state of the file: the version of the document and the revisions of its assets. Only a clean document has
  // these.
  boost::uuids::uuid version{};
  std::vector<std::pair<AssetHandle, boost::uuids::uuid>> revisions;
  std::uint64_t changeStamp;
  unsigned lastingChanges;
  eComposition composition;
  PassiveRef<DocTransactorEntity> transactorEntity;
  AssetHandle transactorAsset;
  LinkMgrImpl::LinkList indirectLinks;
};

// The changes that migrators have made in a document. Migrators run when an asset is first loaded, perhaps in the
// middle of a history. What they convert is no edit, and an undo must not bring the old form back. So the states that
// were recorded before are converted, too.
class DocumentMigration {
public:
  DocumentMigration(const DocumentState& before, const DocumentState& after);
  void applyTo(DocumentState& state) const;

private:
  using Tree = std::shared_ptr<const JSONNode>;
  struct TreeChange {
    Tree before, after;
    Tree madeIn(const Tree& tree) const;
  };

  std::vector<AssetHandle> m_newAssets, m_newHiddenAssets;
  TreeChange m_referenceData, m_properties;
};
}
