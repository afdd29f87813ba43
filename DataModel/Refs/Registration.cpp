#include "DataModel/Registration.h"

#include "DataModel/Refs/TextCommands/TextCmdStrongRef.h"

namespace Qv {
void registerRefs() {
  static TextCommandSubjectAreaStrongRef strongRef;
  static TextCmdStrongRefStartTracking startTracking;
  static TextCmdStrongRefStopTracking stopTracking;
}
}
