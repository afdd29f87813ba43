#include "Platform/Streams/Xml.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/XmlNames.h"
#include "Platform/Streams/XmlTexts.h"
#include "Platform/Streams/Zip/File.h"

#include <pugixml.hpp>

namespace Qv {
namespace {
// Elements that are not attached lie below the document's first child, whose name no file can hold.
constexpr const char* kUnattached = " ";

bool isElement(pugi::xml_node node) { return node.type() == pugi::node_element; }

pugi::xml_node elementFrom(pugi::xml_node node) {
  while (node && !isElement(node)) node = node.next_sibling();
  return node;
}

pugi::xml_node unattached(pugi::xml_node node) { return node.root().first_child(); }

template <class Target>
void setValue(Target target, const std::string& text) {
  isXmlText(text) ? target.set_value(text.c_str()) : target.set_value(toXmlText(text).c_str());
}

struct TextWriter : pugi::xml_writer {
  std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
  void write(const void* bytes, std::size_t count) override { text.append(static_cast<const char*>(bytes), count); }
};
}

XMLString::XMLString(const wchar_t* text) : XMLString(std::wstring(text)) {}
XMLString::XMLString(const std::wstring& text) : m_wide(text), m_narrow(ToHString(text)) {}

// ---- attributes ----

XMLAttributeProxy::XMLAttributeProxy(pugi::xml_node_struct* node, const XMLString& name)
    : m_node(node), m_attribute(nullptr) {
  const bool plain = isSimpleXmlName(name.narrow()) || isPlainXmlName(name.wide());
  std::string encoded = plain ? std::string() : ToHString(xmlName(name.wide()));
  const char* key = plain ? name.narrow().c_str() : encoded.c_str();
  m_attribute = pugi::xml_node(node).attribute(key).internal_object();
  if (!m_attribute) m_name = key;
}

bool XMLAttributeProxy::exists() const { return m_attribute != nullptr; }
const char* XMLAttributeProxy::value() const { return pugi::xml_attribute(m_attribute).value(); }
std::string XMLAttributeProxy::asHStr() const { return fromXmlText(value()); }
std::wstring XMLAttributeProxy::asStr() const { return ToIString(asHStr()); }
boost::uuids::uuid XMLAttributeProxy::asUuid() const { return fromString(asHStr()); }

namespace {
[[noreturn]] void throwUnreadable(pugi::xml_attribute attribute) {
  throw Exception(formatText(L"The value \"%1%\" of the XML attribute \"%2%\" cannot be read.", attribute.value(),
                             attribute.name()),
                  "Invalid value");
}
}

template <class T>
T XMLAttributeProxy::number() const {
  T number{};
  if (m_attribute && !numberFromText(value(), number)) throwUnreadable(pugi::xml_attribute(m_attribute));
  return number;
}

bool XMLAttributeProxy::asBool() const { return number<bool>(); }
char XMLAttributeProxy::asInt8() const { return number<char>(); }
short XMLAttributeProxy::asInt16() const { return number<short>(); }
int XMLAttributeProxy::asInt32() const { return number<int>(); }
long long XMLAttributeProxy::asInt64() const { return number<long long>(); }
unsigned char XMLAttributeProxy::asUint8() const { return number<unsigned char>(); }
unsigned short XMLAttributeProxy::asUint16() const { return number<unsigned short>(); }
unsigned int XMLAttributeProxy::asUint32() const { return number<unsigned int>(); }
unsigned long long XMLAttributeProxy::asUint64() const { return number<unsigned long long>(); }
float XMLAttributeProxy::asFloat() const { return number<float>(); }
double XMLAttributeProxy::asDouble() const { return number<double>(); }

XMLAttributeProxy& XMLAttributeProxy::assign(const std::string& value) {
  pugi::xml_node node(m_node);
  if (!m_attribute && !m_name.empty()) {
    pugi::xml_attribute attribute = node.attribute(m_name.c_str());  // another proxy may have made it
    if (!attribute) attribute = node.append_attribute(m_name.c_str());
    m_attribute = attribute.internal_object();
  }
  setValue(pugi::xml_attribute(m_attribute), value);
  return *this;
}

#define X(T) \
  XMLAttributeProxy& XMLAttributeProxy::operator=(T value) { return assign(numberToText(value)); }
QV_STREAM_TYPES(X)
#undef X
XMLAttributeProxy& XMLAttributeProxy::operator=(long value) { return *this = static_cast<long long>(value); }
XMLAttributeProxy& XMLAttributeProxy::operator=(unsigned long value) {
  return *this = static_cast<unsigned long long>(value);
}
XMLAttributeProxy& XMLAttributeProxy::operator=(const char* text) { return assign(text); }
XMLAttributeProxy& XMLAttributeProxy::operator=(const wchar_t* text) { return assign(ToHString(text)); }
XMLAttributeProxy& XMLAttributeProxy::operator=(const std::string& text) { return assign(text); }
XMLAttributeProxy& XMLAttributeProxy::operator=(const std::wstring& text) { return assign(ToHString(text)); }
XMLAttributeProxy& XMLAttributeProxy::operator=(const XMLString& text) { return assign(text.narrow()); }
XMLAttributeProxy& XMLAttributeProxy::operator=(const boost::uuids::uuid& uuid) {
  return assign(HStringfromUuid(uuid));
}

XMLAttributeIndex::XMLAttributeIndex(const XMLNode& node)
    : m_first(pugi::xml_node(node.m_node).first_attribute().internal_object()), m_next(m_first) {}

unsigned int XMLAttributeIndex::size() const {
  unsigned int count = 0;
  for (pugi::xml_attribute each(m_first); each; each = each.next_attribute()) ++count;
  return count;
}

pugi::xml_attribute_struct* XMLAttributeIndex::search(const std::string& name) {
  constexpr int kFew = 16;
  if (m_byName.empty()) {
    int looks = 0;
    pugi::xml_attribute each(m_first);
    for (; each && looks < kFew && name != each.name(); each = each.next_attribute()) ++looks;
    if (looks < kFew) return each.internal_object();
    for (each = pugi::xml_attribute(m_first); each; each = each.next_attribute())
      m_byName.emplace(each.name(), each.internal_object());
  }
  const auto known = m_byName.find(name);
  return known == m_byName.end() ? nullptr : known->second;
}

bool XMLAttributeIndex::find(const std::string& name, std::string& value) {
  pugi::xml_attribute found(m_next);
  if (name != found.name()) found = pugi::xml_attribute(search(name));
  if (!found) return false;
  m_next = found.next_attribute().internal_object();
  value = fromXmlText(found.value());
  return true;
}

// ---- elements ----

bool XMLNode::exists() const { return m_node != nullptr; }
XMLString XMLNode::key() const { return ToIString(pugi::xml_node(m_node).name()); }

bool XMLNode::isNamed(const std::string& name) const { return name == pugi::xml_node(m_node).name(); }

std::wstring XMLNode::text() const { return ToIString(narrowText()); }
std::string XMLNode::narrowText() const {
  std::string text;
  for (pugi::xml_node child : pugi::xml_node(m_node))
    if (child.type() == pugi::node_pcdata || child.type() == pugi::node_cdata) text += child.value();
  return fromXmlText(std::move(text));
}

unsigned int XMLNode::childNodes() const {
  unsigned int count = 0;
  for (pugi::xml_node child : pugi::xml_node(m_node)) count += isElement(child);
  return count;
}
XMLNode XMLNode::child(unsigned int index) const {
  pugi::xml_node child = elementFrom(pugi::xml_node(m_node).first_child());
  for (; child && index; --index) child = elementFrom(child.next_sibling());
  return XMLNode(child.internal_object());
}
XMLNode XMLNode::child(const XMLString& name) const {
  return XMLNode(pugi::xml_node(m_node).child(name.narrow().c_str()).internal_object());
}
std::vector<XMLNode> XMLNode::getChildren() const {
  std::vector<XMLNode> children;
  for (pugi::xml_node child : pugi::xml_node(m_node))
    if (isElement(child)) children.push_back(XMLNode(child.internal_object()));
  return children;
}

XMLNode XMLNode::nextSibling() const {
  const pugi::xml_node node(m_node), parent = node.parent();
  if (!isElement(parent) || *parent.name() == *kUnattached) return {};  // the root, or not attached
  return XMLNode(elementFrom(node.next_sibling()).internal_object());
}
XMLNode XMLNode::lastChild() const {
  pugi::xml_node child = pugi::xml_node(m_node).last_child();
  while (child && !isElement(child)) child = child.previous_sibling();
  return XMLNode(child.internal_object());
}

void XMLNode::pushBack(const XMLNode& child) {
  if (m_node && child.m_node) QV_CHECK(pugi::xml_node(m_node).append_move(pugi::xml_node(child.m_node)));
}
XMLNode XMLNode::appendChild(const std::string& name, const std::string& text) {
  pugi::xml_node child = pugi::xml_node(m_node).append_child(name.c_str());
  if (!text.empty()) setValue(child.append_child(pugi::node_pcdata), text);
  return XMLNode(child.internal_object());
}
bool XMLNode::removeChild(const XMLNode& child) {
  pugi::xml_node node(child.m_node);
  if (!m_node || node.parent() != pugi::xml_node(m_node)) return false;
  return !unattached(node).append_move(node).empty();
}

XMLAttributeProxy XMLNode::operator[](const XMLString& name) const { return XMLAttributeProxy(m_node, name); }
std::vector<XMLAttribute> XMLNode::attributes() const {
  std::vector<XMLAttribute> attributes;
  for (pugi::xml_attribute each : pugi::xml_node(m_node).attributes())
    attributes.push_back(XMLAttribute(fromXmlName(ToIString(each.name())), ToIString(fromXmlText(each.value()))));
  return attributes;
}
void XMLNode::appendAttribute(const std::string& name, const std::string& value) {
  setValue(pugi::xml_node(m_node).append_attribute(name.c_str()), value);
}
bool XMLNode::removeAttribute(const XMLString& name) {
  return pugi::xml_node(m_node).remove_attribute(pugi::xml_attribute((*this)[name].m_attribute));
}

// ---- documents ----

struct XMLDocument::Impl {
  std::string text;  // the text that was read; the names and values of the document lie in it
  pugi::xml_document document;
  Impl() { document.prepend_child(pugi::node_element).set_name(kUnattached); }
  pugi::xml_node root() const { return elementFrom(document.first_child().next_sibling()); }
};

XMLDocument::XMLDocument(bool) : m_impl(new Impl) {}
XMLDocument::~XMLDocument() = default;
void XMLDocument::reset() { m_impl.reset(new Impl); }

bool XMLDocument::parse(std::string utf8, Status& status) {
  // With these flags, texts are read as they were written. The usual flags would lose blanks and carriage returns.
  constexpr unsigned kFlags = pugi::parse_cdata | pugi::parse_escapes | pugi::parse_ws_pcdata_single;
  auto read = std::make_unique<Impl>();
  read->text = std::move(utf8);
  const pugi::xml_parse_result result =
      read->document.load_buffer_inplace(read->text.data(), read->text.size(), kFlags);
  if (!result) {
    reset();
    status.addError(formatText(L"The XML text cannot be read at byte %1%. %2%", result.offset, result.description()));
    return false;
  }
  read->document.prepend_child(pugi::node_element).set_name(kUnattached);
  m_impl = std::move(read);
  return true;
}

bool XMLDocument::load(const std::wstring& path, Status& status) {
  std::string text;
  try {
    const Zip::File file = Zip::File::openToRead(ToHString(path));
    text.resize(file.size());
    file.readAt(text.data(), text.size(), 0);
  } catch (const std::exception& exception) {
    reset();
    status.addError(formatText(L"The file \"%1%\" cannot be read. %2%", path, exception.what()));
    return false;
  }
  Status parsed;
  if (parse(std::move(text), parsed)) return true;
  status.add(
      StatusCode::makeError(formatText(L"The file \"%1%\" is damaged.", path)).add(parsed.getLastTopLevelStatusCode()));
  return false;
}

std::string XMLDocument::toText() const {
  TextWriter writer;
  if (m_impl->root()) m_impl->root().print(writer, "\t", pugi::format_default, pugi::encoding_utf8);
  return std::move(writer.text);
}

bool XMLDocument::save(const std::wstring& path, Status& status, bool, bool) const {
  if (root().exists()) return writeFileAside(path, toText(), status);
  status.addError(formatText(L"The file \"%1%\" is not written: the XML document is empty.", path));
  return false;
}
bool XMLDocument::save(IXmlWriteStream* stream, Status& status) const {
  if (stream && root().exists() && stream->write(toText())) return true;
  status.addError(L"The XML text cannot be written.");
  return false;
}

XMLNode XMLDocument::root() const { return XMLNode(m_impl->root().internal_object()); }
void XMLDocument::setRoot(const XMLNode& node) {
  const pugi::xml_node before = m_impl->root(), root(node.m_node);
  if (before == root || (root && !QV_CHECK(m_impl->document.append_move(root)))) return;
  if (before) unattached(before).append_move(before);
}

XMLNode XMLDocument::createNode(const XMLString& name) {
  if (!isXmlName(name.wide())) return {};
  return XMLNode(m_impl->document.first_child().append_child(name.narrow().c_str()).internal_object());
}
XMLNode XMLDocument::createNode(const XMLString& name, const std::wstring& text) {
  const XMLNode node = createNode(name);
  if (!text.empty()) setValue(pugi::xml_node(node.m_node).append_child(pugi::node_pcdata), ToHString(text));
  return node;
}
XMLNode XMLDocument::importNode(const XMLNode& ofAnotherDocument) {
  const pugi::xml_node source(ofAnotherDocument.m_node);
  return XMLNode(m_impl->document.first_child().append_copy(source).internal_object());
}
}
