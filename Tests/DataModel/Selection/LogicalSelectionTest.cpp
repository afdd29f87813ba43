/*
 * Checks the life of selections: one shared selection for equal paths, its validity through
 * deletion, abort, undo, redo and closing, and the callbacks that run when it ends. Most tests
 * build a small tree of shapes, select some, change the tree and then call
 * LogicalSelection::revalidateAll, where invalidated selections may become valid again. The thread
 * tests hand the transaction manager to a worker and take it back with resetThreadId before the
 * postponed events can arrive. The last fixture plays a random history and compares the selections
 * with a simple model.
 */
#include "DataModel/Selection/DerivedEntitySelection.h"
#include "DataModel/Selection/DerivedEntitySelectionFilter.h"
#include "DataModel/Selection/GroupSelection.h"
#include "DataModel/Selection/ISelectionMorpher.h"
#include "DataModel/Selection/ISelectionObserver.h"
#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Selection/ObjectPathPassivatorMgr.h"
#include "DataModel/Selection/SelectionSessionBase.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Utility/SelectionDataDumperMgr.h"
#include "Platform/Objects/InterfaceOf.h"
#include "Tests/DataModel/Selection/ShapesTest.h"
#include "Tests/Seeds.h"

#include <random>
#include <thread>

namespace Qv::Shapes {
namespace {
using LogicalSelectionTest = ShapesTest;

// Listens for as long as the object lives. The handler is stored before subscribing, so no event
// can meet an empty function, and whatever it throws passes on to the event source.
struct ChangeSite : SelectionChangeEventSite {
  explicit ChangeSite(std::function<void(const StrongRef<Selection>&)> call) : handler(std::move(call)) {
    SelectionChangeEventSource::get()->subscribe(this);
  }
  ~ChangeSite() override { SelectionChangeEventSource::get()->unsubscribe(this); }
  void selectionInvalidated(SelectionChangeEvent* event) override { handler(event->selection()); }
  std::function<void(const StrongRef<Selection>&)> handler;
};

struct PairSelection : GroupSelection {
  PairSelection(const ObjectPath& path, std::vector<StrongRef<Selection>> two)
      : GroupSelection(path), members(std::move(two)) {}
  void getMemberSelections(std::vector<StrongRef<Selection>>& all) const override { all = members; }
  const TqGePoint3d& localHitPoint(EHitInfoType) const override { return TqGePoint3d::kOrigin; }
  // Zero means equal and 1 means different, so this gives no order. The member lists are compared
  // element by element, and the same two members in another order make a different pair.
  int onCompare(const StrongRef<Selection>& other) const override {
    const auto* const pair = dynamic_cast<const PairSelection*>(other.target());
    return pair && pair->members == members ? 0 : 1;
  }
  std::vector<StrongRef<Selection>> members;
};

// The new object may serve as a mere probe: when an equal selection is registered already, that
// one is returned. Two calls with the same members thus give the same selection while the first is
// held.
StrongRef<Selection> pairOf(Shape* owner, const std::vector<StrongRef<Selection>>& members) {
  return StrongRefCreator<PairSelection>(new PairSelection(owner->path(), members))->existingEquivalentSelection();
}

TEST_F(LogicalSelectionTest, OnePathHasOneSelectionAndPopsToItsAncestors) {
  Shape* const root = add(nullptr, L"root");
  Shape* const leaf = add(root, L"leaf");
  const auto face = select(textOf(leaf) + "+7+300");
  EXPECT_EQ(face, select(textOf(leaf) + "+7+300"));
  // 300 and 44 have the same low eight bits (300 = 256 + 44), so this would fail if the number
  // were cut to one byte.
  EXPECT_NE(face, select(textOf(leaf) + "+7+44"));
  EXPECT_EQ(face->pop(), select(leaf));
  EXPECT_EQ(face->pop()->pop(), select(root));
  EXPECT_FALSE(select(root)->pop());
  EXPECT_FALSE(LogicalSelection::make({}));

  Object plain;
  // Neither the null entry nor the plain object can be selected, so make goes up the path to the
  // nearest object that can, the leaf.
  ObjectPath below = leaf->path();
  below.push(nullptr);
  below.push(&plain);
  EXPECT_EQ(LogicalSelection::make(below), select(leaf));
  // A final source takes the pick for everything below it, so the leaf now yields the selection of
  // the root.
  root->isFinalSource = true;
  EXPECT_EQ(select(leaf), select(root));

  Alerts alerts;
  // The callback answers with the selection of another path than the one asked for. That answer is
  // refused: the result is null and one alert is raised.
  const auto stranger = [&](ILogicalSelectionSource*, const ObjectPath&, Object*) { return face; };
  EXPECT_FALSE(LogicalSelection::make(root->path(), stranger, nullptr));
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"false"});
}

