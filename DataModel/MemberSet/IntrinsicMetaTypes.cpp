#include "DataModel/MemberSet/IntrinsicMetaTypes.h"

#include "DataModel/Stream/XmlBulkStream.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"
#include "Platform/Streams/XmlTexts.h"

#include <functional>
#include <limits>
#include <sstream>
#include <type_traits>

namespace Qv {
namespace {
using boost::uuids::uuid;

template <class T>
struct Traits;  // has the kind of T, its name in the identifier, and the text of a value
#define X(T, enumerator, text)                                      \
  template <>                                                       \
  struct Traits<T> {                                                \
    static constexpr auto kind = IntrinsicMetaTypeBase::enumerator; \
    static constexpr const char* name = text;                       \
  };
QV_INTRINSICS(X)
#undef X

template <class T>
constexpr bool isArithmetic = std::is_arithmetic_v<T>;

template <class T>
void readValue(T& value, const IBinaryReadStream* stream) {
  if constexpr (isArithmetic<T>) {
    stream->read(value);
  } else if constexpr (std::is_same_v<T, void*>) {
    uint64 address = 0;
    stream->read(address);
    value = reinterpret_cast<void*>(address);
  } else if constexpr (std::is_same_v<T, uuid>) {
    std::wstring text;
    Qv::read(stream, text);
    value = fromString(text);
  } else {
    Qv::read(stream, value);
  }
}

template <class T>
void writeValue(const T& value, IBinaryWriteStream* stream) {
  if constexpr (isArithmetic<T>)
    stream->write(value);
  else if constexpr (std::is_same_v<T, void*>)
    stream->write(static_cast<uint64>(reinterpret_cast<std::uintptr_t>(value)));
  else if constexpr (std::is_same_v<T, uuid>)
    Qv::write(stream, fromUuid(value));
  else
    Qv::write(stream, value);
}

template <class T>
std::string valueToText(const T& value) {
  if constexpr (isArithmetic<T>)
    return numberToText(value);
  else if constexpr (std::is_same_v<T, void*>)
    return numberToText(uint64{reinterpret_cast<std::uintptr_t>(value)});
  else if constexpr (std::is_same_v<T, uuid>)
    return HStringfromUuid(value);
  else if constexpr (std::is_same_v<T, std::wstring>)
    return ToHString(value);
  else
    return value;
}

template <class T>
void valueFromText(T& value, std::string text) {
  if constexpr (isArithmetic<T>) {
    if (!numberFromText(text, value)) throwCorrupt("number");
  } else if constexpr (std::is_same_v<T, void*>) {
    uint64 address = 0;
    valueFromText(address, std::move(text));
    value = reinterpret_cast<void*>(address);
  } else if constexpr (std::is_same_v<T, uuid>) {
    value = fromString(text);
  } else if constexpr (std::is_same_v<T, std::wstring>) {
    value = ToIString(text);
  } else {
    value = std::move(text);
  }
}
}

void IntrinsicMetaTypeBase::read(EIntrinsic kind, void* p, const IBinaryReadStream* stream) {
  withValue(kind, p, [&](auto& value) { readValue(value, stream); });
}

void IntrinsicMetaTypeBase::write(EIntrinsic kind, const void* p, IBinaryWriteStream* stream) {
  withValue(kind, const_cast<void*>(p), [&](const auto& value) { writeValue(value, stream); });
}

void IntrinsicMetaTypeBase::readNumbers(EIntrinsic kind, void* p, std::uint64_t count,
                                        const IBinaryReadStream* stream) {
  withValue(kind, p, [&](auto& first) {
    if constexpr (isArithmetic<std::decay_t<decltype(first)>>) stream->read(&first, static_cast<unsigned int>(count));
  });
}

void IntrinsicMetaTypeBase::writeNumbers(EIntrinsic kind, const void* p, std::uint64_t count,
                                         IBinaryWriteStream* stream) {
  withValue(kind, const_cast<void*>(p), [&](const auto& first) {
    if constexpr (isArithmetic<std::decay_t<decltype(first)>>) stream->write(&first, static_cast<unsigned int>(count));
  });
}

std::string IntrinsicMetaTypeBase::toText(EIntrinsic kind, const void* p) {
  return withValue(kind, const_cast<void*>(p), [&](const auto& value) { return valueToText(value); });
}

void IntrinsicMetaTypeBase::fromText(EIntrinsic kind, void* p, const std::string& text) {
  withValue(kind, p, [&](auto& value) { valueFromText(value, text); });
}

template <class T>
IntrinsicMetaType<T>* IntrinsicMetaType<T>::get() {
  static IntrinsicMetaType instance;
  return &instance;
}

// The identifier for untyped pointers has no suffix.
template <class T>
IntrinsicMetaType<T>::IntrinsicMetaType()
    : IntrinsicMetaTypeBase(
          UniqueString::find("IntrinsicMetaType" + std::string(Traits<T>::name), true),
          std::is_same_v<T, void*> ? "IntrinsicVoidPtrMetaType" : "IntrinsicMetaType" + std::string(Traits<T>::name), 0,
          Traits<T>::kind) {}

template <class T>
bool IntrinsicMetaType<T>::equals(const void* a, const void* b, const VisitorContext&) {
  return *static_cast<T const*>(a) == *static_cast<T const*>(b);
}

template <class T>
bool IntrinsicMetaType<T>::less(const void* a, const void* b, const VisitorContext&) {
  if constexpr (std::is_pointer_v<T>)
    return std::less<T>()(*static_cast<T const*>(a), *static_cast<T const*>(b));
  else
    return *static_cast<const T*>(a) < *static_cast<const T*>(b);
}

template <class T>
void IntrinsicMetaType<T>::copy(const void* source, void* target, const VisitorContext&) {
  *static_cast<T*>(target) = *static_cast<T const*>(source);
}

template <class T>
void IntrinsicMetaType<T>::restore(void* target, const void* source, const VisitorContext& context) {
  copy(source, target, context);
}

template <class T>
void* IntrinsicMetaType<T>::doConstruct() {
  return new T();
}

template <class T>
void* IntrinsicMetaType<T>::doConstruct(void* p, const VisitorContext&) {
  if constexpr (std::is_same_v<T, uuid>)
    return new (p) uuid{};
  else
    return new (p) T;
}

template <class T>
void IntrinsicMetaType<T>::doDestruct(void* p) {
  delete static_cast<T*>(p);
}

template <class T>
void IntrinsicMetaType<T>::doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  T& value = *static_cast<T*>(p);
  if (const IBinaryReadStream* const binaryStream = binary(stream))
    readValue(value, binaryStream);
  else if (const XmlBulkStream* const xmlStream = xml(stream))
    valueFromText(value, xmlStream->readText(context));
}

