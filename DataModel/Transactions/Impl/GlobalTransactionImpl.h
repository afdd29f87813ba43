#pragma once
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/GlobalTransaction.h"

#include <set>

namespace Qv {
class TransactionImpl;
class TransactionMgr;

class GlobalTransactionImpl {
public:
  GlobalTransactionImpl(GlobalTransaction* facade, const std::wstring& userName, const std::wstring& cmdKey,
                        Change::EChangeType type)
      : m_pInterface(facade), m_userName(userName), m_cmdKey(cmdKey), m_type(type) {}

  void addDocument(Document* document) { m_documents.insert(document); }
  bool hasDocument(Document* document) const;
  void start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  void addDocumentTransaction(Transaction* transaction);
  void removeTransaction(Transaction* transaction) { std::erase(m_transactions, transaction); }
  void removeDocument(Document* document) { m_documents.erase(document); }
  const std::vector<Transaction*>& parts() const { return m_transactions; }

  void commit(bool handOver);
  void abort(bool handOver);
  void replay(bool undoing, Occupation::EOperation);  // that of a replay which begins, or takes these documents along
  void clearDoneChanges();
  void clearUndoneChanges();
  void destroyTxns();

  bool isChanged() const;
  const std::wstring& userName() const { return m_userName; }
  const std::wstring& cmdKey() const { return m_cmdKey; }
  Change::EChangeType type() const { return m_type; }
  // Both empty while a part asks in turn.
  std::wstring toString() const;
  std::wstring toDetailedString(unsigned level) const;

private:
  class Process;
  class Busy;
  bool hasPart(const Transaction* transaction) const;
  std::vector<Transaction*> newestFirst() const { return {m_transactions.rbegin(), m_transactions.rend()}; }
  void clear(const wchar_t* lockName, void (TransactionImpl::*clearList)());
  bool endInside(void (TransactionMgr::*end)(bool)) const;  // false: a part is not open any more
  std::set<Document*> documentsOfParts() const;
  std::wstring nameAndCommand(const std::wstring& pattern) const;

  GlobalTransaction* m_pInterface;
  const std::wstring m_userName, m_cmdKey;
  const Change::EChangeType m_type;
  bool m_bCommitted = false;
  std::set<Document*> m_documents;           // not owned
  std::vector<Transaction*> m_transactions;  // the parts, each owned by its parent: all are open, or none is
  mutable bool m_bInProcess = false;
};
}
