#pragma once
// The process-wide engine that writes crash-recovery backups of the open documents.
#include <atomic>

namespace Qv {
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

private:
  static inline constinit std::atomic<bool> s_bInAutoSavingProcess = false;
  AutoSaveController() = default;
  std::atomic<bool> m_bCancelAutoSave = false;
};
}
