/*
 * Drives a SelectionSet whose handler is the test fixture itself. The callbacks write signs to a
 * log, so a test can compare the exact order of events with a string, and the members with their
 * names joined in order. The fixture is also the idle handler, which puts the ticks into the same
 * log.
 */
#include "DataModel/Selection/DerivedEntitySelection.h"
#include "DataModel/Selection/SelectionSet.h"
#include "Platform/Events/Tasks.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

namespace Qv::Shapes {
namespace {
// The log shows the calls of the handler: "[" and "]" around a change, "+a" and "-a" for its members, and "." for a
// tick.
class SelectionSetTest : public ShapesTest, public ISelectionSetHandler, public IIdleHandler {
protected:
  SelectionSetTest() { IIdleHandler::install(this); }
  ~SelectionSetTest() override { IIdleHandler::install(nullptr); }
  static std::string nameOf(const StrongRef<Selection>& selection) {
    return ToHString(shapeOf(selection)->renameText());
  }
  std::string members() const {
    std::string names;
    for (const StrongRef<Selection>& member : set.selections()) names += nameOf(member);
    return names;
  }
  std::string takeLog() { return std::exchange(log, {}); }

  void onTick() override { log += "."; }
  void onPreChange(SelectionSet*, const Object* source) override { log += source ? "s[" : "["; }
  void onPostChange(SelectionSet*, const Object* source) override { log += source ? "]s" : "]"; }
  void onPreAdd(SelectionSet*, const StrongRef<Selection>& added) override { log += set.contains(added) ? "?" : "+"; }
  void onPostAdd(SelectionSet*, const StrongRef<Selection>& added) override { log += nameOf(added); }
  void onPreRemove(SelectionSet*, const StrongRef<Selection>&) override {
    // The reaction is cleared before it runs, since it may itself remove members and come back
    // here.
    if (beforeRemoval) std::exchange(beforeRemoval, nullptr)();
  }
  void onPostRemove(SelectionSet*, const StrongRef<Selection>& removed) override {
    log += shapeOf(removed) ? "-" + nameOf(removed) : "-";
  }
  bool onIsRemoveAllowed(SelectionSet*, const StrongRef<Selection>& member) override { return member != kept; }

