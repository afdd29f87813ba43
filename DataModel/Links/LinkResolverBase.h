#pragma once
// Finds the files of links with one path type, or with any type if its own type is unknown. The application can derive
// its own resolvers, mainly for cloud files. LinkResolverMgr asks a resolver as long as it lives. Make and destroy
// resolvers only while no document is being opened. Several threads may ask a resolver at once.
#include "DataModel/Links/LinkMgmtType.h"

#include <memory>
#include <string>

namespace Qv {
class LinkInfo;

class LinkResolverBase {
public:
  using LinkPtr = std::shared_ptr<LinkInfo>;
  LinkResolverBase(const LinkResolverBase&) = delete;
  LinkResolverBase& operator=(const LinkResolverBase&) = delete;

  LinkMgmtType::EPathType type() const { return m_type; }
  bool getFullPath(const LinkPtr& link, std::wstring& path) { return onGetFullPath(link, path); }
  bool getRelativePath(const LinkPtr& link, std::wstring& path) { return onGetRelativePath(link, path); }
  bool linkedFileModified(const LinkPtr& link) { return onLinkedFileModified(link); }
  void updateLinkToLatestVersion(const LinkPtr& link) { onUpdateLinkToLatestVersion(link); }
  bool isLinkPathEquivalent(const LinkPtr& a, const LinkPtr& b, bool pathsOnly) {
    return onIsLinkPathEquivalent(a, b, pathsOnly);
  }

protected:
  explicit LinkResolverBase(LinkMgmtType::EPathType);
  virtual ~LinkResolverBase();

private:
  // On success, it must also set the link's resolved path.
  virtual bool onGetFullPath(LinkPtr, std::wstring& path) = 0;
  virtual bool onGetRelativePath(LinkPtr, std::wstring& path) = 0;
  virtual bool onLinkedFileModified(LinkPtr) = 0;
  virtual void onUpdateLinkToLatestVersion(LinkPtr) = 0;
  virtual bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool pathsOnly) = 0;

  const LinkMgmtType::EPathType m_type;
};
}
