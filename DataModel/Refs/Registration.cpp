#include "DataModel/Refs/TextCommands/TextCmdStrongRef.h"
#include "DataModel/Registration.h"

namespace Qv {
void registerRefs() {
  static TextCommandSubjectAreaStrongRef strongRef;
  static TextCmdStrongRefStartTracking startTracking;
  static TextCmdStrongRefStopTracking stopTracking;
}
}
