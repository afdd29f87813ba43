#pragma once
// The process-wide engine that writes crash-recovery backups of the open documents.
#include <atomic>
#include <map>
#include <shared_mutex>

namespace Qv {
class Document;
class Entity;

class AutoSaveController {
public:
  static AutoSaveController* get();
  // Whether the running backup is to stop. Writers ask between two entities.
  bool isCancellingAutoSave() const { return m_bCancelAutoSave.load(std::memory_order_relaxed); }

  // Whoever changes an entity stops the backup that may be writing it; one atomic read while none runs.
  static void cancelAutoSaveFor(const Entity*) {
    if (isInAutoSavingProcess()) get()->m_bCancelAutoSave.store(true, std::memory_order_relaxed);
  }
  static bool isInAutoSavingProcess() { return s_bInAutoSavingProcess.load(std::memory_order_relaxed); }

  // Holds backups off, of all documents or of one; counted. Nothing changes for one while all are held off.
  void disable(Document*, bool globalCommand);
  void enable(Document*);
  bool isEnabled() const { return m_nDisableCount == 0; }
  bool isGlobalCommandRunning(const Document*) const;

private:
  static inline constinit std::atomic<bool> s_bInAutoSavingProcess = false;
  struct Record {
    bool globalCommand = false;
    unsigned count = 0;
  };

  AutoSaveController() = default;
  std::atomic<bool> m_bCancelAutoSave = false;
  std::atomic<int> m_nDisableCount = 1;  // until the application has started the backups
  mutable std::shared_mutex m_lock;
  std::map<const Document*, Record> m_disabledDocs;
};

class AutoSaveDisabler {  // for a scope; null: all documents
public:
  explicit AutoSaveDisabler(Document* document, bool globalCommand = false)
      : m_pDocument(document), m_bWasEnabled(AutoSaveController::get()->isEnabled()) {
    if (m_bWasEnabled) AutoSaveController::get()->disable(document, globalCommand);
  }
  ~AutoSaveDisabler() {
    if (m_bWasEnabled) AutoSaveController::get()->enable(m_pDocument);
  }
  AutoSaveDisabler(const AutoSaveDisabler&) = delete;
  AutoSaveDisabler& operator=(const AutoSaveDisabler&) = delete;

private:
  Document* const m_pDocument;
  const bool m_bWasEnabled;
};
}
