#pragma once
// The names that the assets of a document take, without regard to letter case. Each stands for a folder of the package.
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace Qv {
class AssetNames {
public:
  void add(const std::wstring& name);
  void remove(const std::wstring& name);  // once for each time that it was added
  bool contains(const std::wstring& name) const;
  std::wstring firstFree(const std::wstring& name) const;  // Body, Body_2, Body_3; Part_7, Part_8

private:
  std::unordered_multiset<std::wstring> m_folders;
  // By the part of a name before its number, a run of numbers that are all taken. Many assets start with the same name.
  mutable std::unordered_map<std::wstring, std::pair<unsigned, unsigned>> m_taken;
};
}
