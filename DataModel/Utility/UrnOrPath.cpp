/*
 * Sorts a text once, on construction, into the kinds that the accessors report later, so these
 * only choose between the stored text, a lineage derived from it and a shared empty text.
 */
#include "DataModel/Utility/UrnOrPath.h"

#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
namespace {
const std::wstring& noText() {
  static const std::wstring text;
  return text;
}
}

UrnOrPath::UrnOrPath(const std::wstring& text) : m_value(text) {
  if (text.empty()) return;
  const std::string narrow = ToHString(text);
  m_bVersionUrn = LinkUtility::isVersionURI(narrow);
  m_bLineageId = m_bVersionUrn || LinkUtility::isLineageURI(narrow) || isValidUUID(text);
  // Both flags can be set: a text that starts with a slash stays a path even when one of the tests
  // above matched it.
  m_bPath = !m_bLineageId || text.starts_with(L'/');
}

const std::wstring& UrnOrPath::path() const { return m_bPath ? m_value : noText(); }
const std::wstring& UrnOrPath::versionUrn() const { return m_bVersionUrn ? m_value : noText(); }

std::wstring UrnOrPath::lineageId() const {
  if (m_bVersionUrn) return LinkUtility::versionURItoLineageURI(m_value);
  return m_bLineageId ? m_value : noText();
}
}