TEST_F(LogicalSelectionTest, SelectionsOfLivingObjectsAreInvalidatedAndRevalidated) {
  struct Session : SelectionSessionBase {
    Session(LogicalSelection* of, std::string& into) : SelectionSessionBase(of), log(into) {}
    void onPreInvalidate() override { log += "invalidate "; }
    void onPostRevalidate() override { log += "revalidate "; }
    void onPreDelete() override { log += "delete"; }
    std::string& log;
  };
  Shape* const root = add(nullptr, L"root");
  Shape* const leaf = add(root, L"leaf");
  const auto whole = select(leaf), face = select(textOf(leaf) + "+7+2");
  std::string log;
  whole->selectionSession(new Session(whole.target(), log));

  // The numbers come in the opposite order to the path text, where this face is "+7+2". The pair
  // 2, 8 therefore hits nothing, and 2, 7 hits the face but leaves the selection of the whole leaf
  // valid.
  LogicalSelection::invalidate(leaf, 2, 8, /*dontAllowRevalidate*/ false);
  EXPECT_TRUE(face->isValid());
  LogicalSelection::invalidate(leaf, 2, 7, /*dontAllowRevalidate*/ false);
  EXPECT_TRUE(whole->isValid() && !face->isValid());
  LogicalSelection::invalidate(leaf, /*dontAllowRevalidate*/ false);
  // While invalid, the selection hides its path but can still pop to the valid root. The face,
  // whose parent is invalid as well, pops to null.
  EXPECT_TRUE(whole->logicalPath().empty());
  EXPECT_EQ(whole->pop(), select(root));
  EXPECT_FALSE(face->pop());
  {
    // Inside a parallel scope revalidateAll leaves the selection as it is.
    const ParallelComputingOpScopedLock parallel;
    LogicalSelection::revalidateAll();
    EXPECT_FALSE(whole->isValid());
  }
  TransactionMgr* const history = asset->transactionMgr();
  // The thread has ended after the join but remains the registered owner until resetThreadId, so
  // the main thread is still a stranger to this document.
  std::thread([&] { history->setOwningThread(); }).join();
  LogicalSelection::revalidateAll();  // changes nothing here: a worker may release these selections at any moment
  EXPECT_FALSE(whole->isValid());
  history->resetThreadId();
  LogicalSelection::revalidateAll();
  EXPECT_TRUE(whole->isValid() && face->isValid());

  // With dontAllowRevalidate set, revalidateAll no longer brings the selection back, and it cannot
  // pop either.
  LogicalSelection::invalidate(root, /*dontAllowRevalidate*/ true);
  EXPECT_FALSE(whole->pop());
  LogicalSelection::revalidateAll();
  EXPECT_FALSE(whole->isValid());
  EXPECT_EQ(select(leaf), whole);  // only picking it again makes it valid
  EXPECT_TRUE(whole->isValid());
  remove(leaf);
  // The first two words come from the invalidation of the leaf and the later revalidateAll, the
  // third from invalidating the root. Picking the leaf again calls no hook, so removing it adds
  // the last two words directly after that.
  EXPECT_EQ(log, "invalidate revalidate invalidate invalidate delete");
}

