/*
 * Raises the salaries of sample managers in local and global transactions and checks what commit,
 * abort, undo, redo and the closing of an asset or document leave behind. A fixture object makes a
 * temporary document and remembers one manager of each asset with its first salary, and the tests
 * state what they expect as raises above that salary. Undo and redo go either through the global
 * transaction itself or through the history of a document, and both ways have to agree. A test
 * with several documents adds them to the global transaction before it starts it.
 */
#include "DataModel/Transactions/UnitTests/GlobalTransactionsUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Utility/Lock.h"
#include "DataModel/Utility/TestSupport/TransactionSteps.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/OptionGroups.h"

#include <optional>
#include <stdexcept>

namespace Qv {
namespace {
// The values are used as asset numbers, as indexes into the vectors of SampleDocument and into the
// text "ABC" in check(), so they have to stay 0, 1 and 2.
enum { A, B, C };  // the assets of a document

// What the tests change and check: for each asset, how far the salary of its top manager is above the first salary.
using Raises = std::initializer_list<std::pair<int, unsigned>>;

// A raise always counts from the first salary and not from the current one: after {A, 10} a set of
// {A, 15} gives old + 15, not old + 25. So a check needs no knowledge of the steps before it.
class SampleDocument : public TransactionSteps {
public:
  SampleDocument(UnitTestUtils& utils, int assets)
      : SampleDocument(utils, assets, [&](const std::wstring& path) {
          return utils.createServerTxnDocument(path, assets, /*withSample*/ true);
        }) {}

  Document* document() const { return m_lock.target(); }
  TransactionMgr* mgr() const { return transactionMgr; }

