/*
 * Creates two text commands at the first call, which then live until the program ends.
 */
#include "DataModel/Registration.h"

#include "DataModel/Visitor/TextCommands/TextCmdMemberSetTracking.h"

namespace Qv {
void registerVisitor() {
  static TextCmdMemberSetStartTracking startTracking;
  static TextCmdMemberSetStopTracking stopTracking;
}
}
