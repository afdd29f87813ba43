#pragma once
// Knows which links have a document as their open target, and which belong to a manager. When a document or a manager
// ends, its links are found here and forget it. What happens to a document so costs only as much as there are links to
// it.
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
  static bool setTargetIfOpen(LinkInfo&, Document*);  // For a document that another thread may have closed meanwhile.
  static void forget(LinkInfo&);
  static void forget(const Document*);  // Its links lose their target, and their status becomes unknown.
  static void forget(const LinkMgr*);

  // The names, in order, of the manager's links to the document, and of those with the lineage URN.
  static std::vector<std::wstring> linkNames(const LinkMgr*, const Document* target);
  static std::vector<std::wstring> linkNames(const LinkMgr*, const std::wstring& lineageUrn);
  // A link without an open target waits for one. Whoever has found that no open document is its target calls rest().
  // From then on only a document at its resolved path can become the target, until the link changes and reconsider() is
  // called.
  static void rest(LinkInfo&);
  static void reconsider(LinkInfo&);
  // The names, in order, of the manager's waiting links; without `all`, of those that may have the target.
  static std::vector<std::wstring> waitingNames(const LinkMgr*, const Document* target, bool all);
  // The function runs under the index's lock. It may use the link's fields, but not its target or its manager.
  static void forEachLinkTo(const Document*, const std::function<void(LinkInfo&)>&);
  // The documents that have a link to the target, or one with that lineage URN.
  static std::set<const Document*> documentsLinkingTo(const Document* target, const std::wstring& lineageUrn);
  static void noteLineage(LinkInfo&);  // After the link has got a lineage URN.

private:
  static void refile(LinkInfo&, LinkMgr*, Document*);
};
}
