#include "DataModel/AutoSave/AutoSaveController.h"

#include <mutex>

namespace Qv {
AutoSaveController* AutoSaveController::get() {
  static AutoSaveController controller;
  return &controller;
}

void AutoSaveController::disable(Document* document, bool globalCommand) {
  cancelAutoSave(document);
  if (!document) {
    ++m_nDisableCount;
    return;
  }
  const std::unique_lock lock(m_lock);
  Record& record = m_disabledDocs[document];
  record.globalCommand |= globalCommand;
  ++record.count;
}

void AutoSaveController::enable(Document* document) {
  if (!document) {
    int count = m_nDisableCount;
    while (count > 0 && !m_nDisableCount.compare_exchange_weak(count, count - 1)) {}
    return;
  }
  const std::unique_lock lock(m_lock);
  const auto found = m_disabledDocs.find(document);
  if (found != m_disabledDocs.end() && --found->second.count == 0) m_disabledDocs.erase(found);
}

bool AutoSaveController::isGlobalCommandRunning(const Document* document) const {
  const std::shared_lock lock(m_lock);
  const auto found = m_disabledDocs.find(document);
  return found != m_disabledDocs.end() && found->second.globalCommand;
}
}
