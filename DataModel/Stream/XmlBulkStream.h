#pragma once
// The part "BulkStream.xml" of a segment, while it is written or read:
//
//   BulkStream
//     Entity* MetaTypeId="256" EntityId [RootId] HasEntitySubjects HasNameValuePair
//       [EntitySubjects Elements IndexInObserverVec0.. > EntitySubject* Value + place]    ; not counted as a child
//       [NameValue Elements > NameValueMem* Name MetaTypeId [ElementMetaTypeId] value]
//       a child for each member, named by its id; member sets add no level
//
//   value                as member, half of a pair    as element of a collection           as named value
//   single value         text                         attribute "M" + index of it          attribute "Value"
//   collection           "Elements" when not 0        element "NestedMember"               the same on the entry
//   pair, value struct   children                     element "NestedMember"               children of the entry
//   reference            see RefXml.cpp
//
// The halves of a pair are elements "NestedMember".
#include "Platform/Streams/Streams.h"
#include "Platform/Streams/Xml.h"

#include <string>
#include <vector>

namespace Qv {
class Segment;
class Status;
class VisitorContext;

// Member types read and write their elements here. The stream operations of the base classes are not used.
class XmlBulkStream final : public IReadStreamBase, public IWriteStreamBase {
public:
  XmlBulkStream() = default;  // for writing
  XmlBulkStream(Segment* segment, bool isReading, IXmlWriteStream* stream);
  void initialize(Status& status);  // for reading: gets the document
  void terminate(Status& status);   // after writing: puts the document where it belongs

  XMLDocument& document() { return m_document; }
  Segment* segment() const { return m_pSegment; }
  void segment(Segment* segment) { m_pSegment = segment; }
  XMLNode rootNode() const { return m_document.root(); }
  XMLNode bulkStreamNode() const;
  // The stream follows the walk by itself, so nobody needs to call these.
  void uncacheXML() { m_bulkStreamNode = m_subjectNode = m_lastNode = XMLNode(), m_path.clear(); }
  void uncacheXML(bool /*isReturnPass*/) {}

  // The element that belongs to the walk's present node, and the element around it.
  XMLNode nodeFromVisitorContext(const VisitorContext& context) const;
  XMLNode parentNodeFromVisitorContext(const VisitorContext& context) const;
  // The element of the subject that is being written, or of the next one to read.
  XMLNode subjectNode(const VisitorContext& context) const;

  // Adds the element for the walk's present node.
  XMLNode append(const VisitorContext& context, const std::string& name, const std::string& text = {});

  // For the member or nested member at which the walk is. A named value needs no new element, since it has its entry.
  // The read functions throw when something is missing.
  XMLNode appendMember(const VisitorContext& context, const std::string& text = {});
  XMLNode memberNode(const VisitorContext& context) const;
  void writeText(const VisitorContext& context, const std::string& text);
  std::string readText(const VisitorContext& context) const;
  XMLNode writeCollection(const VisitorContext& context, std::uint64_t elements);
  std::uint64_t readCount(const XMLNode& collection) const;
  static void writeElement(XMLNode collection, std::uint64_t index, const std::string& text);
  std::string readElement(const XMLNode& collection, std::uint64_t index) const;
  XMLAttributeIndex& attributes(const XMLNode& node) const;  // valid until this is called for another node

#define QV_BULK_STREAM_NAMES(X)                     \
  X(bulkStreamKey, "BulkStream")                    \
  X(entityKey, "Entity")                            \
  X(metaTypeAttr, "MetaTypeId")                     \
  X(entityIdAttr, "EntityId")                       \
  X(rootIdAttr, "RootId")                           \
  X(hasEntitySubjectsAttr, "HasEntitySubjects")     \
  X(hasNameValuePairAttr, "HasNameValuePair")       \
  X(entitySubjectsKey, "EntitySubjects")            \
  X(subjectKey, "EntitySubject")                    \
  X(indexInObserverVecAttr, "IndexInObserverVec")   \
  X(nameValueKey, "NameValue")                      \
  X(nameValueMemKey, "NameValueMem")                \
  X(nameAttr, "Name")                               \
  X(elementMetaTypeAttr, "ElementMetaTypeId")       \
  X(elementsAttr, "Elements")                       \
  X(nestedMemberKey, "NestedMember")                \
  X(valueAttr, "Value")                             \
  X(entityMetaTypeAttr, "EntityMetaTypeId")         \
  X(segmentIdAttr, "SegmentId")                     \
  X(assetGuidAttr, "AssetGuid")                     \
  X(linkNameAttr, "LinkName")                       \
  X(documentGuidAttr, "DocumentGuid")               \
  X(documentUrnAttr, "DocumentUrn")                 \
  X(emptyEntityAttr, "IsEmptyEntity")               \
  /* reserved: nothing writes them */               \
  X(commonDataMetaTypeAttr, "CommonDataMetaTypeId") \
  X(memberKey, "Member")                            \
  X(memberSetKey, "MemberSet")                      \
  X(pairAttr, "Pair")                               \
  X(typeAttr, "Type")                               \
  X(segmentNameAttr, "SegmentUserName")
#define X(name, text)                                    \
  static const XMLString& name() {                       \
    static const auto& string = *new XMLString(L##text); \
    return string;                                       \
  }
  QV_BULK_STREAM_NAMES(X)
#undef X
  static const std::wstring& mAttr();  // "M", which an index follows
  static const std::wstring& bulkStreamPartName();

  bool binaryFormat() const override { return false; }
  bool eof() const override;
  void flush() override;
#define X(T)                                   \
  bool read(T*, unsigned int) const override;  \
  bool read(T&) const override;                \
  bool write(const T*, unsigned int) override; \
  bool write(const T&) override;
  QV_STREAM_TYPES(X)
#undef X

private:
  struct Level {
    int index;
    XMLNode node;
  };
  XMLNode nodeAt(const std::vector<int>& path, std::size_t depth) const;

  XMLDocument m_document;
  Segment* m_pSegment = nullptr;
  const bool m_bReading = false;
  IXmlWriteStream* const m_pWriteStream = nullptr;
  mutable XMLNode m_bulkStreamNode;   // searched for only once
  mutable std::vector<Level> m_path;  // the place that the walk had at the last call
  mutable XMLNode m_subjectNode;      // the subject that was read last
  mutable XMLNode m_lastNode;         // the element to which m_attributes belong
  mutable XMLAttributeIndex m_attributes;
};

const XmlBulkStream* xml(const IReadStreamBase* stream);  // null for a binary stream
XmlBulkStream* xml(IWriteStreamBase* stream);
}
