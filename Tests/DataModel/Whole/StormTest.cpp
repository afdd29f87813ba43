// Several documents share steps of their histories. Three workers take them while the UI thread edits, undoes, saves,
// closes and opens them, backups run without a pause, and the compute cache is written. Some documents belong to an
// assembly, where entities observe those of the next document below. Whoever reads a document or a file must see each
// edit whole or not at all. QV_MINUTES makes the test go on for longer.
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/ComputeCacheMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <array>
#include <list>
#include <random>
#include <thread>

namespace Qv {
namespace {
using EntityTests::Node;
using EntityTests::Watcher;
using Random = std::minstd_rand;
using TransactionUtil::TxnMgrThreadScope;

class StormTest : public BackupsTest {
protected:
  // Only the UI thread has the first document. The last two are the part and the computed document of the assembly.
  static constexpr std::size_t documents = 6, files = 4;
  using Numbers = std::vector<std::size_t>;

  // Each edit has a number, which all its documents show in several places.
  static void show(const Document*, int64 number);
  static int64 shown(const Document*);

  void makeDocuments();
  void openAssembly();
  std::wstring path(std::size_t i) const { return (m_folder.path() / ("d" + std::to_string(i) + ".design")).wstring(); }
  void open(std::size_t i);
  Document* document(std::size_t i) const { return m_open[i]; }
  void edit(const Numbers&);
  static void replayIfPossible(const Document*, bool undoing);
  void work(std::size_t i, Random&);
  void observeBelow(const Document*, Random&);
  void look(const Document*) const;  // also checks whether the document hears of the one below
  const Document* below(const Document*) const;
  bool ownsBelow(const Document*) const;  // stays true once an entity of the document observes one below
  void editAssembly(Random&);
  void step(Random&);
  void startAndEnd(std::size_t i, bool commits);
  void saveAndLook(std::size_t i);
  // Reads a copy of the file, which it makes in the folder.
  static void lookAtFile(const std::wstring& file, const std::filesystem::path& folder);
  void reopen(std::size_t i);
  void compute();
  void replayAll(bool undoing);

  CloudFolder m_cloud;
  Document* m_pAssembly = nullptr;
  std::array<std::atomic<Document*>, documents> m_open{};  // null while the document is not whole
  std::atomic<int64> m_nLast = 0;
  std::mutex m_commonMutex;
  std::map<int64, Numbers> m_common;  // for each edit that several documents share: these documents
};

Segment* design(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }

void StormTest::show(const Document* document, int64 number) {
  Segment* const segment = design(document);
  for (const char* const name : {"plus", "minus"}) {
    if (!segment->rootEntity(name)) segment->addRoot(Node::make(segment), name);
    StrongRef<Node>(segment->rootEntity(name))->number(name[0] == 'p' ? number : -number);
  }
  if (segment->rootEntity("odd")) segment->removeRoot("odd");
  if (number % 2 != 0) segment->addRoot(Node::make(segment), "odd");
  document->asset(0u)->markDirty(/*newRevision*/ false);
}

int64 StormTest::shown(const Document* document) {
  const StrongRef<Node> plus(design(document)->rootEntity("plus")), minus(design(document)->rootEntity("minus"));
  if (!plus || !minus) return plus || minus ? -1 : 0;
  const bool isWhole = plus->number() == -minus->number() &&
                       (plus->number() % 2 != 0) == design(document)->rootEntity("odd").isNotNull();
  // When the close of a document waits for a worker, the worker's changes are not recorded, and no abort takes them
  // back.
  EXPECT_TRUE(isWhole || document->isClosing())
      << ToHString(document->displayName()) << ' ' << plus->number() << ' ' << minus->number();
  return plus->number();
}

void StormTest::makeDocuments() {
  Document* below = nullptr;
  for (const char* const name : {"part", "sub", "top"}) {
    Document* const document = CloudFolder::create(assetType(), name);
    if (below) CloudFolder::reference(document, below);
    show(document, 0);
    save(document);
    below = document;
  }
  DocumentMgr::get()->impl()->closeAll();
  ComputeCacheDBHandler::get()->reset();
  ComputeCacheDBHandler::get()->readDatabase();
  openAssembly();
  for (std::size_t i = 0; i < files; ++i) {
    Document* const document = createDocument();
    show(document, 0);
    document->path(path(i));
    save(document);
    document->close();
    open(i);
  }
}

void StormTest::openAssembly() {
  m_cloud.publish({"top", {{"sub", {{.name = "part", .attribute = "BUComputeNeeded_OAL"}}}}});
  const auto graph =
      RelationshipGraphUtility::createRelationshipGraph(CloudFolder::lineageUrn("top"), eComposition::eAsSaved, "");
  RelationshipGraphUtility::repairFilePaths(graph->getRootNode());
  Status status;
  m_pAssembly = DocumentMgr::get()->open(L"", status, graph);
  ASSERT_TRUE(m_pAssembly) << status.toString();
  Document* const computed = LinkMgr::get(m_pAssembly)->linkInfo(L"sub")->toDocument();
  ASSERT_TRUE(computed);
  m_open[files + 1] = computed;
  m_open[files] = LinkMgr::get(computed)->linkInfo(L"part")->toDocument();
  ASSERT_TRUE(m_open[files]);
  for (const Document* const document : {document(files), computed, m_pAssembly})
    document->asset(0u)->fullyInitializeIfNeeded(status);
}

void StormTest::open(std::size_t i) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path(i), status, nullptr);
  ASSERT_TRUE(document) << status.toString();
  document->asset(0u)->fullyInitializeIfNeeded(status);
  EXPECT_TRUE(status.isOk()) << status.toString();
  m_open[i] = document;
}

