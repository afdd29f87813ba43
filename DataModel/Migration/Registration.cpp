#include "DataModel/Registration.h"

namespace Qv {
void registerMigration() {}
}
