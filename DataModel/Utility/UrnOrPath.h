#pragma once
#include <string>

namespace Qv {
// Names a document by its file or by its cloud identity, which is a lineage URN, a version URN or a bare uuid. Any
// other text counts as a path, and so does an absolute path that contains a URN.
class UrnOrPath {
public:
  UrnOrPath() = default;
  explicit UrnOrPath(const std::wstring& text);

  bool isPath() const { return m_bPath; }
  bool isLineageId() const { return m_bLineageId; }  // a version URN names its lineage too
  bool isVersionUrn() const { return m_bVersionUrn; }
  bool isValid() const { return !m_value.empty(); }
  const std::wstring& value() const { return m_value; }

  // Each is empty when the value is not of that kind.
  const std::wstring& path() const;
  const std::wstring& versionUrn() const;
  std::wstring lineageId() const;

private:
  bool m_bPath = false;
  bool m_bLineageId = false;
  bool m_bVersionUrn = false;
  std::wstring m_value;
};
}
