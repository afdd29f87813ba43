/*
 * Registers the test entities and their members with the data model. Hooked adds a callback for
 * saving to its meta type.
 */
#include "Tests/DataModel/entity/Node.h"

#include "DataModel/MemberSet/DataModelCallback.h"

namespace Qv::EntityTests {
QV_IMPLEMENT_ENTITY_CLASS(Node, Entity, "", "EntityTests.Node", 0)

void Node::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &m_name);
  set->addNewMember("number", &m_number);
  set->addNewMember("size", &m_size);
  set->addNewMember("child", &m_child);
}

QV_IMPLEMENT_ENTITY_CLASS(Hooked, Node, "", "EntityTests.Hooked", 0)
void Hooked::initializeMemberSet(std::uint32_t, MemberSet*) {
  // Static, so that the address given to the meta type stays valid after this call.
  static struct Saving : DataModelCallback {
    void onPreSave(Entity*, IWriteStreamBase*, Context) override { tell("preSave"); }
  } saving;
  s_metaType()->dataModelCallback(&saving);
}

QV_IMPLEMENT_INTERFACE(Watcher, "EntityTests::Watcher", Node, IEntityObserver)
QV_IMPLEMENT_ENTITY_CLASS(Watcher, Node, "", "EntityTests.Watcher", 0)
void Watcher::initializeMemberSet(std::uint32_t, MemberSet*) {}
}
