// Creates links and leads them to other files. A link is complete before it is added to a map.
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"
#include "DataModel/Links/Impl/RedirectionsStreamLinkResolver.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Graph/Cloud.h"

#include <algorithm>
#include <boost/filesystem/path.hpp>
#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <mutex>

namespace Qv {
// Only an eNoPath link needs a search for its file. For the other types the path comes from the
// link's own data, so a result that isn't empty doesn't prove that the file exists.
std::wstring LinkMgrImpl::originalOf(const LinkInfo& link) {
  return link.pathType() == LinkMgmtType::EPathType::eNoPath
             ? LocalPathLinkResolver::findOriginal(link, link.pathType())
             : link.fullToPath();
}

void LinkMgrImpl::setUnresolved(LinkInfo& link) {
  link.status(LinkMgmtType::ELinkStatus::eUnresolved);
  LinkIndex::setTarget(link, nullptr);
}

bool LinkMgrImpl::leadToSameFile(const LinkInfo& a, const LinkInfo& b) {
  const std::wstring original = originalOf(a), other = originalOf(b), name = LinkUtility::fileName(a.toPath());
  // The file name counts only when it isn't empty. Otherwise two links without a stored path would
  // pass as links to the same missing file.
  const bool isNameOfBoth = !name.empty() && name == LinkUtility::fileName(b.toPath());
  // Both files are missing, and the links have the same file name.
  if (original.empty() && other.empty() && isNameOfBoth) return true;
  if (LinkUtility::isSameFile(original, other)) return true;
  // The originals may differ or be missing although both links were resolved to one file. The
  // resolved paths are compared only when both links are fully resolved, since the path of an
  // unresolved link may be out of date.
  return a.status() == LinkMgmtType::ELinkStatus::eFullyResolved && b.status() == a.status() &&
         LinkUtility::isSameFile(a.resolvedToPath(), b.resolvedToPath());
}

bool LinkMgrImpl::leadsTo(const LinkInfo& link, const Document* document) {
  return LinkUtility::isSameFile(originalOf(link), LinkUtility::originalPathOf(document));
}

// A link always stores the path of the original, even if the path of a copy is given. For a relative link, a relative
// `path` begins at the folder of the base. Otherwise it begins at the current folder.
std::wstring LinkMgrImpl::pathToStore(const std::wstring& path, EPathType type) const {
  // A link without a folder is found by its file name, so its path must not be tied to the current
  // folder. An empty path also skips the steps below, which would make a folder path of it.
  if (type == EPathType::eNoPath || path.empty()) return LinkUtility::originalFilePath(path);
  const boost::filesystem::path given(path);
  const bool isFromBase = type == EPathType::eRelative && given.is_relative();
  // Example: with the base "/p/a/top.x", the relative path "../b/part.x" is joined to
  // "/p/a/../b/part.x" before it is made absolute and led to its original. An absolute path, or
  // one of another type, is used as given.
  return LinkUtility::originalFilePath(LinkUtility::absolutePath(
      isFromBase ? (boost::filesystem::path(sourceDocPath()).parent_path() / given).wstring() : path));
}

// A temporary link to the path, which the resolvers have resolved. Null when they don't find the file of the target.
LinkMgrImpl::LinkPtr LinkMgrImpl::tryPath(const std::wstring& path, const Document* target, EPathType type) const {
  const std::wstring base = sourceDocPath();
  const auto trial = std::make_shared<LinkInfo>(base, path, L"", type, ICloudBrowserUtilities::get()->regionId(base));
  // The trial gets its target before the resolvers run, so that they can take the document into
  // account. The trial has no manager and enters no map, so a failure leaves nothing to undo.
  if (target) trial->pointAt(target);
  std::wstring resolved;
  if (!LinkResolverMgr::get()->canBeResolved(trial, resolved)) return nullptr;
  // Finding a file isn't enough when a target is given. If the resolvers lead the trial to another
  // document, the path is no use for this target.
  return !target || trial->toDocument() == target ? trial : nullptr;
}

// A persistent link that isn't a cloud link must be resolved here, or the result is null.
// Transient and cloud links take the path as given, without a search. Use createUnresolvedLink()
// for a persistent link whose file may be missing.
LinkMgrImpl::LinkPtr LinkMgrImpl::createLink(const std::wstring& name, const std::wstring& path, ELinkType type,
                                             EPathType pathType, bool addUse, bool persistent) {
  const std::wstring stored = pathToStore(path, pathType);
  std::wstring resolved = path;
  if (persistent && pathType != EPathType::eCloudFileItem) {
    LinkPtr trial = tryPath(stored, nullptr, pathType);
    // Only in tests does a relative path that isn't found get a second try as an absolute one. The
    // second call has the type eAbsolute, so it can't come here again.
    if (!trial && pathType == EPathType::eRelative && Test::TestMgr::testing())
      return createLink(name, path, type, EPathType::eAbsolute, addUse, persistent);
    if (!trial) return nullptr;
    resolved = trial->resolvedToPath();
  }
  const auto link = std::make_shared<LinkInfo>(m_pLinkMgr, name, stored, resolved, type, pathType, persistent, "");
  link->storePath(link->toPath());
  if (!resolved.empty()) {
    link->status(LinkMgmtType::ELinkStatus::eFullyResolved);
    link->resolveToDocument();
  }
  return addOrReuse(link, nullptr, addUse);
}

LinkMgrImpl::LinkPtr LinkMgrImpl::createLink(const std::wstring& name, const Document* target, ELinkType type,
                                             EPathType pathType, bool addUse, bool persistent) {
  LinkPtr link;
  if (pathType == EPathType::eCloudFileItem) {
    link = std::make_shared<LinkInfo>(m_pLinkMgr, name, const_cast<Document*>(target), type, pathType, persistent, "");
  } else {
    const std::wstring original = LinkUtility::originalPathOf(target);
    const LinkPtr trial = persistent ? tryPath(original, target, pathType) : nullptr;
    // An undo may bring back a reference while its file is missing. Then the target is a copy, or is held open for the
    // undo.
    const bool isForUndo = target->openedForReference() || target->impl()->use().hasSteppedAside() ||
                           (m_pDocument && m_pDocument->impl()->use().holds(target));
    // A transient link has no trial and is never refused here. A persistent one is refused when
    // its file isn't found, unless the target is kept for an undo.
    if (persistent && !trial && !isForUndo) return nullptr;
    // The two paths can differ: the link stores the original, while its resolved path is the file
    // from which the target was opened, which may be a copy.
    link = std::make_shared<LinkInfo>(m_pLinkMgr, name, original, LinkUtility::filePathOf(target), type, pathType,
                                      persistent, "");
    link->leadTo(original);
    if (trial) link->isLatestVersion(trial->m_bLatestVersion);
  }
  link->toDocument(target);
  return addOrReuse(link, target, addUse);
}

// Adds the wanted link, or merges it into the link that already has its name. The result is null
// if that link leads elsewhere, and then it stays unchanged.
LinkMgrImpl::LinkPtr LinkMgrImpl::addOrReuse(const LinkPtr& wanted, const Document* target, bool addUse) {
  const bool takesTime = wanted->isPersistent() && wanted->pathType() != EPathType::eCloudFileItem;
  // The count is set before the insertion, since other threads can see the link from then on. A
  // new link thus starts with one use even if addUse is false.
  wanted->m_useCount = 1;
  const LinkPtr link = insert(wanted->isPersistent() ? m_links : m_transientLinks, wanted);
  if (link == wanted) {
    RedirectionsStreamLinkResolver::end(*link);  // ends the redirection of a former link with this name
  } else {
    const Document* const present = link->toDocument();
    // When both documents are known, they decide, and no paths are compared. Otherwise the two
    // links must lead to the same file.
    if (target && present ? present != target : !leadToSameFile(*link, *wanted)) return nullptr;
    // An indirect link stays at one use however often it is requested, so its count doesn't tell
    // how many references use it.
    if (LinkUtility::isIndirectLink(link))
      link->m_useCount = 1;
    else if (addUse)
      ++link->m_useCount;
    // Without a given target, a document that the link already has is kept. The resolved path is
    // replaced only when there is no such document.
    if (target)
      link->pointAt(target);
    else if (!present)
      link->resolvedToPath(wanted->resolvedToPath());
    // The larger enum value wins for both types, so a weaker request can't take anything from a
    // link that others already use. The stored path changes only together with a raised path type.
    link->linkType(std::max(link->linkType(), wanted->linkType()));
    if (link->pathType() < wanted->pathType()) {
      link->pathType(wanted->pathType());
      link->designFilePath(wanted->toPath());
    }
    if (link->pathType() == EPathType::eNoPath) link->leadTo(originalOf(*wanted));
  }
  if (takesTime) link->updateLinkToLatestVersion();
  return link;
}

// An existing transient link must be equivalent to the wanted one, or the result is null. An
// existing persistent link isn't refused: it is led to the given version, which affects all who
// use it.
LinkMgrImpl::LinkPtr LinkMgrImpl::createLink(const std::wstring& name, const std::wstring& versionUrn,
                                             const std::wstring& resolvedPath, ELinkType type, bool addUse,
                                             bool persistent) {
  const auto wanted = std::make_shared<LinkInfo>(m_pLinkMgr, name, versionUrn, resolvedPath, type, persistent,
                                                 ICloudBrowserUtilities::get()->regionId(resolvedPath));
  wanted->m_useCount = 1;
  LinkPtr link = persistent ? linkInfo(name) : nullptr;
  if (!link) link = insert(persistent ? m_links : m_transientLinks, wanted);
  if (link == wanted) {
    RedirectionsStreamLinkResolver::end(*link);
    return link;
  }
  if (!persistent && !LinkResolverMgr::get()->isLinkPathEquivalent(link, wanted, /*pathsOnly*/ true)) return nullptr;
  if (addUse) ++link->m_useCount;
  if (persistent) updateLink(name, versionUrn, resolvedPath, type);
  return link;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::findOrCreateLink(const Document* target, ELinkType type, EPathType pathType,
                                                   bool persistent) {
  // The lookup and the creation must happen under one lock, or two threads could both find
  // nothing. The mutex isn't recursive, so nothing called from here may enter one of the two
  // findOrCreate functions of this manager. The requested types matter only if no link is found.
  const std::lock_guard lock(m_findOrCreateLock);
  if (LinkPtr link = linkInfo(target)) return link;
  return createLink(getLinkName(target), target, type, pathType, /*addUse*/ false, persistent);
}

LinkMgrImpl::LinkPtr LinkMgrImpl::findOrCreateAuxiliaryLink(const Document* source, const Document* target,
                                                            bool persistent) {
  const std::lock_guard lock(m_findOrCreateLock);
  // Undo streams use transient links, since a persistent link may be removed before the undo.
  if (LinkPtr link = persistent ? linkInfo(target) : transientLinkInfo(target)) return link;
  const EPathType pathType = source->isCloud() || target->isCloud() ? EPathType::eCloudFileItem : EPathType::eRelative;
  // A random name can't clash with a user's link, so this call practically always adds a new link
  // instead of merging with an old one.
  const LinkPtr link = createLink(fromUuid(UuidGenerator::generateRandomUuid()), target, ELinkType::eAuxiliary,
                                  pathType, /*addUse*/ true, persistent);
  if (!link) return nullptr;
  link->lineageUrn(target->lineageUrl());
  link->lineageId(target->lineageId());
  link->versionUrn(target->url());
  // A target without a path can't be found by its file, so its identifier is stored as well.
  if (target->path().empty()) link->addAttribute("DocumentGUID", fromUuid(target->identifier()));
  describeAuxiliary(*link, target);
  return link;
}

void LinkMgrImpl::describeAuxiliary(LinkInfo& link, const Document* target) {
  if (link.isPersistent()) markIndirect(link);
  link.addAttribute(LinkUtility::DocDisplayNameAttribute, target->displayName());
}

// Unlike addOrReuse(), this doesn't compare targets: a link that already has the name wins and
// keeps its data. Callers must settle beforehand whether the name fits. A removed link that comes
// back also starts again with one use.
LinkMgrImpl::LinkPtr LinkMgrImpl::insertOrUse(const LinkPtr& wanted, bool addUse) {
  wanted->m_useCount = 1;
  const LinkPtr link = insert(m_links, wanted);
  if (link != wanted && addUse) ++link->m_useCount;
  return link;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::createUnresolvedLink(const std::wstring& name, const std::wstring& path,
                                                       ELinkType type, EPathType pathType, bool addUse) {
  const std::wstring stored = pathToStore(path, pathType);
  const auto link = std::make_shared<LinkInfo>(m_pLinkMgr, name, stored, path, type, pathType, /*persistent*/ true, "");
  link->storePath(stored);
  // References kept for an undo may still hold the removed link. Using the same object again, if
  // it leads to the same file, keeps them and the new references on one link.
  const LinkPtr former = removedLink(name);
  if (!former || !leadToSameFile(*former, *link)) return insertOrUse(link, addUse);
  former->rebase(sourceDocPath());
  return insertOrUse(former, addUse);
}

// The name for a copy of the link. If a link of that name leads to another file, the copy gets another name. The paths
// of cloud links are not compared, since their URNs identify the target.
std::wstring LinkMgrImpl::nameOfCopy(const LinkInfo& source) const {
  const std::wstring resolved = source.resolvedToPath();
  const auto leadsElsewhere = [&](const LinkInfo& link) {
    // Equal resolved paths settle the matter without a search for the originals.
    if (!resolved.empty() && link.resolvedToPath() == resolved) return false;  // this is nearly always the case
    return link.versionUrn().empty() && source.versionUrn().empty() && !link.toPath().empty() &&
           !source.toPath().empty() && !leadToSameFile(link, source);
  };
  std::wstring name = source.name();
  // Example: if "Part" and "Part'" are both taken by links to other files, the copy is called
  // "Part''". The loop also stops at a link that leads to the same file, and copyLink() then
  // returns that one.
  for (LinkPtr link = find(m_links, name); link && leadsElsewhere(*link); link = find(m_links, name)) name += L"'";
  return name;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::copyLink(const LinkInfo& source, bool addUse) {
  const LinkPtr link(new LinkInfo);
  link->m_name = nameOfCopy(source);
  {
    // One lock covers these fields, so that the copy doesn't mix paths from before and after a
    // change by another thread. The copy itself needs no lock, since nobody else knows it yet.
    const std::shared_lock lock(source.m_mutex);
    link->m_fromPath = source.m_fromPath;
    link->m_toPath = source.m_toPath;
    link->m_resolvedToPath = source.m_resolvedToPath;
    link->m_bResolvedPathIsHint = source.m_bResolvedPathIsHint;
    link->m_timeStamp = source.m_timeStamp;
    link->m_regionId = source.m_regionId;
    link->m_attributeVec = source.m_attributeVec;
  }
  link->m_bPersistent = true;
  link->m_bNonVelkornDocLink = source.m_bNonVelkornDocLink;
  link->m_targetVersions = source.m_targetVersions;
  link->m_linkType = source.linkType();
  link->m_pathType = source.pathType();
  link->m_status = source.status();
  link->m_permission = source.permission();
  link->m_cloudVersionNumber = source.cloudFileVersion();
  link->m_bLatestVersion = source.m_bLatestVersion.load();
  // The old base must have been copied before this, because the stored path refers to it until the
  // link gets the base of this document. The use count isn't copied, as it belongs to the other
  // manager's document.
  link->rebase(sourceDocPath());
  LinkIndex::setManager(*link, m_pLinkMgr);
  if (Document* const target = source.m_pToDocument) LinkIndex::setTargetIfOpen(*link, target);
  return insertOrUse(link, addUse);
}

LinkMgrImpl::LinkPtr LinkMgrImpl::updateLink(const std::wstring& name, const std::wstring& path, ELinkType type,
                                             EPathType pathType) {
  const LinkPtr link = linkInfo(name);
  // The lookup may return a link with another name. Such a link must not be changed under this
  // one.
  if (!link || link->name() != name) return nullptr;
  AutoSaveGate::pass(nullptr);
  const std::wstring stored = pathToStore(path, pathType);
  // The new path is tried before the link is touched, so a failure leaves the link as it was.
  const LinkPtr trial = tryPath(stored, nullptr, pathType);
  if (!trial) return nullptr;
  RedirectionsStreamLinkResolver::end(*link);
  // This must be found out before the paths change, since it compares the former file with the new
  // one. If they match, the open document and its resolved path stay.
  const bool keepsTarget = link->toDocument() && leadToSameFile(*link, *trial);
  link->pathType(std::max(link->pathType(), pathType));
  if (pathType == EPathType::eNoPath)
    link->storePath(stored);
  else
    link->leadTo(stored);
  if (!keepsTarget) link->resolvedToPath(trial->resolvedToPath());
  // The link type is replaced outright and may become weaker, whereas the path type above can only
  // rise.
  link->linkType(type);
  return link;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::updateLink(const std::wstring& name, const std::wstring& versionUrn,
                                             const std::wstring& resolvedPath, ELinkType type) {
  const LinkPtr link = linkInfo(name);
  if (!link || link->name() != name) return nullptr;
  AutoSaveGate::pass(nullptr);
  std::wstring path = resolvedPath;
  if (path.empty() && !LinkResolverMgr::get()->canBeResolved(versionUrn, path)) return nullptr;
  const DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  // The comparison needs the former URN, so it comes before the new one is stored. With an
  // unchanged URN, a redirection stays in force.
  if (versionUrn != link->versionUrn()) RedirectionsStreamLinkResolver::end(*link);
  link->resolvedToPath(path);
  link->versionUrn(versionUrn);
  // The whole text must be a number that fits an int: "12" gives 12, but "12a" or an empty text
  // fails. Then the link keeps its former version number, and the update goes on with a warning.
  if (int number = 0; boost::conversion::try_lexical_convert(ToHString(metaData->fileVersion(path)), number))
    link->cloudFileVersion(number);
  else
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Failed to extract version from uri: %1%", path));
  link->linkType(type);
  link->pathType(EPathType::eCloudFileItem);
  // If the file belongs to no design, the link keeps its former stored path and lineage.
  if (storeDesignAt(*link, path)) link->lineageUrn(metaData->lineageUri(path));
  return link;
}

bool LinkMgrImpl::storeDesignAt(LinkInfo& link, const std::wstring& path) {
  const std::wstring design = DocumentMetaDataMgr::get()->designFilePath(path);
  if (design.empty()) return false;
  const std::wstring original = LinkUtility::originalFilePath(design);
  // The design may itself lie among the referenced copies. Then one more step leads from the copy
  // to its original, so that the link doesn't store the path of a copy.
  link.toPath(LinkUtility::isReferencedFilePath(original) ? LinkUtility::originalOfCopy(original) : original);
  return true;
}
}