  // Opens no transaction itself. What it changes belongs to whatever the caller has started.
  void set(Raises raises) {
    for (const auto& [asset, raise] : raises) m_managers[asset]->salary(m_firstSalaries[asset] + raise);
  }
  // Looks only at the assets that are listed. The default of line is evaluated where check() is
  // called, so a failure is reported at the line of the test and not in here.
  void check(Raises raises, int line = __builtin_LINE()) const {
    for (const auto& [asset, raise] : raises) {
      // For {B, 20} the text becomes "salaryB == old + 20".
      const std::string text = formatText(std::string("salary%1% == old + %2%"), "ABC"[asset], raise);
      UnitTest::Assert(m_managers[asset]->salary() == m_firstSalaries[asset] + raise, text.c_str(), __FILE__, line);
    }
  }
  void local(const wchar_t* name, Raises raises) {
    start(name, name);
    set(raises);
    commit();
  }
  // The document has to be added before the start. The result can be used to undo and redo the
  // transaction directly; callers that ignore it go through the history of the document instead.
  StrongRef<GlobalTransaction> global(const wchar_t* name, Raises raises) {
    const StrongRef<GlobalTransaction> transaction = GlobalTransaction::make(name, name, Change::eIdentified);
    transaction->addDocument(document());
    transaction->start(L"", L"");
    set(raises);
    transaction->commit(false);
    return transaction;
  }
  // Hides the undo() of the base class, so the loop has to name that class. Without the name it
  // would call itself forever. The same holds for redo().
  void undo(int times = 1) {
    while (times-- > 0) TransactionSteps::undo();
  }
  void redo(int times = 1) {
    while (times-- > 0) TransactionSteps::redo();
  }
  // Gives up the reference to the manager before its asset closes. Afterwards the entry is null,
  // so set() and check() must not be called for this asset any more.
  void closeAsset(int asset) {
    m_managers[asset] = nullptr;
    document()->asset(static_cast<unsigned>(asset))->close();
  }

protected:
  // The create function gets the path of the temporary file and returns the document to hold.
  // Missing documents or sample data end the construction with an exception, so that no test runs
  // on an incomplete fixture.
  template <class Create>
  SampleDocument(UnitTestUtils& utils, int assets, Create create) : m_file(L"zip"), m_lock(create(m_file)) {
    if (!document()) throw std::runtime_error("There is no sample document");
    transactionMgr = document()->transactionMgr();
    for (int asset = 0; asset < assets; ++asset) {
      // Only the first manager is kept. The other references are released at the end of each pass.
      StrongRef<Manager> manager, other;
      StrongRef<Worker> worker1, worker2, worker3;
      utils.getDataInAsset(document()->asset(static_cast<unsigned>(asset)), manager, other, worker1, worker2, worker3);
      if (!manager) throw std::runtime_error("There is no sample data");
      m_managers.push_back(manager);
      m_firstSalaries.push_back(manager->salary());
    }
  }

private:
  // The order of the members matters: m_lock is made from m_file, and destruction runs backwards,
  // so the managers are released first, then the document is closed, and its file goes last.
  const TemporaryFile m_file;
  const Lock<Document> m_lock;  // its end closes the document
  std::vector<StrongRef<Manager>> m_managers;
  std::vector<unsigned> m_firstSalaries;
};

class DesignDocument : public SampleDocument {  // a document of the application's type, with two assets
public:
  explicit DesignDocument(UnitTestUtils& utils)
      : SampleDocument(utils, 2, [&](const std::wstring& path) {
          return utils.createServerDocument("OrvidaAssetType", path, 2, /*withSample*/ true);
        }) {}
  // Asks the current transaction of this document for the global one it belongs to. Two documents
  // of one global transaction have to give the same object.
  const GlobalTransaction* currentGlobal() const { return mgr()->currentTransaction()->globalTransaction(); }
};

// Starts one global transaction for both documents and leaves it open. The caller has to commit or
// abort it.
StrongRef<GlobalTransaction> start(const wchar_t* name, const DesignDocument& document1,
                                   const DesignDocument& document2) {
  const StrongRef<GlobalTransaction> transaction = GlobalTransaction::make(name, name, Change::eIdentified);
  transaction->addDocument(document1.document());
  transaction->addDocument(document2.document());
  transaction->start(L"", L"");
  return transaction;
}
}

// Needs variables named doc1 and doc2 where it is used. It expands to two statements, so it must
// not follow an if without braces.
#define QV_ASSERT_CURRENT(transaction)                                                                            \
  QV_ASSERT_AS("pDoc1->transactionMgr()->currentTransaction()->globalTransaction() == " #transaction ".target()", \
               doc1.currentGlobal() == transaction.target());                                                     \
  QV_ASSERT_AS("pDoc2->transactionMgr()->currentTransaction()->globalTransaction() == " #transaction ".target()", \
               doc2.currentGlobal() == transaction.target())

void GlobalTransactionsUnitTest::runInFixture() {
  if (TransactionOptionGroup::transactionEnable() && TransactionOptionGroup::get()->entityTxnEnable()) run();
}

// Covers abort, direct undo and redo of a global transaction, and then how local transactions of
// the same document treat what can be redone.
void TestglobalTxnBasicUnitTest1::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 2);
  TransactionMgr* const localTxnMgr = doc.mgr();

  StrongRef<GlobalTransaction> global =
      GlobalTransaction::make(L"GlobalTxnA1B1", L"GlobalTxnA1B1", Change::eIdentified);
  global->addDocument(doc.document());
  global->start(L"", L"");
  doc.set({{A, 10}, {B, 20}});
  global->abort(false);
  doc.check({{A, 0}, {B, 0}});

  global = doc.global(L"GlobalTxnA1B1", {{A, 10}, {B, 20}});
  // The second pass shows that a redo leaves the transaction in a state from which it can be
  // undone again.
  for (int times = 0; times < 2; ++times) {
    global->undo();
    doc.check({{A, 0}, {B, 0}});
    global->redo();
    doc.check({{A, 10}, {B, 20}});
  }
  // Leaves the global transaction undone, so that the next commit has something to drop.
  global->undo();
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());

  // A commit drops what could be redone, an abort doesn't
  doc.local(L"LocalTxnA", {{A, 10}});
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
  QV_ASSERT_AS("pLocalTxnMgr->canUndo()", localTxnMgr->canUndo());
  doc.undo();
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  doc.check({{A, 0}});
  doc.redo();
  doc.check({{A, 10}});
  doc.undo();
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  // The commit of LocalTxnA has dropped the undone global transaction, so LocalTxnA was the only
  // step, and it is undone now.
  QV_ASSERT_AS("!pLocalTxnMgr->canUndo()", !localTxnMgr->canUndo());
  doc.start(L"LocalTxnA2", L"LocalTxnA2");
  doc.set({{A, 15}});
  doc.abort();
  doc.check({{A, 0}});
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  // Brings back LocalTxnA with its raise of 10. The aborted raise of 15 leaves no trace.
  doc.redo();
  doc.check({{A, 10}});

  // The second call finds nothing left
  doc.undo();
  localTxnMgr->trimRedo();
  localTxnMgr->trimRedo();
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
  doc.local(L"LocalTxnA", {{A, 10}});
  doc.check({{A, 10}});
  QV_ASSERT_AS("pLocalTxnMgr->canUndo()", localTxnMgr->canUndo());
  localTxnMgr->trimUndo();
  localTxnMgr->trimUndo();
  QV_ASSERT_AS("!pLocalTxnMgr->canUndo()", !localTxnMgr->canUndo());
}

