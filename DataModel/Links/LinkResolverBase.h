#pragma once
// Finds the files of links of one path type, or of all types when its own is unknown. The application derives its own
// resolvers, for cloud files above all. A resolver is in the chain of the LinkResolverMgr for as long as it lives; it
// is made and destroyed while no document opens, and is asked by several threads at once.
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
  virtual bool onGetFullPath(LinkPtr, std::wstring& path) = 0;  // On success it sets the link's resolved path too.
  virtual bool onGetRelativePath(LinkPtr, std::wstring& path) = 0;
  virtual bool onLinkedFileModified(LinkPtr) = 0;
  virtual void onUpdateLinkToLatestVersion(LinkPtr) = 0;
  virtual bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool pathsOnly) = 0;

  const LinkMgmtType::EPathType m_type;
};
}
