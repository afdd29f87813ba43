#include "DataModel/Transactions/Impl/Ownership.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Events/Delivery.h"

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <map>
#include <utility>

namespace Qv {
namespace {
constinit std::mutex takes;
std::condition_variable& givenBack() {
  static auto& condition = *new std::condition_variable;
  return condition;
}
// The document for which each waiting thread waits. Guarded by the mutex above.
std::map<std::uint32_t, const Ownership*>& waits() {
  static auto& all = *new std::map<std::uint32_t, const Ownership*>;
  return all;
}
// Wakes the waiting threads. Call it with the mutex held. It costs nothing when nobody waits, which is usual.
void tellWaiting() {
  if (!waits().empty()) givenBack().notify_all();
}
}

Ownership::Ownership(const Document* document)
    : m_pDocument(document), m_pConnected(std::make_shared<Connected>(Connected{{this}})) {}

Ownership::~Ownership() {
  const std::lock_guard lock(takes);
  std::erase(m_pConnected->all, this);
  countTaken(-m_nTaken);
  settle();
  tellWaiting();
}

void Ownership::setOwner(std::uint32_t thread) {
  if (m_owner.exchange(thread) != thread) HistoryStamp::change();
}

void Ownership::countTaken(int times) {
  m_nTaken += times;
  m_pConnected->nTaken += times;
}

// Gives the connected documents the same owner and flag again, after a change of one.
void Ownership::settle() const {
  const bool isHandedOver =
      std::ranges::any_of(m_pConnected->all, [](const Ownership* one) { return one->m_nOthers != 0; });
  for (Ownership* const one : m_pConnected->all) {
    if (m_pConnected->nTaken == 0) one->setOwner(WorksFor::uiThread);
    one->m_bHandedOver = isHandedOver;
  }
}

// Whether the thread can take the document now. While a save reads the document, only a thread inside an event of that
// save can, since the save waits for it.
bool Ownership::canTake(std::uint32_t thread) const {
  if (m_pConnected->nTaken != 0) return m_owner == thread;
  if (std::ranges::any_of(m_pConnected->all, [](const Ownership* one) { return one->m_nKept != 0; }))
    return thread == WorksFor::uiThread;
  return thread == WorksFor::uiThread || std::ranges::none_of(m_pConnected->all, [this](const Ownership* one) {
           return (one->m_nReading != 0 && !Delivery::concerns(one->m_pDocument)) ||
                  (one != this && one->m_bInTransaction);
         });
}

// Whether the document's owner waits, perhaps through other threads, for a document that this thread has.
bool Ownership::isWaitedForInTurn(std::uint32_t thread) const {
  const Ownership* wanted = this;
  while (wanted->m_owner != thread) {
    const auto next = waits().find(wanted->m_owner);
    if (next == waits().end() || next->second->canTake(next->first)) return false;
    wanted = next->second;
  }
  return true;
}

void Ownership::wait(std::unique_lock<std::mutex>& lock, std::uint32_t thread) {
  if (canTake(thread)) return;
  if (isWaitedForInTurn(thread)) {
    if (thread != WorksFor::uiThread) --m_nOthers;
    settle();
    throw Exception(L"Threads wait for each other's documents. This one has to give back what it has.");
  }
  waits()[thread] = this;
  givenBack().wait(lock, [&] { return canTake(thread); });
  waits().erase(thread);
}

// Notes first that this thread wants the documents, and then passes the gate. So a backup that begins at this moment
// sees the note, or is stopped at the gate. A backup of a document that is connected later is stopped by the first
// change there.
void Ownership::take() {
  const std::uint32_t self = WorksFor::current();
  std::unique_lock lock(takes);
  if (self != WorksFor::uiThread) {
    ++m_nOthers;
    settle();
  }
  std::vector<const Document*> wanted;
  if (AutoSaveGate::isAnythingLent())
    for (const Ownership* const one : m_pConnected->all)
      if (one->m_pDocument) wanted.push_back(one->m_pDocument);
  lock.unlock();
  for (const Document* const document : wanted) AutoSaveGate::pass(document);
  lock.lock();
  wait(lock, self);
  countTaken(1);
  for (Ownership* const one : m_pConnected->all) one->setOwner(self);
}

bool Ownership::takeIfMine() {
  const std::lock_guard lock(takes);
  if (!isMine()) return false;
  if (m_owner != WorksFor::uiThread) ++m_nOthers;
  countTaken(1);
  return true;
}

void Ownership::giveBack() {
  std::unique_lock lock(takes);
  if (m_nTaken == 0) {
    lock.unlock();
    QV_ALERT("A document was given back that nobody has taken");
    return;
  }
  countTaken(-1);
  std::vector<std::function<void()>> calls;
  if (isAway()) {
    --m_nOthers;
    if (m_pConnected->nTaken == 0) {
      settle();
      for (Ownership* const one : m_pConnected->all)
        std::ranges::move(std::exchange(one->m_whenBack, {}), std::back_inserter(calls));
    }
  }
  tellWaiting();
  lock.unlock();
  // Exceptions become alerts: destructors give documents back, too, and all of the calls have to run.
  for (const std::function<void()>& call : calls) catchAndAlert([&] { call(); });
}

void Ownership::whenBack(std::function<void()> call) {
  {
    const std::lock_guard lock(takes);
    if (isAway()) return m_whenBack.push_back(std::move(call));
  }
  call();
}

// Counts first, and then looks whether another thread wants the document. The other thread notes its wish first, and
// then looks at the count. So at least one of the two sees the other, without a lock.
bool Ownership::keep() {
  if (WorksFor::current() != WorksFor::uiThread) return false;
  ++m_nKept;
  if (!m_bHandedOver) return true;
  letGo();
  return false;
}

void Ownership::letGo() {
  --m_nKept;
  tellIfWanted();
}

void Ownership::tellIfWanted() const {
  if (!m_bHandedOver) return;
  const std::lock_guard lock(takes);
  tellWaiting();
}

bool Ownership::connect(Ownership& other) {
  const std::lock_guard lock(takes);
  if (m_pConnected == other.m_pConnected) return true;
  if (!isMine() || !other.isMine()) return false;
  const std::shared_ptr<Connected> others = other.m_pConnected;
  for (Ownership* const one : others->all) one->m_pConnected = m_pConnected;
  m_pConnected->all.insert(m_pConnected->all.end(), others->all.begin(), others->all.end());
  m_pConnected->nTaken += others->nTaken;
  settle();
  return true;
}

void Ownership::startReading() {
  const std::lock_guard lock(takes);
  ++m_nReading;
}

void Ownership::endReading() {
  const std::lock_guard lock(takes);
  --m_nReading;
  tellWaiting();
}

void Ownership::setInTransaction(bool is) {
  m_bInTransaction = is;
  if (!is) tellIfWanted();
}

OwnedDocuments::~OwnedDocuments() {
  for (const Kept& kept : m_documents)
    if (kept.isTaken)
      kept.document->giveBack();
    else
      kept.document->letGo();
}

bool OwnedDocuments::add(const TransactionMgr* history) { return add(history->impl()->ownership()); }

bool OwnedDocuments::add(const std::shared_ptr<Ownership>& ownership) {
  if (!ownership->isMine()) return false;
  const bool isCounted = ownership->keep();
  if (!isCounted && !ownership->takeIfMine()) return false;
  m_documents.push_back({ownership, !isCounted});
  return true;
}

bool OwnedDocuments::waitFor(const std::shared_ptr<Ownership>& ownership) {
  bool isTaken = false;
  catchAndAlert([&] {
    ownership->take();
    isTaken = true;
  });
  if (isTaken) m_documents.push_back({ownership, /*isTaken*/ true});
  return isTaken;
}
}
