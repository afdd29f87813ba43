/*
 * Runs a transaction manager through nested commits, aborts, undos and redos and checks values,
 * counts and the links between transactions. The recorded data are strings, which are found by id
 * and have a bulletin while they are recorded, and the packet of a PacketTransactor. The fixture
 * makes a manager before each test and destroys it afterwards, together with the strings that are
 * left. Values are saved before an undo and strings are looked up again after it, because a string
 * whose creation is taken back no longer exists.
 */
#include "DataModel/Transactions/UnitTests/TransactionsUnitTests.h"

#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactions/Samples/BulletinTransactor.h"
#include "DataModel/Transactions/Samples/PacketTransactor.h"
#include "DataModel/Transactions/Transaction.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

// Ends the test when there is no such string.
#define QV_ASSERT_VALUE(id, expected) \
  QV_ASSERT_AS("TransactedString::get(" #id ")->value() == " #expected, hasValue(id, expected))

namespace Qv {
namespace {
// With this flag transactionToUndo() is expected to return a transaction that is still open;
// without it, only a committed one counts.
constexpr bool c_bAllowUncommitted = true;

// A missing string counts as a wrong value, so the check fails instead of reading through null.
bool hasValue(const char* id, const std::wstring& value) {
  const TransactedString* string = TransactedString::get(id);
  return string && string->value() == value;
}

// True only if the string still exists and has no bulletin. A missing string gives false, so the
// check also proves that the string has survived.
bool isDetached(const char* id) {
  const TransactedString* string = TransactedString::get(id);
  return string && !string->bulletin();
}

// The string must not be null. One without a bulletin is recorded nowhere and gives false.
bool isRecordedIn(const Transaction* transaction, const TransactedString* string) {
  return string->bulletin() && string->bulletin()->transaction() == transaction;
}

// The cast relies on the identifier to name the right type. A null result stays null, and the
// callers have to test for it.
const PacketForTransactor* packetOf(const Transaction* transaction) {
  return static_cast<PacketForTransactor*>(transaction->findPacket(PacketForTransactor::staticIdentifier()));
}
}

// Bulletin compression is switched off before the manager is made and on again after it is gone.
void TransactionsUnitTest::runInFixture() {
  TransactionMgrImpl::setBulletinCompressionEnabled(false);
  if (TransactionOptionGroup::get()->transactionEnable()) {
    makeManager();
    run();
    destroyManager();
    // Strings are found by id without naming a manager, and several tests use the same ids, such
    // as "A". Leftovers would be found by the next test.
    TransactedString::deleteAll();
  }
  TransactionMgrImpl::setBulletinCompressionEnabled(true);
}

void TransactionsUnitTest::makeManager() {
  transactionMgr = TransactionMgr::make(nullptr);
  transactionMgr->startTransacting();
}

// Undoes makeManager() in reverse. A test may call both in the middle to go on with an empty
// history.
void TransactionsUnitTest::destroyManager() {
  transactionMgr->stopTransacting();
  transactionMgr->destroy();
  transactionMgr = nullptr;
}

// Without a transactor the string gets one of its own; with one, several strings can share it. The
// caller doesn't own the result: an abort or undo can remove the string, and the fixture deletes
// what is left.
TransactedString* TransactionsUnitTest::newString(const std::string& id, const std::wstring& value,
                                                  BulletinTransactor* transactor) {
  return new TransactedString(transactor ? transactor : new BulletinTransactor(transactionMgr), value, id,
                              /*silent*/ false);
}

TransactedString* TransactionsUnitTest::newString(const std::string& id) { return newString(id, ToIString(id)); }

// The creation and the change that follows it count as one change of the transaction that is open.
TransactedString* TransactionsUnitTest::newChangedString(const std::string& id) {
  TransactedString* string = newString(id);
  string->randomlyChangeString();
  return string;
}

// Builds the state that several tests begin with: T0 is open and holds string 0, the committed
// child C0 with string 1, and string 2. The caller has to end T0. The prefix keeps the ids apart:
// "1" gives "10", "11" and "12". No transaction may be open at the call.
void NestedTransactionsUnitTest::open(const std::string& idPrefix, bool shareTransactor) {
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pTransMgr->sessionTransaction()",
               transactionMgr->currentTransaction() == transactionMgr->sessionTransaction());
  BulletinTransactor* transactor = shareTransactor ? new BulletinTransactor(transactionMgr) : nullptr;
  start(L"T0");
  t0 = transactionMgr->currentTransaction();
  QV_ASSERT(t0->userName() == _DNGI("T0"));
  QV_ASSERT_AS("pT0->parent() == pTransMgr->sessionTransaction()",
               t0->parent() == transactionMgr->sessionTransaction());
  tString0 = newString(idPrefix + "0", L"string0", transactor);
  QV_ASSERT_AS("pTString0->bulletin()->transaction() == pT0", isRecordedIn(t0, tString0));
  tString0->randomlyChangeString();
  // Saved after the change, so an undo of C0 must lead back to this value and not to L"string0".
  strValue0 = tString0->value();
  // The string was created and then changed, but both are in one bulletin and count once.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 1", t0->totalDoneChanges() == 1);

  start(L"C0");
  c0 = transactionMgr->currentTransaction();
  QV_ASSERT_AS("pC0->parent() == pT0", c0->parent() == t0);
  // A child counts in its parent from its start, not only from its commit: string 0 and C0 make
  // two.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 2", t0->totalDoneChanges() == 2);
  tString1 = newString(idPrefix + "1", L"string1", transactor);
  QV_ASSERT_AS("pTString1->bulletin()->transaction() == pC0", isRecordedIn(c0, tString1));
  QV_ASSERT_AS("pC0->totalDoneChanges() == 1", c0->totalDoneChanges() == 1);
  tString1->randomlyChangeString();
  strValue1 = tString1->value();
  commit();
  QV_ASSERT_AS("pT0 == pTransMgr->currentTransaction()", t0 == transactionMgr->currentTransaction());
  // The commit doesn't move the child's changes up into the parent. C0 remains a single entry that
  // can be undone as a whole.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 2", t0->totalDoneChanges() == 2);
  QV_ASSERT_AS("pTString1->value() == strValue1", tString1->value() == strValue1);
  QV_ASSERT_AS("pT0->transactionToUndo() == pC0", t0->transactionToUndo() == c0);

  tString2 = newString(idPrefix + "2", L"string2", transactor);
  QV_ASSERT_AS("pTString2->bulletin()->transaction() == pT0", isRecordedIn(t0, tString2));
  QV_ASSERT_AS("pT0->totalDoneChanges() == 3", t0->totalDoneChanges() == 3);
  tString2->randomlyChangeString();
}

// First aborts a transaction with a committed child, then a longer one with many children, and
// checks that an earlier committed transaction is left alone.
void TesttransactionAbortUnitTests::run() {
  open("1", /*shareTransactor*/ true);
  abort();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pTransMgr->sessionTransaction()",
               transactionMgr->currentTransaction() == transactionMgr->sessionTransaction());
  QV_ASSERT(TransactedString::get("10") == NULL);
  QV_ASSERT(TransactedString::get("11") == NULL);
  QV_ASSERT(TransactedString::get("12") == NULL);

  // A new manager gives the second part an empty history. The ids from "10" on are free again,
  // because the abort has removed their strings.
  destroyManager();
  makeManager();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pTransMgr->sessionTransaction()",
               transactionMgr->currentTransaction() == transactionMgr->sessionTransaction());
  auto* transactor = new BulletinTransactor(transactionMgr);
  // This transaction is committed and must survive the abort of the next one.
  start(L"Offset Plane");
  TransactedString* tStringOffsetPlane = newString("9", L"Offset Plane 1", transactor);
  tStringOffsetPlane->randomlyChangeString();
  const std::wstring offsetPlane0 = tStringOffsetPlane->value();
  commit();

  start(L"Offset Plane");
  // The outer transaction stays open during the loop, so the steps become its children.
  newString("10", L"Offset Plane 2", transactor)->randomlyChangeString();
  // Makes the strings "11" to "19". Steps 3 and 7 have two levels: a "Toggle Visibility"
  // transaction with its inner step inside, which hold the strings "13" and "17".
  for (int step = 1; step <= 9; ++step) {
    const std::wstring name = step == 3 || step == 7 ? L"Toggle Visibility" : L"Offset Plane";
    const bool twoLevels = name == L"Toggle Visibility";
    if (twoLevels) start(name);
    start(name + L" Inner Step");
    newString(std::to_string(10 + step), twoLevels ? name : name + L" Inner Step", transactor)->randomlyChangeString();
    commit();
    if (twoLevels) commit();
  }
  abort();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pTransMgr->sessionTransaction()",
               transactionMgr->currentTransaction() == transactionMgr->sessionTransaction());
  // "10" was made directly in the outer transaction and the others in committed children. The
  // abort has to remove both kinds.
  for (int id = 10; id <= 19; ++id) {
    const std::string text = "TransactedString::get(\"" + std::to_string(id) + "\") == NULL";
    QV_ASSERT_AS(text.c_str(), TransactedString::get(std::to_string(id)) == NULL);
  }
  // It has to be the same object and not a new one with the same value.
  QV_ASSERT(TransactedString::get("9") == tStringOffsetPlane);
  QV_ASSERT_AS("pTStringOffsetPlane->value() == offsetPlane0", tStringOffsetPlane->value() == offsetPlane0);
}

