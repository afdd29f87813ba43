#include "DataModel/Transactions/Impl/GlobalTransactionImpl.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentLocker.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Delivery.h"

#include <algorithm>
#include <mutex>

namespace Qv {
// A scope for an operation on all parts. It keeps the global transaction alive, which may lose its last part meanwhile.
class GlobalTransactionImpl::Process {
public:
  explicit Process(const GlobalTransactionImpl& impl) : m_self(impl.m_pInterface), m_count(impl.m_nInProcess) {
    ++m_count;
  }
  ~Process() { --m_count; }
  Process(const Process&) = delete;

private:
  const StrongRef<GlobalTransaction> m_self;
  std::atomic<int>& m_count;
};

// A scope in which no receiver or hook can change the history of any part's document.
class GlobalTransactionImpl::Busy {
public:
  using Flag = TransactionMgrImpl::Flag TransactionMgrImpl::*;
  static constexpr Flag replay = &TransactionMgrImpl::m_bDoingUndoRedoOrAbort, hooks = &TransactionMgrImpl::m_bInHooks;

  Busy(const std::vector<Transaction*>& parts, Flag flag) : m_flag(flag) {
    for (const Transaction* part : parts) {
      TransactionMgrImpl* mgr = part->mgr()->impl();
      m_managers.emplace_back(mgr, mgr->*flag);
      mgr->*flag = true;
    }
  }
  ~Busy() {
    for (auto it = m_managers.rbegin(); it != m_managers.rend(); ++it) it->first->*m_flag = it->second;
  }
  Busy(const Busy&) = delete;

private:
  const Flag m_flag;
  std::vector<std::pair<TransactionMgrImpl*, bool>> m_managers;
};

namespace {
// Whether the part can be ended now. Transactions that are open inside it are ended first.
bool isOpen(const Transaction* part) {
  const Transaction* open = part->mgr()->currentTransaction();
  while (open && open != part) open = open->parent();
  return open && part->mgr()->impl()->canEnd();
}

bool isInnermost(const Transaction* part) { return part->mgr()->currentTransaction() == part; }

bool canChange(const Transaction* part) { return Occupation::refusal(Occupation::eTransact, part->mgr()).empty(); }

// The documents that have to be locked. They are open, since a part ends with its document. On a worker the set is
// empty: the documents that a worker owns stay open anyway, and only the UI thread locks documents.
std::set<Document*> documentsOf(const std::vector<Transaction*>& parts) {
  std::set<Document*> documents;
  if (WorksFor::current() != WorksFor::uiThread) return documents;
  for (const Transaction* part : parts)
    if (Document* const document = part->mgr()->document()) documents.insert(document);
  return documents;
}

constinit std::mutex partsLock;  // guards the parts of all global transactions

constexpr const wchar_t* lineEnd = L"\r\n";
}

// ---- Parts ----

void GlobalTransactionImpl::removeTransaction(Transaction* transaction) {
  const std::lock_guard lock(partsLock);
  m_transactions.remove(transaction);
}

bool GlobalTransactionImpl::hasPart(const Transaction* transaction) const {
  const std::lock_guard lock(partsLock);
  return m_transactions.contains(transaction);
}

bool GlobalTransactionImpl::isLikeOthers(const Transaction* transaction) const {
  const std::lock_guard lock(partsLock);
  OwnedDocuments owned;
  const auto other = std::ranges::find_if(m_transactions, [&](const Transaction* t) { return owned.add(t->mgr()); });
  return other == m_transactions.end() || (*other)->isCommitted() == transaction->isCommitted();
}

std::vector<Transaction*> GlobalTransactionImpl::ownParts(OwnedDocuments& documents) const {
  const std::lock_guard lock(partsLock);
  std::vector<Transaction*> parts;
  std::ranges::copy_if(m_transactions, std::back_inserter(parts),
                       [&](const Transaction* part) { return documents.add(part->mgr()); });
  return parts;
}

std::vector<Transaction*> GlobalTransactionImpl::takeLostParts(OwnedDocuments& documents) {
  std::vector<Transaction*> parts = ownParts(documents);
  const std::lock_guard lock(partsLock);
  if (!parts.empty() && parts.size() != m_transactions.size()) m_bTorn = true;
  return parts;
}

std::wstring GlobalTransactionImpl::refusalToOwn(std::vector<const Transaction*>& parts,
                                                 OwnedDocuments& documents) const {
  const std::lock_guard lock(partsLock);
  if (m_bTorn) return L"Another document has forgotten its part of this step.";
  for (const Transaction* const part : m_transactions) {
    if (!documents.add(part->mgr())) return L"This cannot be done before another thread has given a document back.";
    parts.push_back(part);
  }
  return {};
}

bool GlobalTransactionImpl::ownsAll(OwnedDocuments& documents) const {
  std::vector<const Transaction*> parts;
  const std::wstring refusal = refusalToOwn(parts, documents);
  return QV_CHECK(refusal.empty(), refusal);
}

bool GlobalTransactionImpl::hasDocument(Document* document) const {
  return QV_CHECK(document, "pDocument") && m_documents.contains(document);
}

// A document has no transactions until one of its assets is loaded.
static void loadForEdit(const Document* document) {
  if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ true) || Occupation::isWithOtherThread(document)) return;
  const TransactionMgr* const mgr = document->transactionMgr();
  Asset* const asset = mgr && !mgr->currentTransaction() ? document->activeAsset() : nullptr;
  if (asset) asset->impl()->loadForEdit();
}

