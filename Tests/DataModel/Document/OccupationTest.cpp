// An application does anything from inside an event, an observer or a hook. Either it is refused with a reason and
// changes nothing, or it works as at any other time: files only ever hold what memory has held between two operations.
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Document/Listener.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <random>
#include <set>
#include <thread>

namespace Qv {
namespace {
using Contents = std::map<std::wstring, std::map<std::string, int>>;  // ages of people, by asset and root name

class OccupationTest : public BackupsTest {
protected:
  static constexpr int sum = 1000;  // the ages of the two people that the worker changes always add up to this

  void run(unsigned seed);
  void saveWhileAWorkerEdits();

private:
  // A file that was written from inside an event, and what it may hold.
  struct Written {
    std::wstring path;
    std::string how;
    std::optional<Contents> contents;  // no value: any state that the document has had
    std::filesystem::path of;
  };

  std::wstring path(const std::string& name) const { return (m_folder.path() / (name + ".design")).wstring(); }
  unsigned next(unsigned below) { return static_cast<unsigned>(m_random() % below); }
  Document* open(const std::string& name);
  void make(const std::string& name, const std::vector<std::string>& references);
  static std::filesystem::path nameOf(const Document* document) {
    return std::filesystem::path(document->path()).filename();
  }
  static std::optional<Contents> look(const Document*);
  bool isTaken(const Document* document) const { return document && document->path() == path("taken") && m_worker; }
  bool isWhole(const Document* document) const { return !m_takenApart.contains(document) && !document->isClosing(); }
  void remember();
  void step();
  void edit(Document*);
  void editBoth();
  void replay(Document*, bool undoing);
  void act(const char* event);
  bool operate(unsigned operation, Document*, Status&);
  void checkWritten();
  void saveAndReopen();
  void startWorker(bool withBreaks);
  void stopWorker();

  std::mt19937 m_random;
  std::optional<Alerts> m_alerts;
  std::optional<Listener> m_listener;
  std::string m_log;
  bool m_isListening = false;
  // The documents that the running step takes apart. Every other document may be saved as it is between any two events.
  std::set<const Document*> m_takenApart;
  unsigned m_nNumber = 0;
  std::map<std::filesystem::path, std::set<Contents>> m_states;  // the keys are the names of the files
  std::set<std::filesystem::path> m_unseen;  // files that were changed before all their assets were loaded
  std::vector<Written> m_written;
  std::optional<std::thread> m_worker;
  std::atomic<bool> m_isWorking = false, m_isStopping = false;
};

Document* OccupationTest::open(const std::string& name) {
  if (Document* const document = DocumentMgr::get()->document(path(name))) return document;
  Status status;
  Document* const document = DocumentMgr::get()->open(path(name), status, nullptr);
  EXPECT_TRUE(document) << status.toString() << m_log;
  return document;
}

void OccupationTest::make(const std::string& name, const std::vector<std::string>& references) {
  Document* const document = createDocument();
  createAsset(document, L"B");
  for (unsigned i = 0; i < document->assets(); ++i)
    for (const char* person : {"Ann", "Bob", "Eve"}) setAge(document->asset(i), person, person[0] == 'E' ? 1 : sum / 2);
  document->path(path(name));
  for (const std::string& reference : references) {
    Status status;
    Document* const target = DocumentMgr::get()->openForReference(path(reference), status, nullptr);
    document->asset(0u)->addAssetRef(target->asset(0u), LinkMgmtType::ELinkType::eRequired,
                                     LinkMgmtType::EPathType::eAbsolute);
  }
  save(document);
  m_states[name + ".design"].insert(contents(document));
  document->close();
}

// The contents of the document. Empty while one of its assets isn't loaded.
std::optional<Contents> OccupationTest::look(const Document* document) {
  Contents contents;
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    const Asset* const asset = document->allAsset(i);
    if (!asset->fullyInitialized()) return {};
    std::vector<std::string> names;
    const Segment* const segment = asset->segment(SegmentType::eDesign);
    if (!segment) return {};  // the asset is being made, or it closes
    segment->rootEntityIds(names);
    auto& ages = contents[asset->name()];
    for (const std::string& name : names)
      if (const StrongRef<SimplePerson> person(segment->rootEntity(name)); person) ages[name] = person->age();
  }
  return contents;
}

void OccupationTest::remember() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    if (const Document* const document = DocumentMgr::get()->document(i); isWhole(document) && !isTaken(document))
      if (auto contents = look(document)) m_states[nameOf(document)].insert(std::move(*contents));
}

