#include "DataModel/Asset/Impl/DocumentReach.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <unordered_set>
#include <vector>

namespace Qv {
namespace {
struct Walk {
  WalkedDocuments documents;
  // The documents whose files share an identifier, by identifier and path.
  std::map<boost::uuids::uuid, std::map<std::wstring, std::vector<const Document*>>> files;
};

// The document and the open copies of its file. A cloud document has no copies here, since it may use an older version
// of itself.
std::vector<const Document*> documentsOfSameFile(const Document* document, Walk& walk) {
  std::vector<const Document*> same{document};
  if (document->isCloud()) return same;
  const auto fileOf = [](const Document* one) { return LinkUtility::realPath(LinkUtility::originalPathOf(one)); };
  const auto [found, isNew] = walk.files.try_emplace(document->identifier());
  auto& files = found->second;
  if (isNew)
    if (const auto all = DocumentMgr::get()->documents(document->identifier()); all.size() > 1)
      for (const Document* const one : all)
        if (walk.documents.add(one)) files[fileOf(one)].push_back(one);
  if (files.empty()) return same;
  if (const auto file = files.find(fileOf(document)); file != files.end() && !file->first.empty())
    std::ranges::copy_if(file->second, std::back_inserter(same), [&](const Document* one) { return one != document; });
  return same;
}

// Whether the source has references to the target without a target asset. These are references of closed assets, and
// references to assets that the open target lacks.
bool waitsForAssetOf(const Document* source, const Document* target) {
  const std::shared_ptr<LinkInfo> toTarget = LinkMgr::find(source)->linkInfo(target);
  if (toTarget && source->impl()->closedAssets().usesLink(toTarget->name())) return true;
  std::vector<Asset*> assets = source->impl()->collectAllAssets();
  const std::set<Asset*>& detached = source->impl()->detachedAssets();
  assets.insert(assets.end(), detached.begin(), detached.end());
  for (const Asset* const asset : assets)
    for (unsigned i = 0; i < asset->refdAssets(); ++i) {
      const XAssetRef* const ref = asset->xAssetRef(i);
      const std::shared_ptr<LinkInfo> link = ref->target() ? nullptr : ref->link();
      if (link && link->toDocument() == target) return true;
    }
  return false;
}

// The documents that reference the given one. The references without a target are looked at only in documents that no
// other thread has.
AssetDependencyMgr::Documents referrersOf(const Document* document, Walk& walk) {
  AssetDependencyMgr::Documents referrers = AssetDependencyMgr::get().reffingDocuments(document, /*all*/ false);
  for (const Document* const source : LinkIndex::documentsLinkingTo(document, /*lineageUrn*/ {}))
    if (!referrers.contains(source) && walk.documents.add(source) && !Occupation::isWithOtherThread(source) &&
        waitsForAssetOf(source, document))
      referrers.insert(source);
  return referrers;
}

const Document* factoryDocumentOf(const Document* member) {
  if (const std::wstring path = member->factoryLocalPath(); !path.empty()) return DocumentMgr::get()->document(path);
  std::vector<Document*> versions;
  DocumentMgr::get()->documentsByLineage(member->factoryLineageUrl(), &versions, /*includeOpening*/ false,
                                         /*skipOpenedForReference*/ false);
  for (const Document* const version : versions)
    if (version->url() == member->factoryVersionUrl()) return version;
  return nullptr;
}
}

// The walk goes upwards from the referenced document, because that side has fewer documents.
bool DocumentReach::reaches(const Document* from, const Document* to) {
  if (to->documentOpening()) return false;  // the open itself has looked for cycles already
  Walk walk;
  std::unordered_set<const Document*> visited;
  std::vector<const Document*> toVisit{to};
  while (!toVisit.empty()) {
    const Document* const next = toVisit.back();
    toVisit.pop_back();
    if (visited.contains(next) || !walk.documents.add(next)) continue;
    // A copy's original may be open for editing, with references that are not saved yet.
    for (const Document* const document : documentsOfSameFile(next, walk)) {
      if (document == from) return true;
      if (!visited.insert(document).second) continue;
      const AssetDependencyMgr::Documents referrers = referrersOf(document, walk);
      toVisit.insert(toVisit.end(), referrers.begin(), referrers.end());
    }
  }
  return false;
}

bool DocumentReach::linksTo(const Document* source, const Document* target) {
  if (source == target) return false;
  if (source->isConfigMember()) {
    if (const std::wstring path = source->factoryLocalPath(); !path.empty()) return path == target->path();
    if (source->factoryLineageUrl() == target->lineageId()) return true;
  }
  const LinkMgr* const links = LinkMgr::find(source);
  if (!links || !links->hasLinks()) return false;
  const std::wstring lineage = DocumentMetaDataMgr::get()->lineageId(target->path());
  const std::wstring original = LinkUtility::originalPathOf(target);
  for (const auto& [name, link] : links->allLinkInfos()) {
    if (link->linkType() == LinkMgmtType::ELinkType::eAuxiliary) continue;
    if (!lineage.empty() && lineage == link->lineageUrn()) return true;
    const Document* const linked = link->toDocument();
    if (linked == target) return true;
    if (!linked || original.empty()) continue;
    // Versions of one design may lie in different folders. Two different designs may have the same file name. So both
    // the lineage and the file name must match.
    const std::wstring other = LinkUtility::originalPathOf(linked);
    if (other == original ||
        (linked->lineageId() == target->lineageId() && LinkUtility::fileName(other) == LinkUtility::fileName(original)))
      return true;
  }
  return false;
}

const Document* DocumentReach::editedCounterpart(const Document* document) {
  const Document* edited = nullptr;
  if (document->isConfigMember())
    edited = factoryDocumentOf(document);
  else if (document->openedForReference())
    edited = DocumentMgr::get()->document(document->originalPath());
  return edited == document ? nullptr : edited;
}
}
