#pragma once
#include "Platform/Graph/Geometry.h"

#include <string>

namespace Qv::DumpUtil {
// Four indented lines, one for each row, with 17 digits after the point.
std::string formatMatrix(const TqGeMatrix3d& matrix);
}
