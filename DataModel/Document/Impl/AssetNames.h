#pragma once
// The names that the assets of a document use. Each is also the name of a folder in the package. Letter case doesn't
// matter.
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace Qv {
class AssetNames {
public:
  void add(const std::wstring& name);
  void remove(const std::wstring& name);  // if a name was added several times, it must be removed as often
  bool contains(const std::wstring& name) const;
  // Returns, for example, Body, Body_2, Body_3, or Part_7, Part_8.
  std::wstring firstFree(const std::wstring& name) const;

private:
  std::unordered_multiset<std::wstring> m_folders;
  // For each text before a number: a range of numbers that are all taken. This saves time, since many assets have the
  // same name with different numbers.
  mutable std::unordered_map<std::wstring, std::pair<unsigned, unsigned>> m_taken;
};
}
