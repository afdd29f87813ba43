#pragma once
// Entity classes that are gone for good.
#include <string>

namespace Qv {
class UniqueString;

// No save writes an asset with entities of an unknown class, since the file may be of a newer version. When a class is
// named here, its entities are left out at each load instead, and the next save drops them. A struct that named values
// hold (Entity::addValue) can't go, since nothing tells where its value ends.
class RetiredClasses {
public:
  static void add(const std::string& identifier);  // call this at start-up, before files are opened
  static bool contains(const UniqueString* identifier);
};
}
