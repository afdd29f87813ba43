#pragma once
#include <cstdint>

namespace Qv {
enum class ROType : std::uint32_t {  // why a document is read-only; 1 and 2 are answered by the application
  eFileSystem = 0,
  eCloudFile = 1,
  eCloudPermission = 2,
  eParentContext = 3,
  eHistoricalTime = 5
};
}
