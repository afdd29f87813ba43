/*
 * Tests references end to end: comparisons in memory, a save and reopen in binary and in XML form,
 * a reference across three documents, and one across two segments of an asset. Helpers in the
 * unnamed namespace do the checks or create documents, and the run() methods decide the order. The
 * tests drop their strong references before they close the documents, then compare ids, snapshots
 * or counts with values taken earlier.
 */
#include "DataModel/Refs/UnitTests/RefsUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Refs/UnitTests/RefComparisons.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
// Checks that a copy equals its source and the raw pointer, is neither smaller nor greater than
// the source, and converts to a passive reference that is not null.
template <class T>
void checkCopyOf(const StrongRef<T>& entity) {
  const StrongRef<T> copy = entity;
  const Entity *const raw = entity.target(), *const rawNULL = nullptr;
  QV_ASSERT(copy && !!copy);
  QV_ASSERT(copy == entity && !(copy != entity));
  QV_ASSERT(!(copy < entity || copy > entity));
  QV_ASSERT(copy == raw && !(copy != raw));
  QV_ASSERT(copy != rawNULL && !(copy == rawNULL));
  const PassiveRef<T> passive(entity);
  QV_ASSERT(passive && !!passive);
}

void checkStrongRefs(const EmployeesInSegments& sample) {
  checkCopyOf(sample.anna);
  checkCopyOf(sample.harry);
  checkCopyOf(sample.mark);
  const StrongRef<Worker> sH = sample.harry, sM = sample.mark, sNull;
  QV_ASSERT(sM != sH && !(sM == sH));
  QV_ASSERT(!sNull && !PassiveRef<Worker>());
  QV_ASSERT(sM != sNull && sNull != sM);
  QV_ASSERT(!(sM == sNull) && !(sNull == sM));
  // Null sorts before an entity. checkComparisons() expects the same of the other kinds of
  // references.
  QV_ASSERT(sNull < sM && !(sNull > sM));
  QV_ASSERT(sM > sNull && !(sM < sNull));
}

// Takes a snapshot without the entity at otherManagerRoot. That entity must be named before
// take(), which does the collecting. The same helper serves before the save and after the
// reopening, so both sides leave out the same entity.
SegmentSnapshot snapshotOfEmployees(Segment* segment) {
  SegmentSnapshot snapshot(SegmentSnapshot::eAll);
  snapshot.entityToIgnore(segment->rootEntity(EmployeesInSegments::otherManagerRoot).target());
  snapshot.take(segment);
  return snapshot;
}

// Opens the saved file and compares its first two segments with the snapshots. The lock lives
// until the method returns, so the document is there for the comparisons and is let go before the
// caller counts the documents again.
void checkReopened(const std::wstring& path, const SegmentSnapshot& snapShot0, const SegmentSnapshot& snapShot1) {
  Status status;
  const Lock<Document> lock(DocumentMgr::get()->open(path, status, nullptr));
  Document* const document = lock.target();
  if (!QV_ASSERT(document)) return;
  document->loadAllPersistedSegments(status);
  // At least three segments are needed, because index 2 is read below.
  if (!QV_ASSERT(document->assets() == 1) || !QV_ASSERT(document->asset(0u)->segments() >= 3)) return;
  const Asset* const asset = document->asset(0u);
  Segment *const seg0 = asset->segment(SegmentType::eDesign), *const seg1 = asset->segment(1u);
  if (!QV_ASSERT(seg0 && seg1)) return;
  QV_ASSERT(seg0->isBulkLoaded() && seg1->isBulkLoaded() && asset->segment(2u)->isBulkLoaded());
  QV_ASSERT(snapShot0 == snapshotOfEmployees(seg0));
  QV_ASSERT(snapShot1 == SegmentSnapshot(seg1, SegmentSnapshot::eAll));
}

// Compares references in memory, then saves the sample, closes it and checks the reopened file.
// The flag selects the form of the file, and the switch object stays in place until the end of the
// method.
void runRefsUnitTest0(bool binary) {
  // Counted before the sample exists, so with 2 documents open here, 3 are expected while the
  // sample lives and 2 after it is closed.
  const unsigned int documents = DocumentMgr::get()->documents();
  EmployeesInSegments sample;
  if (!sample.anna) return;
  checkStrongRefs(sample);
  checkComparisons<PassiveRef>(sample);
  // Lets go of the entities while their document is still open.
  sample.anna = nullptr;
  sample.harry = sample.mark = nullptr;

  const BinaryPersistenceSwitch form(binary);
  const TemporaryFile file(binary ? L".dat" : L".xml");
  Status status;
  sample.document.target()->path(file);
  sample.document.target()->save(status, nullptr);
  QV_ASSERT(status.isOk());
  // Taken before the document closes, since its segments can't be read afterwards.
  const SegmentSnapshot snapShot0 = snapshotOfEmployees(sample.seg0), snapShot1(sample.seg1, SegmentSnapshot::eAll);
  QV_ASSERT(DocumentMgr::get()->documents() == documents + 1);
  sample.document = nullptr;
  QV_ASSERT(DocumentMgr::get()->documents() == documents);
  checkReopened(file, snapShot0, snapShot1);
  QV_ASSERT(DocumentMgr::get()->documents() == documents);
}

