#pragma once
// Finds the links that have a given document as their open target, and the links of a manager. When a document or a
// manager is destroyed, these links forget it. So closing a document takes time only for the links to it.
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class Document;
class LinkInfo;
class LinkMgr;

class LinkIndex {
public:
  static void setManager(LinkInfo&, LinkMgr*);
  static void setTarget(LinkInfo&, Document*);
  // For a document that another thread may have closed meanwhile. Then the result is false.
  static bool setTargetIfOpen(LinkInfo&, Document*);
  static void forget(LinkInfo&);
  // The links to the document lose their target, and their status becomes unknown.
  static void forget(const Document*);
  static void forget(const LinkMgr*);

  // The names of the manager's links that lead to the document or have the lineage URN, in alphabetical order.
  static std::vector<std::wstring> linkNames(const LinkMgr*, const Document* target);
  static std::vector<std::wstring> linkNames(const LinkMgr*, const std::wstring& lineageUrn);
  // A link without an open target waits for one. Call rest() for a waiting link when no open document is its target.
  // From then on it only accepts a document at its resolved path. reconsider() ends that; it is called when the link
  // changes.
  static void rest(LinkInfo&);
  static void reconsider(LinkInfo&);
  // The names of the manager's waiting links, in alphabetical order. If `all` is false, links that can't accept the
  // target are left out.
  static std::vector<std::wstring> waitingNames(const LinkMgr*, const Document* target, bool all);
  // The function is called under the lock of the index. It may use the fields of the link, but not its target or its
  // manager.
  static void forEachLinkTo(const Document*, const std::function<void(LinkInfo&)>&);
  // The documents that have a link to the target, or a link with this lineage URN.
  static std::set<const Document*> documentsLinkingTo(const Document* target, const std::wstring& lineageUrn);
  static void noteLineage(LinkInfo&);  // call this after the link has got a lineage URN

private:
  static void refile(LinkInfo&, LinkMgr*, Document*);
};
}
