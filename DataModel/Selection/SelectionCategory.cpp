/*
 * Keeps a list of the living categories, which the constructor and destructor maintain, and
 * answers from it with a state listing or a search by prefix. A category has a current state and
 * one for the start of a command; enable changes the first and, on request, the second.
 */
#include "DataModel/Selection/SelectionCategory.h"

#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <boost/algorithm/string/predicate.hpp>
#include <vector>

namespace Qv {
namespace {
std::vector<SelectionCategory*>& instances() {
  // Never destroyed, since the static category below still erases itself from it at exit.
  static auto& categories = *new std::vector<SelectionCategory*>;
  return categories;
}
}

SelectionCategory::SelectionCategory(const std::wstring& userName) : m_userName(userName) {
  instances().push_back(this);
}

SelectionCategory::~SelectionCategory() { std::erase(instances(), this); }

void SelectionCategory::enable(bool on, bool alsoAtCommandStart) {
  m_bEnabled = on;
  if (alsoAtCommandStart) m_bEnabledAtCommandStart = on;
}

std::wstring SelectionCategory::toString() const {
  return formatText(L"%1% %2%", m_userName, m_bEnabled ? L"enabled" : L"disabled");
}

std::wstring SelectionCategory::allStrings() {
  std::wstring lines;
  for (const SelectionCategory* const category : instances()) lines += category->toString() + L"\r\n";
  return lines;
}

SelectionCategory* SelectionCategory::bestMatch(const std::wstring& text) {
  SelectionCategory* match = nullptr;
  for (SelectionCategory* const category : instances()) {
    if (!boost::istarts_with(category->m_userName, text)) continue;
    // A second hit makes the text ambiguous. With "Edges" and "Edge Loops", "edge" gives null and
    // "edges" gives the first.
    if (match) return nullptr;
    match = category;
  }
  return match;
}

SelectionCategory* SelectionCategory::workGeometryCategory() {
  // Built on the first call, so it joins the list, and its name is looked up, only then.
  static SelectionCategory category(
      StringTable::getLocalizedString("QvDataModel", "WorkGeometrySelectionCategory", "Construction Geometry"));
  return &category;
}
}
