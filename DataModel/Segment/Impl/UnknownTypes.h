#pragma once
// Data that a segment's load leaves out because its type is unknown. The type may belong to a newer version, or its
// class may be gone: a file doesn't tell which. So no save may write the asset, unless RetiredClasses names the type.
#include "Platform/Base/UniqueString.h"

#include <map>
#include <mutex>

namespace Qv {
class Segment;
class Status;

class UnknownTypes {
public:
  explicit UnknownTypes(const Segment* segment) : m_pSegment(segment) {}
  void add(const UniqueString* identifier);  // call this once for each object; any thread may do so
  void report(Status& status);               // adds a warning or an error for each type, and forgets them

private:
  bool isFromOutside() const;
  const Segment* const m_pSegment;
  std::mutex m_mutex;  // guards the objects
  std::map<const UniqueString*, unsigned int> m_objects;
};
}