// Runs one of the operations. The answer is whether the operation says that it has done something.
bool OccupationTest::operate(unsigned operation, Document* document, Status& status) {
  const std::wstring copy = path("copy" + std::to_string(++m_nNumber));
  const auto written = [&](const std::wstring& file, const char* how) {
    const bool isExact = isWhole(document) && how[0] == 'c';  // a save leaves out edits that are not marked yet
    m_written.push_back({file, how, isExact ? look(document) : std::nullopt, nameOf(document)});
    return true;
  };
  Asset* const asset = document->allAsset(next(document->allAssets()));
  TransactionMgr* const mgr = document->transactionMgr();
  switch (operation) {
    case 0:
    case 1:
      if (!document->save(status) || status.isError()) return false;
      std::filesystem::copy_file(document->path(), copy);
      return written(copy, "save");
    case 2:
    case 3:
      document->saveCopyAs(copy, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
      return status.isError() ? false : written(copy, "copy");
    case 4: {
      if (!controller().forceCrashRecoveryBackup(document)) return false;
      std::filesystem::copy_file(controller().getAutoSavedFile(document), copy);
      return written(copy, "backup");
    }
    case 5:
    case 6: {
      const int age = static_cast<int>(next(10000));
      const RequestPtr request = GenericRequest::make(asset, [&](Status&) { setAge(asset, "Eve", age); });
      if (!TransactedRequestProcessor(asset, "Request").execute(request.get(), status)) return false;
      EXPECT_FALSE(document->isReadOnlyRefdDoc()) << m_log;
      if (!look(document)) m_unseen.insert(nameOf(document));
      return true;
    }
    case 7:
      if (!mgr || isTaken(document) || !mgr->canUndo()) return false;
      m_alerts->take();
      mgr->undo();
      return m_alerts->take().empty();
    case 8:
      if (!mgr || isTaken(document) || !mgr->canRedo()) return false;
      m_alerts->take();
      mgr->redo();
      return m_alerts->take().empty();
    case 9:
      if (document->assets() < 2) return false;
      asset->erase(status);
      if (status.isError()) return false;
      document->markDirty(/*newVersion*/ true);
      return true;
    case 10: return document->close();
    case 11: return document->stopTransacting();
    case 12: {
      const std::filesystem::path former = nameOf(document);
      document->saveAs(copy, status);
      if (nameOf(document) != former) m_states[nameOf(document)] = m_states[former];
      return !status.isError();
    }
    case 13:
      // The file keeps the old name of an asset that closes, so it would fit no state.
      if (!isWhole(document)) return false;
      if (!asset->rename(status, document->uniqueAssetName(L"N"))) return false;
      asset->markDirty(/*newRevision*/ true);
      return true;
    default: {
      const std::wstring former = document->path();
      // The assembly needs the file that the worker's document has under this path.
      if (former == path("taken")) return false;
      m_alerts->take();
      next(2) == 0 ? document->clearPath() : (void)document->path(copy);
      return m_alerts->take().empty() && document->path() != former && document->path(former);
    }
  }
}

constexpr unsigned operations = 15;

void OccupationTest::act(const char* event) {
  if (!OS::platformIsUIThread() || !m_isListening || next(12) != 0) return;
  const unsigned documents = DocumentMgr::get()->documents();
  if (documents == 0) return;
  m_isListening = false;
  Document* const document = DocumentMgr::get()->document(next(documents));
  const std::wstring file = document->path();
  const unsigned operation = next(operations);
  m_log += formatText(" %1%:%2%(%3%)", event, operation, std::filesystem::path(file).filename().string());
  remember();
  const bool wasTaken = isTaken(document), isBeingSaved = document->documentSaving();
  const std::optional<Contents> before = wasTaken ? std::nullopt : look(document);
  std::error_code error;
  const auto written = std::filesystem::last_write_time(file, error);
  Status status;
  const bool isDone = operate(operation, document, status);
  m_log += isDone ? "+" : "-";
  if (!isDone) {
    if (!isBeingSaved) {  // another thread may be saving it
      EXPECT_EQ(std::filesystem::last_write_time(file, error), written) << m_log;
    }
    if (before) {  // a "save as" that is refused may have loaded further data, if `before` is empty
      EXPECT_EQ(look(document), before) << m_log;
    }
  }
  EXPECT_FALSE(isDone && wasTaken) << m_log;
  remember();
  m_isListening = true;
}

// Changes the ages of several people in one transaction.
void OccupationTest::edit(Document* document) {
  Asset* const asset = document->asset(next(document->assets()));
  TransactionUtil::Transactor transaction(asset, "");
  // For a save in the middle of this edit; the mark at the end is for what comes after that save.
  asset->markDirty(/*newRevision*/ true);
  const int age = static_cast<int>(next(10000));
  for (const char* const name : {"Ann", "Bob", "Eve", "Sue"}) {
    Segment* const segment = asset->segment(SegmentType::eDesign);
    if (segment->rootEntity(name) && name[0] == 'S')
      segment->removeRoot(name);
    else
      setAge(asset, name, age);
  }
  asset->markDirty(/*newRevision*/ true);
  transaction.commit();
}

// Edits two documents in one step of the history.
void OccupationTest::editBoth() {
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  const std::vector<Document*> documents{open("top"), open("part")};
  for (Document* const document : documents) global->addDocument(document);
  const int age = static_cast<int>(next(10000));
  global->start(L"", L"");
  for (Document* const document : documents)
    for (const char* const name : {"Ann", "Bob", "Eve"})
      if (DocumentMgr::get()->isValid(document, false) && document->assets()) {
        document->asset(0u)->markDirty(/*newRevision*/ true);  // the same two marks as in edit()
        setAge(document->asset(0u), name, age);
        document->asset(0u)->markDirty(/*newRevision*/ true);
      }
  remember();  // the commit may let a document close that can still be copied
  global->commit(/*handOverChildren*/ false);
}

void OccupationTest::replay(Document* document, bool undoing) {
  TransactionMgr* const mgr = document->transactionMgr();
  if (!mgr || !(undoing ? mgr->canUndo() : mgr->canRedo())) return;
  const Transaction* const step =
      undoing ? mgr->currentTransaction()->transactionToUndo() : mgr->currentTransaction()->transactionToRedo();
  if (step->globalTransaction()) {
    m_isListening = false;  // a receiver of the open may end the history
    m_takenApart = {open("top"), open("part")};
    m_isListening = true;
  }
  undoing ? mgr->undo() : mgr->redo();
}

void OccupationTest::step() {
  const std::string name = next(2) == 0 ? "top" : "part";
  Document* const document = open(name);
  const unsigned kind = next(9);
  if (kind == 8) open(name == "top" ? "part" : "top");
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Document* const each = DocumentMgr::get()->document(i);
    if (isTaken(each)) continue;
    contents(each);            // this loads the contents
    each->startTransacting();  // an operation may have stopped the transactions
    m_listener->listenTo(each);
  }
  remember();
  m_log += "\n" + std::to_string(kind) + " " + name;
  if (kind >= 4 && kind < 8) m_takenApart = {document};
  m_isListening = true;
  Status status;
  switch (kind) {
    case 0:
    case 1: edit(document); break;
    case 2:
      if (document->save(status) && document->isOnDisk()) {  // a receiver of the save may give the document a new path
        const std::wstring copy = path("copy" + std::to_string(++m_nNumber));
        std::filesystem::copy_file(document->path(), copy);
        m_written.push_back({copy, "outer save", std::nullopt, nameOf(document)});
      }
      break;
    case 3: document->saveCopyAs(path("outer" + std::to_string(++m_nNumber)), status, false, false); break;
    case 4:
    case 5: replay(document, /*undoing*/ kind == 4); break;
    case 6:
      if (document->assets() > 1) document->asset(1u)->close();
      break;
    case 7: document->close(); break;
    default: editBoth();
  }
  m_isListening = false;
  m_takenApart.clear();
  checkWritten();
  if (kind == 6) DocumentMgr::get()->impl()->closeAll();  // the file still has the erased asset
}

