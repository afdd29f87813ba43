#pragma once
// Leads links to the places that the part "RedirectionsStream.dat" in the document's package names.
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"

namespace Qv {
class DocumentImpl;
class Status;

class RedirectionsStreamLinkResolver final : public LocalPathLinkResolver {
public:
  static RedirectionsStreamLinkResolver* get();
  // Replaces the redirections of the document. If the text isn't a JSON object, nothing changes and the status gets an
  // error.
  void load(DocumentImpl*, const std::string& text, Status&) const;
  // Call this when the link is changed to another file. From then on its present redirection is ignored, even after the
  // next open.
  static void end(LinkInfo&);

private:
  RedirectionsStreamLinkResolver() : LocalPathLinkResolver(LinkMgmtType::EPathType::eRelative) {}
  bool onGetFullPath(LinkPtr, std::wstring& path) override;
  bool onGetRelativePath(LinkPtr, std::wstring& path) override;
  bool onLinkedFileModified(LinkPtr) override { return false; }
  void onUpdateLinkToLatestVersion(LinkPtr) override {}
  bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool) override { return false; }
};
}
