#pragma once
// Builds a JSON text piece by piece.
#include <string>
#include <string_view>

namespace Qv {
class JSONGetStream {
public:
  JSONGetStream() { m_text.reserve(256); }
  const std::string& text() const { return m_text; }
  void addText(std::string_view text) { m_text += text; }
  void addQuotedText(const std::string& text);
  // A separator waits for the next opening text; a closing one drops it.
  void addSeparatorText(std::string_view text) { m_separator = text; }
  void addOpeningText(std::string_view text);  // an object right after another one is joined with it
  void addClosingText(std::string_view text);

private:
  std::string m_text;
  std::string m_separator;
};
}
