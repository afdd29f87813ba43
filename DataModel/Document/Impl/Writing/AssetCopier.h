#pragma once
// Copies loaded assets into an open document. It writes them into the document's package and loads the copies from
// there. Then it gives the copies their references, and the document the links for these. If anything fails, all copies
// are removed. One object serves one copy operation.
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Request/ChangeType.h"

#include <unordered_map>

namespace Qv {
class Asset;
class AssetUuidGenerator;
class WriteToDocumentSaveContext;

class AssetCopier {
public:
  AssetCopier(std::vector<Asset*> sources, Document* target);
  bool copy(bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks, std::unique_ptr<AssetUuidGenerator>, Status&);
  Asset* copyOf(const Asset* source) const { return m_copies.at(source); }

private:
  struct Reference {
    AssetManifest::Reference stored;  // this has the guid of the target in the document, if the target is there
    Asset* target;                    // null when the reference is unresolved
    std::shared_ptr<LinkInfo> link;   // null when both assets will be in the same document
  };
  struct Written {
    Asset* source;
    AssetManifest manifest;
    std::vector<Reference> references;
  };

  void write(WriteToDocumentSaveContext&, Status&);
  Written describe(WriteToDocumentSaveContext&, Asset* source) const;
  void load(Status&);
  void addReference(Asset* copy, const Reference&, Status&) const;
  void copyBackAndIndirectLinks(bool copyBackReferenceLinks) const;
  void initializeCopies(Status&) const;
  void takeBack() const;

  const std::vector<Asset*> m_sources;
  Document* const m_pTarget;
  const EChangeType m_changeBefore;
  const LinkMgr::Links m_linksBefore;
  std::vector<std::wstring> m_folderNames;
  std::vector<Written> m_written;
  LinkMgr::Links m_linksOfContext;
  std::unordered_map<const Asset*, Asset*> m_copies;
};
}
