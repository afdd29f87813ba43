/*
 * Puts a thin public face on TransactionImpl, which holds the changes, packets and state of one
 * transaction. A transaction comes from one of the two factories, joins its parent while it is
 * being constructed, and ends through destroy(). Most calls go straight to the implementation. The
 * code here adds a bounds check where a change is read by its index, and it reaches the step
 * caches through a StepCaches object that a transaction may not have yet.
 */
#include "DataModel/Transactions/Transaction.h"

#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
// Constant initialization sets the counter before any static constructor runs, so that objects
// made that early are counted too.
constinit std::atomic<std::int32_t> Transaction::s_nObjectCount{0};

Transaction::Transaction(TransactionMgr* mgr, Transaction* parent, const std::wstring& userName,
                         const std::wstring& cmdKey, Change::EChangeType type, const std::wstring& clientEnvironementID,
                         const std::wstring& clientAssetName)
    : m_pImpl(new TransactionImpl(this, mgr, userName, cmdKey, type, clientEnvironementID, clientAssetName)) {
  // Joining comes after the initializer list because m_pImpl must be set by then: the call goes
  // through it, and impl() is usable from here on. The session transaction has no parent and skips
  // this, which makes it the root of the tree.
  if (parent) m_pImpl->joinParent(parent);
}

Transaction::~Transaction() { delete m_pImpl; }

Transaction* Transaction::makeSessionTransaction(TransactionMgr* mgr) {
  return new Transaction(mgr, nullptr, L"Session", L"", Change::eIdentified, L"", L"");
}

Transaction* Transaction::makeChildTransaction(Transaction* parent, const std::wstring& userName,
                                               const std::wstring& cmdKey, Change::EChangeType type,
                                               const std::wstring& clientEnvironementID,
                                               const std::wstring& clientAssetName) {
  // The manager is taken from the parent, so both belong to the same history. The parent must
  // therefore not be null.
  return new Transaction(parent->mgr(), parent, userName, cmdKey, type, clientEnvironementID, clientAssetName);
}

// The destructor is private, so owners end a transaction through this call. No pointer to it may
// be used afterwards.
void Transaction::destroy() { delete this; }

void Transaction::add(TransactionPacket* packet) { m_pImpl->add(packet); }
void Transaction::remove(TransactionPacket* packet) { m_pImpl->remove(packet); }
TransactionPacket* Transaction::findPacket(const std::string& identifier, Asset* asset) const {
  return m_pImpl->findPacket(identifier, asset);
}
void Transaction::handleAssetDelete(Asset* asset) { m_pImpl->handleAssetDelete(asset); }

Transaction::Changes Transaction::doneChanges() const { return m_pImpl->doneChanges(); }
Transaction::Changes Transaction::undoneChanges() const { return m_pImpl->undoneChanges(); }

const Change& Transaction::doneChange(unsigned nIndex) const {
  static constexpr Change none;
  const auto changes = doneChanges();
  // With three changes, index 2 gives the last one, while index 3 fails the check and gives the
  // static empty change. Both branches are lvalues of the same type, so nothing is copied. The
  // reference points into the transaction's own list and not into the local span, so it outlives
  // this call, but only until the transaction changes.
  return QV_CHECK(nIndex < changes.size(), "nIndex < m_doneChanges.size()") ? changes[nIndex] : none;
}

const Change& Transaction::undoneChange(unsigned nIndex) const {
  static constexpr Change none;
  const auto changes = undoneChanges();
  // Works as in doneChange, but index 0 is the next change to redo.
  return QV_CHECK(nIndex < changes.size(), "nIndex < m_undoneChanges.size()") ? changes[nIndex] : none;
}

unsigned Transaction::totalDoneChanges() const { return static_cast<unsigned>(doneChanges().size()); }
unsigned Transaction::totalUndoneChanges() const { return static_cast<unsigned>(undoneChanges().size()); }
Transaction* Transaction::transactionToUndo(bool allowUncommitted, bool skipUnidentified) const {
  return m_pImpl->transactionToUndo(allowUncommitted, skipUnidentified);
}
Transaction* Transaction::transactionToRedo() const { return m_pImpl->transactionToRedo(); }

