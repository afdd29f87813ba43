#pragma once
#include <cstdint>

namespace Qv {
// The reason why a document is read-only. The application determines reasons 1 to 3.
enum class ROType : std::uint32_t {
  eFileSystem = 0,
  eFolderPermission = 1,  // the folder in the cloud is read-only for the user
  eSampleFile = 2,
  // The user has switched off reservations. Parts that are edited in the document's context are then read-only, too.
  eReservationsOff = 3,
  eHistoricalTime = 5
};
}
