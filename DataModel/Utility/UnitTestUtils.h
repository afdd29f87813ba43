#pragma once
// Only forwards to TestSupport/, since tests include it by this name.
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
