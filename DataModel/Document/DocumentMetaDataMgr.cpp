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
  DocumentMetaDataMgr* own = this;  // Only the registered instance removes itself. A second instance doesn't affect it.
  s_pDocumentMetaDataMgr.compare_exchange_strong(own, nullptr);
}

DocumentMetaDataMgr* DocumentMetaDataMgr::get() {
  if (DocumentMetaDataMgr* const registered = s_pDocumentMetaDataMgr) return registered;
  // Never destroyed, since static destructors still use it.
  static DocumentMetaDataMgr& byDefault = *new DocumentMetaDataMgr(Default());
  return &byDefault;
}
}
