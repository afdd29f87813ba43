/*
 * Changes entities of a segment inside transactions and checks that undo, redo and abort bring
 * back the expected state. The usual path is to take a snapshot, run a transaction, undo it and
 * compare with that snapshot, then redo it and compare with a second snapshot taken after the
 * commit. The order matters, because undo and redo act on the latest transaction and a snapshot
 * only shows the moment it was taken. Local references are part of the setup: whether a test still
 * holds an entity decides if the entity outlives its removal, so some references are set to null
 * at chosen points. Persons within a test share one segment, and their numbers keep the root names
 * apart.
 */
#include "DataModel/entity/UnitTests/EntityTransactionUnitTest.h"

#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
StrongRef<SimplePerson> EntityTransactionUnitTest::makePerson(int n, const std::string& ssn, bool isMale,
                                                              unsigned short age) {
  // The entity's name is wide text while root names are narrow. For n = 3 the name is L"Person3"
  // and addRoot uses "Person3". The new person is not a root yet, so the caller has to keep the
  // returned reference or pass it to addRoot.
  return SimplePerson::make(segment, L"Person" + std::to_wstring(n), ssn, isMale, age);
}

StrongRef<SimplePerson> EntityTransactionUnitTest::makeRootPerson(int n, const std::string& ssn, bool isMale,
                                                                  unsigned short age) {
  StrongRef<SimplePerson> person = makePerson(n, ssn, isMale, age);
  addRoot(n, person);
  return person;
}

StrongRef<SimplePerson> EntityTransactionUnitTest::rootPerson(int n) const {
  // Looks up by root name, not by the person's own name, so a person renamed to "Renamed" is still
  // found under its number. The tests rely on a null reference when there is no such root.
  return segment->rootEntity("Person" + std::to_string(n));
}

void EntityTransactionUnitTest::addRoot(int n, const StrongRef<SimplePerson>& person) {
  // The text built here must stay the same as in rootPerson and removeRoot, or roots added here
  // would not be found or removed by number.
  segment->addRoot(person, "Person" + std::to_string(n));
}

void EntityTransactionUnitTest::removeRoot(int n) { segment->removeRoot("Person" + std::to_string(n)); }

// Call this right after the transaction commits, with `start` taken just before it began. On
// return the transaction has been redone, so the next case starts from the committed state. `name`
// only serves the assertion texts: "T0" gives "undoT0 == startT0" and "redoT0 == commitT0".
void EntityTransactionUnitTest::undoAndRedo(const std::string& name, const SegmentSnapshot& start) {
  // Must come before undo(), since it is the only record of the committed state that the redo is
  // compared with.
  const SegmentSnapshot commit = snapshot();
  undo();
  QV_ASSERT_AS(("undo" + name + " == start" + name).c_str(), snapshot() == start);
  redo();
  QV_ASSERT_AS(("redo" + name + " == commit" + name).c_str(), snapshot() == commit);
}