void TesttransactionCommitUnitTests::run() {
  open("0", /*shareTransactor*/ false);
  commit();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pT0->parent()",
               transactionMgr->currentTransaction() == t0->parent());
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pTransMgr->sessionTransaction()",
               transactionMgr->currentTransaction() == transactionMgr->sessionTransaction());
  // The entries are still string 0, C0 and string 2; the commit into the session transaction
  // doesn't rearrange them.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 3", t0->totalDoneChanges() == 3);
  QV_ASSERT_AS("pT0->transactionToUndo() == pC0", t0->transactionToUndo() == c0);
  // After the outermost commit the strings live on without a bulletin.
  QV_ASSERT_AS("TransactedString::get(\"00\")->bulletin() == NULL", isDetached("00"));
  QV_ASSERT_AS("TransactedString::get(\"01\")->bulletin() == NULL", isDetached("01"));
  QV_ASSERT_AS("TransactedString::get(\"02\")->bulletin() == NULL", isDetached("02"));
}

// Undoes the child C0 while its parent T0 is still open.
void TesttransactionUndoUnitTests::run() {
  open("2", /*shareTransactor*/ true);
  // This change comes after the commit of C0, so the undo has to take it back as well, though
  // string 0 itself was made before C0 and stays.
  tString0->randomlyChangeString();
  QV_ASSERT_AS("pTString0->value() != strValue0", tString0->value() != strValue0);
  undo();  // also undoes what was recorded after the child
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pT0", transactionMgr->currentTransaction() == t0);
  QV_ASSERT_AS("pT0->transactionToRedo() == pC0", t0->transactionToRedo() == c0);
  // What remains done is string 0, and what can be redone is C0. String 2 isn't listed as a
  // separate undone change.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 1", t0->totalDoneChanges() == 1);
  QV_ASSERT_AS("pT0->totalUndoneChanges() == 1", t0->totalUndoneChanges() == 1);
  QV_ASSERT_VALUE("20", strValue0);
  QV_ASSERT(TransactedString::get("21") == NULL);
  QV_ASSERT(TransactedString::get("22") == NULL);
  QV_ASSERT(TransactedString::get("20") == tString0);
}