TEST_F(LogicalSelectionTest, NoSelectionOutlivesAnEntityThatItNames) {
  // The second round deletes inside a parallel scope, which must lead to the same end state.
  for (const bool isParallel : {false, true}) {
    Shape* const owner = add(nullptr, L"owner");
    Shape* const doomed = add(nullptr, L"doomed");
    // This path passes through the doomed shape but ends at the owner, which stays alive. The
    // selection has to end although its leaf object does not.
    ObjectPath through = doomed->path();
    through.push(owner);
    const StrongRef<DerivedEntitySelection> derived = DerivedEntitySelection::make(owner->path(), doomed);
    EXPECT_EQ(derived->logicalPath().leafQualifier(), doomed->id());
    // The doomed shape is just a member here, while the group's own path names the owner. So the
    // group outlives it.
    const StrongRef<Selection> survivor = pairOf(owner, {select(owner), select(doomed)});
    EXPECT_EQ(survivor, pairOf(owner, {select(owner), select(doomed)}));
    // Each entry depends on the doomed shape in its own way: as leaf, as a step of the path, as
    // derived entity, as a step in the path of a derived selection, and as the path of a group.
    const std::vector<StrongRef<Selection>> ending{select(doomed), LogicalSelection::make(through), derived,
                                                   DerivedEntitySelection::make(through, nullptr), pairOf(doomed, {})};
    picked.replace(ending, /*skipMembershipTest*/ false);
    {
      std::optional<ParallelComputingOpScopedLock> parallel;
      if (isParallel) parallel.emplace();
      remove(doomed);
    }
    LogicalSelection::revalidateAll();
    for (const StrongRef<Selection>& selection : ending) {
      // The end is final: marking the selection valid by hand has no effect.
      selection->markValid(true);
      EXPECT_FALSE(selection->isValid());
      EXPECT_TRUE(interfaceOf<LogicalSelection>(selection.target())->possiblyInvalidLogicalPath().empty());
      // An ended selection is no longer registered as the unique one for its path. It answers with
      // itself when asked for an equivalent, and it equals nothing but itself.
      EXPECT_EQ(selection->existingEquivalentSelection(), selection);
      EXPECT_FALSE(selection->uniqueSelection());
      EXPECT_EQ(selection->equals(ending[2]), selection == ending[2]);
    }
    EXPECT_TRUE(picked.empty());
    EXPECT_FALSE(derived->getDerivedEntity());
    EXPECT_TRUE(survivor->isValid());
  }
}

TEST_F(LogicalSelectionTest, AnEntityThatIsHeldAfterItsUndoCannotBeSelected) {
  Shape* const leaf = add(nullptr, L"leaf");
  // The strong reference keeps the object in memory after the undo has taken it out of the
  // document. Being alive is thus not enough for a path through it to be selectable.
  StrongRef<Shape> held = add(nullptr, L"held");
  ObjectPath path = held->path();
  path.push(leaf);
  const auto selection = LogicalSelection::make(path);
  undo();
  LogicalSelection::revalidateAll();
  // Asking this one selection directly must not get round the rule that revalidateAll follows.
  selection->revalidate();
  EXPECT_FALSE(LogicalSelection::make(path));
  EXPECT_FALSE(selection->isValid());
  redo();
  LogicalSelection::revalidateAll();
  // The shape came back as the same object, so the selection that was made before the undo is
  // valid again.
  EXPECT_TRUE(selection->isValid());
}

TEST_F(LogicalSelectionTest, HandlersMayThrowSelectAndDeleteWhileAnEntityEnds) {
  Shape* const root = add(nullptr, L"root");
  Shape* const other = add(nullptr, L"other");
  Shape* const leaf = add(root, L"leaf");
  // Three selected shapes lead to three events, though only the root is deleted directly: the leaf
  // goes with it, and the handler deletes the other one.
  picked.batchChange({select(leaf), select(root), select(other)}, {});
  struct Session : SelectionSessionBase {
    explicit Session(LogicalSelection* of) : SelectionSessionBase(of) {}
    void onPreInvalidate() override { throw std::runtime_error("from the session"); }
  };
  select(leaf)->selectionSession(new Session(select(leaf).target()));
  const ObjectPath path = leaf->path();
  int calls = 0;
  const ChangeSite site([&](const StrongRef<Selection>& selection) {
    // When the event arrives, the path must already be impossible to select, or the handler could
    // make a fresh selection of an entity that is ending.
    EXPECT_FALSE(LogicalSelection::make(path));
    EXPECT_FALSE(selection->isValid());
    // The document refuses to close while a deletion is still being told.
    EXPECT_FALSE(document->close());
    // The counter rises before the removal, so an event that arrives inside it sees a higher count
    // and does not remove the shape a second time.
    if (++calls == 1) other->remove();
    throw std::runtime_error("from the application");
  });
  Alerts alerts;
  remove(root);
  // Exceptions from the session and from the handler become alerts and do not stop the deletion.
  // The handler alone throws three times.
  EXPECT_GE(alerts.take().size(), 3u);
  EXPECT_EQ(calls, 3);
  EXPECT_TRUE(picked.empty());
  EXPECT_EQ(tree(), "");
}

