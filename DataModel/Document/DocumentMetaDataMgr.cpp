#include "DataModel/Document/DocumentMetaDataMgr.h"

#include "Platform/Base/BugAlert.h"

#include <atomic>

namespace Qv {
namespace {
constinit std::atomic<DocumentMetaDataMgr*> s_pDocumentMetaDataMgr = nullptr;
}

DocumentMetaDataMgr::DocumentMetaDataMgr() {
  DocumentMetaDataMgr* registered = nullptr;
  QV_CHECK(s_pDocumentMetaDataMgr.compare_exchange_strong(registered, this), "!s_pDocumentMetaDataMgr");
}

DocumentMetaDataMgr::~DocumentMetaDataMgr() {
  DocumentMetaDataMgr* own = this;  // a second instance leaves the registered one alone
  s_pDocumentMetaDataMgr.compare_exchange_strong(own, nullptr);
}

DocumentMetaDataMgr* DocumentMetaDataMgr::get() {
  if (DocumentMetaDataMgr* const registered = s_pDocumentMetaDataMgr) return registered;
  static DocumentMetaDataMgr& byDefault = *new DocumentMetaDataMgr(Default());  // static destructors still ask
  return &byDefault;
}
}
