#include "DataModel/Migration/RetiredClasses.h"

#include "Platform/Base/UniqueString.h"

#include <mutex>
#include <set>

namespace Qv {
namespace {
struct Retired {
  std::mutex mutex;  // guards the classes
  std::set<const UniqueString*> classes;
};

Retired& retired() {
  static auto& retired = *new Retired;
  return retired;
}
}

void RetiredClasses::add(const std::string& identifier) {
  const std::lock_guard lock(retired().mutex);
  retired().classes.insert(UniqueString::find(identifier, /*create*/ true));
}

bool RetiredClasses::contains(const UniqueString* identifier) {
  const std::lock_guard lock(retired().mutex);
  return retired().classes.contains(identifier);
}
}
