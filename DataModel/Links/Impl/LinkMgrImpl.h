#pragma once
#include "DataModel/Links/LinkMgr.h"
#include "Platform/Objects/Locks.h"

#include <map>

namespace Qv {
class IBinaryReadStream;
class IBinaryWriteStream;
class Status;
class XMLNode;

class LinkMgrImpl {
public:
  LinkMgrImpl(Document* document, LinkMgr* linkMgr) : m_pLinkMgr(linkMgr), m_pDocument(document) {}
  Document* document() const { return m_pDocument; }

  std::shared_ptr<LinkInfo> linkInfo(const std::wstring& name) const;
  std::shared_ptr<LinkInfo> linkInfo(const Document* target) const;
  const LinkMgr::Links& allLinkInfos() const { return m_links; }
  unsigned numLinks() const;
  bool removeLink(const std::wstring& name, bool removeAll);

  // The list in a document manifest of that version
  void save(IBinaryWriteStream*, unsigned version) const;
  void load(const IBinaryReadStream*, unsigned version, Status&);  // while nobody else knows the document
  void save(const XMLNode& links) const;
  void load(const XMLNode& links, Status&);

private:
  std::map<std::wstring, std::shared_ptr<LinkInfo>> sortedLinks() const;
  void addLoaded(const std::shared_ptr<LinkInfo>&, const std::string& region);
  bool doesDocumentLinkToItself(const LinkInfo&) const;

  LinkMgr* const m_pLinkMgr;
  LinkMgr::Links m_links;
  Document* const m_pDocument;
  mutable LockWord m_lock;  // guards the links
};
}