TEST_F(LogicalSelectionTest, ASelectionMayOwnTheEntityThatItNames) {
  struct Owning : LogicalSelection {
    explicit Owning(Shape* shape) : LogicalSelection(shape->path()), held(shape) {}
    StrongRef<Shape> held;
  };
  Shape* const shape = add(nullptr, L"shape");
  // No local variable keeps this selection; the set of picked ones does. Clearing that set may
  // therefore end the selection and release its reference to the shape, in the middle of the
  // transaction that removed the shape.
  picked.add(StrongRefCreator<Owning>(new Owning(shape))->existingEquivalentSelection(), /*skipMembershipTest*/ false);
  edit([&](Status&) {
    shape->remove();
    picked.clear(SelectionSet::eUnconditional);
  });
  EXPECT_EQ(tree(), "");
}

TEST_F(LogicalSelectionTest, ASelectionEndsThoughItsHookThrows) {
  struct Throwing : LogicalSelection {
    explicit Throwing(Shape* shape) : LogicalSelection(shape->path()) {}
    void onPreDelete() override { throw std::runtime_error("from the selection"); }
  };
  const auto make = [&](Shape* shape) {
    return StrongRefCreator<Throwing>(new Throwing(shape))->existingEquivalentSelection();
  };
  Shape* const shape = add(nullptr, L"shape");
  Alerts alerts;
  // Dropping the last reference ends the selection. The exception from its hook turns into one
  // alert and does not leave the reset.
  make(shape).reset();
  EXPECT_EQ(alerts.take().size(), 1u);
  // Here the reference is held, so the end comes from the deletion of the shape. The selection
  // must be retired even though its hook threw.
  const StrongRef<Selection> retired = make(shape);
  remove(shape);
  EXPECT_TRUE(retired->isRetired());
  EXPECT_EQ(alerts.take().size(), 1u);
}

TEST_F(LogicalSelectionTest, ADeletionOnAWorkerIsToldLater) {
  Shape* const shape = add(nullptr, L"shape");
  picked.add(select(shape), /*skipMembershipTest*/ false);
  TransactionMgr* const history = asset->transactionMgr();
  std::thread([&] {
    // The worker takes the transactions over before it deletes, and with them the right to change
    // the document.
    history->setOwningThread();
    remove(shape);
  }).join();
  DelayedEventMgr::get()->fireEvents();
  // The postponed event must not keep this call returning true, or a loop that delivers until
  // false would spin for as long as the worker is the owner.
  EXPECT_FALSE(DelayedEventMgr::get()->fireEvents());  // an application may deliver events until this is false
  ASSERT_EQ(picked.size(), 1u);                        // the worker may still be using the document
  EXPECT_TRUE(picked.selections().front()->isRetired());
  history->resetThreadId();
  // The handler delivers events from inside a delivery, after another thread has had a scope on
  // the same manager. The event under way must keep its selection through that.
  const ChangeSite site([&](const StrongRef<Selection>& selection) {
    std::thread([&] { const TransactionUtil::TxnMgrThreadScope owner(history); }).join();
    DelayedEventMgr::get()->fireEvents();
    EXPECT_TRUE(selection);  // the next receiver may ask for the selection
  });
  while (DelayedEventMgr::get()->fireEvents()) {}
  EXPECT_TRUE(picked.empty());
}