// Here the undo goes through the history of the document. B runs through 0, 20 and 50, and the
// step from 20 to 0 takes A along, because both were changed in one global transaction.
void TestglobalTxnBasicUnitTest2::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 2);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  doc.global(L"GlobalTxnA1B1", {{A, 10}, {B, 20}});
  doc.local(L"LocalTxnB2", {{B, 50}});
  doc.undo();
  doc.check({{B, 20}});
  doc.undo();
  doc.check({{A, 0}, {B, 0}});
  doc.redo();
  doc.check({{A, 10}, {B, 20}});
  doc.redo();
  doc.check({{B, 50}});
  doc.undo(2);
  doc.check({{A, 0}, {B, 0}});
  doc.redo();
  doc.check({{A, 10}, {B, 20}});
  doc.undo();
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  // Both earlier steps are undone at this point. A new commit drops them, even though it sets B to
  // 20 just as the global transaction did.
  doc.local(L"NewLocalTxnB", {{B, 20}});
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
}

// Puts the global transaction between two local ones. B runs through 10, 30 and 60, while A
// changes only in the middle step, so two undos from the end give A 0 and B 10.
void TestglobalTxnBasicUnitTest3::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 2);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  doc.local(L"LocalTxnB1", {{B, 10}});
  doc.global(L"GlobalTxnA1B1", {{A, 10}, {B, 30}});
  doc.local(L"LocalTxnB3", {{B, 60}});
  doc.undo();
  doc.check({{B, 30}});
  doc.undo();
  doc.check({{A, 0}, {B, 10}});
  doc.undo();
  doc.check({{B, 0}});
  doc.redo(2);
  doc.check({{A, 10}, {B, 30}});
  doc.redo();
  doc.check({{B, 60}});
  doc.undo(2);
  doc.check({{A, 0}, {B, 10}});
  doc.undo();
  doc.check({{B, 0}});
  doc.redo(2);
  doc.check({{A, 10}, {B, 30}});
  doc.redo();
  doc.check({{B, 60}});
  doc.undo(3);
  // All three steps can be redone here. Closing A is expected to leave none of them, although
  // LocalTxnB1 and LocalTxnB3 change only B.
  doc.closeAsset(A);
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
}

// Two global transactions overlap in B. The steps lead from A, B, C = 0, 0, 0 to 10, 10, 0, then
// 10, 30, 10, then 10, 60, 10 and finally 10, 60, 30. Undo and redo walk along this row in
// different strides.
void TestglobalTxnBasicUnitTest4::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 3);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  doc.global(L"GlobalTxnA1B1", {{A, 10}, {B, 10}});
  doc.global(L"GlobalTxnB2C1", {{B, 30}, {C, 10}});
  doc.local(L"LocalTxnB3", {{B, 60}});
  doc.local(L"LocalTxnC2", {{C, 30}});
  doc.undo(4);
  doc.check({{A, 0}, {B, 0}, {C, 0}});
  doc.redo();
  doc.check({{A, 10}, {B, 10}, {C, 0}});
  doc.redo();
  doc.check({{B, 30}, {C, 10}});
  doc.redo();
  doc.check({{B, 60}});
  doc.redo();
  doc.check({{C, 30}});

  doc.undo(4);
  doc.check({{A, 0}, {B, 0}, {C, 0}});
  doc.redo(2);
  doc.check({{A, 10}, {B, 30}, {C, 10}});
  doc.redo();
  doc.check({{B, 60}});
  doc.redo();
  doc.check({{C, 30}});

  doc.undo(2);
  doc.check({{C, 10}});
  doc.undo(2);
  doc.check({{A, 0}, {B, 0}, {C, 0}});
  doc.redo();
  doc.check({{A, 10}, {B, 10}});
  doc.redo();
  doc.check({{B, 30}, {C, 10}});
  doc.redo();
  doc.check({{B, 60}});
  doc.redo();
  doc.check({{C, 30}});

  doc.undo();
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  doc.local(L"LocalTxnB4", {{B, 70}});
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
}

