/*
 * Manages a transaction's place in the tree of transactions, its link to a global transaction, its
 * packets and its state flags. The constructor leaves the transaction without a parent; joinParent
 * then lists it among the parent's done changes. The destructor undoes these ties from the outside
 * in: it leaves the global transaction, destroys the children and packets, and only then leaves
 * the parent. Changes that can affect whether a step can be undone also change the history stamp.
 */
#include "DataModel/Transactions/Impl/TransactionImpl.h"

#include "DataModel/Transactions/Impl/GlobalTransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactions/TransactionPacket.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
namespace {
uint64 nextId() {
  // Relaxed order is enough, since the ids only have to differ.
  static constinit std::atomic<uint64> next{0};  // managers may work on several threads
  return next.fetch_add(1, std::memory_order_relaxed);
}
}

TransactionImpl::TransactionImpl(Transaction* facade, TransactionMgr* manager, const std::wstring& userName,
                                 const std::wstring& cmdKey, Change::EChangeType type,
                                 const std::wstring& clientEnvironementID, const std::wstring& clientAssetName)
    : m_pInterface(facade),
      m_userName(userName),
      m_cmdKey(cmdKey),
      m_pTransactionMgr(manager),
      m_clientEnvId(clientEnvironementID),
      m_clientAssetName(clientAssetName),
      m_id(nextId()),
      m_type(type) {
  QV_CHECK(manager != NULL, "pMgr != NULL");
  QV_CHECK(m_clientEnvId.empty() || !m_clientAssetName.empty());
}

TransactionImpl::~TransactionImpl() {
  leaveGlobalTransaction();
  destroyDone(/*keepOpenChild*/ false);
  destroyUndone();
  destroyPackets(m_packets);
  if (!m_pParent) return;
  m_pParent->impl()->remove(m_pInterface);
  // The manager must not keep a pointer to a destroyed transaction, so the parent becomes the
  // current one again.
  if (m_pTransactionMgr->currentTransaction() == m_pInterface)
    m_pTransactionMgr->impl()->setCurrentTransaction(m_pParent);
}

void TransactionImpl::joinParent(Transaction* parent) {
  m_pParent = parent;
  parent->impl()->appendDone(m_pInterface);
}

void TransactionImpl::globalTransaction(GlobalTransaction* global) {
  // The parent may have skipped this child as one without a global transaction, so the skipped
  // range is cut off before it. For example, the range from 1 to 5, limited to 2, becomes 1 to 2.
  if (m_place == EPlace::eDone) m_pParent->impl()->m_local.limit(m_pParent->impl()->childrenUpTo(m_pInterface) - 1);
  m_globalTransaction.reset(global);
  // The reference is no Historic value, so the stamp has to be changed by hand.
  HistoryStamp::change();
}

void TransactionImpl::leaveGlobalTransaction() {
  if (!m_globalTransaction) return;
  m_globalTransaction->impl()->removeTransaction(m_pInterface);
  m_globalTransaction.reset();
  HistoryStamp::change();
}

// ---- Packets ----

TransactionPacket* TransactionImpl::findPacket(const std::string& identifier, Asset* asset) const {
  // Identifiers are compared by address, so an equal text in another string doesn't match. A null
  // asset matches any packet with the identifier.
  const auto it = std::find_if(m_packets.begin(), m_packets.end(), [&](TransactionPacket* packet) {
    return &packet->identifier() == &identifier && (!asset || packet->asset() == asset);
  });
  return it == m_packets.end() ? nullptr : *it;
}

void TransactionImpl::add(TransactionPacket* packet) {
  QV_CHECK(m_pTransactionMgr->isOwningThread());
  QV_CHECK(NULL == findPacket(packet->identifier(), packet->asset()),
           "NULL == findPacket(pPacket->identifier(), pPacket->asset())");
  m_packets.push_back(packet);
  packet->transaction(m_pInterface);
}

void TransactionImpl::remove(TransactionPacket* packet) {
  // The packet is only detached, not destroyed. One that isn't in the list keeps its transaction.
  if (std::erase(m_packets, packet)) packet->transaction(nullptr);
}

void TransactionImpl::handleAssetDelete(Asset* asset) {
  // With packets for the assets A, B and A, the end of A leaves B in the list and destroys the
  // other two. They leave the list before they are destroyed, and the rest keep their order.
  const auto others = std::stable_partition(m_packets.begin(), m_packets.end(),
                                            [&](TransactionPacket* packet) { return packet->asset() != asset; });
  const std::vector<TransactionPacket*> deleted(others, m_packets.end());
  m_packets.erase(others, m_packets.end());
  destroyPackets(deleted);
}

void TransactionImpl::destroyPackets(const std::vector<TransactionPacket*>& packets) const {
  const auto forgetting = m_pTransactionMgr->impl()->forgetting();
  for (TransactionPacket* const packet : packets) {
    // Cuts the link first, so that the packet no longer refers to this transaction while it is
    // destroyed.
    packet->transaction(nullptr);
    packet->destroy();
  }
}

void TransactionImpl::handleAssetDeleteBelow(Asset* asset) {
  const auto visit = [&](std::span<const Change> changes) {
    for (const Change& change : changes) {
      // An entry is either a bulletin or a child transaction, and the child handles its own
      // packets in the recursion.
      if (change.bulletin())
        change.bulletin()->handleAssetDelete(asset);
      else
        change.transaction()->impl()->handleAssetDeleteBelow(asset);
    }
  };
  visit(doneChanges());
  visit(undoneChanges());
  handleAssetDelete(asset);
}

// ---- State ----

bool TransactionImpl::isChanged() const {
  // Any done entry counts, even a child that has changed nothing itself. Undone entries don't
  // count.
  return !m_doneChanges.empty() ||
         std::any_of(m_packets.begin(), m_packets.end(), [](TransactionPacket* packet) { return packet->isChanged(); });
}

bool TransactionImpl::isSick() const {
  return std::any_of(m_packets.begin(), m_packets.end(), [](TransactionPacket* packet) { return packet->isSick(); });
}

void TransactionImpl::markAsCommitted() {
  QV_CHECK(!m_bIsCommitted);
  m_bIsCommitted = true;
  // The caches for the whole transaction stay, since it can still be undone and redone as one.
  if (m_pStepCaches) m_pStepCaches->clearMidSteps();
}

bool TransactionImpl::isPreviewOrPreviewDescendant() const {
  const TransactionImpl* transaction = this;
  while (!transaction->m_bPreview && transaction->m_pParent) transaction = transaction->m_pParent->impl();
  // The loop has stopped at the nearest preview or at the root, so this is false only when there
  // is no preview on the way up.
  return transaction->m_bPreview;
}

void TransactionImpl::undoable(bool undoable) {
  // Direct children of the session transaction have to stay undoable.
  QV_CHECK(undoable || (!undoable && m_pParent != m_pTransactionMgr->sessionTransaction()));
  m_bUndoable = undoable;
}

StepCaches& TransactionImpl::makeStepCaches() {
  if (!m_pStepCaches) m_pStepCaches = std::make_unique<StepCaches>();
  return *m_pStepCaches;
}
}
