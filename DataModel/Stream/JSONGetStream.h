#pragma once
// Builds a JSON text piece by piece.
#include <string>

namespace Qv {
class JSONGetStream {
public:
  const std::string& text() const { return m_text; }
  void addText(const std::string& text) { m_text += text; }
  void addQuotedText(const std::string& text);
  // A separator waits for the next opening text; a closing one drops it.
  void addSeparatorText(const std::string& text) { m_separator = text; }
  void addOpeningText(const std::string& text);  // an object right after another one continues that
  void addClosingText(const std::string& text);

private:
  std::string m_text;
  std::string m_separator;
};
}
