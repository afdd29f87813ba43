#pragma once
// The chain of resolvers. A document's redirections come first; then the resolvers of the link's path type are asked in
// the order of their making. Each question answers false when no resolver can answer it.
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

  // `type` becomes that of the resolver that answered, unless a redirection did.
  bool getFullPath(const LinkPtr&, std::wstring& path, EPathType& type) const;
  bool getRelativePath(const LinkPtr&, std::wstring& path) const;
  bool getRelativePath(const std::wstring& fromPath, const std::wstring& toPath, std::wstring& path,
                       EPathType& type) const;
  // These three answer the resolved path in `path`. The first two take what it holds as a hint.
  bool canBeResolved(const std::wstring& fromPath, const std::wstring& toPath, EPathType, std::wstring& path) const;
  bool canBeResolved(const std::wstring& versionUrn, std::wstring& path) const;
  bool canBeResolved(const LinkPtr&, std::wstring& path) const;
  bool isLinkPathEquivalent(const LinkPtr&, const LinkPtr&, bool pathsOnly) const;
  bool linkedFileModified(const LinkPtr&) const;  // The link keeps the answer.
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
