/*
 * Implements an entity whose bool is registered as the member "isVisible" and changed under an
 * EntityChange. Both constructors ask for the member set, so neither way of making the object
 * skips the registration.
 */
#include "DataModel/Transactions/Samples/MockComponent.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(MockComponent, "Qv::MockComponent", Entity)
QV_IMPLEMENT_ENTITY_CLASS(MockComponent, Entity, "ADDINID", "0FE33DBE-7754-4EBB-942F-4422CDE3404C", 0)

StrongRefCreator<MockComponent> MockComponent::make(Segment* segment) { return created(new MockComponent(segment)); }

MockComponent::MockComponent(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
MockComponent::MockComponent(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void MockComponent::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("isVisible", &m_bVisible); }

void MockComponent::visible(bool visible) {
  // Made before the write and alive until the method returns, so the assignment lies within it.
  const EntityChange change(this);
  m_bVisible = visible;
}

void MockComponent::onPreDeletion(DataChange::ETransact transact) {
  // Puts the initial value back before the base class handles the deletion.
  m_bVisible = true;
  Entity::onPreDeletion(transact);
}
}