void OccupationTest::checkWritten() {
  remember();
  for (const Written& written : std::exchange(m_written, {})) {
    const Contents found = contentsOfFile(written.path);
    if (written.of == "taken.design")
      for (const auto& [asset, ages] : found) EXPECT_EQ(ages.at("Ann") + ages.at("Bob"), sum) << m_log;
    else if (written.contents)
      EXPECT_EQ(found, *written.contents) << written.how << m_log;
    else
      EXPECT_TRUE(m_states[written.of].contains(found) || m_unseen.contains(written.of)) << written.how << m_log;
  }
  m_unseen.clear();
}

// Every change that an operation has reported as done must be in the file after the next save.
void OccupationTest::saveAndReopen() {
  m_log += "\nsave and reopen";
  std::map<const char*, Contents> before;
  for (const char* const name : {"part", "top"}) {
    before[name] = contents(open(name));
    save(open(name));
  }
  DocumentMgr::get()->impl()->closeAll();
  for (const auto& [name, contents] : before) EXPECT_EQ(this->contents(open(name)), contents) << m_log;
}

// Starts a worker that edits a document which the user's document references. The worker owns it all the time, or with
// breaks.
void OccupationTest::startWorker(bool withBreaks) {
  Document* const document = open("taken");
  contents(document);
  document->startTransacting();
  m_worker.emplace([this, document, withBreaks] {
    std::optional<TransactionUtil::TxnMgrThreadScope> owner(document->transactionMgr());
    const Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
    const StrongRef<SimplePerson> ann(segment->rootEntity("Ann")), bob(segment->rootEntity("Bob"));
    for (unsigned short age = 1; !m_isStopping; age = age % (sum - 1) + 1) {
      TransactionUtil::Transactor transaction(document->asset(0u), "");
      ann->age(age);
      m_isWorking = true;
      bob->age(sum - age);
      document->asset(0u)->markDirty(/*newRevision*/ true);
      transaction.commit();
      if (!withBreaks || age % 8 != 0) continue;
      owner.reset();
      std::this_thread::sleep_for(std::chrono::microseconds(age));
      owner.emplace(document->transactionMgr());
    }
  });
  while (!m_isWorking) std::this_thread::yield();
}

