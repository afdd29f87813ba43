#pragma once
// A transactor that keeps its undo state in packets: a text, and the history of all values it has had.
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/TransactionPacket.h"

#include <vector>

namespace Qv {
class Transaction;

class PacketTransactor : public ITransactor {
public:
  explicit PacketTransactor(TransactionMgr* mgr);
  const std::string& identifier() const override;
  void preStart() override {}
  void postStart() override;
  void preCommit() override;
  void postCommit() override {}
  void preAbort() override {}
  void abort() override;
  void postAbort() override {}
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override;
  void undo() override {}
  void postUndo() override {}
  void preRedo() override;
  void redo() override {}
  void postRedo() override {}

  void modify();  // sets a value that the text has never had
  const std::wstring& transactedString() const { return m_transactedString; }
  std::wstring toString() const;

private:
  int lastIndex() const { return static_cast<int>(m_history.size()) - 1; }

  std::wstring m_transactedString = L"0";
  std::vector<std::wstring> m_history;  // only an abort shortens it
};

class PacketForTransactor : public TransactionPacket {
public:
  explicit PacketForTransactor(int startIndex) : TransactionPacket(nullptr), m_startIndex(startIndex) {}
  static const std::string& staticIdentifier();
  const std::string& identifier() const override { return staticIdentifier(); }
  int startIndex() const { return m_startIndex; }  // the index in the history when the transaction started
  int endIndex() const { return m_endIndex; }      // the index when the transaction was committed; -1 until then
  void endIndex(int index) { m_endIndex = index; }

private:
  std::wstring onToString() const override;

  int m_startIndex;
  int m_endIndex = -1;
};

// The manager and the transactors that the TestTransaction commands use.
class TestTransactionContext {
public:
  static TestTransactionContext& instance();
  ~TestTransactionContext();
  TransactionMgr* transactionMgr() const { return m_pTransactionMgr; }
  PacketTransactor* packetTransactor() const { return m_pPacketTransactor; }
  void transactionMgr(TransactionMgr* mgr);  // makes a packet transactor on it

private:
  TransactionMgr* m_pTransactionMgr = nullptr;
  PacketTransactor* m_pPacketTransactor = nullptr;
};
}