// Each block has its own ids, because the manager, its history and the surviving strings are
// shared by the whole test. Expected values are saved right after the change they belong to.
void TesttransactionBulletinUnitTests::run() {
  // Nested commit
  start(L"T0");
  const std::wstring valueAAfterChange = newChangedString("A")->value();
  start(L"TC0");
  const std::wstring valueBAfterChange = newChangedString("B")->value();
  commit();
  const std::wstring valueCAfterChange = newChangedString("C")->value();
  commit();
  QV_ASSERT_VALUE("A", valueAAfterChange);
  QV_ASSERT_VALUE("B", valueBAfterChange);
  QV_ASSERT_VALUE("C", valueCAfterChange);

  // Abort of a transaction with a committed child
  start(L"T1");
  newChangedString("A1");
  start(L"TC0");
  newChangedString("B1");
  commit();
  newChangedString("C1");
  abort();
  QV_ASSERT(TransactedString::get("A1") == NULL);
  QV_ASSERT(TransactedString::get("B1") == NULL);
  QV_ASSERT(TransactedString::get("C1") == NULL);

  // Undo inside an open transaction
  start(L"T2");
  const std::wstring valueA2AfterChange = newChangedString("A2")->value();
  start(L"TC0");
  newChangedString("B2");
  commit();
  newChangedString("C2");
  // Goes back to the state before TC0: B2 goes with the child and C2 because it came later. A2 was
  // made before the child and stays.
  undo();
  commit();
  QV_ASSERT_VALUE("A2", valueA2AfterChange);
  QV_ASSERT(TransactedString::get("B2") == NULL);
  QV_ASSERT(TransactedString::get("C2") == NULL);

  // Undo and redo inside one
  start(L"T3");
  const std::wstring valueA3AfterChange = newChangedString("A3")->value();
  start(L"TC0");
  const std::wstring valueB3AfterChange = newChangedString("B3")->value();
  commit();
  const std::wstring valueC3AfterChange = newChangedString("C3")->value();
  // Takes back C3 as well, which was made after the child's commit. The redo has to return it
  // together with B3.
  undo();
  redo();
  commit();
  QV_ASSERT_VALUE("A3", valueA3AfterChange);
  QV_ASSERT_VALUE("B3", valueB3AfterChange);
  QV_ASSERT_VALUE("C3", valueC3AfterChange);

  // A change made after an undo is dropped by the redo
  start(L"T4");
  start(L"TC0");
  const std::wstring valueA4AfterChange = newChangedString("A4")->value();
  commit();
  const std::wstring valueB4AfterChange = newChangedString("B4")->value();
  undo();
  // At this point TC0 can still be redone. The redo first has to remove C4, since it continues
  // from the state right after the undo.
  newChangedString("C4");
  redo();
  commit();
  QV_ASSERT_VALUE("A4", valueA4AfterChange);
  QV_ASSERT_VALUE("B4", valueB4AfterChange);
  QV_ASSERT(TransactedString::get("C4") == NULL);

  // Two committed children: undo past both, redo both
  start(L"T5");
  start(L"TC0");
  const std::wstring valueA5AfterChange = newChangedString("A5")->value();
  commit();
  const std::wstring valueB5AfterChange = newChangedString("B5")->value();
  start(L"TC1");
  const std::wstring valueC5AfterChange = newChangedString("C5")->value();
  commit();
  // Takes back TC1 with C5. The next undo removes D5 and B5 and takes back TC0; the first redo
  // then returns A5 and B5, and the second one C5.
  undo();
  newChangedString("D5");
  undo();
  redo();
  redo();
  commit();
  QV_ASSERT_VALUE("A5", valueA5AfterChange);
  QV_ASSERT_VALUE("B5", valueB5AfterChange);
  QV_ASSERT_VALUE("C5", valueC5AfterChange);
  QV_ASSERT(TransactedString::get("D5") == NULL);

  // A change made after a redo is dropped by the next undo
  start(L"T6");
  start(L"TC0");
  const std::wstring valueA6AfterChange = newChangedString("A6")->value();
  commit();
  const std::wstring valueB6AfterChange = newChangedString("B6")->value();
  undo();
  redo();
  // B6 followed the commit of TC0 and comes back with each redo. C6 follows a redo, and the undo
  // drops it for good.
  newChangedString("C6");
  undo();
  redo();
  commit();
  QV_ASSERT_VALUE("A6", valueA6AfterChange);
  QV_ASSERT_VALUE("B6", valueB6AfterChange);
  QV_ASSERT(TransactedString::get("C6") == NULL);

  // Two undos, a redo, a dropped change and a second redo
  start(L"T7");
  start(L"TC0");
  const std::wstring valueA7AfterChange = newChangedString("A7")->value();
  commit();
  const std::wstring valueB7AfterChange = newChangedString("B7")->value();
  start(L"TC1");
  const std::wstring valueC7AfterChange = newChangedString("C7")->value();
  commit();
  undo();
  undo();
  redo();
  // TC0 is done again here and TC1 is still undone. The redo of TC1 has to remove D7 before it
  // returns C7.
  newChangedString("D7");
  redo();
  commit();
  QV_ASSERT_VALUE("A7", valueA7AfterChange);
  QV_ASSERT_VALUE("B7", valueB7AfterChange);
  QV_ASSERT_VALUE("C7", valueC7AfterChange);
  QV_ASSERT(TransactedString::get("D7") == NULL);

  // Changes beside all transactions belong to the last one
  start(L"T8");
  TransactedString *A8 = newChangedString("A8"), *B8 = newChangedString("B8"), *C8 = newChangedString("C8");
  commit();
  // No transaction is open, but the undo takes these changes back with T8 and the redo returns
  // them. So the checks expect the values from here and not those at the commit.
  for (TransactedString* string : {A8, B8, C8}) string->randomlyChangeString();
  const std::wstring valueA8AfterChange = A8->value(), valueB8AfterChange = B8->value(),
                     valueC8AfterChange = C8->value();
  undo();
  redo();
  QV_ASSERT_VALUE("A8", valueA8AfterChange);
  QV_ASSERT_VALUE("B8", valueB8AfterChange);
  QV_ASSERT_VALUE("C8", valueC8AfterChange);

  // Strings made before a transaction and deleted after it
  TransactedString *A9 = newChangedString("A9"), *B9 = newChangedString("B9");
  start(L"T9");
  TransactedString* C9 = newChangedString("C9");
  A9->randomlyChangeString();
  B9->randomlyChangeString();
  commit();
  for (TransactedString* string : {C9, A9, B9}) string->randomlyChangeString();
  // The deletions also come after the commit of T9. The undo has to take them back and the redo
  // has to repeat them, so both strings are missing at the end.
  delete A9;
  delete B9;
  C9->randomlyChangeString();
  const std::wstring valueC9LastChange = C9->value();
  undo();
  redo();
  QV_ASSERT(TransactedString::get("A9") == NULL);
  QV_ASSERT(TransactedString::get("B9") == NULL);
  QV_ASSERT_VALUE("C9", valueC9LastChange);
}

