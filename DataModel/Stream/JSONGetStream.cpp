#include "DataModel/Stream/JSONGetStream.h"

#include <iomanip>
#include <sstream>
#include <utility>

namespace Qv {
void JSONGetStream::addQuotedText(const std::string& text) {
  std::ostringstream quoted;
  quoted << std::quoted(text);
  m_text += quoted.str();
}

void JSONGetStream::addOpeningText(const std::string& text) {
  m_text += std::exchange(m_separator, {});
  if (text == "{" && m_text.ends_with('}'))
    m_text.back() = ',';
  else
    m_text += text;
}

void JSONGetStream::addClosingText(const std::string& text) {
  m_separator.clear();
  m_text += text;
}
}
