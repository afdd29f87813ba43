#pragma once
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
// Whether a load may share its work with other threads. It may not on the thread of a backup, where a receiver of
// assetSaving can load or open something: the other threads would wait for the end of the backup, which waits for them.
inline bool canLoadInParallel() { return MultiThreadOptionGroup::multiThreadLoad() && !AutoSaveGate::isBackupThread(); }
}
