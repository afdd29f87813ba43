#include "Platform/Base/UniqueString.h"

#include <oneapi/tbb/concurrent_unordered_set.h>

#include <functional>
#include <string_view>

namespace Qv {
namespace {
struct Interned final : UniqueString {
  explicit Interned(const std::string& text) : UniqueString(text) {}
  operator std::string_view() const { return name(); }
};
struct Equal {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const { return a == b; }
};
struct Hash {
  using transparent_key_equal = Equal;
  std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using Table = tbb::concurrent_unordered_set<Interned, Hash, Equal>;

// Never destroyed: names are asked for while the process ends.
Table& table() {
  static Table& table = []() -> Table& {
    auto& made = *new Table(4096);
    made.max_load_factor(1);
    return made;
  }();
  return table;
}
}

UniqueString* UniqueString::find(const std::string& text, bool create) {
  Table& all = table();
  auto found = all.find(std::string_view(text));
  if (found == all.end()) {
    if (!create) return nullptr;
    found = all.emplace(text).first;
  }
  return const_cast<Interned*>(&*found);
}
}
