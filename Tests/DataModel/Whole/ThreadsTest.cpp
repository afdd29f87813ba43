// An application at work: the UI thread edits, undoes, saves, opens and closes documents while backups run, and ten
// workers do all that the headers allow them. The sanitizers see the faults. QV_SEEDS makes the test go on for longer.
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Events/Tasks.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/Seeds.h"

#include <atomic>
#include <random>
#include <thread>

namespace Qv {
namespace {
using Random = std::minstd_rand;
using Steps = std::vector<std::function<void(Random&)>>;

// The test's own thread plays the UI thread, and startWorkers() adds threads that repeat randomly
// picked steps until m_bEnds is set. Threads must be started through startWorkers(), because
// TearDown() joins what is in m_workers, and a std::thread destroyed unjoined ends the process.
class ThreadsTest : public BackupsTest {
protected:
  void TearDown() override {
    // The flag must be set before the joins, or they would wait for loops that never end. Once all
    // have joined, the cleanup below no longer competes with a worker.
    m_bEnds = true;
    for (std::thread& worker : m_workers) worker.join();
    CloneManager::clearTempCloneManagers();
    // Workers can still queue tasks after the test's last executeAll(); those run here, before the
    // base class tears down its share.
    Application::get()->tasks().executeAll();
    BackupsTest::TearDown();
  }

  // Every thread gets its own copy of the steps, so the caller may pass a temporary. The seed is
  // the number of workers started so far plus one: the first gets 1, the tenth gets 10, and so
  // each draws its own sequence. The list must not be empty, since the draw is taken modulo its
  // size.
  void startWorkers(int count, const Steps& steps) {
    for (int i = 0; i < count; ++i)
      m_workers.emplace_back([this, steps, seed = m_workers.size() + 1] {
        Random random(seed);
        while (!m_bEnds) steps[random() % steps.size()](random);
      });
  }

  std::wstring path(const std::string& name) const { return (m_folder.path() / name).wstring(); }

