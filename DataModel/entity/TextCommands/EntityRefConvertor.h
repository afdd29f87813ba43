#pragma once
// For commands that include this header from here. The library's own code includes the one in the folder above.
#include "DataModel/entity/EntityRefConvertor.h"