  // The shapes are a(b(c)) and d.
  const StrongRef<Selection> a = select(add(nullptr, L"a")), b = select(add(shapeOf(a), L"b")),
                             c = select(add(shapeOf(b), L"c")), d = select(add(nullptr, L"d"));
  StrongRef<Selection> kept;
  std::function<void()> beforeRemoval;
  std::string log;
  SelectionSet set{this};
};

TEST_F(SelectionSetTest, TheHandlerHearsEachChangeOnceAndMayKeepMembers) {
  const Object source;
  // Each case starts from a, b and c with b kept. A refused removal on its own leaves no trace in
  // the log, not even brackets. A single change ticks after its closing bracket, a batch before
  // it.
  const struct {
    std::function<void()> change;
    const char *members, *log;
  } cases[] = {
      {[&] { set.add(d, false); }, "abcd", "[+d]."},
      {[&] { set.add(a, true); }, "abc", ""},
      {[&] { set.remove(b, true); }, "abc", ""},
      {[&] { set.remove(b, false); }, "ac", "[-b]."},
      {[&] {
         // a is present, so adding it does nothing; b is kept; and the second a finds nothing left
         // to remove.
         set.batchChange({d, a}, {a, b, a});
       },
       "bcd", "[+d-a.]"},
      {[&] {
         set.toggle({a, d, b});
       },
       "bcd", "[-a+d.]"},
      {[&] { set.clear(SelectionSet::eAskHandler); }, "b", "[-a-c.]"},
      {[&] { set.clear(SelectionSet::eUnconditional); }, "", "[-a-b-c.]"},
      {[&] {
         set.replace({b, d}, true);
       },
       "bd", "[-a-c.+d..]"},
      {[&] {
         set.intersection({nullptr, d, c});
       },
       "bc", "[-a]."},
      {[&] { set.extractChildSelections(); }, "ab", "[-c]."},
      {[&] { SelectionSetChangeBatcher(&set, /*deferStart*/ true, &source); }, "abc", ""},
      {[&] { SelectionSetChangeBatcher(&set, true, &source).continueBatching(); }, "abc", "[]s"},
      {[&] { SelectionSetChangeBatcher(&set, false, &source), set.add(d, false), set.remove(a, true); }, "bcd",
       "s[+d.-a.]s"},
      {[&] {
         // The recoverer is a temporary that lives until the end of the whole expression, so
         // toggle runs first. Recovery then removes even the kept b and adds the old members one
         // by one.
         SelectionSetScopedRecoverer{&set}, set.toggle({a, d});
       },
       "abc", "[-a+d.][-b-c-d.][+a].[+b].[+c].."},
  };
  kept = b;
  for (const auto& expected : cases) {
    SCOPED_TRACE(&expected - cases);
    set.clear(SelectionSet::eUnconditional);
    set.toggle({a, b, c});
    takeLog();
    expected.change();
    EXPECT_EQ(takeLog(), expected.log);
    EXPECT_EQ(members(), expected.members);
  }
}

TEST_F(SelectionSetTest, TheHandlerMayChangeTheSetAndThrow) {
  set.toggle({a, b, c});
  beforeRemoval = [&] { set.batchChange({d}, {a, b}); };
  takeLog();
  set.clear(SelectionSet::eAskHandler);
  EXPECT_EQ(members(), "d");
  // The reaction runs before a is removed, inside the open change, so no second bracket appears.
  // It takes out a and b; clear then finds only c left of its members and spares the new d.
  EXPECT_EQ(takeLog(), "[+d-a-b..-c..]");

  beforeRemoval = [] { throw std::runtime_error("from the handler"); };
  EXPECT_THROW(set.toggle({d}), std::runtime_error);
  set.add(a, false);
  // The exception still closes the bracket, so the next add starts a change of its own.
  EXPECT_EQ(takeLog(), "[.][+a].");
}

TEST_F(SelectionSetTest, ACopyHasItsOwnPositionsAndChanges) {
  set.toggle({a, b});
  std::optional<SelectionSet> copy;
  {
    const SelectionSetChangeBatcher batcher(&set, /*deferStart*/ false, nullptr);
    // Copied while a change of set is open: the copy must not inherit it, or its removal below
    // would log no brackets.
    copy.emplace(set);
  }
  takeLog();
  copy->remove(a, false);
  EXPECT_EQ(takeLog(), "[-a].");
  EXPECT_EQ(members(), "ab");
  EXPECT_NE(*copy, set);
  copy->add(a, false);
  // The copy now holds b, a and the set holds a, b, so equality disregards the order.
  EXPECT_EQ(*copy, set);
  EXPECT_EQ(copy->first([](const StrongRef<Selection>&) { return true; }), b);
}

TEST_F(SelectionSetTest, AnIntersectionComparesSelectionsThatAreNotRegistered) {
  const auto twinOf = [](const StrongRef<Selection>& of) {
    return StrongRef<Selection>(DerivedEntitySelection::make(shapeOf(of)->path(), nullptr));
  };
  set.toggle({a, b, twinOf(c), twinOf(d)});
  // Matching works both ways: member b against a twin in the list, and a twin of d in the set
  // against d itself.
  set.intersection({twinOf(b), d, twinOf(d)->existingEquivalentSelection()});
  EXPECT_EQ(members(), "bd");
}

TEST_F(SelectionSetTest, ParentsAndChildrenAreFoundAndTheDeadAreNotRecovered) {
  set.toggle({c, d});
  EXPECT_EQ(a->findChild(&set), c);
  EXPECT_FALSE(c->findParent(&set));
  set.replace({d, c, a}, false);
  EXPECT_FALSE(b->findChild(&set));  // the search ends at a member on another branch
  EXPECT_EQ(c->findParent(&set), a);
  {
    const SelectionSetScopedRecoverer recoverer(&set);
    remove(shapeOf(b));
  }
  // c was a member too, but it died with b above it and is not added back.
  EXPECT_EQ(members(), "da");
}
}
}
