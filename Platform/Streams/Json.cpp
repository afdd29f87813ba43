#include "Platform/Streams/Json.h"

#include "Platform/Base/Ascii.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Impl/JsonMembers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <rapidjson/encodedstream.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <string_view>
#include <system_error>

namespace Qv {
namespace rj = rapidjson;

using Value = JSONTree;
struct JSONValue {
  Value root;
  bool valid = true;
};

namespace {
JSONMemory s_memory;                   // has no state
constexpr std::size_t maxDepth = 200;  // parsing, writing and destroying a value call themselves for each level

// The text, with U+FFFD in place of each malformed piece.
std::string validUtf8(const std::string& text) { return isAscii(text) ? text : ToHString(ToIString(text)); }

// Reads numbers and texts in its own way. The parser of the library would change the value of a zero with many digits
// or with a large exponent. It would also keep an escape that stands for half a character, as programs write them for
// file names or for a text that was cut.
class Document : public rj::GenericDocument<rj::UTF8<>, JSONMemory> {
public:
  // False ends the parsing.
  bool StartObject() { return ++m_depth <= maxDepth && GenericDocument::StartObject(); }
  bool StartArray() { return ++m_depth <= maxDepth && GenericDocument::StartArray(); }
  bool EndObject(rj::SizeType members) {
    --m_depth;
    return GenericDocument::EndObject(members);
  }
  bool EndArray(rj::SizeType items) {
    --m_depth;
    return GenericDocument::EndArray(items);
  }

  bool String(const char* text, rj::SizeType length, bool copy) {
    if (isAscii(std::string_view(text, length))) return GenericDocument::String(text, length, copy);
    const std::string valid = validUtf8({text, length});
    return GenericDocument::String(valid.data(), static_cast<rj::SizeType>(valid.size()), /*copy*/ true);
  }
  bool Key(const char* text, rj::SizeType length, bool copy) { return String(text, length, copy); }

