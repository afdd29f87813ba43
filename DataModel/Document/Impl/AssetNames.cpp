#include "DataModel/Document/Impl/AssetNames.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// The form of the name for comparisons. It has no suffix for the active asset's folder.
std::wstring folder(std::wstring name) {
  if (name.ends_with(Asset::activeSuffix())) name.resize(name.size() - Asset::activeSuffix().size());
  return foldedCase(std::move(name));
}

// Splits a name at the last underscore into the text and the number after it. If there is no number, the whole text
// belongs to the name, and the number is 1.
std::pair<std::wstring, unsigned> split(const std::wstring& name) {
  const auto underscore = name.rfind(L'_');
  if (underscore != std::wstring::npos) try {
      return {name.substr(0, underscore + 1), Utility::toUnsigned(ToHString(name.substr(underscore + 1)))};
    } catch (const std::exception&) {}
  return {name + L'_', 1};
}
}

void AssetNames::add(const std::wstring& name) { m_folders.insert(folder(name)); }

void AssetNames::remove(const std::wstring& name) {
  if (const auto found = m_folders.find(folder(name)); found != m_folders.end()) m_folders.erase(found);
  m_taken.erase(foldedCase(split(name).first));
}

bool AssetNames::contains(const std::wstring& name) const { return m_folders.count(folder(name)) != 0; }

std::wstring AssetNames::firstFree(const std::wstring& name) const {
  if (!contains(name)) return name;
  const auto [start, number] = split(name);
  const unsigned next = number + 1;
  auto& [from, to] = m_taken[foldedCase(start)];
  if (next < from || next > to) from = to = next;
  for (;; ++to) {
    const std::string digits = std::to_string(to);
    std::wstring numbered = start + std::wstring(digits.begin(), digits.end());
    if (!contains(numbered)) return numbered;
  }
}
}