TEST_F(LogicalSelectionTest, ADeletionIsToldLaterWhenAWorkerHasWhatIsSelectedBelow) {
  Shape* const face = add(nullptr, L"face");
  // This manager belongs to the first document, which holds the face. The component is made in a
  // second document, so the path below crosses from one to the other.
  TransactionMgr* const part = asset->transactionMgr();
  use(createDocument());
  Shape* const component = add(nullptr, L"component");
  ObjectPath path = component->path();
  path.push(face);
  picked.add(LogicalSelection::make(path), /*skipMembershipTest*/ false);
  // The worker owns just the document of the face. The main thread may still delete the component,
  // but the selected path reaches into what the worker has.
  std::thread([&] { part->setOwningThread(); }).join();
  remove(component);
  DelayedEventMgr::get()->fireEvents();
  EXPECT_EQ(picked.size(), 1u);  // the worker may be ending this selection, too
  part->resetThreadId();
  while (DelayedEventMgr::get()->fireEvents()) {}
  EXPECT_TRUE(picked.empty());
}

TEST_F(LogicalSelectionTest, AGroupRevalidatesItsMembers) {
  Shape* const owner = add(nullptr, L"owner");
  const auto member = select(add(owner, L"member"));
  const StrongRef<GroupSelection> group = pairOf(owner, {member, select(owner)});
  // Invalidating the owner reaches the member below it but not the group, although the group's
  // path names the owner.
  LogicalSelection::invalidate(owner, /*dontAllowRevalidate*/ false);
  EXPECT_TRUE(group->isValid() && !member->isValid());
  // The group passes the call on to its members; no revalidateAll is needed.
  group->revalidateOnLeafBecomeValid();
  EXPECT_TRUE(member->isValid());
}

TEST_F(LogicalSelectionTest, MorphsAlternatesAndObserversEndWithTheSelection) {
  struct Morpher : ISelectionMorpher, ISelectionObserver {
    Morpher() : ISelectionMorpher(false) {}
    // Two results come back: the returned selection is to stand in for the given one, and the
    // second argument is remembered as the morphed selection.
    StrongRef<Selection> onMorph(const StrongRef<Selection>& of, StrongRef<Selection>& morphed, Status&) override {
      morphed = of->pop();
      return replacement;
    }
    void onDeMorph(const StrongRef<Selection>& morphed, Status&) override {
      log += "demorph " + ToHString(shapeOf(morphed)->renameText()) + " ";
    }
    void onObservedSelectionPreDeletion(const StrongRef<Selection>& selection) override {
      log += "told";
      // The observer takes itself and a later observer off the list while the list is being told.
      // The one dropped must not be called any more.
      selection->unsubscribe(this);
      selection->unsubscribe(dropped);
    }
    StrongRef<Selection> replacement;
    ISelectionObserver* dropped = nullptr;
    std::string log;
  } morpher, second;
  Shape* const root = add(nullptr, L"root");
  StrongRef<Selection> a = select(add(root, L"a")), b = select(add(root, L"b"));
  Status status;
  morpher.replacement = b;
  EXPECT_EQ(morpher.morph(a, status), b);
  // The morphed selection, here the root as parent of a, is remembered on the replacement b and
  // not on a.
  EXPECT_TRUE(!a->morphedSelection() && b->morphedSelection() == select(root));
  morpher.replacement.reset();
  // Without a replacement morph returns null, and the morphed selection is remembered on a itself.
  EXPECT_FALSE(morpher.morph(a, status));
  // This morpher did not morph a, so the call changes nothing and logs nothing.
  second.deMorph(a, status);
  morpher.deMorph(b, status);
  EXPECT_TRUE(a->morphedSelection() && !b->morphedSelection());

  const UniqueString* const id = UniqueString::find("alternate", true);
  a->alternateSelection(id, b);
  Alerts alerts;
  // a already has b as its alternate. The link back would close a ring, so it is refused with the
  // first alert.
  b->alternateSelection(id, a);
  // The selection is already registered as unique, which is too late for this setting and raises
  // the second alert.
  a->resilientProxy(true);
  EXPECT_EQ(alerts.take(), (std::vector<std::wstring>{L"false", L"m_pUniqueSelection == NULL"}));
  EXPECT_TRUE(a->alternateSelection(id) == b && !b->alternateSelection(id) && Selection::validateUniqueSelections());

  morpher.dropped = &second;
  a->subscribe(&morpher);
  a->subscribe(&second);
  a.reset();
  // The first demorph comes from the call on b, the second from the end of a, which undoes its
  // morph before the observers are told. The second morpher was unsubscribed in time and adds
  // nothing.
  EXPECT_EQ(morpher.log + second.log, "demorph root demorph root told");
  EXPECT_TRUE(b->unique());
}