void GlobalTransactionImpl::start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName) {
  for (const Document* const document : std::vector(m_documents.begin(), m_documents.end())) loadForEdit(document);
  OwnedDocuments owned;
  try {
    for (const Document* document : m_documents) {
      TransactionMgr* mgr =
          DocumentMgr::get()->isValid(document, /*acceptOpening*/ true) ? document->transactionMgr() : nullptr;
      if (!QV_CHECK(mgr)) continue;
      owned.add(mgr);  // if another thread owns the document, start() refuses
      if (Transaction* const part =
              mgr->impl()->start(m_userName, m_cmdKey, m_type, clientEnvironementID, clientAssetName))
        addDocumentTransaction(part);
    }
  } catch (...) {  // a hook of one document has refused the start
    abort(/*handOver*/ false);
    throw;
  }
}

void GlobalTransactionImpl::addDocumentTransaction(Transaction* transaction) {
  if (hasPart(transaction) || !QV_CHECK(isLikeOthers(transaction))) return;
  {
    const std::lock_guard lock(partsLock);
    m_transactions.add(transaction);
  }
  transaction->globalTransaction(m_pInterface);
}

// Ends the transactions that are open inside the parts. False when a receiver or a hook has ended a part meanwhile.
bool GlobalTransactionImpl::endInside(void (TransactionMgr::*end)(bool)) const {
  if (!QV_CHECK(std::ranges::all_of(m_transactions, isOpen))) return false;
  for (const Transaction* const part : parts())
    while (hasPart(part) && !isInnermost(part) && isOpen(part)) (part->mgr()->*end)(false);
  return QV_CHECK(std::ranges::all_of(m_transactions, isInnermost));
}

void GlobalTransactionImpl::commit(bool handOver) {
  OwnedDocuments owned;
  if (!ownsAll(owned)) return;
  Process process(*this);
  const DocumentLocker locker(L"From Global commit Txn", documentsOf(parts()));  // receivers may close a document
  if (!endInside(&TransactionMgr::commit)) return;
  const std::vector<Transaction*> parts = this->parts();
  // All parts are asked before the first is committed. So when a hook refuses one, all of them stay open.
  try {
    const Busy busy(parts, Busy::hooks);
    for (Transaction* part : parts)
      if (!handOver || !part->mgr()->impl()->canHandOver(part)) part->mgr()->impl()->prepareCommit(part);
  } catch (...) {
    for (Transaction* part : parts)
      if (part->isCommitted()) part->impl()->reopen();
    throw;
  }
  // All parts are closed before any receiver is told, since receivers may drop parts from the history.
  for (Transaction* part : parts) {
    if (part->isCommitted())
      part->mgr()->impl()->closeCommitted(part);
    else
      part->mgr()->commit(handOver);
  }
  for (Transaction* part : parts)
    if (hasPart(part)) part->mgr()->impl()->finishCommit(part);
  m_bCommitted = true;
}

void GlobalTransactionImpl::abort(bool handOver) {
  AutoSaveGate::pass(nullptr);
  OwnedDocuments owned;
  if (!ownsAll(owned)) return;
  Process process(*this);
  const DocumentLocker locker(L"From Global abort Txn", documentsOf(parts()));
  if (!endInside(&TransactionMgr::abort)) return;
  std::vector<Transaction*> parts = this->parts();
  std::ranges::reverse(parts);
  if (handOver)
    std::erase_if(parts, [](Transaction* part) {
      const bool canHandOver = part->mgr()->impl()->canHandOver(part);
      if (canHandOver) part->mgr()->impl()->handOverChildren(part);
      return canHandOver;
    });
  const std::vector<TransactionMgrImpl::Aborted> aborted(parts.begin(), parts.end());
  const Busy busy(parts, Busy::replay);
  const Irrevocable irrevocable;
  for (const auto phase : TransactionMgrImpl::abortPhases)
    for (Transaction* part : parts) (part->mgr()->impl()->*phase)(part);
}