// The inner transaction is committed inside the outer one and makes no step of its own in the
// history: a single undo takes back both.
void TestglobalTxnNestedUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 2);
  const StrongRef<GlobalTransaction> outer =
      GlobalTransaction::make(L"GlobalTxnOuter", L"GlobalTxnOuter", Change::eIdentified);
  outer->addDocument(doc.document());
  outer->start(L"", L"");
  doc.global(L"GlobalTxnInner", {{A, 10}, {B, 20}});
  outer->commit(false);
  for (int times = 0; times < 2; ++times) {
    doc.undo();
    doc.check({{A, 0}, {B, 0}});
    doc.redo();
    doc.check({{A, 10}, {B, 20}});
  }
}

// ---- Across documents ----

void TestglobalTxnMultipleDocuments0::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  DesignDocument doc1(utils), doc2(utils), doc3(utils);
  const StrongRef<GlobalTransaction> globalTxn1 = start(L"GlobalTxn1", doc1, doc2);
  doc1.set({{A, 10}});
  doc2.set({{B, 20}});
  doc3.set({{A, 50}});  // not in the global transaction
  QV_ASSERT_CURRENT(globalTxn1);
  globalTxn1->commit(false);
  // Document 3 has to keep its 50 throughout, since its change was made outside the global
  // transaction. A failure is reported at a line of this lambda, because the calls in it pass no
  // line on.
  const auto check = [&](unsigned raise1, unsigned raise2) {
    doc1.check({{A, raise1}});
    doc2.check({{B, raise2}});
    doc3.check({{A, 50}});
  };
  check(10, 20);
  for (int times = 0; times < 2; ++times) {
    globalTxn1->undo();
    check(0, 0);
    globalTxn1->redo();
    check(10, 20);
  }
}

void TestglobalTxnMultipleDocumentsClose::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  DesignDocument doc1(utils);
  // An optional lets the test close the second document while the first one stays open.
  std::optional<DesignDocument> second(std::in_place, utils);
  DesignDocument& doc2 = *second;
  const Document* const firstDocument = doc1.document();
  StrongRef<GlobalTransaction> globalTxn1 = start(L"GlobalTxn1", doc1, doc2);
  doc1.set({{A, 10}});
  doc2.set({{B, 20}});
  QV_ASSERT_CURRENT(globalTxn1);
  globalTxn1->commit(false);
  QV_ASSERT_AS("pDoc1->transactionMgr()->canUndo()", firstDocument->transactionMgr()->canUndo());
  globalTxn1->undo();
  QV_ASSERT_AS("pDoc1->transactionMgr()->canRedo()", firstDocument->transactionMgr()->canRedo());
  globalTxn1->redo();
  // Gives up the test's own reference, so that it can't be what keeps the transaction alive when
  // the document closes.
  globalTxn1 = nullptr;
  // Closes the second document; doc2 refers to nothing from here on. The first document loses the
  // shared step and can neither undo nor redo it alone.
  second.reset();
  QV_ASSERT_AS("false == pDoc1->transactionMgr()->canUndo()", false == firstDocument->transactionMgr()->canUndo());
  QV_ASSERT_AS("false == pDoc1->transactionMgr()->canRedo()", false == firstDocument->transactionMgr()->canRedo());
}

namespace {
struct TwoDocuments {  // the tests change an asset of each
  explicit TwoDocuments(UnitTestUtils& utils) : doc1(utils), doc2(utils) {}
  void set(unsigned raise1, unsigned raise2) {
    doc1.set({{A, raise1}});
    doc2.set({{B, raise2}});
  }
  // Hands the caller's line on, so that a failure points to the test.
  void check(unsigned raise1, unsigned raise2, int line = __builtin_LINE()) const {
    doc1.check({{A, raise1}}, line);
    doc2.check({{B, raise2}}, line);
  }
  // The tests take the two apart with a structured binding, which goes by the order of declaration
  // and needs exactly as many names as there are members.
  DesignDocument doc1, doc2;
};
}

