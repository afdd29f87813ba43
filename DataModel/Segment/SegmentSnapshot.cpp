/*
 * Condenses the state of a segment into a text and its checksum, so that two snapshots can be
 * compared. take() adds to the counters and the text without resetting them, so use a new object
 * for each take.
 */
#include "DataModel/Segment/SegmentSnapshot.h"

#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/Checksum.h"
#include "DataModel/Visitor/DataTraversalVisitor.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <vector>

namespace Qv {
void SegmentSnapshot::take(Segment* segment) {
  // The exclusions come first, because both the counting and the traversal use them. The segment
  // must belong to a document, so a standalone one does not qualify.
  if (const StrongRef<AssetSettings> settings = AssetSettings::find(segment)) entityToIgnore(settings.target());
  if (const auto& transactorEntity = segment->document()->impl()->docTransactorEntity())
    entityToIgnore(transactorEntity.target());
  countEntities(segment);
  // The parts follow each other without a separator: 5 entities, 3 of them with a single
  // reference, give "EntityCount: 5.SingleRefEntityCount: 3."
  if (m_types & eEntityCount) m_text += entityCount();
  if (m_types & eSingleRefEntityCount) m_text += singleRefEntityCount();
  if (m_types & eMultipleRefEntityCount) m_text += multipleRefEntityCount();
  if (m_types & eTraversal) {
    const DataTraversalVisitor visitor(segment, m_entitiesToIgnore);
    m_text += visitor.dataTraversed();
    m_status = visitor.visitorStatus();
  }
  m_checksum = Utility::checksum(m_text);
}

void SegmentSnapshot::countEntities(const Segment* segment) {
  std::vector<StrongRef<Entity>> entities;
  segment->entities(entities);
  // Loops by reference, since a copy would raise refCount: an entity with one owner would show 3
  // instead of 2 and count as multiple.
  for (const StrongRef<Entity>& entity : entities) {
    if (m_entitiesToIgnore.count(entity.target())) continue;
    ++m_entityCount;
    // The list holds one of the references.
    ++(entity->refCount() == 2 ? m_singleRefEntityCount : m_multipleRefEntityCount);
  }
}

std::wstring SegmentSnapshot::differenceText(const SegmentSnapshot& other) const {
  return Strings::differences(other.m_text, m_text);
}

std::wstring SegmentSnapshot::entityCount() const {
  return formatText(std::wstring(L"EntityCount: %1%."), m_entityCount);
}
std::wstring SegmentSnapshot::singleRefEntityCount() const {
  return formatText(std::wstring(L"SingleRefEntityCount: %1%."), m_singleRefEntityCount);
}
std::wstring SegmentSnapshot::multipleRefEntityCount() const {
  return formatText(std::wstring(L"MultipleRefEntityCount: %1%."), m_multipleRefEntityCount);
}
}
