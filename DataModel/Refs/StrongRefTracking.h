#pragma once
// A debugging aid: alerts whenever a strong reference takes or gives up a count on one of the named entities.
#include <string>

namespace Qv {
class RefCounted;

class StrongRefTracking {
public:
  // Called before each change of a count. While tracking is off, this costs only one test.
  static void handleTarget(const RefCounted* target) {
    if (s_bTracking) checkTarget(target);
  }

  // With the id -1 every entity of the class is tracked, with an empty name the class doesn't matter. One of the two
  // must be given.
  static void start(long long entityId, const std::string& metaTypeName);
  static void stop();  // keeps the entries for the next start
  static void remove(long long entityId, const std::string& metaTypeName);
  static void removeAll();

private:
  static void checkTarget(const RefCounted* target);
  static constinit bool s_bTracking;
};
}