// Each kind of change runs once in a single transaction and once with child transactions. In both
// forms a single undo must take back the whole outer transaction, and a single redo must bring it
// all back.
void TestCompressEntityBulletinsBasicUnitTest::run() {
  // Hides the member of the same name and makes a root at once. The starting age of 25 differs
  // from the 30 set later, so age(30) is a real change that undo has to take back.
  const auto makePerson = [this](int n) { return makeRootPerson(n, "123", true, 25); };

  // A person is made and changed, in one transaction or in a child transaction.
  const SegmentSnapshot startT0 = snapshot();
  transaction(L"T0", [&] { makePerson(0)->age(30); });
  undoAndRedo("T0", startT0);

  const SegmentSnapshot startT1 = snapshot();
  transaction(L"T1", [&] {
    const StrongRef<SimplePerson> person = makePerson(1);
    // The child ends before its parent commits. The start snapshot is older than both, so one undo
    // must reverse the child's change of age and the parent's creation of the person.
    transaction(L"CT1", [&] { person->age(30); });
  });
  undoAndRedo("T1", startT1);

  // A person is changed twice.
  StrongRef<SimplePerson> person2;
  // Making the person is a transaction of its own, so undoing T22 must leave the person in place
  // and only restore its age of 25 and its first name.
  transaction(L"T21", [&] { person2 = makePerson(2); });
  const SegmentSnapshot startT22 = snapshot();
  transaction(L"T22", [&] {
    person2->age(30);
    person2->name(L"Renamed");
  });
  undoAndRedo("T22", startT22);
  // From here on the test no longer holds the person; its root "Person2" remains.
  person2 = nullptr;

  StrongRef<SimplePerson> person3;
  transaction(L"T31", [&] { person3 = makePerson(3); });
  const SegmentSnapshot startT32 = snapshot();
  transaction(L"T32", [&] {
    transaction(L"T321", [&] { person3->age(30); });
    transaction(L"T322", [&] { person3->name(L"Renamed"); });
  });
  undoAndRedo("T32", startT32);
  person3 = nullptr;

  // A person is changed and deleted.
  transaction(L"T41", [&] { makePerson(4); });
  const SegmentSnapshot startT42 = snapshot();
  transaction(L"T42", [&] {
    // The person must be looked up before removeRoot, as the name leads nowhere afterwards. The
    // reference lives only inside the lambda, so the test holds nothing when the undo has to bring
    // the person back.
    const StrongRef<SimplePerson> person = rootPerson(4);
    person->age(30);
    removeRoot(4);
  });
  undoAndRedo("T42", startT42);

  transaction(L"T51", [&] { makePerson(5); });
  const SegmentSnapshot startT52 = snapshot();
  transaction(L"T52", [&] {
    transaction(L"T521", [&] { rootPerson(5)->age(30); });
    transaction(L"T522", [&] { removeRoot(5); });
  });
  undoAndRedo("T52", startT52);

  // A person is made and deleted.
  const SegmentSnapshot startT6 = snapshot();
  // The person exists only within this transaction. Undo must not leave a trace of it, and redo
  // must not bring it back as a root.
  transaction(L"T6", [&] {
    const StrongRef<SimplePerson> person = makePerson(6);
    removeRoot(6);
  });
  undoAndRedo("T6", startT6);

  const SegmentSnapshot startT7 = snapshot();
  transaction(L"T7", [&] {
    // The creation and the removal lie in sibling children, so the person outlives the first child
    // and is ended by the second, all before T7 itself commits.
    transaction(L"T71", [&] { makePerson(7); });
    transaction(L"T72", [&] { removeRoot(7); });
  });
  undoAndRedo("T7", startT7);
}

namespace {
// The manager is returned without being made a root. The caller decides whether a root, a local
// reference or both hold it.
StrongRef<Manager> makeManager0(Segment* segment) {
  return Manager::make(segment, L"Manager0", "0", true, 0, Date(0, 0, 0), 0, L"MFG", nullptr);
}

// Passing `manager` also enters the worker in that manager's list, which is why the tests can take
// it out with removeManages(0u) straight afterwards.
StrongRef<Worker> makeWorker0(Segment* segment, const StrongRef<Manager>& manager) {
  return Worker::make(segment, L"Worker0", "0", false, 0, Date(0, 0, 0), 0, L"Engineer", manager);
}

StrongRef<Manager> makeRootManager(Segment* segment) {
  StrongRef<Manager> manager =
      Manager::make(segment, L"Manager", "Manager", true, 40, Date(1, 2, 2010), 15000, L"Manager", nullptr);
  // The root keeps the manager in the segment independently of the reference that is returned.
  segment->addRoot(manager, "Manager");
  return manager;
}
}

void TestCompressEntityBulletinsComplexUnitTest::run() {
  start(L"T01");  // this transaction stays open while the document closes
  segment->addRoot(makeManager0(segment), "Manager0");
  // Taken inside the open T01 and after the manager became a root, so undoing T02 must keep
  // "Manager0" and take back only what the two children did.
  const SegmentSnapshot startT02 = snapshot();
  transaction(L"T02", [&] {
    // The returned worker is dropped at once, so only the manager's list refers to it when the
    // next child removes entry 0. The worker is thus made and ended within T02.
    transaction(L"T020", [&] { makeWorker0(segment, segment->rootEntity("Manager0")); });
    transaction(L"T021", [&] { StrongRef<Manager>(segment->rootEntity("Manager0"))->removeManages(0u); });
  });
  undoAndRedo("T02", startT02);
  // undoAndRedo left T02 redone, so this undo reaches T02 a second time. It checks that a redo
  // leaves the transaction fit to be undone again.
  undo();
  const SegmentSnapshot undoT02Again = snapshot();
  QV_ASSERT(undoT02Again == startT02);
}

