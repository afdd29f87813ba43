/*
 * Builds, clones and describes the details that a detector sends with a change; the references are
 * kept by value, so a clone has its own set.
 */
#include "DataModel/entity/EntityChangeDetectorDataChange.h"

#include "DataModel/entity/Entity.h"
#include "Platform/Base/Text.h"

#include <iterator>

namespace Qv {
QV_IMPLEMENT_INTERFACE(EntityChangeDetectorDataChange, "Qv::EntityChangeDetectorDataChange", DataChange)

EntityChangeDetectorDataChange::EntityChangeDetectorDataChange(const PassiveRef<EntityChangeDetector>& detector,
                                                               const PassiveRef<Entity>& source,
                                                               const PassiveRef<Entity>& derived,
                                                               const EChangeType& changeType, EType type)
    : m_detector(detector), m_source(source), m_derived(derived), m_changeType(changeType), m_type(type) {}

DataChange* EntityChangeDetectorDataChange::onClone() const { return new EntityChangeDetectorDataChange(*this); }

std::string EntityChangeDetectorDataChange::onToString() const {
  // Indexed by the value of EType, so the order must match the enum: eSourceEntityChanged is 4 and
  // selects the fifth name. A new enumerator needs a name here, or its text stays empty.
  static constexpr const char* names[] = {"eEntityAddedToTrack",  "eEntityRemovedFromTracker",
                                          "eSourceEntityDeleted", "eDerivedEntityDeleted",
                                          "eSourceEntityChanged", "eDerivedEntityUpdated"};
  const auto textOf = [](const PassiveRef<Entity>& entity) { return entity ? entity->toString() : std::wstring(); };
  // The part after `ChangeType:` is the name of m_type, not the kinds in m_changeType. An unset
  // entity is printed as empty text.
  return formatText(
      "WorkingModelPlaceholderEntityChange:TrackedEntityDetails: SourceEntity:%1% DerivedEntity:%2% ChangeType:%3%",
      textOf(m_source), textOf(m_derived), m_type < std::size(names) ? names[m_type] : "");
}
}