bool Transaction::isChanged() const { return m_pImpl->isChanged(); }
bool Transaction::isSick() const { return m_pImpl->isSick(); }
bool Transaction::isCommitted() const { return m_pImpl->isCommitted(); }
bool Transaction::isPreview() const { return m_pImpl->isPreview(); }
bool Transaction::isPreviewOrPreviewDescendant() const { return m_pImpl->isPreviewOrPreviewDescendant(); }
void Transaction::markAsPreview(bool preview) { m_pImpl->markAsPreview(preview); }
bool Transaction::isNonCancellableStepTxn() const { return m_pImpl->isNonCancellableStepTxn(); }
void Transaction::markAsNonCancellableStepTxn(bool marked) { m_pImpl->markAsNonCancellableStepTxn(marked); }
bool Transaction::undoable() const { return m_pImpl->undoable(); }
void Transaction::undoable(bool undoable) { m_pImpl->undoable(undoable); }
GlobalTransaction* Transaction::globalTransaction() const { return m_pImpl->globalTransaction(); }
void Transaction::globalTransaction(GlobalTransaction* global) { m_pImpl->globalTransaction(global); }

uint64 Transaction::id() const { return m_pImpl->id(); }
Change::EChangeType Transaction::type() const { return m_pImpl->type(); }
TransactionMgr* Transaction::mgr() const { return m_pImpl->mgr(); }
Transaction* Transaction::parent() const { return m_pImpl->parent(); }
const std::wstring& Transaction::userName() const { return m_pImpl->userName(); }
const std::wstring& Transaction::cmdKey() const { return m_pImpl->cmdKey(); }
const std::wstring& Transaction::clientEnvironementID() const { return m_pImpl->clientEnvironementID(); }
const std::wstring& Transaction::clientAssetName() const { return m_pImpl->clientAssetName(); }
// This can be const because only the implementation behind the pointer changes. The same goes for
// setCmdKey.
void Transaction::setUserName(const std::wstring& name) const { m_pImpl->setUserName(name); }
void Transaction::setCmdKey(const std::wstring& key) const { m_pImpl->setCmdKey(key); }
std::wstring Transaction::toString() const { return m_pImpl->toString(); }
std::wstring Transaction::toDetailedString(unsigned level) const { return m_pImpl->toDetailedString(level); }

void Transaction::addStepCache(StepCache cache, ITransactionStepCacher::CacheContext context) {
  // A transaction without step caches gets its StepCaches object here, whereas restoring, clearing
  // and the two canDo queries take a missing one as "nothing to do".
  m_pImpl->makeStepCaches().add(std::move(cache), context);
}
void Transaction::restoreStepCache(bool undo) {
  if (StepCaches* caches = m_pImpl->stepCaches()) caches->restore(undo);
}
void Transaction::clearStepCache() {
  // The returned object is kept in a local so that it lives until the function ends, and so covers
  // the clearing below. Without the name it would be gone before clear() runs.
  const auto forgetting = mgr()->impl()->forgetting();
  if (StepCaches* caches = m_pImpl->stepCaches()) caches->clear();
}
bool Transaction::canDoMidStepUndo() const {
  const StepCaches* caches = m_pImpl->stepCaches();
  // Without step caches the answer is false, for undo as well as for redo.
  return caches && caches->canDoMidStep(/*undo*/ true);
}
bool Transaction::canDoMidStepRedo() const {
  const StepCaches* caches = m_pImpl->stepCaches();
  return caches && caches->canDoMidStep(/*undo*/ false);
}
const std::list<Transaction::StepCache>& Transaction::getTransactionUserCache(
    ITransactionStepCacher::CacheContext context) const {
  // The caller gets a reference to a list, so there must be a StepCaches object even when nothing
  // was cached. That is why this getter and the next two use makeStepCaches() and not the pointer
  // that can be null.
  return m_pImpl->makeStepCaches().userCaches(context);
}
const std::list<Transaction::StepCache>& Transaction::getTransactionMidStepUserCache(bool undo) const {
  return m_pImpl->makeStepCaches().midStepCaches(undo);
}
const std::list<Transaction::StepCachePair>& Transaction::getTransactionMidStepUserCachePairList() const {
  return m_pImpl->makeStepCaches().pairs();
}
void Transaction::setTransactionMidStepUserCachePair(const std::list<StepCachePair>& pairs) {
  auto& own = m_pImpl->makeStepCaches().pairs();
  // Appends to the pairs already there and does not replace them: two own pairs and three given
  // ones make five. Passing the same pairs twice stores them twice. The shared pointers are
  // copied, so both lists refer to the same caches.
  own.insert(own.end(), pairs.begin(), pairs.end());
}
}