// Edits these documents, which the calling thread must own.
void StormTest::edit(const Numbers& which) {
  const int64 number = ++m_nLast;
  const StrongRef<GlobalTransaction> all = GlobalTransaction::make(std::to_wstring(number), L"", Change::eIdentified);
  for (const std::size_t i : which) all->addDocument(document(i));
  all->start(L"", L"");
  for (const std::size_t i : which) show(document(i), number);
  all->commit(/*handOverChildren*/ false);
  const std::lock_guard lock(m_commonMutex);
  if (which.size() > 1) m_common[number] = which;
}

void StormTest::replayIfPossible(const Document* document, bool undoing) {
  TransactionMgr* const history = document->transactionMgr();
  if (undoing ? history->canUndo() : history->canRedo()) undoing ? history->undo() : history->redo();
}

const Document* StormTest::below(const Document* document) const {
  if (document == m_pAssembly) return m_open[files + 1];
  return document == m_open[files + 1] ? m_open[files].load() : nullptr;
}

bool StormTest::ownsBelow(const Document* document) const {
  const Document* const observed = below(document);
  return observed && observed->transactionMgr()->isOwningThread();
}

// Makes a new observer in the place of the former one. The calling thread must own both documents.
void StormTest::observeBelow(const Document* document, Random& random) {
  const int64 number = ++m_nLast;
  document->transactionMgr()->start(std::to_wstring(number));
  show(document, number);
  Segment* const segment = design(document);
  if (segment->rootEntity("watcher")) segment->removeRoot("watcher");
  if (random() % 4 != 0) {
    const StrongRef<Watcher> watcher = Watcher::make(segment);
    segment->addRoot(watcher, "watcher");
    for (const char* const name : {"odd", "plus"})  // only one of the two names stays
      if (const StrongRef<Node> observed(design(below(document))->rootEntity(name)); observed)
        observed->subscribe(watcher.target());
  }
  random() % 4 != 0 ? document->transactionMgr()->commit() : document->transactionMgr()->abort();
}

void StormTest::look(const Document* document) const {
  shown(document);
  if (!ownsBelow(document)) return;
  const Document* const observed = below(document);
  const StrongRef<Watcher> watcher(design(document)->rootEntity("watcher"));
  if (!watcher) return;
  const int before = watcher->heard;
  observed->transactionMgr()->start(L"preview");
  const StrongRef<Node> plus(design(observed)->rootEntity("plus"));
  plus->number(plus->number());
  observed->transactionMgr()->abort();
  EXPECT_GT(watcher->heard, before) << ToHString(document->displayName());
}

void StormTest::editAssembly(Random& random) {
  std::list<TxnMgrThreadScope> owners;
  for (const Document* const document : {document(files), document(files + 1), m_pAssembly})
    owners.emplace_back(document->transactionMgr());
  const Document* const document = random() % 2 ? m_pAssembly : m_open[files + 1].load();
  switch (random() % 4) {
    case 0: replayIfPossible(document, /*undoing*/ true); break;
    case 1: replayIfPossible(document, /*undoing*/ false); break;
    default: observeBelow(document, random);
  }
  look(document);
}

// Lets a worker use a document for a while.
void StormTest::work(std::size_t i, Random& random) {
  Document* const document = m_open[i];
  if (!document) return;
  const DelayDocumentClosing held(document);
  if (!held.documentCloseDelayed() || document != m_open[i]) return;
  const TxnMgrThreadScope owner(document->transactionMgr());
  for (unsigned count = 1 + random() % 5; count != 0; --count) {
    look(document);
    switch (random() % (ownsBelow(document) ? 7 : 5)) {
      case 0: replayIfPossible(document, /*undoing*/ true); break;
      case 1: replayIfPossible(document, /*undoing*/ false); break;
      case 2:
        document->transactionMgr()->start(L"preview");
        show(document, 1 + random() % 100);
        document->transactionMgr()->abort();
        break;
      case 5:
      case 6: observeBelow(document, random); break;
      default: {
        const int64 number = ++m_nLast;
        document->transactionMgr()->start(std::to_wstring(number));
        show(document, number);
        document->transactionMgr()->commit();
      }
    }
  }
  shown(document);
}

