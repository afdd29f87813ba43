#pragma once
// A debugging aid: alerts whenever a strong reference takes or gives up a count on one of the named entities.
#include <string>

namespace Qv {
class RefCounted;

class StrongRefTracking {
public:
  // Called before each change of a count; one test while tracking is off.
  static void handleTarget(const RefCounted* target) {
    if (s_bTracking) checkTarget(target);
  }

  // The id -1 names any entity, an empty meta type name any class; never both.
  static void start(long long entityId, const std::string& metaTypeName);
  static void stop();  // the entries stay and are looked at again after the next start
  static void remove(long long entityId, const std::string& metaTypeName);
  static void removeAll();

private:
  static void checkTarget(const RefCounted* target);
  static constinit bool s_bTracking;
};
}
