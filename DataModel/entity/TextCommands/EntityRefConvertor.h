#pragma once
// Keeps commands working that include this header from here. The library itself includes the header in the folder
// above.
#include "DataModel/entity/EntityRefConvertor.h"
