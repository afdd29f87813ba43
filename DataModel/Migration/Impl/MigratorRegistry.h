#pragma once
// The factories of one kind of migrators, by name. They are registered before documents are opened, and then read
// without a lock.
#include <string>
#include <unordered_map>

namespace Qv {
template <class Family>
class MigratorRegistry {
public:
  using Factory = Family* (*)();
  static void add(const std::string& name, Factory factory) { registry().emplace(name, factory); }
  static Family* create(const std::string& name) {
    const auto found = registry().find(name);
    return found == registry().end() ? nullptr : found->second();
  }

private:
  static std::unordered_map<std::string, Factory>& registry() {
    static auto& factories = *new std::unordered_map<std::string, Factory>;
    return factories;
  }
};
}
