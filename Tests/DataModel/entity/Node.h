#pragma once
// The entity classes of these tests.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/IEntityObserver.h"

namespace Qv::EntityTests {
class Node : public Entity {
  QV_ENTITY_CLASS(Node)

public:
  static StrongRefCreator<Node> make(Segment* segment, const std::wstring& name = {}) {
    return created(new Node(segment, name));
  }
  Node(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name) {
    const EntityChange change(this);
    m_name = name;
  }
  int64 number() const { return m_number; }
  void number(int64 number) {
    const EntityChange change(this);
    m_number = number;
  }
  const StrongRef<Node>& child() const { return m_child; }
  void child(const StrongRef<Node>& child) {
    const EntityChange change(this);
    m_child = child;
  }
  using Entity::getEntityProgression;
  using Entity::resetGenesis;
  using Entity::setEntityProgression;
  using Entity::subscribe;

protected:
  Node(Segment* segment, const std::wstring& name) : Entity(segment), m_name(name) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }

private:
  std::wstring m_name;
  int64 m_number = 0;
  double m_size = 1.5;
  StrongRef<Node> m_child;
};

// An entity that observes others.
class Watcher : public Node, public IEntityObserver {
  QV_ENTITY_CLASS(Watcher)

public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static StrongRefCreator<Watcher> make(Segment* segment, const std::wstring& name = {}) {
    return created(new Watcher(segment, name));
  }
  Watcher(Segment* segment, uint64 id) : Node(segment, id) { initializeMemberSetIfNeeded(); }
  int heard = 0;

protected:
  Watcher(Segment* segment, const std::wstring& name) : Node(segment, name) { initializeMemberSetIfNeeded(); }
  void onObservedEntityPostChange(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                  DataChange*) override {
    ++heard;
  }
};
}