// The inner transaction can be undone and redone alone as long as the outer one is open. After the
// outer commit, one undo leads from 110 and 220 straight to 0, without a stop at 10 and 20.
void TestglobalTxnNestedMultipleDocuments0::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  TwoDocuments docs(utils);
  auto& [doc1, doc2] = docs;
  const StrongRef<GlobalTransaction> globalTxn1 = start(L"GlobalTxn1", doc1, doc2);
  docs.set(10, 20);
  QV_ASSERT_CURRENT(globalTxn1);
  const StrongRef<GlobalTransaction> globalTxn2 = start(L"GlobalTxn2", doc1, doc2);
  docs.set(110, 220);
  QV_ASSERT_CURRENT(globalTxn2);
  globalTxn2->commit(false);
  docs.check(110, 220);
  globalTxn2->undo();  // while the outer one is open
  docs.check(10, 20);
  globalTxn2->redo();
  docs.check(110, 220);
  globalTxn1->commit(false);
  docs.check(110, 220);
  for (int times = 0; times < 2; ++times) {
    globalTxn1->undo();
    docs.check(0, 0);
    globalTxn1->redo();
    docs.check(110, 220);
  }
}

void TestglobalTxnNestedMultipleDocumentsAbort::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  TwoDocuments docs(utils);
  auto& [doc1, doc2] = docs;
  const StrongRef<GlobalTransaction> globalTxn1 = start(L"GlobalTxn1", doc1, doc2);
  docs.set(10, 20);
  QV_ASSERT_CURRENT(globalTxn1);
  const StrongRef<GlobalTransaction> globalTxn2 = start(L"GlobalTxn2", doc1, doc2);
  docs.set(110, 220);
  QV_ASSERT_CURRENT(globalTxn2);
  docs.check(110, 220);
  // Takes back only the inner changes. The outer transaction stays open with 10 and 20, and that
  // is what its commit, undo and redo work with afterwards.
  globalTxn2->abort(false);
  docs.check(10, 20);
  globalTxn1->commit(false);
  docs.check(10, 20);
  for (int times = 0; times < 2; ++times) {
    globalTxn1->undo();
    docs.check(0, 0);
    globalTxn1->redo();
    docs.check(10, 20);
  }
}

// ---- Trimming ----

namespace {
// Makes four steps and needs three assets. They end with A at 10, B at 60 and C at 30; B takes
// part in the first three steps, and the last one changes only C.
void makeHistory(SampleDocument& doc) {
  doc.global(L"GlobalTxnA1B1", {{A, 10}, {B, 10}});
  doc.global(L"GlobalTxnB2C1", {{B, 30}, {C, 10}});
  doc.local(L"LocalTxnB3", {{B, 60}});
  doc.local(L"LocalTxnC2", {{C, 30}});
}
}

void TestglobalTxnTrimDoneChangesWhenDeleteAssetUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 3);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  makeHistory(doc);
  // No step is expected to remain, not even LocalTxnC2, which doesn't touch B.
  doc.closeAsset(B);
  QV_ASSERT_AS("!pLocalTxnMgr->canUndo()", !localTxnMgr->canUndo());
}

void TestglobalTxnTrimUndoneChangesWhenCommitNewTxnUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 3);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  makeHistory(doc);
  doc.undo(4);
  doc.check({{A, 0}, {B, 0}});
  QV_ASSERT_AS("pLocalTxnMgr->canRedo()", localTxnMgr->canRedo());
  doc.local(L"LocalTxnC4", {{C, 10}});
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
}

void TestglobalTxnTrimUndoneChangesWhenDeleteAssetUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  SampleDocument doc(utils, 3);
  const TransactionMgr* const localTxnMgr = doc.mgr();
  makeHistory(doc);
  // Only LocalTxnC2 is undone. It changes nothing in B, yet closing B is expected to drop it from
  // what can be redone.
  doc.undo();
  doc.closeAsset(B);
  QV_ASSERT_AS("!pLocalTxnMgr->canRedo()", !localTxnMgr->canRedo());
}
}
