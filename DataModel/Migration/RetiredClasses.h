#pragma once
// Entity classes that are gone for good.
#include <string>

namespace Qv {
class UniqueString;

// A file with entities of an unknown class may be of a newer version, so no save writes their asset. Once a class is
// named here, its entities are just left out at each load, and the next save drops them. A struct that named values
// hold (Entity::addValue) can't go: nothing tells where its value ends.
class RetiredClasses {
public:
  static void add(const std::string& identifier);  // at start-up, before files are opened
  static bool contains(const UniqueString* identifier);
};
}
