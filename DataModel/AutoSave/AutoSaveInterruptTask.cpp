/*
 * Hands the task's document to the auto-save controller, or reports false at once when there is
 * none.
 */
#include "DataModel/AutoSave/AutoSaveInterruptTask.h"

#include "DataModel/AutoSave/AutoSaveController.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(AutoSaveInterruptTask, "Qv::AutoSaveInterruptTask", Task)

bool AutoSaveInterruptTask::onExecute() {
  if (!m_pDocument) return false;
  AutoSaveController::get()->interruptFor(m_pDocument);
  return true;
}
}
