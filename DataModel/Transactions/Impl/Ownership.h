#pragma once
// Which thread a document belongs to, with its history.
//
// That is the UI thread until another one takes it. The owner may take it again, and it goes back to the UI thread when
// it has been given back as often. Whoever reaches a document that may be another thread's asks here, or through
// Occupation. An operation that finds documents by itself also keeps them for as long as it works on them
// (OwnedDocuments), since the application can't know that no thread may take them meanwhile.
#include "Platform/Base/WorksFor.h"

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

namespace Qv {
class TransactionMgr;

class Ownership {
public:
  // For the calling thread, or the one it works for.
  bool isMine() const { return m_owner == WorksFor::current(); }
  bool isHandedOver() const { return m_nOthers != 0; }  // to another one than the UI thread, now or soon
  bool isWantedByOther() const {
    if (!isHandedOver()) return false;
    const std::uint32_t self = WorksFor::current();
    return self == WorksFor::uiThread || self != m_owner;
  }

  void take(const TransactionMgr*);  // waits for its owner, and for saves and copies that read the document
  bool takeIfMine();                 // false when another thread owns it
  bool giveBack();                   // true when the UI thread has it back from another one

  // Changes what a thread that takes a document waits for. It sees the change, or has taken the document before.
  static void betweenTakes(const std::function<void()>& change);

private:
  bool canTake(std::uint32_t thread, const TransactionMgr*) const;

  std::atomic<std::uint32_t> m_owner = WorksFor::uiThread;
  std::atomic<unsigned> m_nOthers = 0;  // times that others than the UI thread have taken it, or wait to
  unsigned m_nTaken = 0;                // by the owner
};

// The documents that the calling thread keeps until the end of the scope.
class OwnedDocuments {
public:
  OwnedDocuments() = default;
  ~OwnedDocuments();
  OwnedDocuments(const OwnedDocuments&) = delete;
  OwnedDocuments& operator=(const OwnedDocuments&) = delete;
  bool add(const TransactionMgr*);  // false when another thread owns it

private:
  std::vector<std::shared_ptr<Ownership>> m_documents;  // which may close meanwhile
};
}
