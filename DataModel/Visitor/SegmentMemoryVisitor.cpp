/*
 * Adds up the sizes of the visited entities, and writes a row of text for each entity and for each
 * member that has a type. The getters are const, but the first of them makes the walk through
 * visitOnce(). The onVisit() methods fill the total and the text in this one walk, so neither
 * result shows later changes to the segment.
 */
#include "DataModel/Visitor/SegmentMemoryVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
std::wstring nameOf(const UniqueString* identifier) {
  return identifier ? ToIString(identifier->name()) : std::wstring();
}

// "IntrinsicMetaTypeint32" is shown as "int32".
std::wstring shortForm(std::wstring name) {
  for (const std::wstring part : {L"Intrinsic", L"MetaType"})
    if (const auto at = name.find(part); at != name.npos) name.erase(at, part.size());
  return name;
}
}

SegmentMemoryVisitor::SegmentMemoryVisitor(const std::vector<IVisitable*>& visitables, Segment* ownSegment)
    : Visitor(visitables) {
  segment(ownSegment);
}

SegmentMemoryVisitor::SegmentMemoryVisitor(IVisitable* visitable, Segment* ownSegment) : Visitor(visitable) {
  segment(ownSegment);
}

// The walk changes this visitor behind a const method, so the visitor itself must not be defined
// as const.
void SegmentMemoryVisitor::visitOnce() const {
  if (!visited()) const_cast<SegmentMemoryVisitor*>(this)->visit();
}

std::uint32_t SegmentMemoryVisitor::sizeInMemory() const {
  visitOnce();
  return m_sizeInMemory;
}

std::wstring SegmentMemoryVisitor::dataTraversed() const {
  visitOnce();
  return m_dataTraversed;
}

void SegmentMemoryVisitor::addRow(const Segment* segment, const std::vector<std::wstring>& columns) {
  const Asset* const asset = segment->asset();
  if (asset) m_dataTraversed += asset->document()->displayName() + L", " + asset->name();
  // Without an asset, two empty columns stand for the document and the asset, so the segment's
  // name is the third column in both cases.
  m_dataTraversed += (asset ? L", " : L", , ") + ToIString(segment->userName()) + L", ";
  for (const std::wstring& column : columns) m_dataTraversed += column + L", ";
  m_dataTraversed += L"\r\n";
}

VisitorResult SegmentMemoryVisitor::onVisit(Entity* entity, bool returnPass) {
  if (returnPass) return {};
  // An entity that was entered before is skipped with its children, or shared entities would count
  // twice.
  if (!entersNow(entity)) return VisitorResult::eSkipChildren;
  const EntityMetaType& type = *entity->metaType();
  // The total takes the size from the entity, while the row shows the size from its type. So the
  // rows need not add up to the total.
  m_sizeInMemory += static_cast<std::uint32_t>(entity->sizeInBytes());
  addRow(entity->segment(), {L"", L"", shortForm(nameOf(type.identifier())), std::to_wstring(type.version()),
                             shortForm(ToIString(type.addInIdentifier())), shortForm(nameOf(type.baseIdentifier())),
                             std::to_wstring(type.sizeInBytes())});
  return {};
}

VisitorResult SegmentMemoryVisitor::onVisit(Member* member, bool returnPass) {
  if (returnPass || !member->meta()) return {};
  MemberMetaType& type = *member->meta();
  // The row names the segment of the context, which must therefore have one. The member's size is
  // only listed and not added to the total.
  addRow(visitorContext().segment(),
         {ToIString(member->id()), shortForm(nameOf(type.identifier())), std::to_wstring(type.version()),
          ToIString(type.addInIdentifier()), nameOf(type.baseIdentifier()),
          std::to_wstring(type.sizeInBytes(visitorContext()))});
  return {};
}
}