void OccupationTest::stopWorker() {
  m_isStopping = true;
  m_worker->join();
  m_worker.reset();
  m_isStopping = m_isWorking = false;
}

void OccupationTest::run(unsigned seed) {
  m_random.seed(seed);
  m_log = "seed " + std::to_string(seed);
  m_states.clear();
  const ReferenceSpecificVersionSwitch copies{seed % 2 == 0};
  make("taken", {});
  make("part", {});
  make("top", {"part", "taken"});
  m_alerts.emplace();
  m_listener.emplace([this](const char* event) { act(event); });
  open("top");
  for (int i = 0; i < 12 && !HasFailure(); ++i) {
    if (next(4) == 0) m_worker ? stopWorker() : startWorker(/*withBreaks*/ false);
    step();
    if (next(3) == 0) saveAndReopen();
  }
  if (m_worker) stopWorker();
  m_listener.reset();
  DelayedEventMgr::get()->fireEvents();  // delivers the events of the worker
  DocumentMgr::get()->impl()->closeAll();
  EXPECT_EQ(Document::getObjectCount(), 0) << m_log;
  m_alerts.reset();
  for (const auto& file : std::filesystem::directory_iterator(m_folder.path())) std::filesystem::remove_all(file);
}

// A save writes the document while the worker takes a break, and the worker then waits for the end of the save.
// Otherwise the save leaves the document out.
void OccupationTest::saveWhileAWorkerEdits() {
  const ReferenceSpecificVersionSwitch inPlace{false};
  make("taken", {});
  make("top", {"taken"});
  Document* const top = open("top");
  startWorker(/*withBreaks*/ true);
  int written = 0, leftOut = 0;
  while (written < 10 || leftOut < 10) {
    top->asset(0u)->markDirty(/*newRevision*/ true);
    Status status;
    ASSERT_TRUE(top->save(status)) << status.toString();
    ++(status.isOk() ? written : leftOut);
    EXPECT_EQ(status.toString().find(L"taken.design") != std::wstring::npos, !status.isOk());
    std::filesystem::copy_file(path("taken"), path("copy"), std::filesystem::copy_options::overwrite_existing);
    const auto ages = contentsOfFile(path("copy")).begin()->second;
    EXPECT_EQ(ages.at("Ann") + ages.at("Bob"), sum);
  }
  stopWorker();
}

TEST_F(OccupationTest, ASaveAndAWorkerTakeTurns) { saveWhileAWorkerEdits(); }

TEST_F(OccupationTest, AnyOperationInsideAnyEvent) {
  for (unsigned seed = firstSeed(), end = seed + seeds(20); seed != end && !HasFailure(); ++seed) run(seed);
}
}
}
