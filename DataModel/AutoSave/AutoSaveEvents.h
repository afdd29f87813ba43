#pragma once
// The events by which auto-save and crash recovery inform the application.
#include "Platform/Base/Status.h"
#include "Platform/Events/Event.h"

#include <map>
#include <string>

namespace Qv {
class Document;

class AutoSaveEventBase : public Event {
public:
  Document* document() const { return m_pDocument; }  // may be null
  bool isValid() const override;  // False once the document has closed. Then a queued event is dropped.
  bool concerns(const void* object) const override { return object == m_pDocument; }

protected:
  AutoSaveEventBase(Document* document, ETiming timing);

private:
  Document* m_pDocument;
  unsigned m_documentId;  // the session-wide id of the document
};

class AutoSaveEvent : public AutoSaveEventBase {
public:
  AutoSaveEvent(std::wstring savedFilePath, Document*, bool uploadToCloud, ETiming, bool forceCrashRecovery = false,
                std::wstring lineageId = {}, bool isEIPActive = false);
  const std::wstring& savedFilePath() const { return m_savedFilePath; }
  bool uploadToCloud() const { return m_bUploadToCloud; }
  bool forceCrashRecovery() const { return m_bForceCrashRecovery; }
  bool isEIPActive() const { return m_bEIPActive; }
  std::wstring lineageId() const { return m_lineageId; }
  Status status() const { return m_status; }
  void status(Status status) { m_status = std::move(status); }

private:
  std::wstring m_savedFilePath;
  bool m_bUploadToCloud;
  bool m_bForceCrashRecovery;
  Status m_status;
  std::wstring m_lineageId;
  bool m_bEIPActive;
};

class AutoSaveQueryPermissionEvent : public AutoSaveEventBase {
public:
  AutoSaveQueryPermissionEvent(Document* document, ETiming timing) : AutoSaveEventBase(document, timing) {}
  void denyPermission() { m_bDenied = true; }
  bool isPermissionDenied() const { return m_bDenied; }

private:
  bool m_bDenied = false;
};

class AutoSaveStatusEvent : public AutoSaveEventBase {
public:
  AutoSaveStatusEvent(Document* document, ETiming timing) : AutoSaveEventBase(document, timing) {}
};

// The application fires this event after the user's next step with a recovered document, such as "Save" or "SaveAs".
class CrashRecoveryEvent : public Event {
public:
  CrashRecoveryEvent(std::wstring lineageId = {}, ETiming timing = eNone)
      : Event(timing, false), m_lineageId(std::move(lineageId)) {}
  std::string followUpWorkflow() const { return m_followUpWorkflow; }
  void followUpWorkflow(std::string workflow) { m_followUpWorkflow = std::move(workflow); }
  std::wstring lineageId() const { return m_lineageId; }
  Status status() const { return m_status; }
  void status(Status status) { m_status = std::move(status); }

private:
  std::string m_followUpWorkflow;
  Status m_status;
  std::wstring m_lineageId;
};

class RecoverySaveEvent : public Event {
public:
  explicit RecoverySaveEvent(ETiming timing = eNone) : Event(timing, false) {}
};

// Receivers add keys and values that they want stored with the document's entry in the recovery list.
class AutosaveCustomDataEvent : public Event {
public:
  AutosaveCustomDataEvent() : Event(eNone, false) {}
  const Document* autoSavedDocument() const { return m_pDocument; }
  void autoSavedDocument(const Document* document) { m_pDocument = document; }
  std::map<std::wstring, std::wstring>& customAutoSaveData() { return m_customData; }

private:
  std::map<std::wstring, std::wstring> m_customData;
  const Document* m_pDocument = nullptr;
};

// A message from the auto-save thread to the controller on the UI thread.
class AutoSaveOptionEvent : public Event {
public:
  AutoSaveOptionEvent(std::wstring message, bool flag)
      : Event(eNone, false), m_message(std::move(message)), m_bFlag(flag) {}
  const std::wstring& message() const { return m_message; }
  bool flag() const { return m_bFlag; }

private:
  std::wstring m_message;
  bool m_bFlag;
};

// X(handler, event class, fire operation), in the order of the handlers.
#define QV_AUTO_SAVE_EVENTS(X)                                                               \
  X(autoSavedRecoveryFileDeleted, AutoSaveEvent, fireRecoveryFileDeleted)                    \
  X(documentAutoSavedInBackground, AutoSaveEvent, fireDocumentAutoSavedInBackground)         \
  X(documentAutoSaveStartedInBackground, AutoSaveEventBase, fireAutoSaveStartedInBackground) \
  X(documentNeedsSaving, AutoSaveEvent, fireDocumentNeedsSaving)                             \
  X(queryAutoSavePermission, AutoSaveQueryPermissionEvent, fireQueryAutoSavePermission)      \
  X(autoSaveStarted, AutoSaveStatusEvent, fireAutoSaveStarted)                               \
  X(autoSaveFinished, AutoSaveStatusEvent, fireAutoSaveFinished)                             \
  X(autoSaveCancelStarted, AutoSaveStatusEvent, fireAutoSaveCancelStarted)                   \
  X(autoSaveCancelFinished, AutoSaveStatusEvent, fireAutoSaveCancelFinished)                 \
  X(autoSaveAnalytics, AutoSaveEvent, fireAutoSaveAnalytics)                                 \
  X(crashRecoveryAnalytics, CrashRecoveryEvent, fireCrashRecoveryAnalytics)                  \
  X(recoverySavesAvailable, RecoverySaveEvent, fireRecoverySavesAvailable)                   \
  X(recoverySavesChanged, RecoverySaveEvent, fireRecoverySavesChanged)

// The thread on which a receiver runs:
// - queryAutoSavePermission and documentAutoSaveStartedInBackground: the auto-save thread, while the UI thread stands
//   still. Their receivers may look at documents and should be quick. They must not wait for another thread, which may
//   be waiting for them. A forced backup asks for the permission on its caller's thread. If the permission is denied
//   for a changed document, it is asked for again every five seconds.
// - autoSaveAnalytics and documentAutoSavedInBackground: the auto-save thread, while the UI thread goes on. Their
//   receivers may use only what the event holds.
// - recoverySavesAvailable and recoverySavesChanged: the thread that has read the recovery list.
// - All others: the UI thread.
class AutoSaveEventSite : public EventSite {
public:
  ~AutoSaveEventSite() override;

protected:
  friend class AutoSaveEventSource;
  AutoSaveEventSite() = default;
#define QV_HANDLER(handler, E, fire) \
  virtual void handler(E*) {}
  QV_AUTO_SAVE_EVENTS(QV_HANDLER)
#undef QV_HANDLER
};

// The library fires most of these events. The application fires only fireRecoveryFileDeleted,
// fireCrashRecoveryAnalytics, fireRecoverySavesAvailable and fireRecoverySavesChanged.
class AutoSaveEventSource : public EventSource {
public:
  static AutoSaveEventSource* get();
  void subscribe(AutoSaveEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(AutoSaveEventSite* site) { EventSource::unsubscribe(site, nullptr); }
#define QV_FIRE(handler, E, fire) void fire(E*);
  QV_AUTO_SAVE_EVENTS(QV_FIRE)
#undef QV_FIRE

private:
  AutoSaveEventSource();
};

// Receivers run on the auto-save thread while the UI thread stands still, or on the thread that calls
// AutoSaveController::addSavedFile.
class AutosaveCustomDataEventSite : public EventSite {
public:
  ~AutosaveCustomDataEventSite() override;

protected:
  friend class AutosaveCustomDataEventSource;
  AutosaveCustomDataEventSite() = default;
  virtual void addCustomDataForAutosave(AutosaveCustomDataEvent*) {}
};

class AutosaveCustomDataEventSource : public EventSource {
public:
  static AutosaveCustomDataEventSource* get();
  void subscribe(AutosaveCustomDataEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(AutosaveCustomDataEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireEvent(AutosaveCustomDataEvent*);

private:
  AutosaveCustomDataEventSource();
};
}
