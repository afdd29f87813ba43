/*
 * Gives tests of automatic backups a fixture and helpers that put the controller under their
 * control. A test marks a document, wakes the controller, and fires delayed events on its own
 * thread until a condition holds. The results are read back as a map from asset names to persons
 * and their ages, either from an open document or from a copy. Names of events are gathered in one
 * string under a mutex, since they may be noted and taken on different threads. TearDown() ends
 * the subscription before the destructor closes the documents and removes the copies.
 */
#include "Tests/DataModel/AutoSave/Backups.h"

#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

#include <thread>

namespace Qv {
using namespace std::chrono_literals;

void BackupsTest::enableAutoSave() {
  AutoSaveController::setDisabledInServiceContext(false);
  // The controller cleans the folder in the background when it starts. This must have ended before a test puts anything
  // there.
  static std::once_flag started;
  std::call_once(started, [] {
    // This folder is a marker. It exists before the controller starts, so its disappearance shows
    // that the background clean-up is under way.
    const std::filesystem::path leftover = recoveryFolder() / "leftover";
    std::filesystem::create_directories(leftover);
    controller();
    deliverUntil([&] { return !std::filesystem::exists(leftover); });
    RecoveryFolder().cleanUp();  // waits for the lock of the other clean-up
  });
  // Tests without the controller leave copies that no list names. The clean-up doesn't delete these while another
  // instance runs.
  std::error_code noFolder;
  // With the error code, a missing folder gives an empty range instead of an exception, so the
  // loop is then skipped.
  for (const auto& file : std::filesystem::directory_iterator(recoveryFolder(), noFolder))
    if (file.path().extension() == ".backup") RecoveryFolder::deleteCopy(file.path().wstring());
}

BackupsTest::BackupsTest() {
  enableAutoSave();
  controller().restTime(0ms);
}

// This is not done in the constructor, since a scan of the recovery folder may fire events before a derived test is
// complete.
void BackupsTest::SetUp() { AutoSaveEventSource::get()->subscribe(this); }

// This is not done in the destructor, since the receivers use members of a derived test.
void BackupsTest::TearDown() {
  AutoSaveController::setDisabledInServiceContext(true);
  // The order matters: once the site is unsubscribed no new calls begin, so the wait below covers
  // the last ones.
  AutoSaveEventSource::get()->unsubscribe(this);
  AutoSaveEventSource::get()->waitForCalls(static_cast<AutoSaveEventSite*>(this));
}

BackupsTest::~BackupsTest() {
  DocumentMgr::get()->impl()->closeAll();
  DelayedEventMgr::get()->fireEvents();
  controller().removeAllSavedFile();
}

std::filesystem::path BackupsTest::recoveryFolder() {
  return ToHString(AutoSaveOptionsGroup::get()->crashRecoveryLocation());
}

void BackupsTest::deliverUntil(const std::function<bool()>& isDone) {
  const auto end = std::chrono::steady_clock::now() + 60s;
  while (!isDone()) {
    // This assertion leaves only this function. A caller continues after a timeout, with the
    // failure recorded.
    ASSERT_LT(std::chrono::steady_clock::now(), end);
    if (!DelayedEventMgr::get()->fireEvents()) std::this_thread::sleep_for(200us);
  }
}

void BackupsTest::backUp(Document* document) {
  // Without this check, the condition of the wait could hold at once, and the call would return
  // without a new backup.
  ASSERT_TRUE(document->needsAutoSave());
  bringBackupUpToDate(document);
}

void BackupsTest::bringBackupUpToDate(const Document* document) {
  controller().wakeUp();
  deliverUntil([&] { return !document->needsAutoSave() && !controller().isInAutoSavingProcess(); });
}

// When a document gets its second backup, all documents that were listed before have had their turn.
void BackupsTest::sweep() {
  Document* const last = createDocument();
  for (int round = 0; round < 3; ++round) {
    // The mark is needed in each round, because backUp() requires a document that needs a backup.
    last->markDirty(/*newVersion*/ true);
    backUp(last);
  }
  last->close();
}

void BackupsTest::setAge(Asset* asset, const std::string& name, int age) {
  Status status;
  asset->fullyInitializeIfNeeded(status);
  Segment* const segment = asset->segment(SegmentType::eDesign);
  const auto years = static_cast<unsigned short>(age);
  if (const StrongRef<SimplePerson> person(segment->rootEntity(name)); person)
    person->age(years);
  else
    segment->addRoot(SimplePerson::make(segment, ToIString(name), "1", false, years), name);
}

void BackupsTest::edit(Asset* asset, int age) {
  Status status;
  asset->fullyInitializeIfNeeded(status);
  asset->transactionMgr()->start(L"", L"", Change::eIdentified, L"", L"");
  setAge(asset, "Ann", age);
  asset->markDirty(/*newRevision*/ true);
  asset->transactionMgr()->commit(false);
}

BackupsTest::Contents BackupsTest::contents(const Document* document) {
  Contents contents;
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    Asset* const asset = document->allAsset(i);
    Status status;
    asset->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk()) << status.toString();
    std::vector<std::string> names;
    asset->segment(SegmentType::eDesign)->rootEntityIds(names);
    // The entry is made before the persons are read, so an asset without persons appears with an
    // empty map. A root of another type is skipped.
    Ages& ages = contents[asset->name()];
    for (const std::string& name : names)
      if (const StrongRef<SimplePerson> person(asset->segment(SegmentType::eDesign)->rootEntity(name)); person)
        ages[name] = person->age();
  }
  return contents;
}

