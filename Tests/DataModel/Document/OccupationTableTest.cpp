// What an application may do from inside each event about a document. The test compares all answers as one text. When a
// cell changes, either the library has a mistake, or the change is wanted and the text has to follow.
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Document/Listener.h"

#include <future>
#include <thread>

namespace Qv {
namespace {
// Tries each operation inside each event of a document's life and records whether it is refused.
// Since an operation that takes place disturbs the document, the scenario ends there and is played
// again from the start with a new file. The answers outlive a scenario, so hear() goes on with the
// first operation that an event hasn't had yet. The test repeats the scenario until no answer is
// added and then compares the table.
class OccupationTableTest : public BackupsTest {
protected:
  struct Operation {
    const char* name;
    std::function<void(OccupationTableTest&, Status&)> run;
  };
  // The position in this list is the column in the table of answers. An operation that is added or
  // moved changes every row.
  static const std::vector<Operation> operations;

  void scenario();
  void hear(const std::string& event);
  bool isRefused(const Operation&);
  void request(Status&);
  void whileAWorkerHasIt();
  // The last asset, which is the "Sheet" that the scenario creates. It needs at least one asset,
  // which hear() checks before it tries anything.
  Asset* sheet() const { return m_document->allAsset(m_document->allAssets() - 1); }
  // The counter is never reset, so no scenario meets a file of an earlier one.
  std::wstring newPath() { return (m_folder.path() / ("new" + std::to_string(++m_nFiles) + ".design")).wstring(); }