void TestEntityTransactionLoadNoTargetRefUnitTest::run() {
  const StrongRef<Manager> manager = makeRootManager(segment);
  // The worker starts with a null manager and no graphics node. These are the values that the undo
  // has to bring back.
  const StrongRef<Worker> worker =
      Worker::make(segment, L"Worker", "Worker", true, 35, Date(25, 1, 2011), 0.8f, L"Worker", nullptr);
  const StrongRef<EmployeeNode> node = EmployeeNode::make(segment, worker);
  segment->addRoot(node, "EmployeeNode");
  transaction(L"T0", [&] {
    // Both references are set in one transaction, so one undo must clear both and one redo must
    // set both again. Their targets exist before T0 and stay alive throughout.
    worker->managedBy(PassiveRef<Manager>(manager));
    worker->graphicsNode(node);
  });
  undo();
  // Asks the same worker object that was changed, not a fresh look-up, so undo must act on the
  // entity that the test already holds.
  QV_ASSERT_AS("rWorker->managedBy().isNull()", worker->managedBy().isNull());
  QV_ASSERT_AS("rWorker->graphicsNode().isNull()", worker->graphicsNode().isNull());
  redo();
  QV_ASSERT_AS("rWorker->managedBy().isNotNull()", worker->managedBy().isNotNull());
  QV_ASSERT_AS("rWorker->graphicsNode().isNotNull()", worker->graphicsNode().isNotNull());
}

void TestEntityTransactionMergeBulletinUnitTest::run() {}

void TestEntityTransactionNameValueMapUnitTest::run() {
  const StrongRef<Manager> manager = makeRootManager(segment);
  // With `expected` 0, there must be no value.
  const auto check = [&](const std::string& moment, unsigned expected) {
    // Starting from 0 makes the second assertion work for a missing value too: nothing is found
    // and `value` must still be 0. A stored value of 0 could therefore not be told from a missing
    // one, so the steps use 30 and 40.
    unsigned value = 0;
    const bool found = manager->getValue("Age", value);
    // "!" is put in front when no value is expected, as in `!rManager->getValue(("Age"),
    // afterUndoAddValue)`. The inner brackets join a literal with a std::string first; two bare
    // literals could not be added.
    QV_ASSERT_AS(((expected ? "" : "!") + ("rManager->getValue((\"Age\"), " + moment) + ")").c_str(),
                 found == (expected != 0));
    QV_ASSERT_AS((moment + " == " + std::to_string(expected)).c_str(), value == expected);
  };
  // Leaves the step redone, so the value `after` of one step is the `before` of the next: 0 to 30,
  // 30 to 40, 40 to 0. The steps must keep this order.
  const auto checkHistory = [&](const std::string& step, unsigned before, unsigned after) {
    check("afterCommit" + step, after);
    undo();
    check("afterUndo" + step, before);
    redo();
    check("afterRedo" + step, after);
  };
  transaction(L"T0", [&] {
    auto* const stored = new unsigned(30);
    // The manager takes over the pointer only if addValue succeeds. On failure the test still owns
    // it and has to delete it.
    if (!manager->addValue("Age", stored)) delete stored;
  });
  checkHistory("AddValue", 0, 30);
  // Replaces 30 with 40. The undo in checkHistory expects 30 again, so the replaced value must
  // remain recoverable after the commit.
  transaction(L"T1", [&] { manager->setValue("Age", new unsigned(40)); });
  checkHistory("SetValue", 30, 40);
  transaction(L"T1", [&] { manager->deleteValue("Age"); });
  // Here 0 means that the name is gone after commit and redo, while the undo must bring back 40,
  // the latest value, and not the first one, 30.
  checkHistory("DeleteValue", 40, 0);
}

