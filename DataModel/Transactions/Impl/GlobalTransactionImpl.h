#pragma once
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Impl/HistoryStamp.h"

#include <atomic>
#include <set>

namespace Qv {
class OwnedDocuments;
class TransactionImpl;
class TransactionMgr;

// The documents may belong to several threads. Each looks only at the parts in its own, and may take them away; the
// list of all parts has a lock.
class GlobalTransactionImpl {
public:
  GlobalTransactionImpl(GlobalTransaction* facade, const std::wstring& userName, const std::wstring& cmdKey,
                        Change::EChangeType type)
      : m_pInterface(facade), m_userName(userName), m_cmdKey(cmdKey), m_type(type) {}

  void addDocument(Document* document) { m_documents.insert(document); }
  bool hasDocument(Document* document) const;
  void start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  void addDocumentTransaction(Transaction* transaction);
  void removeTransaction(Transaction* transaction);
  void removeDocument(Document* document) { m_documents.erase(document); }
  // Appends all parts, which the calling thread can then look at, since it keeps their documents. A refusal tells that
  // another thread owns one, or that one is gone for good.
  std::wstring refusalToOwn(std::vector<const Transaction*>& parts, OwnedDocuments&) const;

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
  bool isLikeOthers(const Transaction* transaction) const;    // open or committed as they are
  std::vector<Transaction*> ownParts(OwnedDocuments&) const;  // the others are left out
  std::vector<Transaction*> takeLostParts(OwnedDocuments&);   // the same; without them, the others are no step any more
  bool ownsAll(OwnedDocuments&) const;                        // else an alert tells why
  void clear(const wchar_t* lockName, void (TransactionImpl::*clearList)());
  bool endInside(void (TransactionMgr::*end)(bool)) const;  // false: a part is not open any more
  std::wstring nameAndCommand(const std::wstring& pattern) const;

  GlobalTransaction* m_pInterface;
  const std::wstring m_userName, m_cmdKey;
  const Change::EChangeType m_type;
  bool m_bCommitted = false;
  std::set<Document*> m_documents;           // not owned
  std::vector<Transaction*> m_transactions;  // the parts, each owned by its parent: all are open, or none is
  Historic<bool> m_bTorn = false;            // a part is gone while other threads had the rest
  mutable std::atomic<int> m_nInProcess = 0;
};
}
