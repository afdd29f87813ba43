#pragma once
// Leads links to where the part "RedirectionsStream.dat" of their document says that their targets lie.
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"

namespace Qv {
class DocumentImpl;
class Status;

class RedirectionsStreamLinkResolver final : public LocalPathLinkResolver {
public:
  static RedirectionsStreamLinkResolver* get();
  // Replaces the document's redirections. A text that is no JSON object is an error and changes nothing.
  void load(DocumentImpl*, const std::string& text, Status&) const;
  // The link is being led elsewhere: the redirection that it has now counts no more, also after the next open.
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