// Makes a new design with the path of the file, and inserts the design of another file into it. Null when that fails.
Document* createDesign(UnitTest& test, const TestFile& file, const TestFile* inserted) {
  // The count before the creation is the index of the new document: with 2 documents open, they
  // have the indexes 0 and 1, and the new one is found at 2.
  const unsigned int documents = DocumentMgr::get()->documents();
  test.executeTextCommand(L"Document.Create OrvidaAssetType");
  Document* const document = DocumentMgr::get()->document(documents);
  if (!QV_ASSERT(document && document->path(file)) || !QV_ASSERT(document->asset(0u)->refdAssets() == 0))
    return nullptr;
  if (!inserted) return document;
  test.executeTextCommand(L"ActiveComponentData.CreateInstance /XDocument OrvidaAssetName ",
                          inserted->toQuotedString());
  // Inserting the other design must add exactly one referenced asset to the none checked above.
  return QV_ASSERT(document->asset(0u)->refdAssets() == 1) ? document : nullptr;
}

Segment* designOf(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }
}

// A worker in the third document refers to a manager in the first, which the third references through the second.
void TestrefsCrossDocNested::run() {
  using namespace LinkMgmtType;
  // Stays in force until the end of run(), so it covers the reopening too.
  const ReferenceSpecificVersionSwitch anyVersion(false);
  const TestScratchFile file1(L"srcDoc1.ovx", true, false), file2(L"srcDoc2.ovx", true, false),
      file3(L"srcDoc3.ovx", true, false);
  const UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  Status status;

  Document* const document1 = createDesign(*this, file1, nullptr);
  if (!document1) return;
  StrongRef<Manager> manager =
      Manager::make(designOf(document1), L"Manager", "123", true, 40, Date(1, 4, 2000), 15000, L"Build", nullptr);
  // The bare id is kept because the strong reference is released before the documents close. After
  // the reopening it tells whether the right manager was found.
  const auto managerEntityId = manager->id();
  designOf(document1)->addRoot(manager, "ManagerRoot");
  QV_ASSERT(document1->save(status, nullptr));

  Document* const document2 = createDesign(*this, file2, &file1);
  if (!document2) return;
  QV_ASSERT(document2->save(status, nullptr));

  Document* const document3 = createDesign(*this, file3, &file2);
  if (!document3) return;
  StrongRef<Worker> worker =
      Worker::make(designOf(document3), L"Worker", "234", true, 35, Date(1, 7, 2005), 0.7f, L"Engineer", nullptr);
  const auto workerEntityId = worker->id();
  designOf(document3)->addRoot(worker, "WorkerRoot");
  worker->managedBy(PassiveRef<Manager>(manager));
  // The third document has only the second inserted, so the path to the first is given by a link
  // of its own. That link is not persistent.
  LinkMgr::get(document3)->createLink(L"DummyLink", document1->path(), ELinkType::eAssociative, EPathType::eRelative,
                                      /*addUse*/ true, /*persistent*/ false);
  QV_ASSERT(document3->save(status, nullptr));
  // The strong references go before the documents that own the entities are closed.
  worker = nullptr;
  manager = nullptr;
  // Closes a referencing document before the one it refers to: third, second, first.
  for (const auto id : {document3->sessionWideID(), document2->sessionWideID(), document1->sessionWideID()})
    executeTextCommand(L"Document.Close " + std::to_wstring(id));
  QV_ASSERT(!DocumentMgr::get()->document(file1) && !DocumentMgr::get()->document(file3));

  // Only the third file is opened by command. The manager in the first must then be reached
  // through the reference itself.
  executeTextCommand(L"Document.Open " + file3.toQuotedString());
  const Document* const reopened = DocumentMgr::get()->document(file3);
  if (!QV_ASSERT(reopened && reopened->asset(0u))) return;
  const StrongRef<Entity> entity = designOf(reopened)->entity(workerEntityId);
  if (!QV_ASSERT_AS("rEntity", entity)) return;
  const PassiveRef<Worker> workerRef(dynamic_cast<Worker*>(entity.target()));
  // Checked in this order, because the manager's id below is read through the reference.
  if (!QV_ASSERT_AS("rWorker", workerRef) ||
      !QV_ASSERT_AS("rWorker->managedBy().isNotNull()", workerRef->managedBy().isNotNull()))
    return;
  QV_ASSERT_AS("rWorker->managedBy()->id() == managerEntityId", workerRef->managedBy()->id() == managerEntityId);
}

void TestrefsUnitTest0Binary::run() { runRefsUnitTest0(/*binary*/ true); }
void TestrefsUnitTest0XML::run() { runRefsUnitTest0(/*binary*/ false); }

void TestrefsCrossSegmentEntity::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TemporaryFile file(L"zip");
  Document* const document = utils.createServerDocument(file, 1, /*withSample*/ false);
  if (!QV_ASSERT(document)) return;
  // Counted after the document is made but before the persons are, so entities left over by this
  // test would raise the later count.
  const int entities = Entity::getObjectCount();
  {
    Asset* const asset = document->asset(0u);
    Segment* const seg1 = asset->segment(SegmentType::eDesign);
    Segment* const seg2 = Segment::create(asset, SegmentTypeMgr::get()->getUnknownSegmentType(), false);
    const StrongRef<SimplePerson> first = SimplePerson::make(seg1, L"personInSeg1", "personInSeg1_ssn", true, 35);
    const StrongRef<SimplePerson> second = SimplePerson::make(seg2, L"personInSeg2", "personInSeg2_ssn", false, 36);
    seg1->addRoot(first, "personInSeg1");
    seg2->addRoot(second, "personInSeg2");
    // The passive reference across segments that the closing below has to cope with.
    second->bestFriend(first);
  }
  // The block above has ended, so the strong references to both persons are gone by now.
  QV_ASSERT(utils.closeServerDocument(document));
  // At most and not exactly as many, since the closing may also free entities that existed before
  // the count.
  QV_ASSERT(Entity::getObjectCount() <= entities);
}
}