  // The UI thread assigns this in the "short-lived" step while two workers lock and copy it, with
  // no further lock around either side.
  LockingPassiveRef<SimplePerson> m_shared;
  std::atomic<bool> m_bEnds = false;
  std::vector<std::thread> m_workers;
};

// The lambdas copy the path, so the argument may be a temporary, while the static mgr needs no
// capture. Most results are dropped: what counts is that the calls run while the UI thread opens,
// saves and closes documents.
Steps lookups(const std::wstring& path) {
  static DocumentMgr* const mgr = DocumentMgr::get();
  // Yielding while the delay is in force gives the UI thread a chance to try to close the document
  // just then. If the delay was not granted, the document is left alone.
  const auto hold = [](Document* document) {
    const DelayDocumentClosing held(document);
    if (held.documentCloseDelayed()) std::this_thread::yield();
  };
  return {
      [=](Random&) { hold(mgr->document(path)); },
      [=](Random&) { hold(mgr->bestDocument(L"part")); },
      [=](Random& random) {
        // The list is a snapshot that the UI thread can outdate before hold() gets to the chosen
        // document. The check for emptiness also prevents a modulo by zero.
        const std::vector<Document*> dirty = mgr->dirtyDocuments();
        if (!dirty.empty()) hold(dirty[random() % dirty.size()]);
      },
      [](Random&) { mgr->dirtyForAutosaveDocuments(); },
      [](Random&) { mgr->lineageUrls(); },
      [](Random&) {
        std::vector<Asset*> assets;
        mgr->getUnreferencedAssets(assets);
        mgr->getAssetsInMemory(assets, /*onlyLive*/ true);
        mgr->getLeakedAssetsInMemory(assets);
        mgr->getLeakedDocsInMemory();
      },
      [=](Random&) {
        mgr->documentTimestamp(mgr->document(path));
        mgr->indexOf(mgr->documentByPathAndTime(path, {}));
        mgr->documentByVersionAndTime(L"urn", {});
      },
      [](Random&) {
        std::vector<Document*> found;
        mgr->documentsByLineage({}, &found, /*includeOpening*/ true, /*skipOpenedForReference*/ true);
        mgr->documentsByUrl({}, /*includeOpening*/ true, /*skipOpenedForReference*/ true);
      },
      [=](Random&) {
        std::set<std::string> types;
        mgr->getAllAssetTypeFromDoc(path, types);
      },
  };
}

// Steps that ask for counts and names, and for an entity that comes and goes.
Steps looksInto(const Segment* segment, const LockingPassiveRef<SimplePerson>& shared) {
  // The reference is captured, not copied, so that each call sees what the UI thread assigned
  // last. lock() gives null once the person is gone; otherwise the strong reference keeps the
  // person alive while the age is read. It is 30 because the "short-lived" person is made with
  // that age.
  return {[&shared](Random&) {
            const auto locked = shared.lock();
            EXPECT_TRUE(!locked || locked->age() == 30);
          },
          [&shared](Random&) {
            // Copying, assigning and clearing affect this thread's own reference only, so its
            // lock() must give null whatever the UI thread puts into the shared one.
            LockingPassiveRef<SimplePerson> own(shared);
            own = shared;
            own.setNull();
            EXPECT_FALSE(own.lock());
          },
          [=](Random&) {
            std::vector<std::string> names;
            segment->rootEntityIds(names);
            // A bound is checked and not an exact number, because the UI thread adds and removes
            // roots meanwhile.
            EXPECT_LE(segment->rootEntities(), segment->getHighestId());
            segment->entities();
          }};
}

// Steps that use a document's links, while the UI thread saves them.
Steps usesLinks(LinkMgr* links, const std::wstring& target) {
  return {[=](Random&) {
            for (const auto& [name, link] : links->allLinkInfos()) {
              link->addAttribute("Seen", link->fullToPath());
              link->toString();
              link->toDocument();
            }
          },
          [=](Random&) {
            // Both calls must succeed, which relies on a single worker running these steps: with
            // two, one could remove the "Made" link of the other.
            EXPECT_TRUE(links->createLink(L"Made", target, LinkMgmtType::ELinkType::eDerived,
                                          LinkMgmtType::EPathType::eRelative, /*addUse*/ false, /*persistent*/ true));
            EXPECT_TRUE(links->removeLink(L"Made", /*removeAll*/ true));
          }};
}

// Does all that the owner of a document may do, just as on the UI thread.
void editCopyAndUndo(Asset* asset, Random& random) {
  // This scope has to begin before the first start() and last through undo and redo, so it stands
  // at the top and ends with the function.
  const TransactionUtil::TxnMgrThreadScope owner(asset->transactionMgr());
  TransactionMgr* const mgr = asset->transactionMgr();
  Segment* const segment = asset->segment(SegmentType::eDesign);
  mgr->start(L"Edit");
  // The first call adds the root with age 30, and a later one that still finds it raises the age
  // to 31. One call in four then removes the root within the same transaction.
  if (const StrongRef<SimplePerson> person = segment->rootEntity("root"))
    person->age(person->age() + 1);
  else
    segment->addRoot(SimplePerson::make(segment, L"", "", true, 30), "root");
  if (random() % 4 == 0) segment->removeRoot("root");
  asset->markDirty(/*newRevision*/ true);
  mgr->commit();

  // The root is looked up again because the transaction above may have removed it; then there is
  // nothing to paste. Mapping the segment to itself puts the clone beside its original, and one
  // copied entity must give one entry in clones.
  if (const StrongRef<Entity> person = segment->rootEntity("root")) {
    CloningContext context;
    CloneManager::EntityMap clones;
    EXPECT_TRUE(CloneManager::get()->copy({person}, context));
    mgr->start(L"Paste");
    EXPECT_TRUE(CloneManager::get()->paste({{segment, segment}}, clones, context));
    EXPECT_EQ(clones.size(), 1u);
    mgr->commit();
  }
  // Undo takes back the paste if there was one, otherwise the edit. Redo is drawn separately and
  // comes second, so that about one call in four undoes and then repeats the same transaction.
  if (random() % 2 == 0 && mgr->canUndo()) mgr->undo();
  if (random() % 2 == 0 && mgr->canRedo()) mgr->redo();
}

TEST_F(ThreadsTest, WorkersDoWhatTheHeadersAllow) {
  Document* const part = savedDocument("part.design");
  Document* const assembly = savedDocument("assembly.design");
  Asset* const asset = part->asset(0u);
  Segment* const segment = asset->segment(SegmentType::eDesign);
  TransactionMgr* const mgr = part->transactionMgr();
  assembly->asset(0u)->addAssetRef(asset, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  // The file has to exist but start out closed: the lookups search for its path while steps below
  // open and close it.
  savedDocument("other.design")->close();
  std::vector<Asset*> owned{createDocument()->asset(0u), createDocument()->asset(0u)};

  startWorkers(4, lookups(path("other.design")));
  startWorkers(2, looksInto(segment, m_shared));
  // Each of these two documents has one worker to itself, and the UI thread's steps leave them
  // alone.
  for (Asset* const ownedAsset : owned) startWorkers(1, {[=](Random& random) { editCopyAndUndo(ownedAsset, random); }});
  startWorkers(1, usesLinks(LinkMgr::get(assembly), path("other.design")));
  // There are at most 100 different names, "thread 0" to "thread 99", so calls soon ask for names
  // that were used before.
  startWorkers(1, {[](Random& random) { UniqueString::find("thread " + std::to_string(random() % 100), true); },
                   [](Random&) { DelayedEventMgr::get()->updateForInvalidEvents(); },
                   [=](Random& random) {
                     // The disabler lives only as long as this if statement, so it is gone again
                     // before the next call.
                     if (random() % 20 == 0) const AutoSaveDisabler noBackups(nullptr);
                     controller().isInAutoSavingProcess();
                     controller().getAutoSavedFile(part);
                     std::vector<AutoSavedFileInfo> records;
                     controller().getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ random() % 2 == 0);
                   },
                   [](Random&) {
                     // The task runs later, in an executeAll() of the UI thread. It captures
                     // nothing and can therefore outlive the step that queued it.
                     Application::get()->tasks().add(LambdaTask::make("A worker's", [] { return true; }));
                     std::this_thread::yield();
                   }});

  // Shared by the steps below; the loop checks it after each step and then resets it, so that a
  // failure is reported for one step only.
  Status status;
  const Steps steps = {
      [&](Random& random) { edit(asset, random() % 100); },
      [&](Random&) {
        if (mgr->canUndo()) mgr->undo();
      },
      [&](Random&) {
        if (mgr->canRedo()) mgr->redo();
      },
      [&](Random&) {
        // The person is published in m_shared while still a root and removed right after, so
        // workers may lock it before, during or after its end.
        segment->addRoot(SimplePerson::make(segment, L"", "", true, 30), "short-lived");
        m_shared = StrongRef<SimplePerson>(segment->rootEntity("short-lived"));
        segment->removeRoot("short-lived");
      },
      [&](Random&) { save(part); },
      [&](Random&) {
        assembly->asset(0u)->markDirty(/*newRevision*/ true);
        save(assembly);
      },
      [&](Random& random) { part->saveAs(path(random() % 2 ? "part.design" : "renamed.design"), status); },
      [&](Random& random) { part->documentName(std::to_wstring(random())); },
      [&](Random&) {
        Document* const other = DocumentMgr::get()->open(path("other.design"), status);
        edit(other->asset(0u), 2);
        if (!DocumentMgr::get()->dirtyDocuments().empty()) save(other);
        other->close();
      },
      [&](Random&) {  // a part closes while it lacks an entity to which a saved document refers
        Document* const other = DocumentMgr::get()->open(path("other.design"), status);
        Asset *const user = assembly->asset(0u), *const used = other->asset(0u);
        user->addAssetRef(used, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
        // The asset was just opened from its file, so it is initialized in full before its segment
        // is used.
        used->fullyInitializeIfNeeded(status);
        Segment* const design = used->segment(SegmentType::eDesign);
        other->transactionMgr()->start(L"Add");
        design->addRoot(SimplePerson::make(design, L"", "", true, 30), "Bob");
        other->transactionMgr()->commit();
        const StrongRef<Entity> ann = user->segment(SegmentType::eDesign)->rootEntity("Ann");
        // Bob must still exist here for the reference to be made; the undo below then takes him
        // out of the other document, and the assembly is saved with a friend who is missing there.
        // The step needs a root "Ann" in the assembly.
        ann->setValue("friend", new PassiveRef<Entity>(design->rootEntity("Bob")));
        other->transactionMgr()->undo();
        user->markDirty(/*newRevision*/ true);
        save(assembly);
        // Pairs with addAssetRef() above, so that the step can run again.
        user->removeAssetRef(used);
      },
      [&](Random&) {
        Document* const passing = createDocument();
        Asset* const second = createAsset(passing, L"second");
        second->markForDelete(status);
        passing->close();
      },
      [&](Random&) { createAsset(part, L"second")->erase(status); },
      [&](Random&) { controller().wakeUp(); },
  };
  // The fixed seed repeats the UI thread's order of steps in every run; how the workers interleave
  // with it still varies.
  Random random(1);
  for (unsigned step = 0; step < 300 * seeds(1); ++step) {
    steps[random() % steps.size()](random);
    EXPECT_TRUE(status.isOk()) << status.toString();
    status = Status();
    // Queued tasks, those of the workers included, and delayed events get their turn on this
    // thread after every step.
    Application::get()->tasks().executeAll();
    DelayedEventMgr::get()->fireEvents();
  }
}
}
}
