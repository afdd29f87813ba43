//   ref   = "IsEmptyEntity" | "EntityId" "EntityMetaTypeId" place          ; the attributes of an element
//   place = [other segment: "SegmentId", [other asset: "AssetGuid",
//                                         [other document: "LinkName" | "DocumentGuid" "DocumentUrn"]]]
// Named values and subjects have "Value" instead of "EntityId". The references in a collection are attributes of the
// collection's element: "M" with the index for an entity in the same segment, otherwise the attributes above, each with
// the index at its end.
#include "DataModel/MemberSet/RefXml.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/XmlTexts.h"

namespace Qv {
namespace {
// Named values and entity subjects use the value attribute for the id, and indexInCollection()
// gives them no index.
bool isValue(const VisitorContext& context) {
  return context.visitingNameValuePair() || context.visitingEntitySubjects();
}

const std::string& idAttr(const VisitorContext& context) {
  return (isValue(context) ? XmlBulkStream::valueAttr() : XmlBulkStream::entityIdAttr()).narrow();
}

// The index of the reference in its collection. Empty when the reference has an XML element of its own.
std::string indexInCollection(const VisitorContext& context) {
  // A part of a pair counts as having an element of its own, so it gets no index either. Index 0
  // gives "0", which isn't empty, so the first item of a collection is still recognised as one.
  const NestedMember* const nested = isValue(context) ? nullptr : std::get<2>(MemberMetaType::currentTarget(context));
  return nested && !nested->IsPairMember() ? std::to_string(nested->index()) : std::string();
}

// Reads the attributes of one reference. With an index, a name stands for the name with the index
// at its end.
class Attributes {
public:
  Attributes(const XmlBulkStream* stream, const XMLNode& node, const std::string& index)
      : m_attributes(stream->attributes(node)), m_index(index) {}
  // False when there is no such attribute.
  bool get(const XMLString& name, std::string& text) { return get(name.narrow(), text); }
  bool get(const std::string& name, std::string& text) {
    // The name with the index is tried first, then the plain name. With index "2", "EntityId" is
    // looked up as "EntityId2" and after that as "EntityId". Without an index there is a single
    // lookup.
    return m_attributes.find(name + m_index, text) || (!m_index.empty() && m_attributes.find(name, text));
  }
  template <class T>
  bool get(const std::string& name, T& number) {
    std::string text;
    // Absence returns false and leaves the number as it was, while a text that isn't a number
    // throws. So a caller can take false to mean that the attribute is missing.
    if (!get(name, text)) return false;
    if (!numberFromText(text, number)) throwCorrupt("reference");
    return true;
  }

private:
  // Held by reference, so what the stream returns for the node must outlive this object.
  XMLAttributeIndex& m_attributes;
  const std::string m_index;
};

// Enters the link into the segment's table of cross-segment references. Otherwise the document would drop it.
void noteLink(const RefPlace& place, const VisitorContext& context) {
  if (place.link)
    context.segment()->impl()->xSegRefTable().findOrAdd(place.link->name(), fromUuid(place.documentGuid),
                                                        place.documentUrn, place.assetGuid, place.segmentId);
}

// Called when a segment id was found, which by itself means that the target lies in another
// segment. ref.place.segmentId must already be set. Each further attribute then moves the target
// outwards, first to another asset and then to another document.
void readPlace(RefXml& ref, Attributes& attributes, const VisitorContext& context) {
  const Segment& own = *context.segment();
  std::string text;
  ref.isOwnSegment = false;
  ref.isOwnAsset = !attributes.get(XmlBulkStream::assetGuidAttr(), text);
  if (ref.isOwnAsset) {
    // Within the same asset the segment id is enough to find the segment, so RefMetaPersister
    // isn't needed.
    ref.place.segment = own.asset()->segmentWithId(ref.place.segmentId);
    return;
  }
  // The GUID must be taken out of the text here, because the lookups below reuse the same string.
  ref.place.assetGuid = ToIString(text);
  // The link name comes first because write() stores either a link name or the GUID and URN of the
  // document.
  if (attributes.get(XmlBulkStream::linkNameAttr(), text)) {
    ref.isOwnDocument = false;
    ref.place.link = own.impl()->xSegRefTable().findLink(ToIString(text));
    // The table may not know the name. The link is then null, and neither this step nor noteLink()
    // does anything.
    if (ref.place.link) LinkMgrImpl::restoreIndirectMark(ref.place.link);
    noteLink(ref.place, context);
  } else if (attributes.get(XmlBulkStream::documentGuidAttr(), text)) {
    ref.isOwnDocument = false;
    ref.place.documentGuid = fromString(text);
    if (attributes.get(XmlBulkStream::documentUrnAttr(), text)) ref.place.documentUrn = ToIString(text);
  }
  // The type name is read just for a target in another document. For nearer targets it isn't
  // filled in, although write() stores it for them too.
  if (!ref.isOwnDocument) attributes.get(XmlBulkStream::entityMetaTypeAttr(), ref.place.metaTypeName);
  RefMetaPersister::findSegment(ref.place, ref.isOwnDocument, context);
}
}

void RefXml::write(const std::optional<RefXml>& ref, XmlBulkStream* stream, const VisitorContext& context) {
  const std::string index = indexInCollection(context);
  // An item of a collection gets no element of its own. Its attributes go to the parent node,
  // where the index at the end of the names keeps the items apart.
  XMLNode node = !index.empty()                     ? stream->parentNodeFromVisitorContext(context)
                 : context.visitingEntitySubjects() ? stream->subjectNode(context)
                                                    : stream->appendMember(context);
  const auto add = [&](const std::string& name, const std::string& text) { node.appendAttribute(name + index, text); };
  // A null reference consists of this one attribute, without an id. read() relies on that to tell
  // null from damage.
  if (!ref) return add(XmlBulkStream::emptyEntityAttr().narrow(), "1");
  // The short form for items in the same segment. Index 4 and id 57 give the single attribute
  // M4="57", with no type or place.
  if (!index.empty() && ref->isOwnSegment) return node.appendAttribute("M" + index, std::to_string(ref->id));
  add(idAttr(context), std::to_string(ref->id));
  add(XmlBulkStream::entityMetaTypeAttr().narrow(), ref->place.metaTypeName);
  // read() takes a missing segment id to mean the same segment and looks no further, so the
  // attributes below have a meaning only together with this one.
  if (!ref->isOwnSegment) add(XmlBulkStream::segmentIdAttr().narrow(), std::to_string(ref->place.segmentId));
  if (!ref->isOwnAsset) add(XmlBulkStream::assetGuidAttr().narrow(), ToHString(ref->place.assetGuid));
  if (ref->isOwnDocument) return;
  // The table entry has to exist for a linked target, since read() looks up the link by its name
  // in that table.
  noteLink(ref->place, context);
  // The name stands for the whole document here. Its GUID and URN go into the table entry instead
  // of the element.
  if (ref->place.link) return add(XmlBulkStream::linkNameAttr().narrow(), ToHString(ref->place.link->name()));
  add(XmlBulkStream::documentGuidAttr().narrow(), HStringfromUuid(ref->place.documentGuid));
  add(XmlBulkStream::documentUrnAttr().narrow(), ToHString(ref->place.documentUrn));
}

// Picks the node by the same rules as write(), except that it looks up the member's node instead
// of appending one. The flags start as true, so a record with just an id describes a target in the
// same segment.
std::optional<RefXml> RefXml::read(const XmlBulkStream* stream, const VisitorContext& context) {
  const std::string index = indexInCollection(context);
  const XMLNode node = !index.empty()                     ? stream->parentNodeFromVisitorContext(context)
                       : context.visitingEntitySubjects() ? stream->subjectNode(context)
                                                          : stream->memberNode(context);
  Attributes attributes(stream, node, index);
  RefXml ref;
  std::string text;
  // The short form must be tried before the id, because such a record has no id attribute.
  if (!index.empty() && attributes.get("M", ref.id)) return ref;
  if (!attributes.get(idAttr(context), ref.id)) {
    // A missing id is valid only together with the mark for a null reference. Otherwise the record
    // is damaged.
    if (attributes.get(XmlBulkStream::emptyEntityAttr(), text)) return std::nullopt;
    throwCorrupt("reference");
  }
  if (attributes.get(XmlBulkStream::segmentIdAttr().narrow(), ref.place.segmentId)) readPlace(ref, attributes, context);
  return ref;
}

namespace {
// Reports the types of the two assets, but not their names. Nothing is sent while tests run. A
// subtype is optional and is left out when there is none.
void trackMissingAssetRef(const Asset& source, const Asset& target) {
  if (Test::TestMgr::testing()) return;
  Analytics::Report report(L"DataModel");
  report.add(L"Message", L"StrongRef exists between Assets, but no XAssetRef");
  report.add(L"ReffingAssetType", source.assetType()->name());
  if (source.assetSubType()) report.add(L"ReffingAssetSubType", source.assetSubType()->name());
  report.add(L"RefdAssetType", target.assetType()->name());
  if (target.assetSubType()) report.add(L"RefdAssetSubType", target.assetSubType()->name());
  Analytics::trackEvent(report);
}
}

void RefXml::verifyCrossAssetRef(const Segment& target, const std::string& metaTypeName,
                                 const VisitorContext& context) {
  Asset* const source = context.segment()->asset();
  Asset* const targetAsset = target.asset();
  // Only a direct reference counts. If asset A references B and B references C, a strong reference
  // from A into C still needs a reference of its own.
  if (source == targetAsset || source->isAssetRefd(targetAsset, /*directOnly*/ true)) return;
  const Entity* const owner = context.currentEntity();
  const std::wstring message = formatText(
      StringTable::getLocalizedString(
          "QvDataModel", "XAssetPersistenceError",
          "The source Asset %1% in Document %2% has not referenced the target Asset %3% in Document %4%! This may lead "
          "to issues later on. Referencing Entity Type: %5%, Referenced Entity Type: %6%"),
      source->name(), source->document()->displayName(), targetAsset->name(), targetAsset->document()->displayName(),
      owner ? owner->metaType()->name() : std::string("Unknown"), metaTypeName);
  // The alert and the report come before the check of the documents, so they are also made when
  // the function throws.
  QV_ALERT(message);
  trackMissingAssetRef(*source, *targetAsset);
  if (source->document() != targetAsset->document()) throw Exception(message, "XAssetPersistenceError");
  const XAssetRef* const xAssetRef =
      source->addAssetRef(targetAsset, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  QV_CHECK(xAssetRef, "pXAssetRef");
}
}