// A step of the UI thread.
void StormTest::step(Random& random) {
  const std::size_t part = 1 + random() % (files - 1);
  switch (random() % 14) {
    case 0:
    case 1: return edit({0});
    case 2:
    case 3: {
      std::list<TxnMgrThreadScope> owners;
      Numbers which{0};
      for (std::size_t i = part; i < documents; ++i) {
        which.push_back(i);
        owners.emplace_back(document(i)->transactionMgr());
      }
      return edit(which);
    }
    case 4:
    case 5:
    case 6: return replayIfPossible(document(0), /*undoing*/ true);
    case 7: return replayIfPossible(document(0), /*undoing*/ false);
    case 8: return startAndEnd(part, /*commits*/ random() % 2);
    case 9: return saveAndLook(random() % 2 ? part : 0);
    case 10: return random() % 4 == 0 ? reopen(part) : compute();
    case 11:
    case 12: return editAssembly(random);
    default:
      for (std::size_t i = 0; i < documents; ++i) document(i)->transactionMgr()->canUndo();
  }
}

// A worker may take a document while its part of the step is open. The step then ends when the worker has given the
// document back.
void StormTest::startAndEnd(std::size_t i, bool commits) {
  const StrongRef<GlobalTransaction> both = GlobalTransaction::make(L"0", L"", Change::eIdentified);
  both->addDocument(document(0));
  both->addDocument(document(i));
  both->start(L"", L"");
  while (document(0)->transactionMgr()->hasActiveTransaction()) {
    std::this_thread::sleep_for(std::chrono::microseconds(100));
    commits ? both->commit(/*handOverChildren*/ false) : both->abort(/*handOverChildren*/ false);
  }
}

void StormTest::saveAndLook(std::size_t i) {
  Status status;
  if (document(i)->save(status) && !status.isError()) lookAtFile(path(i), m_folder.path());
}

void StormTest::lookAtFile(const std::wstring& file, const std::filesystem::path& folder) {
  const std::wstring copy = (folder / "copy").replace_extension(std::filesystem::path(file).extension()).wstring();
  std::filesystem::copy_file(file, copy, std::filesystem::copy_options::overwrite_existing);
  Status status;
  Document* const document = DocumentMgr::get()->open(copy, status, nullptr);
  ASSERT_TRUE(document) << status.toString();
  document->asset(0u)->fullyInitializeIfNeeded(status);
  shown(document);
  while (!document->close()) std::this_thread::yield();  // a worker may have taken the document along
}

void StormTest::reopen(std::size_t i) {
  Document* const document = m_open[i].exchange(nullptr);
  if (document->close())
    open(i);
  else
    m_open[i] = document;
}

void StormTest::compute() {
  ComputeCacheDBHandler::get()->reset();
  ComputeCacheMgr::get()->saveBUComputeResults(m_pAssembly);
  lookAtFile(m_open.back().load()->path(), CloudFolder::folder());  // the folder has the documents that it references
}

// Undoes or redoes all steps. Common steps go and come back in all their documents.
void StormTest::replayAll(bool undoing) {
  for (std::size_t i = 0; i < documents; ++i) {
    TransactionMgr* const history = document(i)->transactionMgr();
    while (undoing ? history->canUndo() : history->canRedo()) {
      const Transaction* const current = history->currentTransaction();
      const int64 number =
          std::stoll((undoing ? current->transactionToUndo() : current->transactionToRedo())->userName());
      undoing ? history->undo() : history->redo();
      shown(document(i));
      for (const std::size_t other : m_common[number]) ASSERT_EQ(shown(document(other)) < number, undoing) << number;
    }
  }
}

TEST_F(StormTest, DocumentsStayWhole) {
  ASSERT_NO_FATAL_FAILURE(makeDocuments());
  Alerts alerts;
  const auto checkAlerts = [&] {
    for (const std::wstring& alert : alerts.take())  // a worker may have been faster
      EXPECT_TRUE(alert.find(L"thread") != alert.npos || alert.find(L"forgotten") != alert.npos) << alert;
  };
  std::atomic<bool> ends = false;
  std::vector<std::thread> workers;
  for (unsigned seed = 1; seed <= 3; ++seed)
    workers.emplace_back([&, seed] {
      Random random(seed);
      while (!ends) work(1 + random() % (documents - 1), random);
    });

  Random random(firstSeed());
  const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(60 * minutes(0.05));
  while (std::chrono::steady_clock::now() < end && !HasFatalFailure()) {
    step(random);
    shown(document(0));
    controller().wakeUp();
    Application::get()->tasks().executeAll();
    DelayedEventMgr::get()->fireEvents();
    checkAlerts();
  }
  ends = true;
  for (std::thread& worker : workers) worker.join();
  Application::get()->tasks().executeAll();
  DelayedEventMgr::get()->fireEvents();
  checkAlerts();

  std::vector<int64> last;
  for (std::size_t i = 0; i < documents; ++i) {
    edit({i});  // after this edit nothing can be redone
    last.push_back(m_nLast);
  }
  replayAll(/*undoing*/ true);
  replayAll(/*undoing*/ false);
  for (std::size_t i = 0; i < documents; ++i) EXPECT_EQ(shown(document(i)), last[i]);
  EXPECT_TRUE(alerts.take().empty());
}
}
}
