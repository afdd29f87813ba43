#pragma once
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Impl/HistoryStamp.h"

#include <atomic>
#include <list>
#include <set>
#include <unordered_map>

namespace Qv {
class OwnedDocuments;
class TransactionImpl;
class TransactionMgr;

// The documents may belong to several threads. There is a lock for the list of all parts. Each thread looks only at the
// parts in its own documents, and may remove these from the list.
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
  // Appends all parts, and keeps their documents so that the calling thread can look at them. The result is empty, or
  // tells that another thread owns a document, or that a part is gone for good.
  std::wstring refusalToOwn(std::vector<const Transaction*>& parts, OwnedDocuments&) const;

  void commit(bool handOver);
  void abort(bool handOver);
  // EReplay starts a replay; eFollow continues one that another part has started.
  void replay(bool undoing, Occupation::EOperation);
  void clearDoneChanges();
  void clearUndoneChanges();
  void destroyTxns();

  bool isChanged() const;
  const std::wstring& userName() const { return m_userName; }
  const std::wstring& cmdKey() const { return m_cmdKey; }
  Change::EChangeType type() const { return m_type; }
  // Both are empty while an operation on all parts runs, since a part's text may ask for them again.
  std::wstring toString() const;
  std::wstring toDetailedString(unsigned level) const;

private:
  // The parts, in the order in which they were added. Each is found without a search, since thousands of documents may
  // share a step.
  class Parts {
  public:
    void add(Transaction* part) { m_places.emplace(part, m_parts.insert(m_parts.end(), part)); }
    void remove(const Transaction* part) {
      if (const auto place = m_places.extract(part)) m_parts.erase(place.mapped());
    }
    bool contains(const Transaction* part) const { return m_places.contains(part); }
    std::size_t size() const { return m_places.size(); }
    std::list<Transaction*>::const_iterator begin() const { return m_parts.begin(); }
    std::list<Transaction*>::const_iterator end() const { return m_parts.end(); }

  private:
    std::list<Transaction*> m_parts;
    std::unordered_map<const Transaction*, std::list<Transaction*>::const_iterator> m_places;
  };
  class Process;
  class Busy;
  bool hasPart(const Transaction* transaction) const;
  std::vector<Transaction*> parts() const { return {m_transactions.begin(), m_transactions.end()}; }
  bool isLikeOthers(const Transaction* transaction) const;    // whether it is open or committed like the other parts
  std::vector<Transaction*> ownParts(OwnedDocuments&) const;  // the parts whose documents the calling thread owns
  // Removes and returns the calling thread's parts, which are about to be destroyed. When other threads have the rest,
  // nobody can undo or redo the step any more.
  std::vector<Transaction*> takeLostParts(OwnedDocuments&);
  bool ownsAll(OwnedDocuments&) const;  // false, with an alert, when another thread owns a part
  void clear(const wchar_t* lockName, void (TransactionImpl::*clearList)());
  bool endInside(void (TransactionMgr::*end)(bool)) const;  // false when a part is not open any more
  std::wstring nameAndCommand(const std::wstring& pattern) const;

  GlobalTransaction* m_pInterface;
  const std::wstring m_userName, m_cmdKey;
  const Change::EChangeType m_type;
  bool m_bCommitted = false;
  std::set<Document*> m_documents;  // not owned
  Parts m_transactions;             // owned by their parents; all parts are open, or none is
  Historic<bool> m_bTorn = false;   // true when a part was lost while other threads had the rest
  mutable std::atomic<int> m_nInProcess = 0;
};
}
