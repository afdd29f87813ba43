/*
 * Provides small entities whose changes, hooks and observers the tests can follow. The setters of
 * Node wrap each assignment in an EntityChange, which drives the hooks that Hooked reports and the
 * observers that Watcher implements. Through its child a node owns the next one, so nodes can form
 * chains.
 */
#pragma once
// The entity classes of these tests.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/IEntityObserver.h"

#include <functional>

namespace Qv::EntityTests {
class Node : public Entity {
  QV_ENTITY_CLASS(Node)

public:
  // The caller must take a StrongRef from the result, or the node ends at once.
  static StrongRefCreator<Node> make(Segment* segment, const std::wstring& name = {}) {
    return created(new Node(segment, name));
  }
  // Makes a node under a given id, as the meta type does in create(). The protected constructor
  // leaves the id to the segment.
  Node(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name) {
    // Must stand before the assignment: the change is opened with the old value and closed, at the
    // end of the function, with the new one.
    const EntityChange change(this);
    m_name = name;
  }
  int64 number() const { return m_number; }
  void number(int64 number, DataChange::ETiming timing = DataChange::ePreAndPost) {
    // Announces all kinds, so a detector that watches just one of them reacts too.
    const EntityChange change(this, DataChange::eTransacted, DataChange::eAll, timing, nullptr, true);
    m_number = number;
  }
  const StrongRef<Node>& child() const { return m_child; }
  void child(const StrongRef<Node>& child) {
    const EntityChange change(this);
    // The reference owns the child. Nodes that own each other in a circle stay alive until
    // somebody sets a child to null.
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

// A node that tells of the hooks of its class.
class Hooked : public Node {
  QV_ENTITY_CLASS(Hooked)

public:
  static StrongRefCreator<Hooked> make(Segment* segment) { return created(new Hooked(segment)); }
  Hooked(Segment* segment, uint64 id) : Node(segment, id) { initializeMemberSetIfNeeded(); }
  // Shared by all objects of the class, so a test that sets it should also clear it before its
  // captured variables end.
  static inline std::function<void(const std::string& hook)> told;
  static void tell(const std::string& hook) {
    // Calling an empty std::function would throw, and entities may be made while no test listens.
    if (told) told(hook);
  }

protected:
  explicit Hooked(Segment* segment) : Node(segment, std::wstring()) { initializeMemberSetIfNeeded(); }
  void onPreChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) override {
    // Told before the base class acts, so whatever that sets off is told later.
    tell("preChange");
    Node::onPreChange(transact, type, details);
  }
  void onPostChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) override {
    tell("postChange");
    Node::onPostChange(transact, type, details);
  }
  void onPreDeletion(DataChange::ETransact transact) override {
    tell("preDeletion");
    Node::onPreDeletion(transact);
  }
  // This hook and the two after it only tell, and do not call the base class.
  void onPostCreation(DataChange::ETransact) override { tell("postCreation"); }
  void onPostTransactChange(DataChange::ETransact, const DataChange::EChangeType&, DataChange*) override {
    tell("postTransactChange");
  }
  void onPostTransactCreation(DataChange::ETransact) override { tell("postTransactCreation"); }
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
  // Counts the post-change calls, whatever their kind and whichever entity they come from.
  int heard = 0;

protected:
  Watcher(Segment* segment, const std::wstring& name) : Node(segment, name) { initializeMemberSetIfNeeded(); }
  void onObservedEntityPostChange(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                  DataChange*) override {
    ++heard;
  }
};
}