void TestEntityTransactionRootEntityUnitTest::run() {
  // The age equals the number, so later age checks can tell which person was changed.
  const auto makePerson = [this](int n) {
    const std::string number = std::to_string(n);
    // Pads the number to three digits: 5 gives "005" and 14 gives "014". n must have at most three
    // digits, or the unsigned subtraction would wrap round to a huge length. The qualified name is
    // needed because the lambda hides the member.
    return EntityTransactionUnitTest::makePerson(n, std::string(3 - number.size(), '0') + number, true,
                                                 static_cast<unsigned short>(n));
  };
  // Runs outside a transaction in this test, so the new root belongs to the starting state and is
  // not taken back by the undo that follows.
  const auto makeRoot = [&](int n) {
    StrongRef<SimplePerson> person = makePerson(n);
    addRoot(n, person);
    return person;
  };

  // A removed root that the test still holds.
  const StrongRef<SimplePerson> person0 = makeRoot(0);
  const SegmentSnapshot startT0 = snapshot();
  start(L"T0");
  // Fetched before the removal. removeRoot takes away the name, but this reference must stay
  // usable, while a new look-up two lines on must give null.
  const StrongRef<SimplePerson> person0_0 = rootPerson(0);
  removeRoot(0);
  QV_ASSERT_AS("rPerson0_0.isNotNull()", person0_0.isNotNull());
  const StrongRef<SimplePerson> person0_1 = rootPerson(0);
  QV_ASSERT_AS("rPerson0_1.isNull()", person0_1.isNull());
  // start and commit are called directly here so that the assertions can look at the state in the
  // middle of the transaction.
  commit();
  const SegmentSnapshot endT0 = snapshot();
  undo();
  const SegmentSnapshot undoT0 = snapshot();
  const StrongRef<SimplePerson> person0_2 = rootPerson(0);
  QV_ASSERT_AS("rPerson0_2.isNotNull()", person0_2.isNotNull());
  QV_ASSERT(undoT0 == startT0);
  redo();
  const SegmentSnapshot redoT0 = snapshot();
  const StrongRef<SimplePerson> person0_3 = rootPerson(0);
  QV_ASSERT_AS("rPerson0_3.isNull()", person0_3.isNull());
  QV_ASSERT(redoT0 == endT0);

  // Removed roots that nobody else holds end.
  makeRoot(1);
  makeRoot(2);
  const SegmentSnapshot startT1 = snapshot();
  transaction(L"T1", [&] {
    removeRoot(1);
    removeRoot(2);
  });
  const SegmentSnapshot endT1 = snapshot();
  undo();
  const SegmentSnapshot undoT1 = snapshot();
  StrongRef<SimplePerson> person1 = rootPerson(1), person2 = rootPerson(2);
  QV_ASSERT_AS("rPerson1.isNotNull()", person1.isNotNull());
  QV_ASSERT_AS("rPerson2.isNotNull()", person2.isNotNull());
  // The look-ups made new references. They must go before the redo, or the persons would again be
  // held by the test when their roots are removed.
  person1 = person2 = nullptr;
  QV_ASSERT(undoT1 == startT1);
  redo();
  const SegmentSnapshot redoT1 = snapshot();
  person1 = rootPerson(1);
  person2 = rootPerson(2);
  QV_ASSERT_AS("rPerson1.isNull()", person1.isNull());
  QV_ASSERT_AS("rPerson2.isNull()", person2.isNull());
  QV_ASSERT(redoT1 == endT1);

  // The removal of roots is aborted.
  const StrongRef<SimplePerson> person3 = makeRoot(3), person4 = makeRoot(4);
  const SegmentSnapshot startT2 = snapshot();
  start(L"T2");
  // Person 3 is looked up before its removal and person 4 after it, so one must be found and the
  // other not, though the test holds both through other references.
  const StrongRef<SimplePerson> person3_0 = rootPerson(3);
  removeRoot(3);
  QV_ASSERT_AS("rPerson3_0.isNotNull()", person3_0.isNotNull());
  removeRoot(4);
  const StrongRef<SimplePerson> person4_0 = rootPerson(4);
  QV_ASSERT_AS("rPerson4_0.isNull()", person4_0.isNull());
  // Ends T2 without a commit. The roots must be back at once, with no undo.
  abort();
  const SegmentSnapshot abortT2 = snapshot();
  const StrongRef<SimplePerson> person3_1 = rootPerson(3), person4_1 = rootPerson(4);
  QV_ASSERT_AS("rPerson3_1.isNotNull()", person3_1.isNotNull());
  QV_ASSERT_AS("rPerson4_1.isNotNull()", person4_1.isNotNull());
  QV_ASSERT(abortT2 == startT2);

  // An entity becomes a root.
  const StrongRef<SimplePerson> person5 = makePerson(5);
  // Snapshots are only compared with others of the same kind: this one with undoT3, both by
  // eTraversal, and endT3 with redoT3, both by eAll.
  const SegmentSnapshot startT3 = textSnapshot();
  transaction(L"T3", [&] { addRoot(5, person5); });
  const SegmentSnapshot endT3 = snapshot();
  const StrongRef<SimplePerson> person5_0 = rootPerson(5);
  QV_ASSERT_AS("rPerson5_0.isNotNull()", person5_0.isNotNull());
  undo();
  const SegmentSnapshot undoT3 = textSnapshot();
  const StrongRef<SimplePerson> person5_1 = rootPerson(5);
  QV_ASSERT_AS("rPerson5_1.isNull()", person5_1.isNull());
  QV_ASSERT(undoT3 == startT3);
  redo();
  const SegmentSnapshot redoT3 = snapshot();
  const StrongRef<SimplePerson> person5_2 = rootPerson(5);
  QV_ASSERT_AS("rPerson5_2.isNotNull()", person5_2.isNotNull());
  QV_ASSERT(redoT3 == endT3);

  const StrongRef<SimplePerson> person6 = makePerson(6);
  const SegmentSnapshot startT4 = textSnapshot();
  start(L"T4");
  // The new root must be visible inside the open transaction and gone after the abort, although
  // person6 itself is still held by the test.
  addRoot(6, person6);
  const StrongRef<SimplePerson> person6_0 = rootPerson(6);
  QV_ASSERT_AS("rPerson6_0.isNotNull()", person6_0.isNotNull());
  abort();
  const SegmentSnapshot abortT4 = textSnapshot();
  const StrongRef<SimplePerson> person6_1 = rootPerson(6);
  QV_ASSERT_AS("rPerson6_1.isNull()", person6_1.isNull());
  QV_ASSERT(abortT4 == startT4);

  // Root names are changed back after the commit. The redo must restore the state before the undo, not that of the
  // commit.
  const StrongRef<SimplePerson> person7 = makeRoot(7), person8 = makePerson(8);
  const SegmentSnapshot startT5 = snapshot();
  transaction(L"T5", [&] {
    removeRoot(7);
    addRoot(8, person8);
  });
  // These two changes lie outside T5 and reverse it by hand, so root 7 is there and root 8 is not,
  // as at the start. Holding person7 keeps the person alive to be added again.
  addRoot(7, person7);
  removeRoot(8);
  const SegmentSnapshot preUndoT5 = snapshot();
  undo();
  const SegmentSnapshot postUndoT5 = snapshot();
  const StrongRef<SimplePerson> person7_0 = rootPerson(7), person8_0 = rootPerson(8);
  QV_ASSERT_AS("rPerson7_0.isNotNull()", person7_0.isNotNull());
  QV_ASSERT_AS("rPerson8_0.isNull()", person8_0.isNull());
  QV_ASSERT(postUndoT5 == startT5);
  // Replaying T5 as committed would give root 8 and no root 7. The expected result is preUndoT5,
  // with root 7 and no root 8.
  redo();
  const SegmentSnapshot postRedoT5 = snapshot();
  const StrongRef<SimplePerson> person7_1 = rootPerson(7), person8_1 = rootPerson(8);
  QV_ASSERT_AS("rPerson7_1.isNotNull()", person7_1.isNotNull());
  QV_ASSERT_AS("rPerson8_1.isNull()", person8_1.isNull());
  QV_ASSERT(postRedoT5 == preUndoT5);

  // One root is removed and added again, another added and removed again.
  const StrongRef<SimplePerson> person9 = makeRoot(9), person10 = makePerson(10);
  const SegmentSnapshot startT6 = snapshot();
  // The roots end as they began, with 9 present and 10 absent. Undo and redo must both keep it so,
  // and must not replay a single step such as the removal of 9.
  transaction(L"T6", [&] {
    removeRoot(9);
    addRoot(9, person9);
    addRoot(10, person10);
    removeRoot(10);
  });
  const SegmentSnapshot endT6 = snapshot();
  undo();
  const SegmentSnapshot undoT6 = snapshot();
  const StrongRef<SimplePerson> person9_0 = rootPerson(9), person10_0 = rootPerson(10);
  QV_ASSERT_AS("rPerson9_0.isNotNull()", person9_0.isNotNull());
  QV_ASSERT_AS("rPerson10_0.isNull()", person10_0.isNull());
  QV_ASSERT(undoT6 == startT6);
  redo();
  const SegmentSnapshot redoT6 = snapshot();
  const StrongRef<SimplePerson> person9_1 = rootPerson(9), person10_1 = rootPerson(10);
  QV_ASSERT_AS("rPerson9_1.isNotNull()", person9_1.isNotNull());
  QV_ASSERT_AS("rPerson10_1.isNull()", person10_1.isNull());
  QV_ASSERT(redoT6 == endT6);

  // Roots and members change together.
  const StrongRef<SimplePerson> person11 = makeRoot(11), person12 = makePerson(12), person13 = makeRoot(13),
                                person14 = makePerson(14);
  const SegmentSnapshot startT7 = snapshot();
  // Mixes the order of member change and root change: 11 is aged and then removed, 12 aged and
  // then added, 13 removed and then aged, 14 added and then aged. Each age goes up by one, so 11
  // becomes 12 and 14 becomes 15.
  transaction(L"T7", [&] {
    person11->age(12);
    removeRoot(11);
    person12->age(13);
    addRoot(12, person12);
    removeRoot(13);
    person13->age(14);
    addRoot(14, person14);
    person14->age(15);
  });
  // Compared with redoT7, so both use textSnapshot. startT7 and undoT7 form the other pair and use
  // snapshot.
  const SegmentSnapshot endT7 = textSnapshot();
  undo();
  const SegmentSnapshot undoT7 = snapshot();
  const StrongRef<SimplePerson> person11_0 = rootPerson(11), person12_0 = rootPerson(12), person13_0 = rootPerson(13),
                                person14_0 = rootPerson(14);
  QV_ASSERT_AS("rPerson11_0.isNotNull()", person11_0.isNotNull());
  // The first argument states what the second needs: the reference must not be null before age()
  // is read through it.
  QV_ASSERT_OF(person11_0, person11_0->age() == 11);
  QV_ASSERT_AS("rPerson12_0.isNull()", person12_0.isNull());
  // Person 12 has no root after the undo, so its age can only be read through the test's own
  // reference.
  QV_ASSERT_AS("rPerson12->age() == 12", person12->age() == 12);
  QV_ASSERT_AS("rPerson13_0.isNotNull()", person13_0.isNotNull());
  QV_ASSERT_OF(person13_0, person13_0->age() == 13);
  QV_ASSERT_AS("rPerson14_0.isNull()", person14_0.isNull());
  QV_ASSERT_AS("rPerson14->age() == 14", person14->age() == 14);
  QV_ASSERT(undoT7 == startT7);
  redo();
  const SegmentSnapshot redoT7 = textSnapshot();
  const StrongRef<SimplePerson> person11_1 = rootPerson(11), person12_1 = rootPerson(12), person13_1 = rootPerson(13),
                                person14_1 = rootPerson(14);
  QV_ASSERT_AS("rPerson11_1.isNull()", person11_1.isNull());
  // Person 11 has lost its root again, yet the redo must also restore the age that was set before
  // the removal.
  QV_ASSERT_AS("rPerson11->age() == 12", person11->age() == 12);
  QV_ASSERT_AS("rPerson12_1.isNotNull()", person12_1.isNotNull());
  QV_ASSERT_OF(person12_1, person12_1->age() == 13);
  QV_ASSERT_AS("rPerson13_1.isNull()", person13_1.isNull());
  QV_ASSERT_AS("rPerson13->age() == 14", person13->age() == 14);
  QV_ASSERT_AS("rPerson14_1.isNotNull()", person14_1.isNotNull());
  QV_ASSERT_OF(person14_1, person14_1->age() == 15);
  QV_ASSERT(redoT7 == endT7);
}