template <class T>
void IntrinsicMetaType<T>::doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  const T& value = *static_cast<T const*>(p);
  if (IBinaryWriteStream* const binaryStream = binary(stream))
    writeValue(value, binaryStream);
  else if (XmlBulkStream* const xmlStream = xml(stream))
    xmlStream->writeText(context, valueToText(value));
}

template <class T>
std::wstring IntrinsicMetaType<T>::doToString(const void* p, const VisitorContext&) {
  const T& value = *static_cast<T const*>(p);
  if constexpr (isArithmetic<T>) {
    std::wostringstream text;
    text.imbue(std::locale::classic());
    text << "type: " << Traits<T>::name << " value: ";
    if constexpr (std::is_same_v<T, unsigned char>)
      text << static_cast<int>(value);
    else
      text << value;
    return text.str();
  } else if constexpr (std::is_same_v<T, std::string>) {
    return L"type: HString value: " + ToIString(value);
  } else if constexpr (std::is_same_v<T, std::wstring>) {
    return L"type IString value: " + value;
  } else if constexpr (std::is_same_v<T, uuid>) {
    return L"type Uuid value: " + fromUuid(value);
  } else {
    return L"type void* value: " + std::to_wstring(reinterpret_cast<std::uintptr_t>(value));
  }
}

#define X(T, enumerator, text) template class IntrinsicMetaType<T>;
QV_INTRINSICS(X)
#undef X
}
