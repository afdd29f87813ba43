// The lists of a transaction and the moves between them.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"

#include <algorithm>
#include <utility>

namespace Qv {
// --- The done list. Each change of it brings the marks that belong to it up to date.

void TransactionImpl::appendDone(Change change) {
  if (Transaction* child = change.transaction()) {
    m_doneChildren.push_back(static_cast<std::uint32_t>(m_doneChanges.size()));
    child->impl()->m_place = EPlace::eDone;
    m_bNeedsCompression = true;
    if (child->impl()->m_bOthers) markOthers();
  }
  m_doneChanges.push_back(change);
}

void TransactionImpl::eraseDone(std::size_t first, std::size_t count) {
  const auto begin = m_doneChanges.begin() + first;
  m_doneChanges.erase(begin, begin + count);
  const auto children = std::lower_bound(m_doneChildren.begin(), m_doneChildren.end(), first);
  limitSkipped(children - m_doneChildren.begin());
  auto behind = m_doneChildren.erase(children, std::lower_bound(children, m_doneChildren.end(), first + count));
  for (; behind != m_doneChildren.end(); ++behind) *behind -= count;
  const auto remaining = [&](std::size_t size) { return size - std::min(std::max(size, first) - first, count); };
  m_nUnidentifiedBoundary = static_cast<std::int32_t>(remaining(m_nUnidentifiedBoundary + 1)) - 1;
  m_nStartTold = remaining(m_nStartTold);
}

void TransactionImpl::truncateDone(std::size_t size) {
  m_doneChanges.erase(m_doneChanges.begin() + static_cast<std::ptrdiff_t>(size), m_doneChanges.end());
  while (!m_doneChildren.empty() && m_doneChildren.back() >= size) m_doneChildren.pop_back();
  limitSkipped(m_doneChildren.size());
  m_nUnidentifiedBoundary = std::min(m_nUnidentifiedBoundary, static_cast<std::int32_t>(size) - 1);
  m_nStartTold = std::min(m_nStartTold, static_cast<std::uint32_t>(size));
}

std::size_t TransactionImpl::positionOfDoneChild(const Transaction* child) const {
  const auto it = std::find_if(m_doneChildren.rbegin(), m_doneChildren.rend(),
                               [&](std::uint32_t i) { return m_doneChanges[i].transaction() == child; });
  return it == m_doneChildren.rend() ? m_doneChanges.size() : *it;
}

bool TransactionImpl::hasBulletins() const { return m_doneChildren.size() < m_doneChanges.size(); }

// ---- Recording ----

void TransactionImpl::add(Bulletin* bulletin) {
  ScopedSpinLock lock(m_lock);
  appendDone(bulletin);
  if (bulletin->isEntityBulletin()) return;
  m_bNeedsCompression = true;
  markOthers();
}

void TransactionImpl::remove(Bulletin* bulletin) {
  QV_CHECK(bulletin->transaction() == interface(), "pBulletin->transaction() == interface()");
  ScopedSpinLock lock(m_lock);
  const auto done = std::find(m_doneChanges.rbegin(), m_doneChanges.rend(), Change(bulletin));
  if (done != m_doneChanges.rend()) return eraseDone(std::next(done).base() - m_doneChanges.begin());
  m_undoneChanges.remove(bulletin);
}

void TransactionImpl::remove(Transaction* child) {
  QV_CHECK(child->parent() == interface(), "pChild->parent() == interface()");
  QV_CHECK(m_pTransactionMgr->isOwningThread());
  const EPlace place = std::exchange(child->impl()->m_place, EPlace::eNowhere);
  if (place == EPlace::eDone) eraseDone(positionOfDoneChild(child));
  if (place == EPlace::eUndone) m_undoneChanges.remove(child);
}

void TransactionImpl::removeZombieBulletins() {
  for (std::uint32_t i : m_doneChildren) m_doneChanges[i].transaction()->impl()->removeZombieBulletins();
  std::vector<Bulletin*> zombies;
  {
    ScopedSpinLock lock(m_lock);
    std::size_t kept = 0;
    std::int32_t boundary = m_nUnidentifiedBoundary;
    m_doneChildren.clear();
    for (std::size_t i = 0; i < m_doneChanges.size(); ++i) {
      const Change change = m_doneChanges[i];
      if (change.bulletin() && change.bulletin()->action() == Bulletin::eZombie) {
        zombies.push_back(change.bulletin());
        if (static_cast<std::int32_t>(i) <= m_nUnidentifiedBoundary) --boundary;
        continue;
      }
      if (change.transaction()) m_doneChildren.push_back(static_cast<std::uint32_t>(kept));
      m_doneChanges[kept++] = change;
    }
    m_doneChanges.resize(kept);
    m_nUnidentifiedBoundary = boundary;
    m_nStartTold = 0;  // some entries are told a second time, which does no harm
  }
  // This is done after the lock is released, since zombies look for entities.
  for (Bulletin* zombie : zombies) zombie->destroy(/*detach*/ false);
}

// --- Clearing. Each entry leaves its list before it is destroyed, so the lists are in order for all code that its
// destructor calls.

void TransactionImpl::destroyEntry(Change removed) {
  if (Bulletin* bulletin = removed.bulletin()) return bulletin->destroy(/*detach*/ false);
  removed.transaction()->impl()->m_place = EPlace::eNowhere;
  removed.destroy();
}

// Only the last child can be open.
bool TransactionImpl::hasOpenChild() const {
  const Transaction* const last = m_doneChanges.empty() ? nullptr : m_doneChanges.back().transaction();
  return last && !last->isCommitted();
}

void TransactionImpl::destroyDone(bool keepOpenChild) {
  while (!m_doneChanges.empty()) {
    const bool keepsLast = keepOpenChild && hasOpenChild();
    if (keepsLast && m_doneChanges.size() == 1) return;
    const std::size_t place = m_doneChanges.size() - (keepsLast ? 2 : 1);
    const Change change = m_doneChanges[place];
    keepsLast ? eraseDone(place) : truncateDone(place);
    destroyEntry(change);
  }
}

void TransactionImpl::destroyUndone() {
  while (!m_undoneChanges.empty()) destroyEntry(m_undoneChanges.popFront());
}

// Takes the child out, with the changes that build on states which are lost with it. For a done child these are all
// older changes, also in the open transactions around it. For an undone child they are the changes that were done after
// it.
std::vector<Change> TransactionImpl::takeOut(Transaction* child) {
  std::vector<Change> taken;
  const EPlace place = child->impl()->m_place;
  if (place == EPlace::eDone) {
    const auto takeFirst = [&](TransactionImpl& from, std::size_t count) {
      taken.insert(taken.end(), from.m_doneChanges.begin(), from.m_doneChanges.begin() + count);
      from.eraseDone(0, count);
    };
    takeFirst(*this, positionOfDoneChild(child) + 1);
    for (const Transaction* open = m_pInterface; open->parent(); open = open->parent())
      takeFirst(*open->parent()->impl(), open->parent()->impl()->positionOfDoneChild(open));
  }
  if (place == EPlace::eUndone) {
    taken = m_undoneChanges.takeFrom(child);
    if (m_undoneChanges.empty()) m_bTrackUnidentified = false;
  }
  for (const Change& change : taken) {
    if (!change.transaction()) continue;
    TransactionImpl& impl = *change.transaction()->impl();
    impl.m_place = EPlace::eNowhere;
    impl.m_pParent = nullptr;  // the child must not look at its parent any more, which may be destroyed first
  }
  return taken;
}

void TransactionImpl::clearDoneChanges() {
  QV_CHECK(m_pTransactionMgr->isOwningThread());
  destroyDone(/*keepOpenChild*/ true);
  m_doneChanges.shrink_to_fit();
  m_bOthers = hasOpenChild() && m_doneChanges.back().transaction()->impl()->m_bOthers;
  if (!m_pParent) return;
  if (const Document* const document = m_pTransactionMgr->document()) document->impl()->noteLastingChange();
  m_pParent->impl()->clearDoneChanges();  // the parent's changes are older, and build on states that are lost
}

void TransactionImpl::clearUndoneChanges() {
  destroyUndone();
  m_bTrackUnidentified = false;
}

void TransactionImpl::moveChildTransactionsTo(Transaction* target) {
  for (std::uint32_t i : m_doneChildren) {
    Transaction* child = m_doneChanges[i].transaction();
    TransactionImpl& impl = *child->impl();
    child->clearStepCache();
    impl.m_pParent = target;
    impl.m_userName = m_userName;
    impl.m_id = m_id;
    target->impl()->appendDone(child);
  }
  const auto bulletins = std::remove_if(m_doneChanges.begin(), m_doneChanges.end(),
                                        [](const Change& change) { return change.transaction(); });
  m_doneChildren.clear();
  truncateDone(bulletins - m_doneChanges.begin());
}

// ---- Undo and redo ----

// Remembers the children that were skipped, since menus often ask what can be undone.
template <class Skips>
std::size_t TransactionImpl::endOfOthers(Range& skipped, Skips skips) const {
  std::size_t i = m_doneChildren.size();
  while (i > skipped.end && skips(doneChild(i - 1))) --i;
  if (i == skipped.end) i = skipped.first;
  while (i > 0 && skips(doneChild(i - 1))) --i;
  skipped = {i, m_doneChildren.size()};
  return i;
}

std::size_t TransactionImpl::endOfIdentified() const {
  return endOfOthers(m_unidentified, [](const Transaction* child) { return child->impl()->isUnidentified(); });
}

std::size_t TransactionImpl::endOfParts() const {
  return endOfOthers(m_local, [](const Transaction* child) { return !child->globalTransaction(); });
}

std::size_t TransactionImpl::childrenUpTo(const Transaction* child) const {
  std::size_t i = child->impl()->isUnidentified() ? m_doneChildren.size() : endOfIdentified();
  if (child->globalTransaction()) i = std::min(i, endOfParts());
  while (i > 0 && doneChild(i - 1) != child) --i;
  return i;
}

bool TransactionImpl::isStep(const Transaction* child, bool undoing) const {
  if (child->parent() != m_pInterface) return false;
  const TransactionImpl& impl = *child->impl();
  return undoing ? impl.m_place == EPlace::eDone && impl.m_bIsCommitted && impl.m_bUndoable
                 : impl.m_place == EPlace::eUndone;
}

bool TransactionImpl::canRedoUpTo(const Transaction* child) const {
  for (const Change& change : undoneChanges()) {
    const Transaction* const next = change.transaction();
    if (next && !next->impl()->m_bRedoable) return false;
    if (next == child) break;
  }
  return true;
}

std::vector<const Transaction*> TransactionImpl::partsUpTo(const Transaction* child, bool undoing) const {
  std::vector<const Transaction*> parts;
  const auto add = [&](const Transaction* step) {
    if (step && step->globalTransaction() && isStep(step, undoing)) parts.push_back(step);
    return step != child;
  };
  if (undoing) {
    const std::size_t last = childrenUpTo(child);
    for (std::size_t i = endOfParts(); i >= last && i > 0; --i) add(doneChild(i - 1));
  } else {
    for (const Change& change : undoneChanges())
      if (!add(change.transaction())) break;
  }
  return parts;
}

void TransactionImpl::releaseParts() {
  for (std::size_t i = 0; i < m_doneChildren.size(); ++i) doneChild(i)->impl()->leaveGlobalTransaction();
}

void TransactionImpl::limitSkipped(std::size_t children) {
  m_unidentified.limit(children);
  m_local.limit(children);
}

Transaction* TransactionImpl::transactionToUndo(bool allowUncommitted, bool skipUnidentified) const {
  for (std::size_t i = skipUnidentified ? endOfIdentified() : m_doneChildren.size(); i > 0; --i) {
    Transaction* child = m_doneChanges[m_doneChildren[i - 1]].transaction();
    const TransactionImpl& impl = *child->impl();
    if (impl.m_bUndoable && (allowUncommitted || impl.m_bIsCommitted) && !(skipUnidentified && impl.isUnidentified()))
      return child;
  }
  return nullptr;
}

bool TransactionImpl::moveLooseBulletinsTo(Transaction* child) {
  const std::size_t behind = positionOfDoneChild(child) + 1;
  if (behind >= m_doneChanges.size()) return false;
  std::vector<Change> others;  // transactions that can't be undone keep their place
  bool moved = false;
  for (std::size_t i = behind; i < m_doneChanges.size(); ++i) {
    Bulletin* bulletin = m_doneChanges[i].bulletin();
    if (!bulletin) {
      others.push_back(m_doneChanges[i]);
      continue;
    }
    bulletin->m_pTransaction = child;
    child->impl()->add(bulletin);
    child->impl()->setNeedsCompression();
    moved = true;
  }
  truncateDone(behind);
  for (const Change& other : others) appendDone(other);
  return moved;
}

void TransactionImpl::undoLastTransaction(Transaction* child) {
  QV_CHECK(m_pTransactionMgr->isOwningThread());
  if (!QV_CHECK(isDoneChild(child))) return;
  std::vector<Change> extractedChanges;  // bulletins that the undo itself has recorded move with the transaction
  for (std::size_t first = positionOfDoneChild(child), i = m_doneChanges.size(); i-- > first;) {
    const Change change = m_doneChanges[i];
    if (change.transaction() && change.transaction() != child) continue;  // it can't be undone and stays
    eraseDone(i);
    extractedChanges.push_back(change);
  }
  child->impl()->m_place = EPlace::eUndone;
  for (std::size_t i = extractedChanges.size(); i-- > 0;) m_undoneChanges.pushFront(extractedChanges[i]);
  trackUnidentifiedChanges();
}

void TransactionImpl::redoNextTransaction() {
  QV_CHECK(m_pTransactionMgr->isOwningThread());
  if (!QV_CHECK(transactionToRedo())) return;
  Change next;
  do {
    next = m_undoneChanges.popFront();
    appendDone(next);
  } while (!next.transaction());
  trackUnidentifiedChanges();
}

void TransactionImpl::trackUnidentifiedChanges() {
  m_nUnidentifiedBoundary = static_cast<std::int32_t>(m_doneChanges.size()) - 1;
  m_bTrackUnidentified = true;
}

void TransactionImpl::preAbortUnidentifiedChanges() {
  if (!m_bTrackUnidentified) return;
  std::size_t first = m_nUnidentifiedBoundary + 1;
  if (!m_doneChildren.empty() && !QV_CHECK(m_doneChildren.back() < first)) first = m_doneChildren.back() + 1;
  std::vector<Bulletin*> pending;
  for (std::size_t i = first; i < m_doneChanges.size(); ++i) pending.push_back(m_doneChanges[i].bulletin());
  truncateDone(first);

  QV_CHECK(m_compressedUnindentifiedBulletins.empty());
  m_compressedUnindentifiedBulletins = TransactionMgrImpl::mergeBulletins(pending);
  for (Bulletin* bulletin : pending)
    if (bulletin->action() == Bulletin::eZombie) bulletin->destroy(/*detach*/ false);
  // Like every abort, this begins with the newest.
  std::reverse(m_compressedUnindentifiedBulletins.begin(), m_compressedUnindentifiedBulletins.end());
  for (Bulletin* bulletin : m_compressedUnindentifiedBulletins)
    catchAndAlert([&] { bulletin->preNotifyChange(/*undoing*/ true); });
  for (Bulletin* bulletin : m_compressedUnindentifiedBulletins)
    catchAndAlert([&] { bulletin->preAbort(m_pInterface); });
}

void TransactionImpl::postAbortUnidentifiedChanges() {
  for (Bulletin* bulletin : m_compressedUnindentifiedBulletins)
    catchAndAlert([&] { bulletin->postAbort(m_pInterface); });
  for (Bulletin* bulletin : m_compressedUnindentifiedBulletins)
    catchAndAlert([&] { bulletin->postNotifyChange(/*undoing*/ true); });
  for (Bulletin* bulletin : std::exchange(m_compressedUnindentifiedBulletins, {})) bulletin->destroy(/*detach*/ false);
}

// ---- Hooks ----

void TransactionImpl::markOthers() {
  for (TransactionImpl* t = this; t && !t->m_bOthers; t = t->m_pParent ? t->m_pParent->impl() : nullptr)
    t->m_bOthers = true;
}

// Entities let go of their bulletins last, since the hooks of other bulletins may still change them.
void TransactionImpl::preStart() {
  tellOthers(&Bulletin::preStart, m_pInterface);
  // In committed children, the entities have let go of their bulletins already.
  for (std::size_t i = std::exchange(m_nStartTold, m_doneChanges.size()); i < m_doneChanges.size(); ++i) {
    Bulletin* bulletin = m_doneChanges[i].bulletin();
    if (bulletin && bulletin->isEntityBulletin()) bulletin->preStart(m_pInterface);
  }
}

void TransactionImpl::tellOthers(void (Bulletin::*hook)(Transaction*), Transaction* transaction) const {
  if (!m_bOthers) return;
  for (std::size_t i = 0; i < m_doneChanges.size(); ++i) {
    const Change change = m_doneChanges[i];
    if (change.transaction())
      change.transaction()->impl()->tellOthers(hook, transaction);
    else if (!change.bulletin()->isEntityBulletin())
      (change.bulletin()->*hook)(transaction);
  }
}
}
