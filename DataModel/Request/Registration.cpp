/*
 * Creates the paste registration and two text command objects as function statics, so a repeated
 * call constructs nothing new.
 */
#include "DataModel/Registration.h"

#include "DataModel/Request/IPasteRequest.h"
#include "DataModel/Request/TextCommands/TextCmdRequest.h"

namespace Qv {
void registerRequest() {
  static InterfaceRegister paste("Qv::IPasteRequest", &IPasteRequest::queryInterfaceOrGetInterfaces);
  static TextCommandSubjectAreaRequest area;
  static TextCmdRequestError error;
}
}