// Follows the lists of done and undone changes of the session transaction through two
// transactions, changes outside them, an undo, an abort and a redo. The number at the end of a
// saved value counts the states of that string or packet that are kept for later checks.
void TesttransactionGeneralUnitTests::run() {
  Transaction* sessionTxn = transactionMgr->sessionTransaction();
  auto* pktTransactor = new PacketTransactor(transactionMgr);
  // Returns the value after the change. For a missing string it changes nothing and returns an
  // empty text, and leaves it to the later checks to fail.
  const auto change = [](const char* id) {
    TransactedString* string = TransactedString::get(id);
    if (string) string->randomlyChangeString();
    return string ? string->value() : std::wstring();
  };
  const auto modifyPacket = [&] {
    pktTransactor->modify();
    return pktTransactor->transactedString();
  };

  // A transaction with a committed child
  start(L"T0");
  Transaction* t0 = transactionMgr->currentTransaction();
  newChangedString("A");
  modifyPacket();
  start(L"T0C0");
  Transaction* t0C0 = transactionMgr->currentTransaction();
  const std::wstring valueA2 = change("A"), valueP2 = modifyPacket();
  newChangedString("B");
  commit();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pT0", transactionMgr->currentTransaction() == t0);
  // The two are string A and the child T0C0. The change of the packet isn't counted.
  QV_ASSERT_AS("pT0->totalDoneChanges() == 2", t0->totalDoneChanges() == 2);
  QV_ASSERT_AS("pT0->transactionToUndo() == pT0C0", t0->transactionToUndo() == t0C0);
  // B was made in the child but is changed here in T0, after the child's commit. An undo of T1
  // must lead back to this value.
  const std::wstring valueB2 = change("B");
  commit();
  QV_ASSERT_VALUE("A", valueA2);
  QV_ASSERT_VALUE("B", valueB2);
  QV_ASSERT_AS("pPktTransactor->transactedString() == valueP2", pktTransactor->transactedString() == valueP2);
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pSessionTxn", transactionMgr->currentTransaction() == sessionTxn);
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 1", sessionTxn->totalDoneChanges() == 1);
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT0", sessionTxn->transactionToUndo() == t0);

  // A second one
  start(L"T1");
  Transaction* t1 = transactionMgr->currentTransaction();
  const std::wstring valueA3 = change("A");
  start(L"T1C0");
  const std::wstring valueP3 = modifyPacket();
  commit();
  const std::wstring valueB3 = change("B"), valueC1 = newChangedString("C")->value();
  commit();
  QV_ASSERT_VALUE("A", valueA3);
  QV_ASSERT_VALUE("B", valueB3);
  QV_ASSERT_VALUE("C", valueC1);
  QV_ASSERT_AS("pPktTransactor->transactedString() == valueP3", pktTransactor->transactedString() == valueP3);
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 2", sessionTxn->totalDoneChanges() == 2);
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT1", sessionTxn->transactionToUndo() == t1);

  // Changes beside all transactions, then an undo
  const std::wstring valueA4 = change("A"), valueB4 = change("B"), valueD1 = newChangedString("D")->value(),
                     valueC2 = change("C");
  // T0 and T1 make two, and each of the four strings changed outside a transaction adds one.
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 6", sessionTxn->totalDoneChanges() == 6);
  // The four single changes are passed over: the step to undo is still T1.
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT1", sessionTxn->transactionToUndo() == t1);
  // Takes back the four single changes and then T1. C was made in T1 and D after it, so neither
  // exists any more, while A, B and the packet have their values from the end of T0.
  undo();
  QV_ASSERT_VALUE("A", valueA2);
  QV_ASSERT_VALUE("B", valueB2);
  QV_ASSERT(TransactedString::get("C") == NULL);
  QV_ASSERT(TransactedString::get("D") == NULL);
  QV_ASSERT_AS("pPktTransactor->transactedString() == valueP2", pktTransactor->transactedString() == valueP2);
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 1", sessionTxn->totalDoneChanges() == 1);
  QV_ASSERT_AS("pSessionTxn->totalUndoneChanges() == 1", sessionTxn->totalUndoneChanges() == 1);
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT0", sessionTxn->transactionToUndo() == t0);
  QV_ASSERT_AS("pSessionTxn->transactionToRedo() == pT1", sessionTxn->transactionToRedo() == t1);

  // An aborted transaction and further changes, then the redo
  start(L"T3");
  change("A");
  abort();
  // These two changes are made while T1 can be redone. Unlike a commit, neither they nor the abort
  // of T3 drop it.
  const std::wstring valueB5 = change("B"), valueE1 = newChangedString("E")->value();
  QV_ASSERT_VALUE("A", valueA2);
  QV_ASSERT_VALUE("B", valueB5);
  QV_ASSERT_VALUE("E", valueE1);
  // T0 and the single changes of B and E make three. The aborted T3 has left no entry.
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 3", sessionTxn->totalDoneChanges() == 3);
  QV_ASSERT_AS("pSessionTxn->totalUndoneChanges() == 1", sessionTxn->totalUndoneChanges() == 1);
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT0", sessionTxn->transactionToUndo() == t0);
  QV_ASSERT_AS("pSessionTxn->transactionToRedo() == pT1", sessionTxn->transactionToRedo() == t1);
  // Removes E and the new value of B, then returns T1 together with the changes that had followed
  // it. So A has to be valueA4 and not valueA3.
  redo();
  QV_ASSERT_VALUE("A", valueA4);
  QV_ASSERT_VALUE("B", valueB4);
  QV_ASSERT_VALUE("C", valueC2);
  QV_ASSERT_VALUE("D", valueD1);
  QV_ASSERT(TransactedString::get("E") == NULL);
  QV_ASSERT_AS("pPktTransactor->transactedString() == valueP3", pktTransactor->transactedString() == valueP3);
  // Only T0 and T1 are counted now. The changes that followed T1 are back, but no longer as
  // entries of their own.
  QV_ASSERT_AS("pSessionTxn->totalDoneChanges() == 2", sessionTxn->totalDoneChanges() == 2);
  QV_ASSERT_AS("pSessionTxn->totalUndoneChanges() == 0", sessionTxn->totalUndoneChanges() == 0);
  QV_ASSERT_AS("pSessionTxn->transactionToUndo() == pT1", sessionTxn->transactionToUndo() == t1);
  QV_ASSERT_AS("pSessionTxn->transactionToRedo() == NULL", sessionTxn->transactionToRedo() == NULL);
}

