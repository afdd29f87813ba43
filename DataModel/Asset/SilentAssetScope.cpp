/*
 * Defines the counter behind isActive(), zero while no scope lives.
 */
#include "DataModel/Asset/SilentAssetScope.h"

namespace Qv {
int SilentAssetScope::s_scopes = 0;
}
