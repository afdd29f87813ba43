#include "DataModel/Registration.h"

#include "DataModel/Utility/ConfigChangeTypes.h"
#include "DataModel/Utility/EIPMgr.h"

namespace Qv {
void registerUtility() {
  registerConfigChangeTypes();
  EIPMgr::get();  // subscribes to the events of documents
}
}
