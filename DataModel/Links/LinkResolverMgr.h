#pragma once
// The list of resolvers. The redirections of the document are asked first. Then the resolvers for the link's path type
// are asked in the order in which they were made. The result is false when no resolver can answer.
#include "DataModel/Links/LinkMgmtType.h"

#include <memory>
#include <string>
#include <vector>

namespace Qv {
class LinkInfo;
class LinkResolverBase;

class LinkResolverMgr {
public:
  using EPathType = LinkMgmtType::EPathType;
  using LinkPtr = std::shared_ptr<LinkInfo>;
  static LinkResolverMgr* get();

  // `type` becomes the type of the resolver that has answered, unless that was a redirection.
  bool getFullPath(const LinkPtr&, std::wstring& path, EPathType& type) const;
  bool getRelativePath(const LinkPtr&, std::wstring& path) const;
  bool getRelativePath(const std::wstring& fromPath, const std::wstring& toPath, std::wstring& path,
                       EPathType& type) const;
  // These three put the resolved path into `path`. The first two take the former content of `path` as a hint.
  bool canBeResolved(const std::wstring& fromPath, const std::wstring& toPath, EPathType, std::wstring& path) const;
  bool canBeResolved(const std::wstring& versionUrn, std::wstring& path) const;
  bool canBeResolved(const LinkPtr&, std::wstring& path) const;
  bool isLinkPathEquivalent(const LinkPtr&, const LinkPtr&, bool pathsOnly) const;
  bool linkedFileModified(const LinkPtr&) const;  // the link also remembers the answer
  void updateLinkToLatestVersion(const LinkPtr&) const;
  void setHighestPriorityLinkResolver(LinkResolverBase*);

private:
  friend class LinkResolverBase;
  LinkResolverMgr() = default;
  void _addLinkResolver(LinkResolverBase* resolver) { m_resolvers.push_back(resolver); }
  void _removeLinkResolver(LinkResolverBase* resolver) { std::erase(m_resolvers, resolver); }
  LinkResolverBase* firstOfType(EPathType) const;

  std::vector<LinkResolverBase*> m_resolvers;
};
}
