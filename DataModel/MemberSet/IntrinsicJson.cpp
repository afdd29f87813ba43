// The conversion of single values to and from JSON.
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Streams.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <type_traits>

namespace Qv {
namespace {
using boost::uuids::uuid;

// JSON can't represent infinite numbers and NaN, so they become null.
std::string numberText(double number, int digits) {
  if (!std::isfinite(number)) return "null";
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, number, std::chars_format::general, digits).ptr};
}

// Types of up to 32 bits accept all numbers that fit into 32 bits, signed or unsigned, and keep the low bits.
template <class T>
bool readInteger(const JSONRef& json, T& value) {
  if constexpr (std::is_same_v<T, uint64>)
    if (json.get(value)) return true;
  int64 number = 0;
  if (!json.get(number)) return false;
  if (sizeof(T) < sizeof number &&
      (number < std::numeric_limits<int>::min() || number > std::numeric_limits<unsigned>::max()))
    return false;
  value = static_cast<T>(number);
  return true;
}

template <class T>
bool readValue(const JSONRef& json, T& value) {
  if constexpr (std::is_same_v<T, void*>) {
    return false;
  } else if constexpr (std::is_same_v<T, uuid>) {
    std::string text;
    if (!json.get(text) || !(text.empty() || isValidUUID(ToIString(text)))) return false;
    value = fromString(text);
    return true;
  } else if constexpr (std::is_same_v<T, float>) {
    double number = 0;
    if (!json.get(number)) return false;
    value = static_cast<float>(number);
    return std::isfinite(value);
  } else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
    return readInteger(json, value);
  } else {
    return json.get(value);
  }
}

// In a list, null stands for a number that is not finite (see numberText). The result is true when the JSON has such a
// null. Then the value isn't finite either.
template <class T>
bool setNotFinite(T& value, JSONSetStream* stream, const VisitorContext& context) {
  if constexpr (std::is_floating_point_v<T>) {
    IVisitable* const node = context.currentTarget();
    if (!node || node->type() != IVisitable::eNestedMember || static_cast<NestedMember*>(node)->IsPairMember() ||
        !stream->currentJSONRef().isNull())
      return false;
    if (std::isfinite(value)) stream->change([&] { value = std::numeric_limits<T>::quiet_NaN(); });
    return true;
  }
  return false;
}
}

bool IntrinsicMetaTypeBase::doIncludeJSON(void* p, JSONGetStream*, const VisitorContext&) {
  return withValue(m_intrinsic, p, [](const auto& value) {
    using T = std::decay_t<decltype(value)>;
    if constexpr (std::is_arithmetic_v<T>)
      return value != T();
    else if constexpr (requires { value.empty(); })
      return !value.empty();
    else
      return true;
  });
}

void IntrinsicMetaTypeBase::doGetJSON(void* p, JSONGetStream* stream, const VisitorContext&) {
  withValue(m_intrinsic, p, [&](const auto& value) {
    using T = std::decay_t<decltype(value)>;
    if constexpr (std::is_same_v<T, bool>)
      stream->addText(value ? "true" : "false");
    else if constexpr (std::is_floating_point_v<T>)
      stream->addText(numberText(value, std::is_same_v<T, float> ? 9 : 17));
    else if constexpr (std::is_arithmetic_v<T>)
      stream->addText(std::to_string(value));
    else if constexpr (std::is_same_v<T, std::string>)
      stream->addQuotedText(value);
    else if constexpr (std::is_same_v<T, std::wstring>)
      stream->addQuotedText(ToHString(value));
    else if constexpr (std::is_same_v<T, void*>)
      stream->addText("null");  // an address is useless outside the process
    else
      stream->addText('"' + HStringfromUuid(value) + '"');
  });
}

bool IntrinsicMetaTypeBase::acceptsJSON(const JSONRef& json) const {
  switch (m_intrinsic) {
#define X(T, enumerator, text)     \
  case enumerator: {               \
    T value{};                     \
    return readValue(json, value); \
  }
    QV_INTRINSICS(X)
#undef X
  }
  __builtin_unreachable();
}

void IntrinsicMetaTypeBase::doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
  withValue(m_intrinsic, p, [&](auto& value) {
    using T = std::decay_t<decltype(value)>;
    T newValue{};
    if (setNotFinite(value, stream, context) || !readValue(stream->currentJSONRef(), newValue)) return;
    if constexpr (std::is_floating_point_v<T>) {
      if (Utility::essentiallyEqual(value, newValue)) return;
    } else if (value == newValue) {
      return;
    }
    stream->change([&] { value = std::move(newValue); });
  });
}
}
