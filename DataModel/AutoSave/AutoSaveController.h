#pragma once
// The process-wide engine that writes crash-recovery backups of the open documents.
#include <atomic>

namespace Qv {
class AutoSaveController {
public:
  static AutoSaveController* get();
  // Whether the running backup is to stop. Writers ask between two entities.
  bool isCancellingAutoSave() const { return m_bCancelAutoSave.load(std::memory_order_relaxed); }

private:
  AutoSaveController() = default;
  std::atomic<bool> m_bCancelAutoSave = false;
};
}
