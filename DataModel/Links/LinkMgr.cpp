#include "DataModel/Links/LinkMgr.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"

#include <mutex>

namespace Qv {
LinkMgr* LinkMgr::get(Document* document) {
  static std::mutex making;
  const std::lock_guard lock(making);
  if (!document->impl()->linkMgr()) document->impl()->linkMgr(new LinkMgr(document));
  return document->impl()->linkMgr();
}

LinkMgr* LinkMgr::find(const Document* document) { return document ? document->impl()->linkMgr() : nullptr; }

LinkMgr::LinkMgr(Document* document) : m_pImpl(new LinkMgrImpl(document, this)) {}
LinkMgr::~LinkMgr() { delete m_pImpl; }
Document* LinkMgr::document() const { return m_pImpl->document(); }
std::shared_ptr<LinkInfo> LinkMgr::linkInfo(const std::wstring& name) const { return m_pImpl->linkInfo(name); }
std::shared_ptr<LinkInfo> LinkMgr::linkInfo(const Document* target) const { return m_pImpl->linkInfo(target); }
const LinkMgr::Links& LinkMgr::allLinkInfos() const { return m_pImpl->allLinkInfos(); }
unsigned LinkMgr::numLinks() const { return m_pImpl->numLinks(); }
bool LinkMgr::removeLink(const std::wstring& name, bool removeAll) { return m_pImpl->removeLink(name, removeAll); }
}
