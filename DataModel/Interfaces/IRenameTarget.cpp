#include "DataModel/Interfaces/IRenameTarget.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

namespace Qv::DataModel {
QV_IMPLEMENT_INTERFACE(IRenameTarget, "Qv::DataModel::IRenameTarget")

std::wstring IRenameTarget::onGetUniqueName(const std::wstring& name) const {
  constexpr int highestNumber = 8192;
  constexpr std::size_t longestName = 1023;
  constexpr std::size_t shortestSuffix = 4;
  if (isUniqueName(name)) return name;
  const auto usedNames = getAllUsedUniqueNames();
  QV_CHECK(name.size() + shortestSuffix <= longestName, "The name is too long to generate unique name");
  for (int number = 1; number <= highestNumber; ++number) {
    const std::wstring candidate = name + L" (" + std::to_wstring(number) + L")";
    if (candidate.size() > longestName) break;
    if (usedNames ? !usedNames->contains(candidate) : isUniqueName(candidate)) return candidate;
  }
  QV_ALERT("false");
  return formatText(L"%1% (%2%)", name, fromUuid(UuidGenerator::generateRandomUuid()));
}
}
