#pragma once
// Which thread a document belongs to, with its history.
//
// A document belongs to the UI thread until another thread takes it. The owner may take it again, and the document goes
// back to the UI thread when it has been given back as often as it was taken. Code that reaches a document which may
// belong to another thread asks here, or through Occupation. An operation that finds documents by itself also keeps
// them for as long as it works on them (OwnedDocuments), since the application can't know that no thread may take them
// meanwhile.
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
  explicit Ownership(const Document*);  // null for a history without a document
  ~Ownership();
  Ownership(const Ownership&) = delete;
  Ownership& operator=(const Ownership&) = delete;

  // Whether the document belongs to the calling thread, or to the one for which that works.
  bool isMine() const { return m_owner == WorksFor::current(); }
  bool isAway() const { return m_owner != WorksFor::uiThread; }
  // True when another thread than the UI thread has it or waits for it.
  bool isHandedOver() const { return m_bHandedOver; }
  bool isWantedByOther() const {
    if (!isHandedOver()) return false;
    const std::uint32_t self = WorksFor::current();
    return self == WorksFor::uiThread || self != m_owner;
  }

  // Waits until the document's owner gives it back, and until nobody keeps it or a connected document. Throws instead
  // when the owner waits for this thread, perhaps through others.
  void take();
  bool takeIfMine();  // false when another thread owns it
  void giveBack();
  // Runs the function once the UI thread has the document: at once, or on the thread that gives the document back. By
  // then yet another thread may have taken it.
  void whenBack(std::function<void()> call);
  // Keeps the document for one operation of the UI thread, until letGo. This only counts and takes no lock, since there
  // are many such operations, and mostly no other thread wants the document. False when another thread wants it, and
  // when the caller is not the UI thread: then the document has to be taken.
  bool keep();
  void letGo();
  // Connects the two documents. When the calling thread doesn't own both, nothing is done and the result is false.
  bool connect(Ownership& other);

  // Called around a save or a copy, which reads the document. A thread that wants to take the document waits for the
  // end.
  void startReading();
  void endReading();
  // Whether a transaction is open. A thread waits for its end only if it takes the document along with another one.
  void setInTransaction(bool);
  bool isInTransaction() const { return m_bInTransaction; }  // for any thread

private:
  struct Connected {
    std::vector<Ownership*> all;
    int nTaken = 0;  // how often the owner has taken any of the connected documents
  };
  bool canTake(std::uint32_t thread) const;
  bool isWaitedForInTurn(std::uint32_t thread) const;
  void wait(std::unique_lock<std::mutex>&, std::uint32_t thread);
  void settle() const;
  void tellIfWanted() const;
  void setOwner(std::uint32_t thread);
  void countTaken(int times);

  const Document* const m_pDocument;  // the document may be closed already
  std::atomic<std::uint32_t> m_owner = WorksFor::uiThread;
  std::atomic<bool> m_bHandedOver = false, m_bInTransaction = false;
  std::atomic<unsigned> m_nKept = 0;
  // One lock for all documents guards the members below.
  std::shared_ptr<Connected> m_pConnected;  // this document and those connected with it
  unsigned m_nOthers = 0;                   // how often other threads than the UI thread have taken it or wait for it
  int m_nTaken = 0;                         // how often the owner has taken it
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
  // False, with an alert, when the document's owner waits for this thread.
  bool waitFor(const std::shared_ptr<Ownership>&);

private:
  struct Kept {
    std::shared_ptr<Ownership> document;  // the document itself may close meanwhile
    bool isTaken;                         // false when the document is only counted (see Ownership::keep)
  };
  boost::container::small_vector<Kept, 1> m_documents;
};
}
