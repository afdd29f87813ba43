#include "DataModel/Registration.h"

namespace Qv {
void registerTransactions() {}
}
