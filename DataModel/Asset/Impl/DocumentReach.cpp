#include "DataModel/Asset/Impl/DocumentReach.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"

#include <unordered_set>

namespace Qv {
namespace {
// The document and the open copies of its file. A cloud design may well use an older version of itself.
std::unordered_set<const Document*> documentsOfSameFile(const Document* document) {
  std::unordered_set<const Document*> same{document};
  if (document->isCloud()) return same;
  for (const Document* const other : DocumentMgr::get()->documents(document->identifier()))
    if (other != document &&
        LinkUtility::isSameFile(LinkUtility::originalPathOf(other), LinkUtility::originalPathOf(document)))
      same.insert(other);
  return same;
}

// Also when the open document lacks the asset: the reference stays, and with it the link.
const Document* targetOf(const XAssetRef& ref) {
  if (ref.target()) return ref.target()->document();
  const std::shared_ptr<LinkInfo> link = ref.link();
  return link ? link->toDocument() : nullptr;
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

bool DocumentReach::reaches(const Document* from, const Document* to) {
  if (to->documentOpening()) return false;  // Its open has found the cycles already.
  const std::unordered_set<const Document*> wanted = documentsOfSameFile(to);
  if (wanted.size() == 1 && from != to) {
    auto referrers = LinkIndex::documentsLinkingTo(to, /*lineageUrn*/ {});
    referrers.erase(to);
    if (referrers.empty()) return false;
  }
  std::unordered_set<const Document*> visited;
  std::vector<const Document*> toVisit{from};
  const auto follow = [&](const auto& assets) {
    for (const Asset* const asset : assets)
      for (unsigned i = 0; i < asset->refdAssets(); ++i)
        if (const Document* const target = targetOf(*asset->xAssetRef(i))) toVisit.push_back(target);
  };
  while (!toVisit.empty()) {
    const Document* const next = toVisit.back();
    toVisit.pop_back();
    if (visited.contains(next)) continue;
    // The document in which a copy's original is edited may have references that no file has yet.
    for (const Document* const document : documentsOfSameFile(next)) {
      if (wanted.contains(document)) return true;
      if (!visited.insert(document).second) continue;
      follow(document->impl()->collectAllAssets());
      follow(document->impl()->detachedAssets());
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
    // Versions of one design may lie in different folders, but two designs may have one file name too.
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