// Checks the packet data in the same situations as the strings: nested commit, abort, undo and
// redo of a child inside an open parent.
void TesttransactionPacketUnitTests::run() {
  auto* pktTransactor = new PacketTransactor(transactionMgr);
  const auto value = [&] { return pktTransactor->transactedString(); };
  const auto commitChild = [&](const wchar_t* name) {
    start(name);
    pktTransactor->modify();
    commit();
  };

  start(L"T0");
  // The packet is still read after the commit, so the test relies on it living as long as the
  // transaction stays in the history.
  const PacketForTransactor* t0Pkt = packetOf(transactionMgr->currentTransaction());
  pktTransactor->modify();
  start(L"C0");
  const PacketForTransactor* c0Pkt = packetOf(transactionMgr->currentTransaction());
  pktTransactor->modify();
  commit();
  pktTransactor->modify();
  const std::wstring strBeforeCommitT0 = value();
  commit();
  const std::wstring strAfterCommitT0 = value();
  // C0 covers its single modification. T0 covers three, its own two and the one of C0 between
  // them, so the range of a parent includes that of its child.
  QV_ASSERT(c0Pkt && c0Pkt->endIndex() - c0Pkt->startIndex() == 1);
  QV_ASSERT(t0Pkt && t0Pkt->endIndex() - t0Pkt->startIndex() == 3);
  QV_ASSERT(strBeforeCommitT0 == strAfterCommitT0);

  const std::wstring valueBeforeStartT1 = value();
  start(L"T1");
  pktTransactor->modify();
  commitChild(L"C1");
  pktTransactor->modify();
  abort();
  // Read after the abort, in spite of its name. The three modifications, including that of the
  // committed C1, have to be gone.
  const std::wstring valueBeforeAbortT1 = value();
  QV_ASSERT(valueBeforeStartT1 == valueBeforeAbortT1);

  start(L"T2");
  pktTransactor->modify();
  const std::wstring valueBeforeStartC2 = value();
  commitChild(L"C2");
  // Takes back only C2. The modification that T2 made before it stays, so the value is that from
  // before the start of C2.
  undo();
  const std::wstring valueAfterUndoC2 = value();
  commit();
  QV_ASSERT(valueBeforeStartC2 == valueAfterUndoC2);

  start(L"T3");
  pktTransactor->modify();
  commitChild(L"C3");
  const std::wstring valueBeforeUndoRedoC3 = value();
  undo();
  redo();
  const std::wstring valueAfterUndoRedoC3 = value();
  commit();
  QV_ASSERT(valueBeforeUndoRedoC3 == valueAfterUndoRedoC3);

  // A redo gives back the value at the child's commit, not a later one.
  start(L"T4");
  pktTransactor->modify();
  commitChild(L"C4");
  const std::wstring value1BeforeUndoRedoC4 = value();
  // This modification follows the child's commit. Here the packet differs from the strings: string
  // C3 in the bulletin test does come back with the redo, but this value doesn't.
  pktTransactor->modify();
  const std::wstring value2BeforeUndoRedoC4 = value();
  undo();
  redo();
  const std::wstring valueAfterUndoRedoC4 = value();
  commit();
  QV_ASSERT(value1BeforeUndoRedoC4 == valueAfterUndoRedoC4);
  QV_ASSERT(value2BeforeUndoRedoC4 != valueAfterUndoRedoC4);
}

