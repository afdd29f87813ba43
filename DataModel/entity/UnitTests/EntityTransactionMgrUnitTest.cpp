// The tests of a document's transaction manager.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/UnitTests/EntityTransactionUnitTest.h"

namespace Qv {
// Checks what the tests take for granted, then runs the test itself. The asset must already be
// transacting at this point, before the test has started a transaction of its own.
void EntityTransactionMgrUnitTest::runInSegment() {
  QV_ASSERT_AS("pTxnMgr != NULL", transactionMgr);
  QV_ASSERT_AS("pAsset->document()->impl()->dataModelTransactor() != NULL",
               asset->document()->impl()->dataModelTransactor() != NULL);
  QV_ASSERT_AS("pAsset->transactionMgr()->isTransacting()", asset->transactionMgr()->isTransacting());
  run();
}

void TestentityTransactionMgrUnitTest0::run() {
  StrongRef<SimplePerson> person0 = makeRootPerson(0, "123", true, 20), person1 = makeRootPerson(1, "456", false, 30);
  // The returned reference is dropped, so the root alone holds this person and removing the root
  // in T0 ends it.
  makeRootPerson(2, "789", true, 40);
  StrongRef<SimplePerson> person3 = makeRootPerson(3, "1011", false, 45);
  const SegmentSnapshot startT0 = textSnapshot();
  transaction(L"T0", [&] {
    // ageToChange returns something that can be modified in place, so the increment takes the
    // stored age from 20 to 21.
    ++person0->ageToChange();
    QV_ASSERT(person0->age() == 21);
    ++person1->ageToChange();
    QV_ASSERT(person1->age() == 31);
    removeRoot(2);
  });
  // Four people were made and one was removed in T0, which leaves three entities, each with its
  // root.
  QV_ASSERT(segment->entities() == 3);
  QV_ASSERT(segment->rootEntities() == 3);

  // These changes are outside of a transaction, so they are undone with the transaction before.
  person3->age(46);
  person3->isHappyJustNow(false);
  person3->bestFriend(person0);
  QV_ASSERT(person3->age() == 46);
  QV_ASSERT(person3->isHappyJustNow() == false);
  QV_ASSERT(person3->bestFriend()->id() == person0->id());
  const SegmentSnapshot end = textSnapshot();
  // The test gives up its references before the undo, so the people below are looked up afresh
  // through their roots.
  person0 = person1 = person3 = nullptr;

  // This one step must take back T0 and the later changes to person3 together: the ages return to
  // 20, 30 and 45, and the removed person is there again with age 40.
  undo();
  const SegmentSnapshot undoT0 = textSnapshot();
  {
    const StrongRef<SimplePerson> person0_0 = rootPerson(0), person1_0 = rootPerson(1), person3_0 = rootPerson(3),
                                  person2_0 = rootPerson(2);
    QV_ASSERT_AS("rPerson0Ref.isNotNull()", person0_0);
    QV_ASSERT_AS("rPerson1Ref.isNotNull()", person1_0);
    QV_ASSERT_AS("rPerson3Ref.isNotNull()", person3_0);
    QV_ASSERT_AS("rPersonRef.isNotNull()", person2_0);
    QV_ASSERT_OF(person2_0, person2_0->age() == 40);
    QV_ASSERT_OF(person0_0, person0_0->age() == 20);
    QV_ASSERT_OF(person1_0, person1_0->age() == 30);
    QV_ASSERT_OF(person3_0, person3_0->age() == 45);
    QV_ASSERT_OF(person3_0, person3_0->isHappyJustNow() == true);
    QV_ASSERT_OF(person3_0, person3_0->bestFriend().isNull());
    QV_ASSERT(segment->entities() == 4);
    QV_ASSERT(segment->rootEntities() == 4);
  }
  // The redo must bring back the later changes too, so person3 is 46 again and has its best
  // friend.
  redo();
  const SegmentSnapshot redoT0 = textSnapshot();
  {
    const StrongRef<SimplePerson> person0_1 = rootPerson(0), person1_1 = rootPerson(1), person3_1 = rootPerson(3);
    QV_ASSERT_AS("rPerson0Ref.isNotNull()", person0_1);
    QV_ASSERT_AS("rPerson1Ref.isNotNull()", person1_1);
    QV_ASSERT_AS("rPerson3Ref.isNotNull()", person3_1);
    QV_ASSERT_AS("rPersonRef.isNull()", rootPerson(2).isNull());
    QV_ASSERT_OF(person0_1, person0_1->age() == 21);
    QV_ASSERT_OF(person1_1, person1_1->age() == 31);
    QV_ASSERT_OF(person3_1, person3_1->age() == 46);
    QV_ASSERT_OF(person3_1, person3_1->isHappyJustNow() == false);
    QV_ASSERT_AS("person3_1->bestFriend()->id() == rPerson0Ref->id()",
                 person3_1 && person0_1 && person3_1->bestFriend() == person0_1);
    QV_ASSERT(segment->entities() == 3);
    QV_ASSERT(segment->rootEntities() == 3);
  }
  // The snapshots cover what the single assertions leave out: undo must lead to the state before
  // T0, and redo to the state after the last change, not to the one at the commit.
  QV_ASSERT(startT0 == undoT0);
  QV_ASSERT(end == redoT0);
}

void TestentityTransactionMgrUnitTest1::run() {
  const SegmentSnapshot startT0 = snapshot();
  // The ids outlive the references, which end with the lambda. They are used after the redo to
  // check that the people come back under the same ids.
  uint64 id0 = 0, id1 = 0;
  transaction(L"T0", [&] {
    const StrongRef<SimplePerson> person0 = makeRootPerson(0, "123", true, 20),
                                  person1 = makeRootPerson(1, "456", false, 35);
    id0 = person0->id();
    id1 = person1->id();
    ++person0->ageToChange();
    QV_ASSERT(person0->age() == 21);
    ++person1->ageToChange();
    QV_ASSERT(person1->age() == 36);
  });
  const SegmentSnapshot endT0 = snapshot();
  undo();
  // Undoing a transaction that created people must remove them along with their roots.
  QV_ASSERT_AS("rPerson0.isNull()", rootPerson(0).isNull());
  QV_ASSERT_AS("rPerson1.isNull()", rootPerson(1).isNull());
  const SegmentSnapshot undoT0 = snapshot();
  redo();
  {
    // Ages 21 and 36 show that the redo restores the changes made after creation, and not just the
    // people as they were made.
    const StrongRef<SimplePerson> personRedo = segment->entity(id0), person1Redo = segment->entity(id1);
    QV_ASSERT_OF(personRedo, personRedo->age() == 21);
    QV_ASSERT_OF(person1Redo, person1Redo->age() == 36);
  }
  const SegmentSnapshot redoT0 = snapshot();
  QV_ASSERT(startT0 == undoT0);
  QV_ASSERT(endT0 == redoT0);
}

void TestentityTransactionMgrUnitTest2::run() {
  {
    // The block releases this reference before T0, so that the root is the last holder when it is
    // removed.
    const StrongRef<SimplePerson> person0 = makeRootPerson(0, "123", true, 20);
    ++person0->ageToChange();
    QV_ASSERT(person0->age() == 21);
  }
  transaction(L"T0", [&] { removeRoot(0); });
  QV_ASSERT_AS("rPerson.isNull()", rootPerson(0).isNull());
  undo();
  {
    const StrongRef<SimplePerson> person1 = rootPerson(0);
    // The age was raised before T0, so undoing the removal must give 21 and not the 20 from
    // creation.
    QV_ASSERT_OF(person1, person1->age() == 21);
  }
  redo();
  QV_ASSERT_AS("rPerson.isNull()", rootPerson(0).isNull());
}

// Runs two transactions on the same people and walks back and forth through them. The ages go from
// 25 and 40 to 26 and 41 in T0, then to 27 and 42 in T1. The references are held throughout, so
// undo and redo must restore the values in entities that are in use.
void TestentityTransactionMgrUnitTest3::run() {
  const StrongRef<SimplePerson> person0 = makeRootPerson(0, "123", true, 25),
                                person1 = makeRootPerson(1, "456", false, 40);
  start(L"T0");
  const SegmentSnapshot startT0 = snapshot();
  ++person0->ageToChange();
  ++person1->ageToChange();
  QV_ASSERT(person0->age() == 26);
  QV_ASSERT(person1->age() == 41);
  commit();
  // This state lies between the two transactions. It is compared twice below, with the state after
  // undoing T1 and with the one after redoing T0.
  const SegmentSnapshot startT1 = snapshot();
  transaction(L"T1", [&] {
    person0->age(27);
    person1->age(42);
  });
  const SegmentSnapshot endT1 = snapshot();
  QV_ASSERT(person0->age() == 27);
  QV_ASSERT(person1->age() == 42);

  undo();
  QV_ASSERT(person0->age() == 26);
  QV_ASSERT(person1->age() == 41);
  const SegmentSnapshot undoT1 = snapshot();
  // The second undo goes one transaction further back, to T0. The two redo calls then run in the
  // opposite order, T0 before T1.
  undo();
  QV_ASSERT(person0->age() == 25);
  QV_ASSERT(person1->age() == 40);
  const SegmentSnapshot undoT0 = snapshot();
  redo();
  QV_ASSERT(person0->age() == 26);
  QV_ASSERT(person1->age() == 41);
  const SegmentSnapshot redoT0 = snapshot();
  redo();
  QV_ASSERT(person0->age() == 27);
  QV_ASSERT(person1->age() == 42);
  const SegmentSnapshot redoT1 = snapshot();
  QV_ASSERT(startT0 == undoT0);
  QV_ASSERT(startT1 == undoT1);
  QV_ASSERT(startT1 == redoT0);
  QV_ASSERT(endT1 == redoT1);
}

void TestentityTransactionMgrUnitTest4::run() {
  // Abort creations.
  const SegmentSnapshot startT0 = snapshot();
  start(L"T0");
  // The references are not kept, so nothing in the test holds the two people when the abort takes
  // back their creation.
  makeRootPerson(0, "123", true, 25);
  makeRootPerson(1, "456", false, 40);
  abort();
  QV_ASSERT(segment->entities() == 0);
  const Segment* const transientTransactedSegment = asset->segment(SegmentType::eTransientTransacted);
  // The abort empties the segment under test, but the entity of the document's transactor must
  // still be in its place in the transient segment.
  QV_ASSERT_OF(transientTransactedSegment,
               transientTransactedSegment->entity(0) == asset->document()->impl()->docTransactorEntity());
  QV_ASSERT(segment->rootEntities() == 0);
  const SegmentSnapshot abortT0 = snapshot();
  QV_ASSERT(startT0 == abortT0);

  // Abort a change and a deletion.
  StrongRef<SimplePerson> person2;
  // T1 is committed to provide the starting state for T2. person2 is kept by the test, while
  // person3 is left to its root.
  transaction(L"T1", [&] {
    person2 = makeRootPerson(2, "123", true, 25);
    const StrongRef<SimplePerson> person3 = makeRootPerson(3, "456", false, 40);
    QV_ASSERT(person3->age() == 40);
  });
  QV_ASSERT(person2->age() == 25);
  QV_ASSERT(segment->rootEntities() == 2);
  QV_ASSERT_AS("pSegment->entities() == 2", segment->entities() == 2);
  const SegmentSnapshot startT2 = snapshot();
  start(L"T2");
  ++person2->ageToChange();
  QV_ASSERT(person2->age() == 26);
  {
    // The reference ends with this block, so that removing the root below is not held up by the
    // test.
    const StrongRef<SimplePerson> person3 = rootPerson(3);
    ++person3->ageToChange();
    QV_ASSERT(person3->age() == 41);
  }
  removeRoot(3);
  QV_ASSERT(segment->rootEntity("Person3").isNull());
  // T2 raised person3 to 41 and then removed it. The abort must reverse both steps: the person is
  // back, and its age is 40 and not 41.
  abort();
  const SegmentSnapshot abortT2 = snapshot();
  QV_ASSERT(person2->age() == 25);
  {
    const StrongRef<SimplePerson> person3_0 = rootPerson(3);
    QV_ASSERT_AS("rPersonRef.isNotNull()", person3_0);
    QV_ASSERT_OF(person3_0, person3_0->age() == 40);
  }
  QV_ASSERT(segment->rootEntities() == 2);
  QV_ASSERT_AS("pSegment->entities() == 2", segment->entities() == 2);
  QV_ASSERT(startT2 == abortT2);

  // Abort changes with those of a committed child transaction.
  const StrongRef<SimplePerson> person4 = makeRootPerson(4, "1234", false, 35),
                                person5 = makeRootPerson(5, "5678", true, 45),
                                person6 = makeRootPerson(6, "910", true, 55);
  const SegmentSnapshot startT3 = snapshot();
  start(L"T3");
  person4->age(36);
  // T4 starts and commits while T3 is open, with changes of T3 before and after it. Its commit is
  // not final: aborting T3 must also return person5 from 46 to 45.
  transaction(L"T4", [&] { person5->age(46); });
  person6->age(56);
  QV_ASSERT(person4->age() == 36);
  QV_ASSERT(person5->age() == 46);
  QV_ASSERT(person6->age() == 56);
  abort();
  const SegmentSnapshot abortT3 = snapshot();
  QV_ASSERT(person4->age() == 35);
  QV_ASSERT(person5->age() == 45);
  QV_ASSERT(person6->age() == 55);
  QV_ASSERT(startT3 == abortT3);
}

void TestentityTransactionMgrUnitTest5::run() {
  StrongRef<Manager> manager;
  StrongRef<Worker> worker;
  transaction(L"T0", [&] {
    manager = Manager::make(segment, L"Mgr0", "123", true, 40, Date(4, 5, 2005), 10000, L"MFG", nullptr);
    segment->addRoot(manager, "Mgr0");
    // Naming the manager here is what makes the worker appear in its manages list, as the size of
    // 1 below confirms.
    worker = Worker::make(segment, L"Worker0", "456", false, 35, Date(8, 9, 2007), 10, L"Engineer", manager);
  });
  QV_ASSERT_AS("rManager->manages().size() == 1", manager->manages().size() == 1);
  QV_ASSERT_AS("rManager->salary() == 10'000", manager->salary() == 10'000);
  QV_ASSERT_AS("rWorker->wageRate() == 10.0", worker->wageRate() == 10.0);
  // Taken as text, and so is undoT1 further down, because the two are compared. The other
  // snapshots in this test are of the other kind and are compared among themselves.
  const SegmentSnapshot startT1 = textSnapshot();
  transaction(L"T1", [&] {
    manager->salary(11000);
    worker->wageRate(11);
  });
  QV_ASSERT_AS("rManager->manages().size() == 1", manager->manages().size() == 1);
  QV_ASSERT_AS("rManager->salary() == 11000", manager->salary() == 11000);
  QV_ASSERT_AS("rWorker->wageRate() == 11.0", worker->wageRate() == 11.0);
  // Releases the test's hold on the worker before T2 takes it out of the manager's list.
  worker = nullptr;

  const SegmentSnapshot startT2 = snapshot();
  start(L"T2");
  // The argument is an index; the worker is the sole entry, so the list is empty afterwards.
  manager->removeManages(0u);
  QV_ASSERT_AS("rManager->manages().size() == 0", manager->manages().size() == 0);
  commit();
  const SegmentSnapshot endT2 = snapshot();
  undo();
  const SegmentSnapshot undoT2 = snapshot();
  QV_ASSERT_AS("rManager->manages().size() == 1", manager->manages().size() == 1);
  // Undoing T2 must restore the link between manager and worker, and with it the state that T1
  // left.
  QV_ASSERT(undoT2 == startT2);
  // This second undo takes back T1, so the salary returns from 11000 to 10000 and the wage rate
  // from 11 to 10.
  undo();
  const SegmentSnapshot undoT1 = textSnapshot();
  QV_ASSERT(undoT1 == startT1);
  redo();
  const SegmentSnapshot redoT1 = snapshot();
  // Redoing T1 must lead to the state from which T2 started, and the next redo to the state after
  // T2, with an empty list again.
  QV_ASSERT(redoT1 == startT2);
  redo();
  const SegmentSnapshot redoT2 = snapshot();
  QV_ASSERT(redoT2 == endT2);
  QV_ASSERT_AS("rManager->manages().size() == 0", manager->manages().size() == 0);
}
}
