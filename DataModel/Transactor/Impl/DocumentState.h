#pragma once
// What a document's history records of it beside its entities.
#include "DataModel/Asset/AssetHandle.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Refs/PassiveRef.h"

#include <algorithm>
#include <boost/uuid/uuid.hpp>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace Qv {
class DocTransactorEntity;

// The assets of a document in their order. Each step of a history has such lists, and most add one asset or none. So
// they share a growing vector, of which each has the first ones.
class AssetList {
public:
  // Shares with the former one what it can. Lists with the same stamp of the document are the same.
  AssetList(const std::vector<Asset*>& assets, std::uint64_t stamp, const AssetList* former);
  friend bool operator==(const AssetList& a, const AssetList& b) {
    return a.m_size == b.m_size && (a.m_handles == b.m_handles || std::ranges::equal(a.handles(), b.handles()));
  }
  std::span<const AssetHandle> handles() const { return {m_handles->data(), m_size}; }
  bool names(const std::vector<Asset*>& assets, std::uint64_t stamp) const;  // exactly these
  std::vector<Asset*> open() const;                                          // those that haven't been closed
  void append(const std::vector<AssetHandle>& assets);

private:
  std::shared_ptr<std::vector<AssetHandle>> m_handles;
  std::size_t m_size;
  std::uint64_t m_stamp;  // 0: not as the document has had it
};

struct DocumentState {
  // As it is now. What hasn't changed since the former state is shared with that.
  explicit DocumentState(const Document* document, const DocumentState* former = nullptr);
  friend bool operator==(const DocumentState&, const DocumentState&) = default;

  std::vector<Asset*> assetsNotIn(const DocumentState& other) const;  // the open ones, also hidden ones

  AssetList assets, hiddenAssets;
  AssetHandle activeAsset;
  std::shared_ptr<const JSONNode> componentReferenceData, properties;
  EChangeType changeType;
  // What the file has: the version of the document and the revisions of its assets. Only a clean document has these.
  boost::uuids::uuid version{};
  std::vector<std::pair<AssetHandle, boost::uuids::uuid>> revisions;
  std::uint64_t changeStamp;
  unsigned lastingChanges;
  eComposition composition;
  PassiveRef<DocTransactorEntity> transactorEntity;
  AssetHandle transactorAsset;
  LinkMgrImpl::LinkList indirectLinks;
};

// What migrators have changed in a document. They run when an asset is first loaded, perhaps in the middle of a
// history, and what they convert is no edit: an undo must not bring the old form back. So the states that were recorded
// before are converted too.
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