// Checks the links between parents and children and what the lists of a transaction hold, step by
// step, while T0 stays open.
void TesttransactionUnitTests::run() {
  // The pointer isn't kept. The transactor is there so that the transactions started below have a
  // packet to find.
  new PacketTransactor(transactionMgr);
  Transaction* session = transactionMgr->sessionTransaction();
  QV_ASSERT_AS("pSession->mgr() == pTransMgr", session->mgr() == transactionMgr);
  QV_ASSERT_AS("pSession->parent() == NULL", session->parent() == NULL);

  const std::wstring strT0 = L"T0";
  start(strT0);
  Transaction* t0 = transactionMgr->currentTransaction();
  QV_ASSERT_AS("pT0->findPacket(PacketForTransactor::staticIdentifier()) != NULL",
               t0->findPacket(PacketForTransactor::staticIdentifier()) != NULL);
  QV_ASSERT_AS("pT0->type() == Change::eIdentified", t0->type() == Change::eIdentified);
  QV_ASSERT_AS("pT0->userName() == strT0", t0->userName() == strT0);
  QV_ASSERT_AS("pT0->parent() == pSession", t0->parent() == session);
  QV_ASSERT_AS("pSession->totalDoneChanges() == 1", session->totalDoneChanges() == 1);
  // The count is tested first, so that an empty list fails the check instead of being read at
  // index 0.
  QV_ASSERT_AS("pSession->doneChange(0).transaction() == pT0",
               session->totalDoneChanges() != 0 && session->doneChange(0).transaction() == t0);
  QV_ASSERT_AS("pSession->transactionToUndo(c_bAllowUncommitted) == pT0",
               session->transactionToUndo(c_bAllowUncommitted) == t0);
  QV_ASSERT_AS("pSession->transactionToUndo() == NULL", session->transactionToUndo() == NULL);

  start(L"T00");
  Transaction* t00 = transactionMgr->currentTransaction();
  QV_ASSERT_AS("pT00->findPacket(PacketForTransactor::staticIdentifier()) != NULL",
               t00->findPacket(PacketForTransactor::staticIdentifier()) != NULL);
  QV_ASSERT_AS("pT0->transactionToUndo(c_bAllowUncommitted) == pT00",
               t0->transactionToUndo(c_bAllowUncommitted) == t00);
  QV_ASSERT_AS("pT0->transactionToUndo() == NULL", t0->transactionToUndo() == NULL);
  const TransactedString* tString0 = newString("TString0");
  QV_ASSERT_AS("pT00->totalDoneChanges() == 1", t00->totalDoneChanges() == 1);
  QV_ASSERT_AS("pT00->doneChange(0).bulletin() == pTString0->bulletin()",
               t00->totalDoneChanges() != 0 && t00->doneChange(0).bulletin() == tString0->bulletin());
  // T00 holds only the bulletin of a string, and a bulletin is no transaction that could be
  // undone.
  QV_ASSERT_AS("pT00->transactionToUndo() == NULL", t00->transactionToUndo() == NULL);
  commit();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pT0", transactionMgr->currentTransaction() == t0);

  // Moves T00 from the done list of T0 to the undone one, and the redo moves it back. It has to be
  // the same object each time.
  undo();
  QV_ASSERT_AS("pT0->totalDoneChanges() == 0", t0->totalDoneChanges() == 0);
  QV_ASSERT_AS("pT0->totalUndoneChanges() == 1", t0->totalUndoneChanges() == 1);
  QV_ASSERT_AS("pT0->undoneChange(0) == pT00", t0->totalUndoneChanges() != 0 && t0->undoneChange(0) == t00);
  QV_ASSERT_AS("pT0->transactionToRedo() == pT00", t0->transactionToRedo() == t00);
  redo();
  QV_ASSERT_AS("pT0->totalUndoneChanges() == 0", t0->totalUndoneChanges() == 0);
  QV_ASSERT_AS("pT0->totalDoneChanges() == 1", t0->totalDoneChanges() == 1);
  QV_ASSERT_AS("pT0->doneChange(0) == pT00", t0->totalDoneChanges() != 0 && t0->doneChange(0) == t00);
  QV_ASSERT_AS("pT0->transactionToUndo() == pT00", t0->transactionToUndo() == t00);

  start(L"T01");
  Transaction* t01 = transactionMgr->currentTransaction();
  QV_ASSERT_AS("pT01->findPacket(PacketForTransactor::staticIdentifier()) != NULL",
               t01->findPacket(PacketForTransactor::staticIdentifier()) != NULL);
  // T01 is open and T00 is committed, so the flag decides which of the two is returned.
  QV_ASSERT_AS("pT0->transactionToUndo(c_bAllowUncommitted) == pT01",
               t0->transactionToUndo(c_bAllowUncommitted) == t01);
  QV_ASSERT_AS("pT0->transactionToUndo() == pT00", t0->transactionToUndo() == t00);
  QV_ASSERT_AS("pT0->totalDoneChanges() == 2", t0->totalDoneChanges() == 2);
  commit();
  QV_ASSERT_AS("pTransMgr->currentTransaction() == pT0", transactionMgr->currentTransaction() == t0);
  // Aborts T0 with its two committed children. T0 was the only entry of the session transaction,
  // whose list has to be empty again.
  abort();
  QV_ASSERT_AS("pSession->totalDoneChanges() == 0", session->totalDoneChanges() == 0);
}
}
