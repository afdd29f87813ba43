#include "DataModel/Stream/JSONGetStream.h"

#include "Platform/Streams/Json.h"

namespace Qv {
void JSONGetStream::addQuotedText(const std::string& text) { appendQuotedJSON(text, m_text); }

void JSONGetStream::addOpeningText(std::string_view text) {
  m_text += m_separator;
  m_separator.clear();
  if (text == "{" && m_text.ends_with('}'))
    m_text.back() = ',';
  else
    m_text += text;
}

void JSONGetStream::addClosingText(std::string_view text) {
  m_separator.clear();
  m_text += text;
}
}