BackupsTest::Contents BackupsTest::contentsOfFile(const std::wstring& path) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  EXPECT_TRUE(document) << status.toString();
  if (!document) return {};
  // The contents are copied out before the document is closed. A file that can't be opened gives
  // an empty map and a recorded failure.
  const Contents found = contents(document);
  document->close();
  return found;
}

Document* BackupsTest::savedDocument(const std::string& fileName) {
  Document* const document = createDocument();
  Status status;
  document->activeAsset()->rename(status, L"A");
  edit(document->activeAsset(), 1);
  document->path((m_folder.path() / fileName).wstring());
  save(document);
  return document;
}

void BackupsTest::save(Document* document) {
  Status status;
  EXPECT_TRUE(document->save(status, nullptr)) << status.toString();
}

void BackupsTest::note(const char* event) {
  const std::lock_guard lock(m_mutex);
  // A blank precedes every name but the first: "started" and then "saved" give "started saved".
  m_events += (m_events.empty() ? "" : " ") + std::string(event);
}

std::string BackupsTest::takeEvents() {
  const std::lock_guard lock(m_mutex);
  // Reading and emptying happen under one lock, so an event is neither lost nor returned twice.
  return std::exchange(m_events, {});
}

Backups::~Backups() {
  AutoSaveController::get()->removeAllSavedFile();
  AutoSaveController::setDisabledInServiceContext(true);
}

std::wstring Backups::force(Document* document) {
  const bool wasBinary = PersistenceOptionGroup::binaryPersistence();
  PersistenceOptionGroup::binaryPersistence(true);  // there are no backups otherwise
  // A failed expectation doesn't leave the function, so the former persistence setting is restored
  // below in that case too.
  EXPECT_TRUE(AutoSaveController::get()->forceCrashRecoveryBackup(document));
  PersistenceOptionGroup::binaryPersistence(wasBinary);
  return AutoSaveController::get()->getAutoSavedFile(document);
}

std::wstring Backups::sweep(Document* document) {
  AutoSaveController* const controller = AutoSaveController::get();
  // An unchanged document might need no backup, and the wait below would then end at once.
  document->markDirty(/*newVersion*/ true);
  controller->restTime(0ms);
  controller->wakeUp();
  BackupsTest::deliverUntil([&] { return !document->needsAutoSave() && !controller->isInAutoSavingProcess(); });
  return controller->getAutoSavedFile(document);
}
}
