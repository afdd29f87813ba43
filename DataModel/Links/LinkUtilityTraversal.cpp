// Searches links, also in the documents and files to which they lead. Each document or file is searched only once.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "Platform/Base/BugAlert.h"

#include <unordered_set>

namespace Qv {
namespace {
using SharedLink = std::shared_ptr<LinkInfo>;

// The list holds its own shared pointers, so the links stay alive for the caller whatever happens
// to the manager's map. A document without a manager gives an empty list.
std::vector<SharedLink> persistentLinksOf(const Document* document) {
  std::vector<SharedLink> links;
  if (const LinkMgr* const mgr = LinkMgr::find(document))
    for (const auto& [name, link] : mgr->allLinkInfos()) links.push_back(link);
  return links;
}

// The link's own document comes first, then a lookup by resolved path. When both give null,
// hasLink() searches the target as a file instead.
Document* openTargetOf(const LinkInfo& link) {
  Document* const target = link.toDocument();
  return target ? target : DocumentMgr::get()->document(link.resolvedToPath());
}

// This relies on the order of the enumerators: eAssociative and everything after it counts. A new
// link type must be placed with that in mind.
bool leadsToDesign(const SharedLink& link) { return link->linkType() >= LinkMgmtType::ELinkType::eAssociative; }

// The path of the link's target. The resolved path in a file is right only on the machine that has saved the file, so
// the stored path is tried first.
std::wstring fileOfStoredLink(const LinkInfo& link) {
  const std::wstring path = link.fullToPath();
  return LinkUtility::fileExists(path) ? path : link.resolvedToPath();
}

// Reads the links of files. For a file that was read before, the result is empty.
class LinksOfFiles {
public:
  std::vector<SharedLink> readOnce(const std::wstring& path) {
    std::vector<SharedLink> links;
    // The path is noted before the file is read, so files that link to each other in a circle end
    // the search instead of repeating it.
    if (m_read.insert(LinkUtility::realPath(path)).second) LinkMgr::readLinksFromDisk(path, links);
    return links;
  }

private:
  std::unordered_set<std::wstring> m_read;
};

// Searches depth first, with `paths` as the stack, which is why it is taken by value. A link that
// isFollowed rejects is not offered to isWanted either.
bool hasLinkInFiles(std::vector<std::wstring> paths, const LinkUtility::LinkPredicate& isFollowed,
                    const LinkUtility::LinkPredicate& isWanted) {
  LinksOfFiles files;
  while (!paths.empty()) {
    const std::vector<SharedLink> links = files.readOnce(paths.back());
    // readOnce() gets a reference to the last path, so the path may be removed only after that
    // call.
    paths.pop_back();
    for (const SharedLink& link : links) {
      if (!isFollowed(link)) continue;
      if (isWanted(link)) return true;
      paths.push_back(fileOfStoredLink(*link));
    }
  }
  return false;
}
}

SharedLink LinkUtility::getLinkInfoByXSegEntityRef(const XSegEntityRef* ref) { return ref ? ref->linkInfo() : nullptr; }

std::vector<SharedLink> LinkUtility::derivedLinksInDocument(Document* document) {
  // This must come before persistentLinksOf(), which only looks a manager up with find().
  LinkMgr::get(document);
  std::vector<SharedLink> links = persistentLinksOf(document);
  std::erase_if(links, [](const SharedLink& link) { return link->linkType() != LinkMgmtType::ELinkType::eDerived; });
  return links;
}

// The text is compared with both the lineage and the path of each link, so a caller can pass
// either. The first match wins.
SharedLink LinkUtility::checkIfDerivedLinkAlreadyPresent(Document* document, const std::wstring& lineageOrPath) {
  for (const SharedLink& link : derivedLinksInDocument(document))
    if (link->lineageUrn() == lineageOrPath || link->designFilePath() == lineageOrPath) return link;
  return nullptr;
}

// Only the exact attribute value "false" excludes a link here; any other value lets it count.
bool LinkUtility::hasNonDerivedCloudLink(const Document* document, const std::wstring& lineageId) {
  for (const SharedLink& link : persistentLinksOf(document))
    if (link->linkType() != LinkMgmtType::ELinkType::eDerived &&
        link->attributeValue(PersistCloudLinkAttribute) != L"false" && link->lineageId() == lineageId)
      return true;
  return false;
}

SharedLink LinkUtility::findOrCreateAuxiliaryLink(const Segment* segment, const Document* target,
                                                  LinkMgmtType::EPathType pathType) {
  LinkMgr* const mgr = LinkMgrImpl::get(segment);
  if (!QV_CHECK(mgr, "pLinkMgr")) return nullptr;
  // The link found may be an existing one of another type. It is then returned as it is, without
  // the description that auxiliary links get.
  const SharedLink link =
      mgr->impl()->findOrCreateLink(target, LinkMgmtType::ELinkType::eAuxiliary, pathType, /*persistent*/ true);
  if (!QV_CHECK(link, "pLinkInfo")) return nullptr;
  // A direct link must not become an indirect one.
  if (link->linkType() != LinkMgmtType::ELinkType::eAuxiliary) return link;
  LinkMgrImpl::describeAuxiliary(*link, target);
  return link;
}

// Open documents are walked first, and targets that are not open are collected as paths for
// hasLinkInFiles(). Without `recursive`, no children and no paths are collected, so only the links
// of the given document are tested.
bool LinkUtility::hasLink(Document* document, const LinkPredicate& predicate, bool recursive) {
  if (!predicate || !DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) return false;
  bool isFound = false;
  std::vector<std::wstring> closedFiles;
  walkDocuments(document, [&](const Document* current) {
    std::vector<Document*> children;
    // The callback can't break off the walk. After a hit it therefore returns no children and
    // copies no links.
    for (const SharedLink& link : isFound ? std::vector<SharedLink>() : persistentLinksOf(current)) {
      isFound = isFound || predicate(link);
      if (isFound || !recursive || !leadsToDesign(link)) continue;
      if (Document* const target = openTargetOf(*link))
        children.push_back(target);
      else
        closedFiles.push_back(fileOfStoredLink(*link));
    }
    return children;
  });
  return isFound || hasLinkInFiles(std::move(closedFiles), leadsToDesign, predicate);
}

// Follows open documents only; a target that is not open contributes no links of its own. The
// links come in depth-first order.
std::vector<SharedLink> LinkUtility::getLinksFromDocumentRecursively(const Document* document,
                                                                     const LinkPredicate& predicate) {
  std::vector<SharedLink> found, toVisit;  // the next link to visit is at the end
  std::unordered_set<const Document*> entered;
  const auto enter = [&](const Document* next) {
    if (!next || !entered.insert(next).second) return;
    const std::vector<SharedLink> links = persistentLinksOf(next);
    // Added in reverse, because the end is visited first. With links A and B the stack becomes B,
    // A: A is visited, then the links in A's target, then B.
    toVisit.insert(toVisit.end(), links.rbegin(), links.rend());
  };
  if (QV_CHECK(predicate)) enter(document);
  while (!toVisit.empty()) {
    // The link is taken out of the vector first, since enter() may move the vector's contents.
    const SharedLink link = std::move(toVisit.back());
    toVisit.pop_back();
    if (predicate(link)) found.push_back(link);
    if (link->linkType() != LinkMgmtType::ELinkType::eAuxiliary) enter(openTargetOf(*link));
  }
  return found;
}

bool LinkUtility::referencesFile(const Document* document, const std::wstring& path) {
  const auto leadsThere = [&](const SharedLink& link) {
    return leadsToDesign(link) && isSameFile(LinkMgrImpl::originalOf(*link), path);
  };
  const LinkMgr* const links = LinkMgr::find(document);
  // The cheap tests come first, so the recursive search runs only if there are links and the file
  // exists.
  return links && links->hasLinks() && fileExists(path) &&
         hasLink(const_cast<Document*>(document), leadsThere, /*recursive*/ true);
}

// Starts from the file on disk, even if its document is open. Back references are neither followed
// nor compared.
bool LinkUtility::isDesignRefdBy(const std::wstring& path, const std::wstring& lineageId) {
  if (path.empty() || lineageId.empty()) return false;
  return hasLinkInFiles(
      {path}, [](const SharedLink& link) { return !isEIPBackReferenceLink(link); },
      [&](const SharedLink& link) { return link->lineageId() == lineageId; });
}
}
