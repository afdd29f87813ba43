#pragma once
// Which thread a document belongs to, with its history.
//
// That is the UI thread until another one takes it. The owner may take it again, and it goes back to the UI thread when
// it has been given back as often as it was taken. Whoever reaches a document that may be another thread's asks here,
// or through Occupation. An operation that finds documents by itself also keeps them for as long as it works on them
// (OwnedDocuments), since the application can't know that no thread may take them meanwhile.
//
// The end of an entity changes those that it observes and those that observe it. So documents are connected from the
// first time on that an entity of one observes one of the other, until one of them closes, and connected documents have
// the same owner: whoever takes one takes all.
#include "Platform/Base/WorksFor.h"

#include <atomic>
#include <boost/container/small_vector.hpp>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace Qv {
class Document;
class TransactionMgr;

class Ownership {
public:
  explicit Ownership(const Document*);  // null: of a history without a document
  ~Ownership();
  Ownership(const Ownership&) = delete;
  Ownership& operator=(const Ownership&) = delete;

  // For the calling thread, or the one it works for.
  bool isMine() const { return m_owner == WorksFor::current(); }
  bool isAway() const { return m_owner != WorksFor::uiThread; }
  bool isHandedOver() const { return m_bHandedOver; }  // to another one than the UI thread, now or soon
  bool isWantedByOther() const {
    if (!isHandedOver()) return false;
    const std::uint32_t self = WorksFor::current();
    return self == WorksFor::uiThread || self != m_owner;
  }

  // Waits for its owner, and for whoever keeps it or a connected document. Throws instead when the owner waits for this
  // thread, perhaps through others.
  void take();
  bool takeIfMine();  // false when another thread owns it
  void giveBack();
  // Calls it once the UI thread has the document: at once, or on the thread that gives it back. Another one may have
  // taken it again by then.
  void whenBack(std::function<void()> call);
  // Keeps the document for one operation of the UI thread until letGo. That only counts and takes no lock, since there
  // are many such operations and mostly no other thread wants the document. False when one does, or on another thread:
  // then the document has to be taken.
  bool keep();
  void letGo();
  // False, and nothing is done, when the calling thread doesn't own both.
  bool connect(Ownership& other);

  // Called around a save or a copy, which reads the document: a thread that takes it waits for the end.
  void startReading();
  void endReading();
  // Whether a transaction is open. Only a thread that takes the document along with another one waits for its end.
  void setInTransaction(bool);
  bool isInTransaction() const { return m_bInTransaction; }  // for any thread

private:
  struct Connected {
    std::vector<Ownership*> all;
    int nTaken = 0;  // the sum of theirs
  };
  bool canTake(std::uint32_t thread) const;
  bool isWaitedForInTurn(std::uint32_t thread) const;
  void wait(std::unique_lock<std::mutex>&, std::uint32_t thread);
  void settle() const;
  void tellIfWanted() const;
  void setOwner(std::uint32_t thread);
  void countTaken(int times);

  const Document* const m_pDocument;  // may be gone already
  std::atomic<std::uint32_t> m_owner = WorksFor::uiThread;
  std::atomic<bool> m_bHandedOver = false, m_bInTransaction = false;
  std::atomic<unsigned> m_nKept = 0;
  // One lock for all documents guards the rest.
  std::shared_ptr<Connected> m_pConnected;  // with this one
  unsigned m_nOthers = 0;                   // times that others than the UI thread have taken it, or wait to
  int m_nTaken = 0;                         // by the owner
  unsigned m_nReading = 0;
  std::vector<std::function<void()>> m_whenBack;
};

// The documents that the calling thread keeps until the end of the scope.
class OwnedDocuments {
public:
  OwnedDocuments() = default;
  ~OwnedDocuments();
  OwnedDocuments(const OwnedDocuments&) = delete;
  OwnedDocuments& operator=(const OwnedDocuments&) = delete;
  bool add(const TransactionMgr*);  // false when another thread owns it
  bool add(const std::shared_ptr<Ownership>&);
  bool waitFor(const std::shared_ptr<Ownership>&);  // false, with an alert: its owner waits for this thread

private:
  struct Kept {
    std::shared_ptr<Ownership> document;  // which may close meanwhile
    bool isTaken;                         // and not only counted
  };
  boost::container::small_vector<Kept, 1> m_documents;
};
}