TEST_F(LogicalSelectionTest, HitsAreNominalUntilTheyAreSet) {
  Shape* const group = add(nullptr, L"group", Shape::eGroup, {10, 0, 0, 0});
  const auto selection = select(add(group, L"edge", Shape::eSegment, {0, 0, 0, 4, 2, 0}));
  // With no hit set, the point is the middle of the edge from (0, 0, 0) to (4, 2, 0). The group is
  // shifted by 10 along x, so the same point is (12, 1, 0) in the world.
  EXPECT_EQ(selection->localHitPoint(LogicalSelection::eSelection), (TqGePoint3d{2, 1, 0}));
  // There is no latest hit yet, so promoting must leave the nominal one in place.
  selection->promoteLatestHitInfoToSelection();
  EXPECT_EQ(selection->hitInfosString(/*world*/ true),
            L"Selection HitInfo, HasHitInfo: 1, NominalHitInfo: 1 , WorldHitPoint (12, 1, 0)"
            L"Latest HitInfo, HasHitInfo: 0, NominalHitInfo: 0 ");
  selection->hitInfo({1, 2, 3}, {}, LogicalSelection::eLatest);
  selection->promoteLatestHitInfoToSelection();
  EXPECT_EQ(selection->hitInfoString(/*world*/ false, LogicalSelection::eSelection),
            L"Selection HitInfo, HasHitInfo: 1, NominalHitInfo: 0 , LocalHitPoint (1, 2, 3), LocalToWorldTransform "
            L"(1, 0, 0, 0), (0, 1, 0, 0), (0, 0, 1, 0), (0, 0, 0, 1)");
  // A hit that was set does not replace the nominal point, which is still worked out from the
  // edge.
  EXPECT_EQ(selection->nominalLocalHitPoint(), (TqGePoint3d{2, 1, 0}));
}

TEST_F(LogicalSelectionTest, DerivedSelectionsAreRegisteredFilteredAndDumpedByTheirOwnClass) {
  Shape* const shape = add(nullptr, L"Body1");
  const auto derived = DerivedEntitySelection::make(shape->path(), nullptr)->existingEquivalentSelection();
  // Path and leaf are the same, but the class is part of the identity.
  EXPECT_NE(derived, select(shape));
  EXPECT_EQ(derived, DerivedEntitySelection::make(shape->path(), nullptr)->existingEquivalentSelection());
  const SelectionFilterContext context(0, /*filteringForPreselection*/ false);
  EXPECT_EQ(DerivedEntitySelectionFilter::get()->filter(derived, &context), derived);
  EXPECT_FALSE(DerivedEntitySelectionFilter::get()->filter(select(shape), &context));

  SelectionDataDumperMgr& dumpers = *SelectionDataDumperMgr::get();
  std::string text = "> ";
  // No dumper is registered for the derived class at this point, and the text still describes the
  // shape on the path.
  dumpers.queryDumper(derived)->dump(derived, text);
  EXPECT_EQ(text,
            formatText("> ======================= ShapeMetaType: %1% (Body1) =======================\n", shape->id()));
  QvEntitySelectionDumper own;
  dumpers.registerDumper(DerivedEntitySelection::interfaceId(), &own);
  EXPECT_EQ(dumpers.queryDumper(derived), &own);
  // The dumper is a local variable and was registered by address, so it has to be taken out before
  // the test returns.
  dumpers.unregisterDumper(DerivedEntitySelection::interfaceId());
  remove(shape);
  EXPECT_FALSE(dumpers.queryDumper(derived));
}

