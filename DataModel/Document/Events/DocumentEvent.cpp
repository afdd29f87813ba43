/*
 * Builds document events and decides whether the document behind one can still be used. Each
 * constructor that takes a document ends up in the one with a path, which stores the session-wide
 * id beside the pointer. Later checks go through that id, so the pointer is followed only after
 * isValid() has confirmed it.
 */
#include "DataModel/Document/Events/DocumentEvent.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"

namespace Qv {
DocumentEvent::DocumentEvent(const boost::uuids::uuid& uuid, ETiming timing) : Event(timing, false), m_uuid(uuid) {}

DocumentEvent::DocumentEvent(Document* document, const std::wstring& path, ETiming timing)
    : Event(timing, false),
      m_pDocument(document),
      m_documentId(document ? document->sessionWideID() : 0),
      m_path(path) {}

DocumentEvent::DocumentEvent(Document* document, ETiming timing, std::shared_ptr<NWReqInfo> reqInfo)
    : DocumentEvent(document, document ? document->path() : std::wstring(), timing) {
  // The delegated constructor has already set m_path here, so an empty one means that the document
  // has no path.
  if (document && m_path.empty()) m_path = document->displayName();
  m_reqInfo = std::move(reqInfo);
}

DocumentEvent::DocumentEvent(Document* document, bool isSaveAs, bool isSaveAsSample, ETiming timing,
                             std::shared_ptr<NWReqInfo> reqInfo)
    : DocumentEvent(document, document ? document->path() : std::wstring(), timing) {
  m_bSaveAs = isSaveAs;
  m_bSaveAsSample = isSaveAsSample;
  m_reqInfo = std::move(reqInfo);
}

DocumentEvent::~DocumentEvent() = default;

bool DocumentEvent::isValid() const {
  // The stored pointer is only compared, never followed, so this works after the document is gone.
  // If a new document reuses the address, the old id doesn't lead to it.
  return m_pDocument && DocumentMgr::get()->documentBySessionWideId(m_documentId) == m_pDocument;
}

void DocumentEvent::refreshPath() {
  if (isValid()) m_path = m_pDocument->path();
}

bool DocumentEvent::cancelSave(Status& status) const {
  // The caller's status is replaced even if nobody has objected, so earlier content is lost.
  status = m_status;
  return !status.isOk();
}

QV_IMPLEMENT_INTERFACE(DocumentEvent, "Qv::DocumentEvent")
}
