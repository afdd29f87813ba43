/*
 * Tests which observers hear of the changes and the end of an entity, by letting sample people
 * observe managers and then reading back what they recorded. A subscription is made either on a
 * single entity or on the event source of a segment, with a filter on the meta type. The steps of
 * a test build on one another: a record stays until a later event or a reset replaces it, so
 * moving a step changes what the next assertion proves. One test also saves and reopens its
 * documents, to check that subscriptions come back from the files.
 */
#include "DataModel/entity/UnitTests/EntityEventsUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
namespace {

// The default age of 40 lies below the 41 that the tests set first, so that first call does change
// the value.
StrongRef<Manager> makeManager(Segment* segment, const std::wstring& name, const std::string& ssn,
                               unsigned short age = 40) {
  return Manager::make(segment, name, ssn, true, age, Date(2000, 4, 1), 15000, L"Build", nullptr);
}

StrongRef<Worker> makeWorker(Segment* segment) {
  return Worker::make(segment, L"Worker", "234", true, 35, Date(2005, 7, 1), 0.7f, L"Engineer", nullptr);
}
}

void TestentityObserverUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  const StrongRef<Manager> manager1 = makeManager(finder.primarySegment(), L"Manager1", "1");
  StrongRef<Manager> manager2 = makeManager(finder.primarySegment(), L"Manager2", "2", 80);
  const StrongRef<Worker> worker = makeWorker(finder.primarySegment());
  manager1->subscribe(worker.target());
  // Subscribing by itself must leave no record; the worker learns of a manager when that manager
  // changes.
  QV_ASSERT_AS("!pWorker->changeEntity()", !worker->changeEntity());
  manager1->age(41);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager1", worker->changeEntity() == manager1);
  // The worker has not subscribed to manager2 yet, so its record must still name manager1.
  manager2->age(81);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager1", worker->changeEntity() == manager1);
  manager2->subscribe(worker.target());
  manager2->age(82);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager2", worker->changeEntity() == manager2);
  manager1->unsubscribe(worker.target());
  manager2->age(83);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager2", worker->changeEntity() == manager2);
  // After the unsubscription a change of manager1 must pass the worker by. The record still names
  // manager2 from the change to 83; it would name manager1 if the call had got through.
  manager1->age(42);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager2", worker->changeEntity() == manager2);
  // This is the test's own strong reference, and giving it up ends the manager. The worker must
  // then drop its record, which also shows that observing a manager does not keep it alive.
  manager2 = nullptr;
  QV_ASSERT_AS("!pWorker->changeEntity()", !worker->changeEntity());
}

void TestderivedEntityObserverUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  StrongRef<Manager> manager = makeManager(finder.primarySegment(), L"Manager", "1");
  const StrongRef<Worker> worker = makeWorker(finder.primarySegment());
  const StrongRef<Student> student =
      Student::make(finder.primarySegment(), L"Student", "ssn", true, 10, true, 5, 1, 1, true, 1, 1, 11, 11.0f, 1.1);
  manager->subscribe(worker.target());
  // The student is passed through its observer interface, which is queried, while the worker
  // converts directly.
  manager->subscribe(student->query<IEntityObserver>());
  QV_ASSERT_AS("!pStudent->theAngryManager()", !student->theAngryManager());
  manager->age(41);
  QV_ASSERT_AS("pWorker->changeEntity() == pManager", worker->changeEntity() == manager);
  // The same age change reached the worker, but the student records a manager just when it gets
  // angry. Two observers of one entity can thus react to different events.
  QV_ASSERT_AS("!pStudent->theAngryManager()", !student->theAngryManager());
  manager->getAngry();
  QV_ASSERT_AS("pStudent->theAngryManager() == pManager", student->theAngryManager() == manager);
  // Both observers have a record of this manager by now, and both records must be cleared when it
  // ends.
  manager = nullptr;
  QV_ASSERT_AS("!pStudent->theAngryManager()", !student->theAngryManager());
  QV_ASSERT_AS("!pWorker->changeEntity()", !worker->changeEntity());
}

void TestentityEventsUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  EntityEventSource* const source = segment->entityEventSource();
  WorkerObserver* const workerObserver = WorkerObserver::get();
  // The filter lets through events of workers. The manager made next is in the same segment, and
  // neither its creation nor its end may leave a result.
  source->subscribe(workerObserver, MetaTypeFilter::make(Worker::s_metaType()));

  StrongRef<Manager> manager = makeManager(segment, L"Manager", "123");
  QV_ASSERT_AS("pWorkerObserver->nullResult()", workerObserver->nullResult());
  StrongRef<Worker> worker = makeWorker(segment);
  QV_ASSERT(workerObserver->result() == WorkerObserver::postCreateResult());
  // Results add up until they are cleared, as the sum in the next assertion shows. Without this
  // call the creation would still be part of the result after the age change.
  workerObserver->clearResult();
  worker->age(36);
  // One change is reported twice, before and after, so the expected result is the two parts put
  // together in that order.
  QV_ASSERT(workerObserver->result() == WorkerObserver::preChangeResult() + WorkerObserver::postChangeResult());
  workerObserver->clearResult();
  // The worker has no root, so releasing this reference ends it and must report the coming
  // deletion.
  worker = nullptr;
  QV_ASSERT(workerObserver->result() == WorkerObserver::preDeleteResult());
  workerObserver->clearResult();
  manager = nullptr;
  QV_ASSERT_AS("pWorkerObserver->nullResult()", workerObserver->nullResult());

  // The filter is made anew here, so a subscription is matched by what the filter selects and not
  // by the filter object passed earlier.
  source->unsubscribe(workerObserver, MetaTypeFilter::make(Worker::s_metaType()));
  // Creation, change and end are run once more. The result was cleared before, so if one of them
  // were still reported it would show.
  worker = makeWorker(segment);
  QV_ASSERT_AS("pWorkerObserver->nullResult()", workerObserver->nullResult());
  worker->age(36);
  QV_ASSERT_AS("pWorkerObserver->nullResult()", workerObserver->nullResult());
  worker = nullptr;
  QV_ASSERT_AS("pWorkerObserver->nullResult()", workerObserver->nullResult());
}