TEST_F(LogicalSelectionTest, APassivePathFindsTheObjectsThatAnUndoHasMade) {
  // Stores a path as a segment and a text, and looks the text up again on activation. No object
  // pointer is kept, so a path stays usable when its objects are made anew.
  struct Passivator : IObjectPathPassivator {
    bool passivate(const ObjectPath& path, PassiveObjectPath& passive) override {
      const std::string text = Utility::getPathTextFromObjectPath(path);
      if (segment) passive.passiveData(segment, {text.begin(), text.end()});
      // Returning false lets the manager ask the next passivator. With no segment set, all three
      // refuse.
      return segment != nullptr;
    }
    void activate(const PassiveObjectPath& passive, std::vector<ObjectPath>& paths) override {
      ObjectPath path;
      const std::string text(passive.bytes().begin(), passive.bytes().end());
      if (Utility::getObjectPathFromPathText(passive.startingSegment(), text, path)) paths.push_back(path);
    }
    Segment* segment = nullptr;
  } refusing, first, later;
  Shape* const shape = add(add(nullptr, L"root"), L"shape");
  ObjectPathPassivatorMgr& mgr = *ObjectPathPassivatorMgr::get();
  PassiveObjectPath passive;
  EXPECT_FALSE(mgr.passivate(shape->path(), passive));
  // Now two of them would accept, and the one declared first must win.
  first.segment = later.segment = segment;
  ASSERT_TRUE(mgr.passivate(shape->path(), passive));
  EXPECT_EQ(passive.passivator(), &first);
  remove(shape);
  std::vector<ObjectPath> paths;
  mgr.activate(passive, paths);
  // While the shape is deleted its text leads nowhere, and the list stays empty.
  EXPECT_TRUE(paths.empty());
  undo();
  mgr.activate(passive, paths);
  ASSERT_EQ(paths.size(), 1u);
  EXPECT_EQ(shapeOf(LogicalSelection::make(paths[0]))->renameText(), L"shape");
}

// A random history in which shapes are added, selected and deleted. All of that is aborted, undone, redone and closed.
// The model knows the shapes by their path texts. A selection must be valid for exactly as long as its shape has been
// there without a break.
class SelectionHistoryTest : public ShapesTest {
protected:
  using Model = std::set<std::string>;
  // Remembers what a selection was made for. The flag isAlive starts true and can only fall,
  // because a shape that returns by undo does not revive its old selections.
  struct Pick {
    StrongRef<LogicalSelection> selection;
    std::string shape, text;
    bool isAlive = true;
  };

  unsigned below(std::size_t count) { return static_cast<unsigned>(random() % count); }
  // The model must not be empty: below(0) would divide by zero.
  std::string anyShape() { return *std::next(model.begin(), below(model.size())); }

  void addShape() {
    // About one shape in six starts a new tree; the others are put below a random existing shape.
    Shape* const parent = model.empty() || below(6) == 0 ? nullptr : shapeOf(select(anyShape()));
    model.insert(textOf(Shape::add(segment, parent, L"shape", Shape::eGroup, {0, 0, 0, 0})));
  }
  void deleteShape() {
    const std::string doomed = anyShape();
    Shape* const shape = shapeOf(select(doomed));
    shape->remove();
    Model left = model;
    // The colon keeps siblings apart: deleting "x:1" takes "x:1:2" along but not "x:10".
    std::erase_if(left, [&](const std::string& text) { return text == doomed || text.starts_with(doomed + ":"); });
    become(left);
  }
  void pickShape() {
    const std::string shape = anyShape();
    // One pick in three names a part of the shape, with the text "+1+0" or "+1+1" added. Its
    // validity still follows the shape.
    const std::string text = below(3) == 0 ? shape + "+1+" + std::to_string(below(2)) : shape;
    StrongRef<LogicalSelection> selection = select(text);
    ASSERT_TRUE(selection) << text;
    // This selection is not interned.
    if (below(4) == 0) selection = DerivedEntitySelection::make(selection->logicalPath(), nullptr);
    picked.add(selection, /*skipMembershipTest*/ false);
    picks.push_back({selection, shape, text});
  }
  void become(const Model& next) {
    model = next;
    // Joining with the old value makes a loss permanent, even when a later state contains the
    // shape again.
    for (Pick& pick : picks) pick.isAlive = pick.isAlive && model.contains(pick.shape);
  }

