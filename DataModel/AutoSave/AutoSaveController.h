#pragma once
// The process-wide engine that writes crash-recovery backups of the open documents.
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/AutoSave/AutoSaveGate.h"

#include <atomic>
#include <map>
#include <shared_mutex>

namespace Qv {
class Document;

class AutoSaveController {
public:
  static AutoSaveController* get();
  static void setDisabledInServiceContext(bool disabled) { s_bDisabledInServiceContext = disabled; }

  static void cancelAutoSave(const Document* document) { AutoSaveGate::pass(document); }
  static bool isCancellingAutoSave() { return AutoSaveGate::isCancelling(); }

  // Holds backups off, of one document or of all for null; counted.
  void disable(Document*, bool globalCommand);
  void enable(Document*);
  bool isEnabled() const { return m_nDisableCount == 0; }
  bool isGlobalCommandRunning(const Document*) const;
  void crashRecoverySwitched(bool on) { on ? enable(nullptr) : disable(nullptr, false); }
  void autoSaveTimingsChanged(bool changed) { m_bAutoSaveTimingsChanged = changed; }

private:
  static inline constinit std::atomic<bool> s_bDisabledInServiceContext = false;
  struct Record {
    bool globalCommand = false;
    unsigned count = 0;
  };

  AutoSaveController() = default;
  std::atomic<bool> m_bAutoSaveTimingsChanged = false;
  std::atomic<int> m_nDisableCount = 1;  // until the application has started the backups
  mutable std::shared_mutex m_lock;
  std::map<const Document*, Record> m_disabledDocs;
};
}
