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
  // A separator is written only before the next opening text; a closing text drops it.
  void addSeparatorText(std::string_view text) { m_separator = text; }
  void addOpeningText(std::string_view text);  // a "{" right behind a "}" continues that object
  void addClosingText(std::string_view text);

private:
  std::string m_text;
  std::string m_separator;
};
}
