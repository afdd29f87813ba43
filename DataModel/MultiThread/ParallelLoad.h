#pragma once
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
// Whether a load may share its work with other threads. Inside a backup, where a receiver of assetSaving may load or
// open something, it may not: the others would wait at the gate for the end of the backup, which waits for them.
inline bool canLoadInParallel() { return MultiThreadOptionGroup::multiThreadLoad() && !AutoSaveGate::isBackupThread(); }
}
