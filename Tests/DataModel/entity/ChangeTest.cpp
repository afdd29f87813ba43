// Who hears of the changes of an entity, when and in which order.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Tests/Alerts.h"
#include "Tests/DataModel/entity/Node.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>

namespace Qv::EntityTests {
namespace {
// A type that combines several kinds gives them all in one text, such as "Color, Shape".
std::string kinds(const DataChange::EChangeType& type) { return type.id(); }

// Notes everything that is heard, as one text.
struct Log {
  std::string text;
  void add(const std::string& line) { text += line + "; "; }
  // Empties the log as it reads it, so each expectation covers only what was heard since the last
  // one.
  std::string take() { return std::exchange(text, {}); }
};

// Writes its line before it calls the hook, so the log shows the call even when the hook throws or
// unsubscribes. The log is held by reference and must outlive the listener.
class Listener : public INonTxdEntityObserver {
public:
  Listener(Log& log, std::string name) : m_log(log), m_name(std::move(name)) {}
  // An empty function means that nothing extra is done; tests assign nullptr to switch a hook off
  // again.
  std::function<void()> beforeChange, onChange;

protected:
  void onObservedEntityPreChange(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType& type,
                                 DataChange*) override {
    m_log.add(m_name + " pre " + kinds(type));
    if (beforeChange) beforeChange();
  }
  void onObservedEntityPostChange(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType& type,
                                  DataChange*) override {
    m_log.add(m_name + " post " + kinds(type));
    if (onChange) onChange();
  }
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact) override {
    // Tells whether the entity still lists this observer when its deletion is announced. The tests
    // expect "deleted", so the subscription has to be gone by then.
    m_log.add(m_name + (entity->hasEntityObserver(this) ? " still subscribed" : " deleted"));
  }

private:
  Log& m_log;
  const std::string m_name;
};

// Shares its log with the listeners, which makes the order between event sites and observers
// visible.
class EventLog : public EntityEventSite {
public:
  explicit EventLog(Log& log) : m_log(log) {}

protected:
  void postCreate(EntityEvent*) override { m_log.add("event created"); }
  void preDelete(EntityEvent*) override { m_log.add("event deleted"); }
  void preChange(EntityChangeEvent* event) override { m_log.add("event pre " + kinds(event->type())); }
  void postChange(EntityChangeEvent* event) override { m_log.add("event post " + kinds(event->type())); }

private:
  Log& m_log;
};

struct ChangeTest : testing::Test {
  // Runs after the test's local listeners and references are gone, but before the log is
  // destroyed, so the segment can still report while it closes.
  ~ChangeTest() override { EXPECT_TRUE(segment->close()); }
  Segment* const segment = Segment::makeTransientStandalone("changes");
  Log log;
  const DataChange::EChangeType color = DataChange::EChangeType::fromId("Color");
  const DataChange::EChangeType shape = DataChange::EChangeType::fromId("Shape");
};

TEST_F(ChangeTest, NestedScopesTellOnceWhatTheOuterOneCovers) {
  const StrongRef<Node> node = Node::make(segment);
  Listener listener(log, "a");
  node->subscribe(&listener);
  {
    // The constructor tells observers before the change and the destructor tells them after it,
    // which is why the braces decide when each line appears.
    const EntityChange outer(node.target(), color);
    { const EntityChange covered(node.target(), color); }
    // The inner Color scope added nothing, neither before nor after, because the outer one already
    // covers that kind.
    EXPECT_EQ(log.take(), "a pre Color; ");
    { const EntityChange further(node.target(), shape); }
    // Shape is new to the outer scope, so its "pre" is told at once. Its "post" waits and is
    // merged into the outer one, as "a post Color, Shape" below.
    EXPECT_EQ(log.take(), "a pre Shape; ");
    {
      // With eIndependent the scope tells its own "pre" and "post" at once, although Shape was
      // announced before. The cast is needed because combining the enumerators with | gives an
      // integer.
      const EntityChange independent(
          node.target(), DataChange::eTransacted, shape,
          static_cast<DataChange::ETiming>(DataChange::ePreAndPost | DataChange::eIndependent), nullptr, true);
    }
    EXPECT_EQ(log.take(), "a pre Shape; a post Shape; ");
  }
  EXPECT_EQ(log.take(), "a post Color, Shape; ");
  { const EntityChange inert(node.target(), DataChange::eTransacted, color, DataChange::ePreAndPost, nullptr, false); }
  // The last argument is false here, and so the scope tells nobody anything.
  EXPECT_EQ(log.take(), "");
}

TEST_F(ChangeTest, ObserversMayComeAndGoWhileTheyAreTold) {
  const StrongRef<Node> node = Node::make(segment);
  Listener a(log, "a"), b(log, "b"), c(log, "c"), late(log, "late");
  for (Listener* const listener : {&a, &b, &c}) node->subscribe(listener);
  // Runs in the middle of the "post" round. b is not told any more, c still is, and late has to
  // wait for the next change, as it never heard the "pre" of this one.
  a.onChange = [&] {
    node->unsubscribe(&a);
    node->unsubscribe(&b);
    node->subscribe(&late);
  };
  node->number(1);
  EXPECT_EQ(log.take(), "a pre All; b pre All; c pre All; a post All; c post All; ");
  node->number(2);
  EXPECT_EQ(log.take(), "c pre All; late pre All; c post All; late post All; ");
}

TEST_F(ChangeTest, AnObserverThatThrowsLeavesTheEntityUsable) {
  const StrongRef<Node> node = Node::make(segment);
  Listener listener(log, "a");
  node->subscribe(&listener);
  listener.beforeChange = [] { throw std::runtime_error("not now"); };
  // An exception before the change reaches the caller and prevents the change, so the number stays
  // 0.
  EXPECT_THROW(node->number(1), std::runtime_error);
  EXPECT_EQ(node->number(), 0);
  listener.beforeChange = nullptr;
  listener.onChange = [] { throw std::runtime_error("too late"); };
  Alerts alerts;
  // After the change it is too late to refuse: the call returns normally and the exception becomes
  // a single alert.
  node->number(2);
  EXPECT_EQ(alerts.take().size(), 1u);
  listener.onChange = nullptr;
  log.take();
  node->number(3);
  // One "pre" and one "post" show that neither exception left a change open on the entity; an open
  // one would have swallowed or delayed these lines.
  EXPECT_EQ(log.take(), "a pre All; a post All; ");
}

TEST_F(ChangeTest, AnEntityOutlivesItsChange) {
  segment->addRoot(Node::make(segment), "root");
  // The passive reference does not keep the node alive, and the temporary StrongRef ends with this
  // statement. That leaves the segment's root as the owner.
  const PassiveRef<Node> node = StrongRef<Node>(segment->rootEntity("root"));
  Listener remover(log, "a"), later(log, "b");
  node->subscribe(&remover);
  node->subscribe(&later);
  // Removes the owner while number(1) is still telling observers. The node must last until b has
  // been told too, and only then are the deletions announced.
  remover.onChange = [&] { segment->removeRoot("root"); };
  node->number(1);
  EXPECT_EQ(log.take(), "a pre All; b pre All; a post All; b post All; a deleted; b deleted; ");
  EXPECT_FALSE(node);
}

TEST_F(ChangeTest, EventsComeBeforeObservers) {
  EventLog events(log);
  EntityEventSource* const source = segment->entityEventSource();
  source->subscribe(&events, MetaTypeFilter::make(Entity::s_metaType()));
  StrongRef<Node> node = Node::make(segment);
  Listener listener(log, "a");
  node->subscribe(&listener);
  node->number(1);
  // Drops the last strong reference, which deletes the node and brings the two "deleted" lines.
  node = nullptr;
  EXPECT_EQ(log.take(),
            "event created; event pre All; a pre All; event post All; a post All; event deleted; a deleted; ");
  // The event log is a local object while the segment lives until the fixture ends, so it has to
  // unsubscribe here. The node made next confirms that it hears no more.
  source->unsubscribe(&events, MetaTypeFilter::make(Entity::s_metaType()));
  Node::make(segment);
  EXPECT_EQ(log.take(), "");
}

TEST_F(ChangeTest, ADyingObserverLeavesAllItsSubjects) {
  const StrongRef<Node> nodes[] = {Node::make(segment), Node::make(segment)};
  {
    // Dies at the end of this block without unsubscribing. Its destructor has to remove it from
    // both nodes, or number(1) below would call a dead object.
    Listener listener(log, "a");
    for (const StrongRef<Node>& node : nodes) node->subscribe(&listener);
  }
  std::vector<IEntityObserver*> observers;
  for (const StrongRef<Node>& node : nodes) {
    node->entityObservers(observers);
    EXPECT_TRUE(observers.empty());
    node->number(1);
  }
}

TEST_F(ChangeTest, NamedValuesBelongToTheEntity) {
  const StrongRef<Node> node = Node::make(segment);
  // addValue() refuses a name that is taken and then leaves the pointer with the caller, hence the
  // unique_ptr. An accepted value belongs to the entity.
  const auto refused = std::make_unique<int>(3);
  EXPECT_TRUE(node->addValue("width", new double(2.5)));
  EXPECT_FALSE(node->addValue("width", refused.get()));
  EXPECT_TRUE(node->addValue("names", new std::vector<std::wstring>{L"a", L"b"}));
  EXPECT_EQ(*node->getValue<double>("width"), 2.5);
  // Asking for another type than the stored one gives null; nothing is converted.
  EXPECT_EQ(node->getValue<int>("width"), nullptr);
  EXPECT_EQ(node->getValue<std::vector<std::wstring>>("names")->size(), 2u);
  EXPECT_EQ(node->getValue<std::vector<int>>("names"), nullptr);
  // Unlike addValue(), setValue() replaces what is there, even by a value of another type.
  node->setValue("names", new std::vector<int>(12));
  EXPECT_EQ(node->getValue<std::vector<int>>("names")->size(), 12u);
  {
    const StrongRef<Node> full = Node::make(segment);
    Alerts alerts;
    full->setValue("bits", new std::vector<bool>);
    full->setValue<int>("null", nullptr);
    // The loop makes 100001 values, "0" to "100000", and the last one is refused. With the vector
    // of bool, the null pointer and the empty root name, that makes the four alerts.
    for (int i = 0; i <= 100000; ++i) full->setValue(std::to_string(i), new int(i));
    segment->addRoot(full, "");
    EXPECT_EQ(alerts.take().size(), 4u);
    EXPECT_FALSE(full->getValue<int>("100000") || full->hasRootNames());
  }
  node->setValue("width", new int(3));
  // Sets the very pointer that the entity already holds. It must not be deleted as the old value
  // first, and the 3 read below shows that it survived.
  node->setValue("width", node->getValue<int>("width"));
  int width = 0;
  EXPECT_TRUE(node->getValue("width", width));
  EXPECT_EQ(width, 3);
  EXPECT_TRUE(node->deleteValue("width"));
  EXPECT_FALSE(node->deleteValue("width"));

  EXPECT_EQ(node->getEntityProgression(), 0u);
  node->setEntityProgression(2);
  node->setEntityProgression(5);
  // The stored value is the sum of both calls, 2 + 5 = 7, and not just the last one.
  EXPECT_EQ(*node->getValue<uint64>("EntityGenesis"), 7u);
  node->resetGenesis(1);
  EXPECT_EQ(node->getEntityProgression(), 1u);
}

TEST_F(ChangeTest, WhatANamedValueOwnsMayLookAtTheOthersWhenItEnds) {
  // Belongs to a named value of its parent and tries to delete all three values while it is itself
  // being deleted. found counts the attempts that succeed.
  struct Child : Node {
    Child(Segment* segment, Node* parent, int& found) : Node(segment, L""), parent(parent), found(found) {}
    void onPreDeletion(DataChange::ETransact) override {
      for (const char* name : {"a", "b", "c"}) found += parent->deleteValue(name);
    }
    Node* parent;
    int& found;
  };
  int found = 0;
  {
    const StrongRef<Node> parent = Node::make(segment);
    // Each child is held by its named value alone, so the end of the parent ends the children too.
    for (const char* name : {"a", "b", "c"})
      parent->addValue(name, new StrongRef<Entity>(created(new Child(segment, parent.target(), found))));
  }
  // No child may find a value any more, itself included; otherwise a value could be deleted a
  // second time while the parent is clearing them.
  EXPECT_EQ(found, 0);
  EXPECT_EQ(segment->entities(), 0u);
}
}
}
