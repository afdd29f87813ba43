#pragma once
#include <string>

namespace Qv {
// A named switch of the application's filter menu. The class knows all living categories; they belong to the UI thread.
class SelectionCategory {
public:
  explicit SelectionCategory(const std::wstring& userName);
  ~SelectionCategory();
  SelectionCategory(const SelectionCategory&) = delete;
  SelectionCategory& operator=(const SelectionCategory&) = delete;

  const std::wstring& userName() const { return m_userName; }
  bool isEnabled() const { return m_bEnabled; }
  void enable(bool on, bool alsoAtCommandStart);
  // With true, the category gets the state that it has at the start of a command. With false, it is enabled.
  void setEnableAtCommandStart(bool restore) { m_bEnabled = !restore || m_bEnabledAtCommandStart; }
  std::wstring toString() const;

  static std::wstring allStrings();  // a line for each category
  // The one category whose name begins with the text, in any letter case. Null when there are none or several.
  static SelectionCategory* bestMatch(const std::wstring& text);
  static SelectionCategory* workGeometryCategory();

private:
  const std::wstring m_userName;
  bool m_bEnabled = true;
  bool m_bEnabledAtCommandStart = true;
};
}