  // Runs a random edit and keeps the model in step. On failure the document rolls back, so the
  // model returns to its earlier state and both history lists stay as they are.
  void change(bool fails) {
    const Model before = model;
    const bool succeeded = edit([&](Status& status) {
      // One shape is added up front, so an edit that succeeds has something to undo and matches
      // its one entry in the done list.
      addShape();
      for (unsigned steps = below(5); steps > 0; --steps) {
        const unsigned kind = model.empty() ? 0 : below(4);
        if (kind == 0) addShape();
        if (kind == 1) deleteShape();
        if (kind > 1) pickShape();
        check();
      }
      if (fails) status.addError(L"Taken back");
    });
    EXPECT_EQ(succeeded, !fails);
    if (fails) {
      become(before);
      return;
    }
    done.push_back(before);
    // A new edit ends the chance to redo what was undone before it.
    undone.clear();
  }
  // Moves one state along the history: the present model goes onto one list and the last of the
  // other becomes the present. Undo passes done and undone, redo the reverse. The first list must
  // not be empty.
  void step(std::vector<Model>& from, std::vector<Model>& to) {
    to.push_back(model);
    become(from.back());
    from.pop_back();
  }

  void check() {
    LogicalSelection::revalidateAll();
    SelectionSet expected;
    for (const Pick& pick : picks) {
      ASSERT_EQ(pick.selection->isValid(), pick.isAlive) << pick.text;
      // A dead selection must show no path even through the accessor for possibly invalid ones.
      ASSERT_EQ(Utility::getPathTextFromObjectPath(pick.selection->possiblyInvalidLogicalPath()),
                pick.isAlive ? pick.text : "");
      // The same shape may have been picked more than once, so the membership test has to stay on.
      if (pick.isAlive) expected.add(pick.selection, /*skipMembershipTest*/ false);
    }
    ASSERT_TRUE(picked == expected);
    ASSERT_TRUE(Selection::validateUniqueSelections());
  }

  // Of 20 draws, 2 are failing edits, 6 are edits that succeed, 3 undo, 2 redo, 1 forgets picks
  // and the rest pick. A draw that cannot be carried out falls through: an undo with nothing done
  // becomes a redo, or else a pick.
  void play() {
    const unsigned kind = below(20);
    if (kind < 8) {
      change(/*fails*/ kind < 2);
    } else if (kind < 11 && !done.empty()) {
      undo();
      step(done, undone);
    } else if (kind < 13 && !undone.empty()) {
      redo();
      step(undone, done);
    } else if (kind == 13 && !picks.empty()) {
      picked.clear(SelectionSet::eUnconditional);
      // Drops a random number of the oldest picks but keeps at least one, since below(n) is less
      // than n. The picked set was cleared first so that it does not hold on to them.
      picks.erase(picks.begin(), picks.begin() + below(picks.size()));
      for (const Pick& pick : picks)
        if (pick.isAlive) picked.add(pick.selection, /*skipMembershipTest*/ false);
    } else if (!model.empty()) {
      pickShape();
    }
  }

  std::mt19937 random;
  Model model;
  std::vector<Model> done, undone;
  std::vector<Pick> picks;
};

TEST_F(SelectionHistoryTest, EachValidSelectionNamesWhatItWasMadeFor) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(40); ++seed) {
    SCOPED_TRACE(seed);
    random.seed(seed);
    for (int steps = 0; steps < 60; ++steps) {
      play();
      // A fatal failure inside check only leaves check, so it has to be passed on here to stop the
      // test.
      ASSERT_NO_FATAL_FAILURE(check());
    }
    ASSERT_TRUE(document->close());
    // Closing the document kills all its shapes, and with them every pick that is still alive.
    become({});
    done.clear();
    undone.clear();
    use(createDocument());
    ASSERT_NO_FATAL_FAILURE(check());
    if (seed % 2) picks.clear();  // otherwise they stay, while new entities get the addresses of dead ones
  }
  picks.clear();
}
}
}
