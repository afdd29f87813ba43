#pragma once
// What a segment's load leaves out because its type is unknown. A file of a newer version looks like one with a class
// that is gone, so no save may write the asset, unless RetiredClasses names it.
#include "Platform/Base/UniqueString.h"

#include <map>
#include <mutex>

namespace Qv {
class Segment;
class Status;

class UnknownTypes {
public:
  explicit UnknownTypes(const Segment* segment) : m_pSegment(segment) {}
  void add(const UniqueString* identifier);  // once for each object; on any thread
  void report(Status& status);               // each type, with a warning or an error; forgets them

private:
  bool isFromOutside() const;
  const Segment* const m_pSegment;
  std::mutex m_mutex;  // guards the one below
  std::map<const UniqueString*, unsigned int> m_objects;
};
}
