#pragma once
#include <cstdint>

namespace Qv {
enum class ROType : std::uint32_t {  // why a document is read-only; 1 to 3 are answered by the application
  eFileSystem = 0,
  eFolderPermission = 1,  // of a cloud folder
  eSampleFile = 2,
  eReservationsOff = 3,  // by the user; parts that are edited in the document's context are read-only with it
  eHistoricalTime = 5
};
}