void GlobalTransactionImpl::replay(bool undoing, Occupation::EOperation operation) {
  AutoSaveGate::pass(nullptr);
  OwnedDocuments owned;
  if (m_nInProcess != 0 || !ownsAll(owned)) return;
  std::vector<Transaction*> parts = this->parts();
  std::ranges::reverse(parts);
  if (!QV_CHECK(!parts.empty()) || !TransactionMgrImpl::canReplayNow(parts[0], undoing, owned, operation)) return;
  Process process(*this);
  if (undoing) CloneManager::clearOfThread();
  const Busy busy(parts, Busy::replay);
  const Irrevocable irrevocable;
  for (const auto phase : TransactionMgrImpl::dropPhases)
    for (const Transaction* part : parts) (part->mgr()->impl()->*phase)();
  for (const Transaction* part : parts)
    if (!part->mgr()->impl()->replayUpTo(part, undoing)) return;
  for (const auto phase : undoing ? TransactionMgrImpl::undoPhases : TransactionMgrImpl::redoPhases)
    for (Transaction* part : parts) (part->mgr()->impl()->*phase)(part);
}

// Calls the function for each part. What a part lets go of may have been the last to keep another document of this
// transaction open. The lock keeps that document open until the end.
void GlobalTransactionImpl::clear(const wchar_t* lockName, void (TransactionImpl::*clearList)()) {
  Process process(*this);
  OwnedDocuments owned;
  const std::vector<Transaction*> parts = ownParts(owned);
  const DocumentLocker locker(lockName, documentsOf(parts));
  for (const Transaction* part : parts)  // clearing one part may destroy another
    if (hasPart(part) && canChange(part)) (part->impl()->*clearList)();
}

void GlobalTransactionImpl::clearDoneChanges() {
  clear(L"From Global clearDoneChanges Txn", &TransactionImpl::clearDoneChanges);
}

void GlobalTransactionImpl::clearUndoneChanges() {
  clear(L"From Global clearUndoneChanges Txn", &TransactionImpl::clearUndoneChanges);
}

void GlobalTransactionImpl::destroyTxns() {
  OwnedDocuments owned;
  if (!QV_CHECK(std::ranges::all_of(ownParts(owned), &Transaction::isCommitted))) return;
  const StrongRef<GlobalTransaction> self(m_pInterface);
  std::vector<Transaction*> parts = takeLostParts(owned);
  const DocumentLocker locker(L"From Global destroyTxns Txn", documentsOf(parts));
  // With each part, other transactions leave its document's history. When such a transaction belongs to another global
  // transaction, that one's parts have to go, too.
  std::set<Transaction*> lost;
  std::vector<Bulletin*> lostBulletins;
  while (!parts.empty()) {
    Transaction* part = parts.back();
    parts.pop_back();
    if (lost.contains(part)) continue;
    if (!canChange(part)) {  // a receiver is ending a transaction of that document, whose history stays as it is
      part->impl()->leaveGlobalTransaction();
      continue;
    }
    lost.insert(part);
    for (const Change& change : part->parent()->impl()->takeOut(part)) {
      if (change.bulletin())
        lostBulletins.push_back(change.bulletin());
      else if (lost.insert(change.transaction()).second && change.transaction()->globalTransaction())
        std::ranges::copy(change.transaction()->globalTransaction()->impl()->takeLostParts(owned),
                          std::back_inserter(parts));
    }
  }
  for (Bulletin* bulletin : lostBulletins) bulletin->destroy(/*detach*/ false);
  for (Transaction* transaction : lost) transaction->destroy();
}

bool GlobalTransactionImpl::isChanged() const {
  OwnedDocuments owned;
  return std::ranges::any_of(ownParts(owned), &Transaction::isChanged);
}

std::wstring GlobalTransactionImpl::nameAndCommand(const std::wstring& pattern) const {
  const std::lock_guard lock(partsLock);
  return formatText(pattern, m_userName.empty() ? std::wstring(L"(Unnamed)") : m_userName, m_cmdKey,
                    m_bCommitted ? L"committed" : L"uncommitted", m_transactions.size());
}

std::wstring GlobalTransactionImpl::toString() const {
  return m_nInProcess != 0 ? L"" : nameAndCommand(L"Transaction name: %1%, Command: %2%, %3%, Num child txns: %4%");
}

std::wstring GlobalTransactionImpl::toDetailedString(unsigned level) const {
  if (m_nInProcess != 0) return L"";
  Process process(*this);
  const std::wstring indent(2 * level, L' ');
  std::wstring text = indent + nameAndCommand(L"Global Transaction name: %1%, %2% %3%") + lineEnd;
  OwnedDocuments owned;
  const std::vector<Transaction*> parts = ownParts(owned);
  if (!parts.empty()) text += indent + L"Child transactions" + lineEnd;
  for (const Transaction* part : parts) text += part->toDetailedString(level + 1) + lineEnd;
  return text;
}
}
