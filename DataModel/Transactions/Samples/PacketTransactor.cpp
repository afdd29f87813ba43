/*
 * Undoes and redoes a text by index into a list of its values. postStart puts a packet with the
 * last index into the new transaction, preCommit adds the last index at that time, and abort, undo
 * and redo read the packet back to choose a value. If a transaction began at index 0 and ended at
 * index 2, undo picks entry 0 and redo picks entry 2.
 */
#include "DataModel/Transactions/Samples/PacketTransactor.h"

#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// The cast relies on the identifier being used by no other packet class. A null transaction gives
// null, which the callers report through QV_CHECK.
PacketForTransactor* findPacket(const Transaction* transaction) {
  return transaction
             ? static_cast<PacketForTransactor*>(transaction->findPacket(PacketForTransactor::staticIdentifier()))
             : nullptr;
}
}

// The first modify() fills entry 0, so the history is never empty and lastIndex() is at least 0.
PacketTransactor::PacketTransactor(TransactionMgr* mgr) : ITransactor(mgr, nullptr) { modify(); }

const std::string& PacketTransactor::identifier() const {
  static const std::string id = "PacketTransactor";
  return id;
}

void PacketTransactor::modify() {
  static int counter = 0;
  m_transactedString = formatText(L"%1%", counter++);
  m_history.push_back(m_transactedString);
}

std::wstring PacketTransactor::toString() const { return formatText(L"Transacted string: %1%", m_transactedString); }

void PacketTransactor::postStart() {
  Transaction* transaction = mgr()->currentTransaction();
  QV_CHECK(transaction->findPacket(PacketForTransactor::staticIdentifier()) == NULL,
           "pTxn->findPacket(PacketForTransactor::staticIdentifier()) == NULL");
  auto* packet = new PacketForTransactor(lastIndex());
  transaction->add(packet);
  QV_CHECK(transaction->findPacket(PacketForTransactor::staticIdentifier()) == packet,
           "pTxn->findPacket(PacketForTransactor::staticIdentifier()) == pPkt");
}

void PacketTransactor::preCommit() {
  PacketForTransactor* packet = findPacket(mgr()->currentTransaction());
  if (QV_CHECK(packet, "pPkt")) packet->endIndex(lastIndex());
}

void PacketTransactor::abort() {
  const PacketForTransactor* packet = findPacket(mgr()->currentTransaction());
  if (!QV_CHECK(packet, "pPkt")) return;
  // Drops the values added since the start but keeps the start value: a start index of 0 leaves 1
  // entry.
  m_history.resize(packet->startIndex() + 1);
  m_transactedString = m_history.back();
}

void PacketTransactor::preUndo() {
  const PacketForTransactor* packet = findPacket(mgr()->currentTransaction()->transactionToUndo());
  // The history isn't cut here, because redo still needs the entry at the end index.
  if (QV_CHECK(packet, "pPkt")) m_transactedString = m_history[packet->startIndex()];
}

void PacketTransactor::preRedo() {
  const PacketForTransactor* packet = findPacket(mgr()->currentTransaction()->transactionToRedo());
  if (QV_CHECK(packet, "pPkt")) m_transactedString = m_history[packet->endIndex()];
}

const std::string& PacketForTransactor::staticIdentifier() {
  static const std::string id = "PacketForTransactor";
  return id;
}

std::wstring PacketForTransactor::onToString() const {
  return formatText(L"Start Index: %1%, End Index: %2%", m_startIndex, m_endIndex);
}

TestTransactionContext& TestTransactionContext::instance() {
  static TestTransactionContext context;
  return context;
}

TestTransactionContext::~TestTransactionContext() {
  if (m_pTransactionMgr) m_pTransactionMgr->destroy();
}

void TestTransactionContext::transactionMgr(TransactionMgr* mgr) {
  // Only the pointers are replaced: whoever clears or replaces a manager has to destroy the
  // earlier one.
  m_pTransactionMgr = mgr;
  m_pPacketTransactor = mgr ? new PacketTransactor(mgr) : nullptr;
}
}
