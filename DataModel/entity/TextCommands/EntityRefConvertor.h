#pragma once
// Commands find it here; the library's own code, which includes nothing from this folder, in the one above.
#include "DataModel/entity/EntityRefConvertor.h"
