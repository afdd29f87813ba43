/*
 * Holds the name of a person and registers it with the data model, so derived classes list only
 * the members they add themselves.
 */
#include "DataModel/Cloning/Samples/PersonC.h"

#include "DataModel/MemberSet/MemberTypes.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(PersonC, Entity, "ADDINID", "92A03D92-B368-421F-938C-C67377AA04C3", 0)

PersonC::PersonC(Segment* segment, const std::wstring& name) : Entity(segment), m_name(name) {
  initializeMemberSetIfNeeded();
}

PersonC::PersonC(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void PersonC::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("name", &m_name); }
}
