#include "DataModel/Document/TentativeOpen.h"

#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"

namespace Qv {
TentativeOpen::TentativeOpen() : m_registrationsBefore(DocumentMgr::get()->impl()->registrations()) {}

TentativeOpen::~TentativeOpen() {
  if (!m_bKept) DocumentUse::closeOnly(DocumentMgr::get()->impl()->documentsRegisteredSince(m_registrationsBefore));
}
}
