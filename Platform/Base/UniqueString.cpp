#include "Platform/Base/UniqueString.h"
