/*
 * Gives an Initializer the function that makes the online status controller, a static that
 * outlives the call.
 */
#include "DataModel/Registration.h"

#include "DataModel/Offline/OnlineStatusControllerBaseImpl.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
void registerOffline() {
  static Initializer controller([] { static OnlineStatusControllerBaseImpl controller; },
                                "Ve::OnlineStatusControllerBaseImpl", false);
}
}
