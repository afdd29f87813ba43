/*
 * Delivers the auto-save events to their subscribed sites through two process-wide sources. An
 * event keeps both the pointer and the session-wide id of its document, so that isValid() can
 * recognize a delivery that comes too late.
 */
#include "DataModel/AutoSave/AutoSaveEvents.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"

namespace Qv {
AutoSaveEventBase::AutoSaveEventBase(Document* document, ETiming timing)
    : Event(timing, false), m_pDocument(document), m_documentId(document ? document->sessionWideID() : 0) {}

bool AutoSaveEventBase::isValid() const {
  // The stored pointer is compared but not dereferenced, so the check also works after the
  // document is gone. An event without a document stays valid.
  return !m_pDocument || DocumentMgr::get()->documentBySessionWideId(m_documentId) == m_pDocument;
}

AutoSaveEvent::AutoSaveEvent(std::wstring savedFilePath, Document* document, bool uploadToCloud, ETiming timing,
                             bool forceCrashRecovery, std::wstring lineageId, bool isEIPActive)
    : AutoSaveEventBase(document, timing),
      m_savedFilePath(std::move(savedFilePath)),
      m_bUploadToCloud(uploadToCloud),
      m_bForceCrashRecovery(forceCrashRecovery),
      m_lineageId(std::move(lineageId)),
      m_bEIPActive(isEIPActive) {}

AutoSaveEventSite::~AutoSaveEventSite() = default;

AutoSaveEventSource::AutoSaveEventSource() : EventSource("AutoSaveEventSource", false) {}

AutoSaveEventSource* AutoSaveEventSource::get() {
  // Never deleted, so sites can still unsubscribe while static objects are destroyed at exit.
  static auto* const source = new AutoSaveEventSource;
  return source;
}

// For the list entry of autoSaveStarted, this defines fireAutoSaveStarted(AutoSaveStatusEvent*),
// which calls autoSaveStarted at the sites.
#define QV_FIRE(handler, E, fire) \
  void AutoSaveEventSource::fire(E* event) { fireToSites(*this, &AutoSaveEventSite::handler, event); }
QV_AUTO_SAVE_EVENTS(QV_FIRE)
#undef QV_FIRE

AutosaveCustomDataEventSite::~AutosaveCustomDataEventSite() = default;

AutosaveCustomDataEventSource::AutosaveCustomDataEventSource() : EventSource("MyCustomEventSource", false) {}

AutosaveCustomDataEventSource* AutosaveCustomDataEventSource::get() {
  static auto* const source = new AutosaveCustomDataEventSource;
  return source;
}

void AutosaveCustomDataEventSource::fireEvent(AutosaveCustomDataEvent* event) {
  fireToSites(*this, &AutosaveCustomDataEventSite::addCustomDataForAutosave, event);
}
}
