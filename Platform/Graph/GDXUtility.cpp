#include "Platform/Graph/Graph.h"

namespace Qv {
const std::wstring& GDXUtility::getAsSavedStr() {
  static const auto& text = *new std::wstring(L"AS_SAVED");
  return text;
}
const std::wstring& GDXUtility::getWorkingStr() {
  static const auto& text = *new std::wstring(L"WORKING");
  return text;
}
const std::wstring& GDXUtility::getLatestStr() {
  static const auto& text = *new std::wstring(L"LATEST");
  return text;
}

std::wstring GDXUtility::getCompositionStr(std::optional<eComposition> composition) {
  if (composition == eComposition::eAsSaved) return getAsSavedStr();
  if (composition == eComposition::eWorking) return getWorkingStr();
  if (composition == eComposition::eLatest) return getLatestStr();
  return {};
}

// Turns a version URN into that of its lineage: drops what follows the "?", and replaces the marks of a version. A text
// without a "?", or with several, stays as it is.
std::string GDXUtility::lineageOf(const std::string& urn) {
  static constexpr std::string_view c_version = "fs.file:vf.", c_lineage = "dm.lineage:";
  const std::size_t mark = urn.find('?');
  if (mark == urn.npos || urn.find('?', mark + 1) != urn.npos) return urn;
  std::string lineage = urn.substr(0, mark);
  for (std::size_t at = 0; (at = lineage.find(c_version, at)) != lineage.npos; at += c_lineage.size())
    lineage.replace(at, c_version.size(), c_lineage);
  return lineage;
}

// Each thread has its own scopes, since workers open documents side by side.
static thread_local const ContextRGNodeForDocumentOpen* t_innermost = nullptr;
ContextRGNodeForDocumentOpen::ContextRGNodeForDocumentOpen(const std::shared_ptr<DocumentNode>& node)
    : m_node(node), m_outer(t_innermost) {
  t_innermost = this;
}
ContextRGNodeForDocumentOpen::~ContextRGNodeForDocumentOpen() { t_innermost = m_outer; }
std::shared_ptr<DocumentNode> ContextRGNodeForDocumentOpen::get() {
  return t_innermost ? t_innermost->m_node : nullptr;
}
}