namespace {
// The people of an asset with sample data: the top manager, the second manager, and the three workers.
struct People {
  StrongRef<Manager> top, second;
  StrongRef<Worker> x, y, z;
};

// If the document is null or has too few assets, the references stay empty, the assertion fails
// and the empty set is returned. A caller that goes on to use the people has to allow for that.
People peopleOf(UnitTestUtils& utils, const Document* document, unsigned asset) {
  People people;
  if (document && asset < document->assets())
    utils.getDataInAsset(document->asset(asset), people.top, people.second, people.x, people.y, people.z);
  QV_ASSERT_AS("the sample is complete", people.top && people.second && people.x && people.y && people.z);
  return people;
}

// The vectors are compared element by element, so the order counts as well as the set. List the
// workers in the order in which they subscribed.
bool isObservedBy(const StrongRef<Manager>& manager, const std::vector<StrongRef<Worker>>& workers) {
  std::vector<IEntityObserver*> observers, expected;
  manager->entityObservers(observers);
  for (const StrongRef<Worker>& worker : workers) expected.push_back(worker.target());
  return observers == expected;
}
}

void TestcrossDocEntityObserverUnitTest::run() {
  const TemporaryFile fileA(L"zip"), fileB(L"zip");
  // The documents are closed and then opened again from the same files, so closing must not delete
  // them.
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  Document* documentA = utils.createServerDocument(fileA, 2, /*withSample*/ true);
  Document* documentB = utils.createServerDocument(fileB, 1, /*withSample*/ true);
  {
    const People a1 = peopleOf(utils, documentA, 0), a2 = peopleOf(utils, documentA, 1);
    // The people of document B are not used; the call checks that its sample is complete.
    peopleOf(utils, documentB, 0);
    a1.second->subscribe(a1.y.target());
    a2.second->subscribe(a2.y.target());
    a1.second->subscribe(a1.z.target());
    a2.second->subscribe(a2.z.target());
    a1.top->subscribe(a1.x.target());
    a2.top->subscribe(a2.x.target());
    // From here on the worker X1 also observes managers of the other asset. With the subscription
    // above it ends up observing the four managers, two in each asset.
    a2.top->subscribe(a1.x.target());
    a1.second->subscribe(a1.x.target());
    a2.second->subscribe(a1.x.target());

    // Each change must reach exactly these observers.
    const auto change = [](const StrongRef<Manager>& manager, const std::vector<StrongRef<Worker>>& observers) {
      manager->age(39);
      for (const StrongRef<Worker>& observer : observers) {
        QV_ASSERT(observer->changeEntity() == manager);
        // X1 is in the list of each of the four changes. Without the reset, a record left by one
        // change would remain while the next one is tested.
        observer->resetChangeEntity();
      }
    };
    change(a1.top, {a1.x});
    change(a1.second, {a1.y, a1.z, a1.x});
    change(a2.top, {a1.x, a2.x});
    change(a2.second, {a2.y, a2.z, a1.x});

    std::vector<IEntityObserver*> observers;
    a2.top->entityObservers(observers);
    QV_ASSERT(observers.size() == 2);
    // This leaves the observer from the other asset as the sole one, so the check after reopening
    // depends on a reference across assets.
    a2.top->unsubscribe(a2.x.target());
    QV_ASSERT_AS("observers.size() == 1", isObservedBy(a2.top, {a1.x}));
  }
  utils.saveDocument(documentA);
  utils.saveDocument(documentB);
  utils.closeServerDocument(documentA);
  utils.closeServerDocument(documentB);
  documentA = utils.openServerDocument(fileA, /*fullyLoad*/ true);
  documentB = utils.openServerDocument(fileB, /*fullyLoad*/ true);

  People a1 = peopleOf(utils, documentA, 0);
  const People a2 = peopleOf(utils, documentA, 1);
  peopleOf(utils, documentB, 0);
  // peopleOf returns empty references when a document did not open properly, and the checks below
  // would dereference them.
  if (!a1.top || !a2.top) return;
  QV_ASSERT_AS("the observers of S1 are Y1, Z1, X1", isObservedBy(a1.second, {a1.y, a1.z, a1.x}));
  QV_ASSERT_AS("the observer of T1 is X1", isObservedBy(a1.top, {a1.x}));
  QV_ASSERT_AS("the observers of S2 are Y2, Z2, X1", isObservedBy(a2.second, {a2.y, a2.z, a1.x}));
  QV_ASSERT_AS("the observer of T2 is X1", isObservedBy(a2.top, {a1.x}));
  // Three holders of the top manager are released in turn: the root, the reference in a1 and the
  // link from the second manager. This is why a1 is not const. X1, which observes that manager,
  // must then have no change entity.
  documentA->asset(0u)->segment(SegmentType::eDesign)->removeRoot(PeopleSamples::topManagerRoot);
  a1.top = nullptr;
  a1.second->resetManagedBy();
  QV_ASSERT(!a1.x->changeEntity());
}
}