namespace {
// Shared by the filling, the change and the check, so the three agree on the names. They stand in
// ascending order, which holds() needs for its expected lists.
const std::wstring c_children[] = {L"Ann", L"Bea", L"Cid"};

// Gives each collection at least two elements, so that after a removal something is left to
// compare. "F1" comes twice on purpose: checkCollections expects both entries to be kept.
void fillCollections(SimplePerson& person) {
  for (const int age : {51, 52}) person.parentsAgesToChange().push_back(static_cast<unsigned short>(age));
  for (const unsigned id : {30000001u, 30000002u}) person.parentsIDsToChange().push_back(id);
  for (const std::wstring& child : c_children) person.childrenToChange().insert(child);
  person.childrenAgesToChange().insert({{c_children[0], 3}, {c_children[1], 2}, {c_children[2], 1}});
  person.friendsToChange().insert({L"F1", L"F2", L"F1"});
  person.friendsTelsToChange().insert({{L"F1", 11111}, {L"F2", 22222}, {L"F1", 33333}});
  person.telsToChange().insert({10000, 20000});
  person.childrenTelsToChange().insert({{1, 11111}, {2, 22222}});
  person.booksToChange().insert({101, 102});
  person.bookPagesToChange().insert({{101, 100}, {102, 200}});
}

// Changes each collection that fillCollections fills, once: some lose an element and some gain
// one. Thus undo has something to restore in each of them.
void changeCollections(SimplePerson& person) {
  person.parentsAgesToChange().pop_back();
  person.parentsIDsToChange().pop_back();
  person.childrenToChange().erase(c_children[2]);
  person.childrenAgesToChange().erase(c_children[2]);
  // Erasing by key must remove both "F1" entries and leave only "F2", as checkCollections expects.
  person.friendsToChange().erase(L"F1");
  person.friendsTelsToChange().erase(L"F1");
  person.telsToChange().insert(30000);
  person.childrenTelsToChange().insert({3, 33333});
  // 101 is already there, so this adds a second equal element: {101, 102} becomes {101, 101, 102}.
  // The next line does the same with a key that has another value.
  person.booksToChange().insert(101);
  person.bookPagesToChange().insert({101, 300});
}

// Sorts the elements first, since equal keys may come in any order.
template <class T, class Container>
bool holds(const Container& container, std::vector<T> expected) {
  // Works on a copy, so the person's collection stays as it is. `expected` is not sorted and must
  // be written in ascending order, pairs by key and then by value: {F1, 11111}, {F1, 33333}, {F2,
  // 22222}.
  std::vector<T> elements(container.begin(), container.end());
  std::sort(elements.begin(), elements.end());
  return elements == expected;
}

void checkCollections(const SimplePerson& person, const std::string& moment, bool changed) {
  using Ages = std::vector<unsigned short>;
  using Texts = std::vector<std::wstring>;
  using Pairs = std::vector<std::pair<unsigned short, unsigned short>>;
  using Numbers = std::vector<std::pair<std::wstring, unsigned short>>;
  // Adds `moment` to the name, so a failure tells the stage: "vecTels0" is after the commit,
  // "vecTels1" after the undo and "vecTels2" after the redo.
  const auto check = [&](const char* name, bool same) { QV_ASSERT_AS((name + moment).c_str(), same); };
  const std::wstring &first = c_children[0], &second = c_children[1], &third = c_children[2];
  // The parents' collections are compared directly, without holds(), because their order must come
  // back too.
  check("parentAges", person.parentsAges() == (changed ? Ages{51} : Ages{51, 52}));
  check("parentIDs",
        person.parentsIDs() == (changed ? std::list<unsigned>{30000001} : std::list<unsigned>{30000001, 30000002}));
  check("vecChildren", holds(person.children(), changed ? Texts{first, second} : Texts{first, second, third}));
  check("vecChildrenAges", holds(person.childrenAges(), changed ? Numbers{{first, 3}, {second, 2}}
                                                                : Numbers{{first, 3}, {second, 2}, {third, 1}}));
  check("vecFriends", holds(person.friends(), changed ? Texts{L"F2"} : Texts{L"F1", L"F1", L"F2"}));
  check("vecFriendsTels",
        holds(person.friendsTels(),
              changed ? Numbers{{L"F2", 22222}} : Numbers{{L"F1", 11111}, {L"F1", 33333}, {L"F2", 22222}}));
  check("vecTels", holds(person.tels(), changed ? Ages{10000, 20000, 30000} : Ages{10000, 20000}));
  check("vecChildrenTels", holds(person.childrenTels(),
                                 changed ? Pairs{{1, 11111}, {2, 22222}, {3, 33333}} : Pairs{{1, 11111}, {2, 22222}}));
  check("vecBooks", holds(person.books(), changed ? Ages{101, 101, 102} : Ages{101, 102}));
  check("vecBookPages",
        holds(person.bookPages(), changed ? Pairs{{101, 100}, {101, 300}, {102, 200}} : Pairs{{101, 100}, {102, 200}}));
}
}

