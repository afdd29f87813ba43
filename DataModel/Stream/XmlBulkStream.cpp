#include "DataModel/Stream/XmlBulkStream.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Stream/XmlPart.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/StreamEnd.h"

namespace Qv {
namespace {
std::string memberName(const VisitorContext& context) {
  const Member* const member = std::get<1>(MemberMetaType::currentTarget(context));
  return member ? xmlName(member->id()) : XmlBulkStream::nestedMemberKey().narrow();
}

// The collection's item at which the walk is, if that has no XML element of its own; else null.
const NestedMember* plainElement(const VisitorContext& context) {
  const NestedMember* const nested = std::get<2>(MemberMetaType::currentTarget(context));
  return nested && !nested->IsPairMember() ? nested : nullptr;
}

// How many children stand before those that the walk counts: the list of subjects, if there is one.
unsigned int uncountedChildren(const XMLNode& node) {
  return node.isNamed(XmlBulkStream::entityKey().narrow()) && node[XmlBulkStream::hasEntitySubjectsAttr()].asBool();
}
}

XmlBulkStream::XmlBulkStream(Segment* segment, bool isReading, IXmlWriteStream* stream)
    : m_pSegment(segment), m_bReading(isReading), m_pWriteStream(stream) {}

void XmlBulkStream::initialize(Status& status) {
  if (m_bReading && !loadXmlPart(*m_pSegment, bulkStreamPartName(), m_document, status))
    status.addError(L"Initializing segment xml bulk stream failed!");
}

void XmlBulkStream::terminate(Status& status) {
  if (!m_bReading && !saveXmlPart(*m_pSegment, bulkStreamPartName(), m_document, m_pWriteStream, status))
    status.addError(L"Creating segment xml bulk file failed!");
}

// ---- elements ----

// The file of a testor has both streams of the segment below its root.
XMLNode XmlBulkStream::bulkStreamNode() const {
  if (m_bulkStreamNode.exists()) return m_bulkStreamNode;
  const XMLNode inner = rootNode().child(bulkStreamKey());
  return m_bulkStreamNode = inner.exists() ? inner : rootNode();
}

// Finds the element at a depth of the walk's index path. A writer takes the last child, which it has just appended. A
// reader steps on from the child that it read before.
XMLNode XmlBulkStream::nodeAt(const std::vector<int>& path, std::size_t depth) const {
  std::size_t level = 0;
  while (level < depth && level < m_path.size() && m_path[level].index == path[level]) ++level;
  for (; level < depth; ++level) {
    const XMLNode parent = level ? m_path[level - 1].node : bulkStreamNode();
    XMLNode node;
    if (!m_bReading) {
      node = parent.lastChild();
    } else if (level < m_path.size() && m_path[level].index < path[level]) {
      node = m_path[level].node;
      for (int i = m_path[level].index; i < path[level]; ++i) node = node.nextSibling();
    } else {
      node = parent.child(static_cast<unsigned int>(path[level]) + uncountedChildren(parent));
    }
    m_path.resize(level);
    m_path.push_back({path[level], node});
  }
  return depth ? m_path[depth - 1].node : bulkStreamNode();
}

XMLNode XmlBulkStream::nodeFromVisitorContext(const VisitorContext& context) const {
  return nodeAt(context.currentIndexes(), context.currentIndexes().size());
}

XMLNode XmlBulkStream::parentNodeFromVisitorContext(const VisitorContext& context) const {
  const std::vector<int>& indexes = context.currentIndexes();
  return QV_CHECK(indexes.size() > 0) ? nodeAt(indexes, indexes.size() - 1) : XMLNode();
}

XMLNode XmlBulkStream::subjectNode(const VisitorContext& context) const {
  const XMLNode subjects = nodeFromVisitorContext(context).child(0);
  if (!m_bReading) return subjects.lastChild();
  const bool isFirst = context.visitingEntitySubjectsIndex() == 0;
  return m_subjectNode = isFirst ? subjects.child(0) : m_subjectNode.nextSibling();
}

XMLNode XmlBulkStream::append(const VisitorContext& context, const std::string& name, const std::string& text) {
  const XMLNode node = parentNodeFromVisitorContext(context).appendChild(name, text);
  if (!node.exists()) return node;
  m_path.resize(context.currentIndexes().size() - 1);
  m_path.push_back({context.currentIndexes().back(), node});
  return node;
}

XMLNode XmlBulkStream::appendMember(const VisitorContext& context, const std::string& text) {
  return context.visitingNameValuePair() ? nodeFromVisitorContext(context) : append(context, memberName(context), text);
}

XMLNode XmlBulkStream::memberNode(const VisitorContext& context) const {
  const XMLNode node = nodeFromVisitorContext(context);
  if (!context.visitingNameValuePair() && !node.isNamed(memberName(context))) throwCorrupt("member");
  return node;
}

// ---- values ----

void XmlBulkStream::writeText(const VisitorContext& context, const std::string& text) {
  if (context.visitingNameValuePair())
    nodeFromVisitorContext(context).appendAttribute(valueAttr().narrow(), text);
  else if (const NestedMember* const element = plainElement(context))
    writeElement(parentNodeFromVisitorContext(context), element->index(), text);
  else
    appendMember(context, text);
}

std::string XmlBulkStream::readText(const VisitorContext& context) const {
  if (!context.visitingNameValuePair()) {
    const NestedMember* const element = plainElement(context);
    return element ? readElement(parentNodeFromVisitorContext(context), element->index())
                   : memberNode(context).narrowText();
  }
  std::string text;
  if (!attributes(nodeFromVisitorContext(context)).find(valueAttr().narrow(), text)) throwCorrupt("named value");
  return text;
}

XMLNode XmlBulkStream::writeCollection(const VisitorContext& context, std::uint64_t elements) {
  XMLNode node = appendMember(context);
  if (elements != 0) node.appendAttribute(elementsAttr().narrow(), std::to_string(elements));
  return node;
}

std::uint64_t XmlBulkStream::readCount(const XMLNode& collection) const {
  const std::uint64_t count = collection[elementsAttr()].asUint64();
  if (count != 0 && count > std::uint64_t{attributes(collection).size()} + collection.childNodes())
    throwCorrupt("more elements than there are");
  return count;
}

void XmlBulkStream::writeElement(XMLNode collection, std::uint64_t index, const std::string& text) {
  collection.appendAttribute("M" + std::to_string(index), text);
}

std::string XmlBulkStream::readElement(const XMLNode& collection, std::uint64_t index) const {
  std::string text;
  if (!attributes(collection).find("M" + std::to_string(index), text)) throwCorrupt("element");
  return text;
}

XMLAttributeIndex& XmlBulkStream::attributes(const XMLNode& node) const {
  if (!(m_lastNode == node)) {
    m_attributes = XMLAttributeIndex(node);
    m_lastNode = node;
  }
  return m_attributes;
}

const std::wstring& XmlBulkStream::mAttr() {
  static const auto& name = *new std::wstring(L"M");
  return name;
}

const std::wstring& XmlBulkStream::bulkStreamPartName() {
  static const auto& name = *new std::wstring(L"BulkStream.xml");
  return name;
}

// ---- stream operations ----

bool XmlBulkStream::eof() const { return QV_CHECK(false); }
void XmlBulkStream::flush() { QV_CHECK(false); }
#define X(T)                                                                    \
  bool XmlBulkStream::read(T*, unsigned int) const { return QV_CHECK(false); }  \
  bool XmlBulkStream::read(T&) const { return QV_CHECK(false); }                \
  bool XmlBulkStream::write(const T*, unsigned int) { return QV_CHECK(false); } \
  bool XmlBulkStream::write(const T&) { return QV_CHECK(false); }
QV_STREAM_TYPES(X)
#undef X

const XmlBulkStream* xml(const IReadStreamBase* stream) {
  return stream && !stream->binaryFormat() ? static_cast<const XmlBulkStream*>(stream) : nullptr;
}
XmlBulkStream* xml(IWriteStreamBase* stream) {
  return stream && !stream->binaryFormat() ? static_cast<XmlBulkStream*>(stream) : nullptr;
}
}
