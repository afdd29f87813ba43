#pragma once
// The JSON object with which a command returns the properties of a document, an asset or a segment.
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/Json.h"

namespace Qv {
// With the flag /limited it takes only the properties that are named by further flags.
class PropertyReport {
public:
  explicit PropertyReport(const TextCommandParameters& parameters) : m_parameters(parameters) {}

  // `flag` is given where it differs from the key.
  template <class T>
  void add(const char* key, const T& value, const char* flag = nullptr) {
    if (!m_parameters.hasFlag(L"limited") || m_parameters.hasFlag(ToIString(flag ? flag : key))) m_object[key] = value;
  }
  TextCommandResult result() const { return {0, ToIString(m_object.stringify(/*indented*/ false))}; }

private:
  const TextCommandParameters& m_parameters;
  JSONNode m_object;
};
}
