#pragma once
// Tests find it here, and the rest of what supports them in TestSupport/.
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
