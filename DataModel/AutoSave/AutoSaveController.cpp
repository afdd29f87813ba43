#include "DataModel/AutoSave/AutoSaveController.h"

namespace Qv {
AutoSaveController* AutoSaveController::get() {
  static AutoSaveController controller;
  return &controller;
}
}