  bool RawNumber(const char* text, rj::SizeType length, bool) {
    const std::string_view number(text, length);
    if (std::int64_t value; isRead(number, value)) return Int64(value);
    if (std::uint64_t value; isRead(number, value)) return Uint64(value);
    double value = 0;  // a number that is out of range leaves this 0
    return (isRead(number, value) || isTiny(number)) && Double(value);
  }

private:
  template <class T>
  static bool isRead(std::string_view number, T& value) {
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    return error == std::errc() && end == number.data() + number.size();
  }
  static bool isTiny(std::string_view number) {  // the number is out of range, so it is either tiny or too large
    const std::size_t exponent = number.find_first_of("eE");
    return exponent == number.npos ? number.find("0.") <= 1 : number[exponent + 1] == '-';
  }
  std::size_t m_depth = 0;
};

JSONValue parse(std::string_view text) {
  JSONValue result;
  Document document;
  const auto read = [&](auto&) {
    rj::MemoryStream bytes(text.data(), text.size());
    rj::EncodedInputStream<rj::UTF8<>, rj::MemoryStream> stream(bytes);
    constexpr unsigned flags = rj::kParseNumbersAsStringsFlag;
    rj::Reader reader;
    if (isAscii(text))
      reader.Parse<flags>(stream, document);
    else
      reader.Parse<flags | rj::kParseValidateEncodingFlag>(stream, document);
    result.valid = !reader.HasParseError();
    return result.valid;
  };
  document.Populate(read);
  if (result.valid) result.root = static_cast<Value&>(document);
  return result;
}

std::string write(const Value& value, bool indented) {
  rj::StringBuffer buffer;
  rj::PrettyWriter<rj::StringBuffer> pretty(buffer);
  rj::Writer<rj::StringBuffer> compact(buffer);
  indented ? value.Accept(pretty) : value.Accept(compact);
  return {buffer.GetString(), buffer.GetSize()};
}

Value makeText(const std::string& text) {
  const std::string valid = validUtf8(text);
  return Value(valid.data(), static_cast<rj::SizeType>(valid.size()), s_memory);
}

Value* member(Value& object, std::string_view key) {
  const Value::Member* const found = findMember(object, key);
  return found ? const_cast<Value*>(&found->value) : nullptr;
}

Value* item(Value& parent, unsigned int index) {
  if (parent.IsArray()) return index < parent.Size() ? &parent[index] : nullptr;
  return parent.IsObject() && index < parent.MemberCount() ? &(parent.MemberBegin() + index)->value : nullptr;
}

unsigned int count(const Value& value) {
  return value.IsArray() ? value.Size() : value.IsObject() ? value.MemberCount() : 0;
}

// Objects are equal when they have the same members, in any order. The order is nearly always the same.
bool areEqual(const Value& a, const Value& b) {
  if (a.IsArray() && b.IsArray())
    return std::equal(a.Begin(), a.End(), b.Begin(), b.End(),
                      [](const Value& x, const Value& y) { return areEqual(x, y); });
  if (!a.IsObject() || !b.IsObject()) return a == b;
  if (a.MemberCount() != b.MemberCount()) return false;
  using Member = const Value::Member*;
  std::vector<Member> ofA, ofB;
  for (rj::SizeType i = 0; i < a.MemberCount(); ++i) {
    const Member own = &*(a.MemberBegin() + i), other = &*(b.MemberBegin() + i);
    if (ofA.empty() && textOf(own->name) == textOf(other->name)) {
      if (!areEqual(own->value, other->value)) return false;
      continue;
    }
    ofA.push_back(own);
    ofB.push_back(other);
  }
  const auto byName = [](Member x, Member y) { return textOf(x->name) < textOf(y->name); };
  std::stable_sort(ofA.begin(), ofA.end(), byName);
  std::stable_sort(ofB.begin(), ofB.end(), byName);
  return std::equal(ofA.begin(), ofA.end(), ofB.begin(), [](Member x, Member y) {
    return textOf(x->name) == textOf(y->name) && areEqual(x->value, y->value);
  });
}

template <class Steps>
Value* follow(JSONValue& document, const Steps& path) {
  Value* value = document.valid ? &document.root : nullptr;
  for (const auto& step : path) {
    if (!value) break;
    value = step.byKey ? member(*value, step.key) : item(*value, step.index);
  }
  return value;
}

// Like `follow`, but makes missing members.
template <class Steps>
Value* findOrMake(JSONValue& document, const Steps& path) {
  document.valid = true;
  Value* value = &document.root;
  for (const auto& step : path) {
    Value& parent = *value;
    if (step.byKey && parent.IsNull()) parent.SetObject();
    value = step.byKey ? member(parent, step.key) : item(parent, step.index);
    if (!value && step.byKey && parent.IsObject()) value = &addMember(parent, makeText(step.key));
    if (!value) return nullptr;
  }
  return value;
}

std::size_t depth(const Value& value) {
  std::size_t deepest = 0;
  if (value.IsObject())
    for (const auto& member : value.GetObject()) deepest = std::max(deepest, depth(member.value));
  if (value.IsArray())
    for (const Value& item : value.GetArray()) deepest = std::max(deepest, depth(item));
  return deepest + (value.IsObject() || value.IsArray());
}

// Sets the value. One that the parser here could not read again is refused, so that it gets into no file.
template <class Steps>
void assign(JSONValue* document, const Steps& path, Value value) {
  if (!QV_CHECK(path.size() + depth(value) <= maxDepth, "The JSON is nested too deeply")) return;
  Value* target = document ? findOrMake(*document, path) : nullptr;
  if (QV_CHECK(target)) *target = value;  // moves the value
}
}

void appendQuotedJSON(const std::string& given, std::string& json) {
  std::string mended;
  const std::string& text = isAscii(given) ? given : mended = validUtf8(given);
  json += '"';
  auto begin = text.begin();
  for (auto at = begin; at != text.end(); ++at) {
    const char c = *at;
    const bool isControl = static_cast<unsigned char>(c) < 0x20;
    if (!isControl && c != '"' && c != '\\') continue;
    json.append(begin, at);  // much faster than one by one
    begin = at + 1;
    if (isControl)
      json += {'\\', 'u', '0', '0', c < 0x10 ? '0' : '1', "0123456789abcdef"[c & 0xF]};
    else
      json += {'\\', c};
  }
  json.append(begin, text.end()) += '"';
}

auto* JSONRef::find() const {
  return m_document ? follow(*m_document, m_path) : static_cast<const Value*>(m_pinnedValue);
}

JSONRef JSONRef::pinned() const {
  if (!m_document) return *this;
  if (m_path.empty()) return {find(), nullptr};
  JSONRef parent = *this;
  parent.m_path.pop_back();
  const Step& last = m_path.back();
  return last.byKey ? parent.pinned()[last.key] : parent.pinned()[last.index];
}

bool JSONRef::isValid() const { return find() != nullptr; }
bool JSONRef::isNull() const { return find() && find()->IsNull(); }
bool JSONRef::isInteger() const { return find() && (find()->IsInt64() || find()->IsUint64()); }
bool JSONRef::isArray() const { return find() && find()->IsArray(); }
bool JSONRef::isObject() const { return find() && find()->IsObject(); }

std::string JSONRef::name() const {
  if (m_pinnedKey) return std::string(textOf(*static_cast<const Value*>(m_pinnedKey)));
  if (m_path.empty()) return {};
  if (m_path.back().byKey) return m_path.back().key;
  const std::vector<Step> above(m_path.begin(), m_path.end() - 1);
  const Value* parent = follow(*m_document, above);
  const unsigned int index = m_path.back().index;
  if (!parent || !parent->IsObject() || index >= parent->MemberCount()) return {};
  return std::string(textOf((parent->MemberBegin() + index)->name));
}

bool JSONRef::exists(const std::string& key) const { return (*this)[key].isValid(); }

JSONRef JSONRef::operator[](const std::string& key) const {
  if (!m_document) {
    const Value::Member* const found = find() ? findMember(*find(), validUtf8(key)) : nullptr;
    if (!found) return {nullptr, nullptr};
    return {&found->value, &found->name};
  }
  JSONRef ref = *this;
  ref.m_path.push_back({validUtf8(key), 0, true});  // the same key as an assignment uses
  return ref;
}
JSONRef JSONRef::operator[](unsigned int index) const {
  if (!m_document) {
    if (index >= size()) return {nullptr, nullptr};
    if (isArray()) return {&(*find())[index], nullptr};
    const auto member = find()->MemberBegin() + index;
    return {&member->value, &member->name};
  }
  JSONRef ref = *this;
  ref.m_path.push_back({{}, index, false});
  return ref;
}

unsigned int JSONRef::size() const {
  const Value* value = find();
  return value ? count(*value) : 0;
}

bool JSONRef::get(bool& result) const {
  const Value* value = find();
  if (!value || !value->IsBool()) return false;
  result = value->GetBool();
  return true;
}
bool JSONRef::get(double& result) const {
  const Value* value = find();
  if (!value || !value->IsNumber()) return false;
  result = value->GetDouble();
  return true;
}
bool JSONRef::get(long long& result) const {
  const Value* value = find();
  if (!value || !value->IsNumber()) return false;
  if (value->IsInt64()) {
    result = value->GetInt64();
    return true;
  }
  const double number = value->GetDouble();  // the number was written with a point or an exponent, or it is too large
  if (number != std::floor(number) || std::fabs(number) >= 0x1p63) return false;
  result = static_cast<long long>(number);
  return true;
}
bool JSONRef::get(unsigned long long& result) const {
  const Value* value = find();
  if (!value || !value->IsNumber()) return false;
  if (value->IsUint64()) {
    result = value->GetUint64();
    return true;
  }
  const double number = value->GetDouble();
  if (number != std::floor(number) || number < 0 || number >= 0x1p64) return false;
  result = static_cast<unsigned long long>(number);
  return true;
}
bool JSONRef::get(int& result) const {
  long long number = 0;
  if (!get(number) || number != static_cast<int>(number)) return false;
  result = static_cast<int>(number);
  return true;
}
bool JSONRef::get(std::string& result) const {
  const Value* value = find();
  if (!value || !value->IsString()) return false;
  result = textOf(*value);
  return true;
}
bool JSONRef::get(std::wstring& result) const {
  std::string text;
  if (!get(text)) return false;
  result = ToIString(text);
  return true;
}
std::string JSONRef::asHString(const std::string& otherwise) const {
  std::string text;
  return get(text) ? text : otherwise;
}
std::wstring JSONRef::asIString(const std::wstring& otherwise) const {
  std::wstring text;
  return get(text) ? text : otherwise;
}

#define X(T)                                  \
  JSONRef& JSONRef::operator=(T value) {      \
    assign(m_document, m_path, Value(value)); \
    return *this;                             \
  }
X(bool)
X(int)
X(unsigned)
#undef X
JSONRef& JSONRef::operator=(long value) { return *this = static_cast<long long>(value); }
JSONRef& JSONRef::operator=(unsigned long value) { return *this = static_cast<unsigned long long>(value); }
JSONRef& JSONRef::operator=(long long value) {
  assign(m_document, m_path, Value(std::int64_t{value}));
  return *this;
}
JSONRef& JSONRef::operator=(unsigned long long value) {
  assign(m_document, m_path, Value(std::uint64_t{value}));
  return *this;
}
JSONRef& JSONRef::operator=(double value) {
  assign(m_document, m_path, std::isfinite(value) ? Value(value) : Value());
  return *this;
}
JSONRef& JSONRef::operator=(const std::string& text) {
  assign(m_document, m_path, makeText(text));
  return *this;
}
JSONRef& JSONRef::operator=(const std::wstring& text) { return *this = ToHString(text); }
JSONRef& JSONRef::operator=(const char* text) { return *this = std::string(text ? text : ""); }
JSONRef& JSONRef::operator=(const wchar_t* text) { return *this = std::wstring(text ? text : L""); }
JSONRef& JSONRef::operator=(const JSONNode& node) {
  // The value is copied first, since the node may be part of this one.
  assign(m_document, m_path, Value(node.m_value->root, s_memory));
  return *this;
}

std::string JSONRef::stringify(bool indented) const {
  const Value* value = find();
  return value ? write(*value, indented) : std::string();
}

JSONNode::JSONNode(const std::string& text) : m_value(new JSONValue(parse(text))) {}
JSONNode::JSONNode(const JSONNode& other)
    : m_value(new JSONValue{Value(other.m_value->root, s_memory), other.m_value->valid}) {}
JSONNode::JSONNode(JSONNode&&) noexcept = default;
JSONNode& JSONNode::operator=(JSONNode other) noexcept {
  m_value.swap(other.m_value);
  return *this;
}
JSONNode::~JSONNode() = default;

bool JSONNode::isValid() const { return m_value->valid; }
void JSONNode::reset(const std::string& text) { *m_value = parse(text); }
bool JSONNode::operator==(const JSONNode& other) const {
  return this == &other || (m_value->valid == other.m_value->valid && areEqual(m_value->root, other.m_value->root));
}
std::string JSONNode::stringify(bool indented) const { return JSONRef(m_value.get()).stringify(indented); }
JSONRef JSONNode::ref() { return JSONRef(m_value.get()); }
bool JSONNode::exists(const std::string& key) const { return (*this)[key].isValid(); }
JSONRef JSONNode::operator[](const std::string& key) const { return JSONRef(m_value.get())[key]; }
JSONRef JSONNode::operator[](unsigned int index) const { return JSONRef(m_value.get())[index]; }
unsigned int JSONNode::objectSize() const { return count(m_value->root); }
unsigned int JSONNode::arraySize() const { return count(m_value->root); }
JSONRef JSONNode::objectItem(unsigned int index) const { return (*this)[index]; }
void JSONNode::makeEmptyArray() { reset("[]"); }

JSONRef JSONNode::append() {
  Value& root = m_value->root;
  if (!root.IsArray() && QV_CHECK(count(root) == 0)) makeEmptyArray();
  if (root.IsArray()) root.PushBack(Value(), s_memory);
  return (*this)[root.IsArray() ? root.Size() - 1 : ~0u];
}

void JSONNode::merge(const JSONNode& object) {
  if (!QV_CHECK(object.m_value->root.IsObject()) || &object == this) return;
  for (const auto& member : object.m_value->root.GetObject())
    assign(m_value.get(), (*this)[std::string(textOf(member.name))].m_path, Value(member.value, s_memory));
}

bool JSONNode::remove(const std::string& key) { return eraseMembers(m_value->root, validUtf8(key)); }

JSONRef JSONNode::memberNoCase(const std::string& key) const {
  const auto lower = [](std::string_view text) {
    std::string result(text);
    for (char& c : result)
      if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return result;
  };
  const std::string wanted = lower(key);
  for (unsigned int i = 0; m_value->root.IsObject() && i < m_value->root.MemberCount(); ++i)
    if (lower(textOf((m_value->root.MemberBegin() + i)->name)) == wanted) return (*this)[i];
  return (*this)[key];
}
}