void TestEntityTransactionnonRootEntityUnitTest::run() {
  // An employee is removed from the manager's list while the test holds it.
  StrongRef<Manager> manager = makeManager0(segment);
  StrongRef<Worker> worker = makeWorker0(segment, manager);
  const SegmentSnapshot startT0 = snapshot();
  transaction(L"T0", [&] { manager->removeManages(0u); });
  const SegmentSnapshot endT0 = snapshot();
  undo();
  const SegmentSnapshot undoT0 = snapshot();
  QV_ASSERT_AS("rManager->manages().size() == 1", manager->manages().size() == 1);
  QV_ASSERT_AS("pSegment->entities() == 2", segment->entities() == 2);
  // Compares with the reference held by the test: the undo must put back the very same worker, not
  // an equal copy.
  QV_ASSERT_OF(manager->manages().size() == 1, manager->manages()[0] == worker);
  QV_ASSERT(undoT0 == startT0);
  redo();
  const SegmentSnapshot redoT0 = snapshot();
  QV_ASSERT_AS("rManager->manages().size() == 0", manager->manages().size() == 0);
  // The worker has left the list but is still held by `worker`, so the count stays at 2. In the
  // next case it drops to 1.
  QV_ASSERT_AS("pSegment->entities() == 2", segment->entities() == 2);
  QV_ASSERT(redoT0 == endT0);
  // Both references must go before the next case. Otherwise the old pair would still count in
  // entities(), which is expected to be 2 and then 1 there.
  worker = nullptr;
  manager = nullptr;

  // An employee is removed that only the list holds.
  manager = makeManager0(segment);
  makeWorker0(segment, manager);
  const SegmentSnapshot startT1 = snapshot();
  transaction(L"T1", [&] { manager->removeManages(0u); });
  const SegmentSnapshot endT1 = snapshot();
  undo();
  const SegmentSnapshot undoT1 = snapshot();
  QV_ASSERT_AS("rManager->manages().size() == 1", manager->manages().size() == 1);
  QV_ASSERT_AS("pSegment->entities() == 2", segment->entities() == 2);
  // The test has no reference to this worker, so it is recognised by its name. The size and the
  // entry are checked first, because the entry is read through.
  QV_ASSERT_OF(manager->manages().size() == 1 && manager->manages()[0],
               manager->manages()[0]->name() == _DNGI("Worker0"));
  QV_ASSERT(undoT1 == startT1);
  redo();
  const SegmentSnapshot redoT1 = snapshot();
  QV_ASSERT_AS("rManager->manages().size() == 0", manager->manages().size() == 0);
  // Only the manager is left: with the list entry gone, nothing holds the worker any more.
  QV_ASSERT_AS("pSegment->entities() == 1", segment->entities() == 1);
  QV_ASSERT(redoT1 == endT1);
  manager = nullptr;

  // A manager ends between two transactions that change nothing.
  manager = makeManager0(segment);
  transaction(L"T2", [] {});
  // The last reference is dropped outside a transaction, so the manager ends between T2 and T3.
  // There is no assertion; the case is about both empty transactions running through.
  manager = nullptr;
  transaction(L"T3", [] {});

  // Collections change.
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"Tom", "Tom_ssn", true, 35);
  // Filled before T4 starts, so the undo must return to the filled collections and not to empty
  // ones.
  fillCollections(*person);
  const SegmentSnapshot startT4 = snapshot();
  transaction(L"T4", [&] { changeCollections(*person); });
  const SegmentSnapshot endT4 = snapshot();
  checkCollections(*person, "0", /*changed*/ true);
  undo();
  const SegmentSnapshot undoT4 = snapshot();
  checkCollections(*person, "1", /*changed*/ false);
  QV_ASSERT(undoT4 == startT4);
  redo();
  const SegmentSnapshot redoT4 = snapshot();
  checkCollections(*person, "2", /*changed*/ true);
  QV_ASSERT(redoT4 == endT4);
}
}
