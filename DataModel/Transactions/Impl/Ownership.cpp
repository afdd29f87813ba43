#include "DataModel/Transactions/Impl/Ownership.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"

#include <condition_variable>
#include <mutex>

namespace Qv {
namespace {
constinit std::mutex takes;
std::condition_variable& givenBack() {
  static auto& condition = *new std::condition_variable;
  return condition;
}
}

bool Ownership::canTake(std::uint32_t thread, const TransactionMgr* history) const {
  if (m_nTaken != 0) return m_owner == thread;
  return thread == WorksFor::uiThread || Occupation::refusal(Occupation::eHandOver, history).empty();
}

// In this order: a backup that begins meanwhile sees that a thread wants the document, or is seen at the gate.
void Ownership::take(const TransactionMgr* history) {
  const std::uint32_t self = WorksFor::current();
  if (self != WorksFor::uiThread) ++m_nOthers;
  AutoSaveGate::pass(history->document());
  std::unique_lock lock(takes);
  givenBack().wait(lock, [&] { return canTake(self, history); });
  if (m_owner.exchange(self) != self) HistoryStamp::change();
  ++m_nTaken;
}

bool Ownership::takeIfMine() {
  const std::lock_guard lock(takes);
  if (!isMine()) return false;
  if (m_owner != WorksFor::uiThread) ++m_nOthers;
  ++m_nTaken;
  return true;
}

bool Ownership::giveBack() {
  bool wasTaken = false, isReturned = false;
  {
    const std::lock_guard lock(takes);
    wasTaken = m_nTaken != 0;
    const bool isOthers = m_owner != WorksFor::uiThread;
    if (wasTaken) isReturned = --m_nTaken == 0 && isOthers;
    if (isReturned) m_owner = WorksFor::uiThread;
    if (isReturned) HistoryStamp::change();
    if (wasTaken && isOthers) --m_nOthers;
  }
  givenBack().notify_all();
  return QV_CHECK(wasTaken) && isReturned;
}

void Ownership::betweenTakes(const std::function<void()>& change) {
  {
    const std::lock_guard lock(takes);
    change();
  }
  givenBack().notify_all();
}

OwnedDocuments::~OwnedDocuments() {
  for (const std::shared_ptr<Ownership>& document : m_documents) document->giveBack();
}

bool OwnedDocuments::add(const TransactionMgr* history) {
  const std::shared_ptr<Ownership>& ownership = history->impl()->ownership();
  if (!ownership->takeIfMine()) return false;
  m_documents.push_back(ownership);
  return true;
}
}