  Document* m_document = nullptr;  // the document that the events are about
  Alerts m_alerts;
  // For each event, one letter for each operation that has been tried inside it.
  std::map<std::string, std::string> m_answers;
  std::vector<std::string> m_events;          // in the order of their first occurrence
  // isTrying: an operation is running, and the events that it raises itself must not start further
  // operations.
  bool m_isTrying = false, m_isDone = false;  // isDone: an operation has taken place, and so the scenario ends
  int m_nFiles = 0;
  int m_nAge = 1;
};

const std::vector<OccupationTableTest::Operation> OccupationTableTest::operations = {
    {"save",
     [](auto& test, Status& status) {
       // Gives the save a change to write.
       test.m_document->asset(0u)->markDirty(/*newRevision*/ true);
       test.m_document->save(status);
     }},
    {"save as", [](auto& test, Status& status) { test.m_document->saveAs(test.newPath(), status); }},
    {"copy", [](auto& test, Status& status) { test.m_document->saveCopyAs(test.newPath(), status, false, false); }},
    {"back up",
     [](auto& test, Status&) {
       // The backup tells of a refusal only by its result. The alert turns this into the words
       // that isRefused() looks for; "move" does the same.
       if (!controller().forceCrashRecoveryBackup(test.m_document)) QV_ALERT("This cannot be done");
     }},
    {"request", [](auto& test, Status& status) { test.request(status); }},
    {"rename", [](auto& test, Status& status) { test.sheet()->rename(status, L"Other"); }},
    {"move",
     [](auto& test, Status&) {
       if (!test.m_document->path(test.newPath())) QV_ALERT("This cannot be done");
     }},
    {"close", [](auto& test, Status&) { test.m_document->close(); }},
    {"close asset", [](auto& test, Status&) { test.sheet()->close(); }},
    {"erase asset", [](auto& test, Status& status) { test.sheet()->erase(status); }},
    {"delete asset", [](auto& test, Status& status) { test.sheet()->markForDelete(status); }},
    {"transact", [](auto& test, Status&) { test.m_document->transactionMgr()->start(L""); }},
    {"undo", [](auto& test, Status&) { test.m_document->transactionMgr()->undo(); }},
    {"stop history", [](auto& test, Status&) { test.m_document->stopTransacting(); }},
};

void OccupationTableTest::request(Status& status) {
  Asset* const asset = m_document->asset(0u);
  // The body of the request counts as an event of its own. If the request is itself the operation
  // being tried, hear() returns at once. The age grows with each request, so each one makes a real
  // change.
  const RequestPtr request = GenericRequest::make(asset, [&](Status&) {
    setAge(asset, "Ann", ++m_nAge);
    hear("(in a request)");
  });
  TransactedRequestProcessor(asset, "Request").execute(request.get(), status);
}

// The two promises keep the worker inside its scope for exactly as long as hear() runs: it starts
// after `taken` and the worker lets go after `tried`. The join makes sure that the next step finds
// the transaction manager free again.
void OccupationTableTest::whileAWorkerHasIt() {
  std::promise<void> taken, tried;
  std::thread worker([&] {
    const TransactionUtil::TxnMgrThreadScope owner(m_document->transactionMgr());
    taken.set_value();
    tried.get_future().wait();
  });
  taken.get_future().wait();
  hear("(a worker has it)");
  tried.set_value();
  worker.join();
}

// A refusal is recognised by its words, in the status or in an alert. An operation that fails with
// another text, or finds nothing to do, counts as one that took place.
bool OccupationTableTest::isRefused(const Operation& operation) {
  // Drops alerts from before, which would otherwise be taken for the answer to this operation.
  m_alerts.take();
  Status status;
  operation.run(*this, status);
  std::wstring told = status.toString();
  for (const std::wstring& alert : m_alerts.take()) told += alert;
  return told.find(L"This cannot be done") != std::wstring::npos;
}

void OccupationTableTest::hear(const std::string& event) {
  // Events on other threads are left out, since the operations are meant to run on the UI thread.
  if (m_isTrying || m_isDone || !OS::platformIsUIThread() || DocumentMgr::get()->documents() == 0) return;
  m_document = DocumentMgr::get()->document(0);
  // The operations need a transaction manager and an asset. An event that comes before these exist
  // gets no row.
  if (!m_document->transactionMgr() || m_document->allAssets() == 0) return;
  std::string& answers = m_answers[event];
  if (answers.empty()) m_events.push_back(event);
  m_isTrying = true;
  // Refused operations follow each other within one event; the first that isn't refused ends the
  // scenario. For postLoadAsset the first three scenarios add "-" each and the fourth adds "X-",
  // which gives "---X-". Its 12 dashes take 12 scenarios, and only the 13th gets to the next
  // event. A row of 14 answers is full and lets the event pass.
  while (answers.size() < operations.size() && !m_isDone) {
    const std::size_t next = answers.size();
    answers += '-';  // written before the operation, which may end the scenario
    if (isRefused(operations[next]))
      answers[next] = 'X';
    else
      m_isDone = true;
  }
  m_isTrying = false;
}

// Plays the life of a document. Ends as soon as an operation has taken place in one of its events.
void OccupationTableTest::scenario() {
  const std::wstring file = newPath();
  {
    // Made, saved and closed before there is a listener, so that the first step loads from the
    // file and raises the events of loading.
    Document* const document = createDocument();
    createAsset(document, L"Sheet");
    setAge(document->asset(0u), "Ann", 1);
    document->path(file);
    save(document);
    document->close();
  }
  m_isDone = false;
  Status status;
  Listener listener([this](const char* event) { hear(event); });
  const std::vector<std::function<void()>> steps = {
      [&] { DocumentMgr::get()->open(file, status, nullptr); },
      [&] { contents(m_document); },
      [&] { request(status); },
      [&] { whileAWorkerHasIt(); },
      [&] { m_document->transactionMgr()->undo(); },
      [&] { m_document->transactionMgr()->redo(); },
      [&] { m_document->save(status); },
      [&] { m_document->saveCopyAs(newPath(), status, false, false); },
      [&] { m_document->transactionMgr()->trimUndo(); },
      [&] { sheet()->close(); },
      [&] { m_document->close(); },
  };
  for (const auto& step : steps) {
    step();
    // Looked up by path, because the step may have closed the document and left the old pointer
    // dangling. A document that was closed or has moved isn't found, which also ends the scenario.
    m_document = DocumentMgr::get()->document(file);
    if (m_isDone || !m_document) break;
    listener.listenTo(m_document);
  }
  // Set before the cleanup, so that nothing is tried in the events of closeAll().
  m_isDone = true;
  DocumentMgr::get()->impl()->closeAll();
  m_document = nullptr;
}

// X means that the operation is refused with a reason. The columns are the operations above. The rows are the events,
// in the order of their first occurrence.
constexpr const char* allowed = &R"(
---X---X------ postLoadAsset
---X---X------ assetHalfOpened
---X---X------ documentHalfOpened
---X---X------ topLevelDocumentOpening
---X---X------ preSegmentLoad
---X---X------ entitiesReadFromStream
---X---X------ postSegmentLoad
---X---X------ onCreateSpecialSerializers
---X---X------ postFullyInitializeAsset
---X---X------ onPostStartTransacting
---X---X------ assetFullyInitialized
---XX--XXX-XXX preStart
---XX--XXX-XXX postStart
---X---X------ preChange
---X---X------ postChange
-------------- (in a request)
---X---X------ onCanDirtyAsset
---X---X------ onMarkChange
---X---X------ onDocumentChange
---X---X------ documentDirtyFlagChanging
---XX--XXX-XXX preCommit
---XX--XXX-XXX postCommit
XXXXXXXXXXXXXX (a worker has it)
XXXXXX-XXXXXXX preAbortUnidentifiedChanges
XXXXXX-XXXXXXX postAbortUnidentifiedChanges
XXXXXX-XXXXXXX preUndo
XXXXXX-XXXXXXX undo
XXXXXX-XXXXXXX postUndo
XXXXXX-XXXXXXX preRedo
XXXXXX-XXXXXXX redo
XXXXXX-XXXXXXX postRedo
---X---X------ documentPreSave
XXXX--XXXXX-X- onSavePreview
XXXX--XXXXX-X- assetSaving
XXXX--XXXXX-X- documentLinksPresaved
XXXX--XXXXX-X- onPostAssetSave
---X---X------ documentSaved
---X---X-----X preDocumentUndoTrimmed
XXXX---X--X-X- assetClosing
XXXX---X----X- onReleaseSpecialSerializers
XXXX---X--X-X- segmentClosing
XXXX---X----X- onPreDelete
)"[1];

TEST_F(OccupationTableTest, EachEventAllowsWhatItsReceiversMayDo) {
  std::size_t tried = 0, before = 0;
  do {
    before = tried;
    // Ends because each row has at most 14 answers: a scenario that adds none leaves the sum as it
    // was.
    scenario();
    tried = 0;
    for (const auto& [event, answers] : m_answers) tried += answers.size();
  } while (tried != before);
  EXPECT_GT(tried, 0u);
  std::string table;
  // The map is sorted by name, so the separate list gives the order of the rows.
  for (const std::string& event : m_events) table += m_answers[event] + ' ' + event + '\n';
  EXPECT_EQ(table, allowed);
}
}
}
