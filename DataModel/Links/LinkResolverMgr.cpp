/*
 * Asks the registered resolvers one after another where the target of a link lies, and takes the
 * first answer. The path searches for a given link start with the document's redirections and then
 * walk through the list. Comparisons and updates go to the first resolver of the fitting type
 * instead, and its answer is final. Questions about bare paths or a version URN are wrapped into
 * temporary links, so that a resolver deals with links alone.
 */
#include "DataModel/Links/LinkResolverMgr.h"

#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/Impl/RedirectionsStreamLinkResolver.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "Platform/Graph/Cloud.h"

namespace Qv {
namespace {
// The redirections are left out here because the callers have asked them already. A resolver of
// unknown type serves links of any type.
bool servesLink(const LinkResolverBase* resolver, const LinkInfo& link) {
  return resolver != RedirectionsStreamLinkResolver::get() &&
         (resolver->type() == link.pathType() || resolver->type() == LinkMgmtType::EPathType::eUnknown);
}

// While the application is offline, a cloud file is treated like a local file.
LinkMgmtType::EPathType effectivePathType(const LinkInfo& link) {
  const IOfflineFileStatus* const status = IOfflineFileStatus::instance();
  const bool isOffline = status && status->offlineStatus() == IOfflineFileStatus::eOffline;
  return isOffline && link.pathType() == LinkMgmtType::EPathType::eCloudFileItem ? LinkMgmtType::EPathType::eAbsolute
                                                                                 : link.pathType();
}

std::shared_ptr<LinkInfo> temporaryLink(const std::wstring& fromPath, const std::wstring& toPath,
                                        const std::wstring& resolvedPath, LinkMgmtType::EPathType type) {
  return std::make_shared<LinkInfo>(fromPath, toPath, resolvedPath, type,
                                    ICloudBrowserUtilities::get()->regionId(fromPath));
}
}

LinkResolverMgr* LinkResolverMgr::get() {
  static LinkResolverMgr manager;
  return &manager;
}

// The resolver is taken out first, so it can't be in the list twice. If the list is A, B, C, this
// call for C makes it C, A, B. In the path searches for a link, the redirections still come before
// it.
void LinkResolverMgr::setHighestPriorityLinkResolver(LinkResolverBase* resolver) {
  _removeLinkResolver(resolver);
  m_resolvers.insert(m_resolvers.begin(), resolver);
}

LinkResolverBase* LinkResolverMgr::firstOfType(EPathType type) const {
  for (LinkResolverBase* const resolver : m_resolvers)
    if (resolver->type() == type && resolver != RedirectionsStreamLinkResolver::get()) return resolver;
  return nullptr;
}

bool LinkResolverMgr::getFullPath(const LinkPtr& link, std::wstring& path, EPathType& type) const {
  if (RedirectionsStreamLinkResolver::get()->getFullPath(link, path)) return true;
  for (LinkResolverBase* const resolver : m_resolvers) {
    std::wstring answer;
    if (!servesLink(resolver, *link) || !resolver->getFullPath(link, answer)) continue;
    path = std::move(answer);
    if (link->pathType() == EPathType::eCloudFileItem && !path.empty()) LinkMgrImpl::storeDesignAt(*link, path);
    type = resolver->type();
    return true;
  }
  return false;
}

bool LinkResolverMgr::getRelativePath(const LinkPtr& link, std::wstring& path) const {
  if (RedirectionsStreamLinkResolver::get()->getRelativePath(link, path)) return true;
  for (LinkResolverBase* const resolver : m_resolvers)
    if (servesLink(resolver, *link) && resolver->getRelativePath(link, path)) return true;
  return false;
}

bool LinkResolverMgr::getRelativePath(const std::wstring& fromPath, const std::wstring& toPath, std::wstring& path,
                                      EPathType& type) const {
  for (LinkResolverBase* const resolver : m_resolvers) {
    std::wstring answer;
    // This asks the whole list, whatever the types. `path` and `type` keep the caller's values
    // until a resolver succeeds, so each temporary link is made from the same hint.
    if (!resolver->getRelativePath(temporaryLink(fromPath, toPath, path, type), answer)) continue;
    path = std::move(answer);
    type = resolver->type();
    return true;
  }
  return false;
}

bool LinkResolverMgr::canBeResolved(const std::wstring& fromPath, const std::wstring& toPath, EPathType type,
                                    std::wstring& path) const {
  return canBeResolved(temporaryLink(fromPath, toPath, path, type), path);
}

bool LinkResolverMgr::canBeResolved(const std::wstring& versionUrn, std::wstring& path) const {
  return canBeResolved(std::make_shared<LinkInfo>(versionUrn, path, ICloudBrowserUtilities::get()->regionId(path)),
                       path);
}

bool LinkResolverMgr::canBeResolved(const LinkPtr& link, std::wstring& path) const {
  std::wstring fullPath;
  EPathType type = link->pathType();
  // The found path itself is dropped. A resolver that succeeds has also set the link's resolved
  // path, and the caller gets that one. On failure, `path` keeps its hint.
  if (!getFullPath(link, fullPath, type)) return false;
  path = link->resolvedToPath_downloadIfNeeded();
  return true;
}

bool LinkResolverMgr::isLinkPathEquivalent(const LinkPtr& a, const LinkPtr& b, bool pathsOnly) const {
  // The type of `a` alone chooses the resolver. Without one, the paths count as different.
  LinkResolverBase* const resolver = firstOfType(effectivePathType(*a));
  return resolver && resolver->isLinkPathEquivalent(a, b, pathsOnly);
}

bool LinkResolverMgr::linkedFileModified(const LinkPtr& link) const {
  LinkResolverBase* const resolver = firstOfType(effectivePathType(*link));
  const bool isModified = resolver && resolver->linkedFileModified(link);
  // With no resolver for the type, the link counts as unmodified, and so as the latest version.
  link->isLatestVersion(!isModified);
  return isModified;
}

void LinkResolverMgr::updateLinkToLatestVersion(const LinkPtr& link) const {
  // Goes by the link's own type even while offline, unlike the two methods above.
  if (LinkResolverBase* const resolver = firstOfType(link->pathType())) resolver->updateLinkToLatestVersion(link);
}
}
