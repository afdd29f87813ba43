#pragma once
// The resolvers for links to local files. They differ in the places where they look for the original.
#include "DataModel/Links/LinkResolverBase.h"

namespace Qv {
class LocalPathLinkResolver : public LinkResolverBase {
public:
  explicit LocalPathLinkResolver(LinkMgmtType::EPathType type) : LinkResolverBase(type) {}
  // The full path of the file that the link's stored path names under this path type. Empty when there is no such file.
  static std::wstring findOriginal(const LinkInfo&, LinkMgmtType::EPathType);
  static bool isLinkedFileModified(const std::wstring& timeStamp, const std::wstring& path);

protected:
  // Both lead the link to the original or its copy. accept() also notes whether the original has changed.
  static bool redirect(LinkInfo&, const std::wstring& original, std::wstring& fullPath);
  static bool accept(LinkInfo&, const std::wstring& original, std::wstring& fullPath);

private:
  bool onLinkedFileModified(LinkPtr) override;
  void onUpdateLinkToLatestVersion(LinkPtr) override;
  bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool pathsOnly) override;
};

class AbsolutePathLinkResolver final : public LocalPathLinkResolver {
public:
  AbsolutePathLinkResolver() : LocalPathLinkResolver(LinkMgmtType::EPathType::eAbsolute) {}

private:
  bool onGetFullPath(LinkPtr, std::wstring& path) override;
  bool onGetRelativePath(LinkPtr, std::wstring& path) override;
};

class NoPathLinkResolver final : public LocalPathLinkResolver {
public:
  NoPathLinkResolver() : LocalPathLinkResolver(LinkMgmtType::EPathType::eNoPath) {}

private:
  bool onGetFullPath(LinkPtr, std::wstring& path) override;
  bool onGetRelativePath(LinkPtr, std::wstring& path) override;
};

class RelativePathLinkResolver final : public LocalPathLinkResolver {
public:
  RelativePathLinkResolver() : LocalPathLinkResolver(LinkMgmtType::EPathType::eRelative) {}

private:
  bool onGetFullPath(LinkPtr, std::wstring& path) override;
  bool onGetRelativePath(LinkPtr, std::wstring& path) override;
};
}
