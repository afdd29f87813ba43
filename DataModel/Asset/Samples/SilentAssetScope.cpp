/*
 * Defines the counter of scopes, which starts at zero.
 */
#include "DataModel/Asset/Samples/SilentAssetScope.h"

namespace Qv {
int SilentAssetScope::s_scopes = 0;
}
