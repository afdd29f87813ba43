#pragma once
// The details of a change in an EntityChangeDetector.
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Objects/DataChange.h"

namespace Qv {
class EntityChangeDetector;

class EntityChangeDetectorDataChange : public DataChange {
public:
  enum EType : std::uint32_t {
    eEntityAddedToTrack,
    eEntityRemovedFromTracker,  // the entry has lost both of its entities
    eSourceEntityDeleted,
    eDerivedEntityDeleted,
    eSourceEntityChanged,
    eDerivedEntityUpdated
  };
  EntityChangeDetectorDataChange(const PassiveRef<EntityChangeDetector>& detector, const PassiveRef<Entity>& source,
                                 const PassiveRef<Entity>& derived, const EChangeType& changeType, EType type);

  const PassiveRef<EntityChangeDetector>& entityChangeDetector() const { return m_detector; }
  // The entities of the changed entry, as they were before the change.
  const PassiveRef<Entity>& sourceEntity() const { return m_source; }
  const PassiveRef<Entity>& derivedEntity() const { return m_derived; }
  // The kinds of change that the entry watches. For eSourceEntityChanged, the kinds of the source's change.
  const EChangeType& dataChangeType() const { return m_changeType; }
  EType trackedEntityChangeType() const { return m_type; }

  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  std::string onToString() const override;
  DataChange* onClone() const override;

private:
  PassiveRef<EntityChangeDetector> m_detector;
  PassiveRef<Entity> m_source, m_derived;
  EChangeType m_changeType;
  EType m_type;
};
}
