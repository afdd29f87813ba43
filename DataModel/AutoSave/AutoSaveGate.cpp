/*
 * Keeps a backup that reads documents apart from the threads that want to use them. One
 * process-wide Loan goes from eNone to eReading in lend(), to eRead in endReading(), then through
 * eReturning back to eNone in takeBack(). stopBackupOf() asks a running backup to stop, waits for
 * the end of its reading and then has the documents taken back. The loan's mutex is released while
 * the callback and the event receivers run.
 */
#include "DataModel/AutoSave/AutoSaveGate.h"

#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Objects/Operations.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

namespace Qv {
namespace {
struct Loan {
  enum EState { eNone, eReading, eRead, eReturning };

  // Null asks whether anything is lent. The binary search relies on the order that lend() has
  // made.
  bool holds(const Document* document) const {
    return state != eNone && (!document || std::ranges::binary_search(documents, document));
  }

  std::mutex mutex;  // guards the members below
  std::condition_variable changed;
  EState state = eNone;
  // When this is false, a thread that comes to the gate waits until the backup has read its documents.
  bool isStoppable = true;
  unsigned number = 0;  // the number of this loan
  std::wstring subjectName;
  std::vector<const Document*> documents;  // sorted
  std::function<void()> giveBack;
  // Two threads may wait for the same document, and each removes just its own entry.
  std::multiset<const Document*> waitedFor;
  bool isUIThreadWaiting = false;
};

Loan& theLoan() {
  static Loan& loan = *new Loan;
  return loan;
}

constinit thread_local bool t_isBackupThread = false;

void waitForEndOfReading(const Document* document, unsigned numberOfLoan) {
  Loan& loan = theLoan();
  const bool isUIThread = OS::platformIsUIThread();
  std::unique_lock lock(loan.mutex);
  const auto waiting = loan.waitedFor.insert(document);
  if (isUIThread) loan.isUIThreadWaiting = true;
  // The number ends the wait even if the next loan begins before this thread wakes: a waiter for
  // loan 7 that finds loan 8 being read returns, since 8 != 7.
  loan.changed.wait(lock, [&] { return loan.state != Loan::eReading || loan.number != numberOfLoan; });
  if (isUIThread) loan.isUIThreadWaiting = false;
  loan.waitedFor.erase(waiting);
}

// Tells the application that the user has to wait for a document, and later that the wait is over.
class CancelEvents {
public:
  explicit CancelEvents(Document* document) : m_pDocument(document), m_busy(document->impl()) {
    runLogged("A receiver of a cancelled backup", [&] {
      DocumentEvent inProgress(document, Event::eNone);
      DocumentEventSource::get()->fireDocumentAutoSaveInProgress(&inProgress);
      AutoSaveStatusEvent started(document, Event::eNone);
      AutoSaveEventSource::get()->fireAutoSaveCancelStarted(&started);
    });
  }
  ~CancelEvents() {
    runLogged("A receiver of a cancelled backup", [&] {
      AutoSaveStatusEvent finished(m_pDocument, Event::eNone);
      AutoSaveEventSource::get()->fireAutoSaveCancelFinished(&finished);
    });
  }

private:
  Document* const m_pDocument;
  const DocumentImpl::Busy m_busy;
};
}

AutoSaveGate::BackupThread::BackupThread(bool is)
    : m_bWas(t_isBackupThread), m_worksFor(is ? WorksFor::uiThread : WorksFor::current()) {
  t_isBackupThread = m_bWas || is;
}
AutoSaveGate::BackupThread::~BackupThread() { t_isBackupThread = m_bWas; }
bool AutoSaveGate::isBackupThread() { return t_isBackupThread; }

bool AutoSaveGate::isWaitedFor(const Document* document) {
  const std::lock_guard lock(theLoan().mutex);
  return theLoan().waitedFor.contains(document);
}

bool AutoSaveGate::isUIThreadWaiting() {
  const std::lock_guard lock(theLoan().mutex);
  return theLoan().isUIThreadWaiting;
}

void AutoSaveGate::lend(const Document* subject, std::vector<const Document*> documents, bool isStoppable) {
  Loan& loan = theLoan();
  std::ranges::sort(documents);
  std::wstring name = subject->displayName();
  const std::lock_guard lock(loan.mutex);
  QV_CHECK(loan.state == Loan::eNone);
  loan.state = Loan::eReading;
  loan.isStoppable = isStoppable;
  ++loan.number;
  loan.subjectName = std::move(name);
  loan.documents = std::move(documents);
  s_bLent = true;
}

void AutoSaveGate::endReading(std::function<void()> giveBack) {
  Loan& loan = theLoan();
  const std::lock_guard lock(loan.mutex);
  loan.state = Loan::eRead;
  loan.giveBack = std::move(giveBack);
  loan.changed.notify_all();
}

void AutoSaveGate::takeBack() {
  if (!isAnythingLent()) return;
  Loan& loan = theLoan();
  std::unique_lock lock(loan.mutex);
  // Another thread may be giving the documents back, and the caller may go on only after that.
  // During eReading there is nothing to give back yet, so the call returns.
  loan.changed.wait(lock, [&] { return loan.state != Loan::eReturning; });
  if (loan.state != Loan::eRead) return;
  loan.state = Loan::eReturning;
  lock.unlock();
  {
    // The callback may come to the gate again. As a backup thread it passes stopBackupOf() at
    // once; otherwise it would wait for the end of eReturning, which this very thread has to bring
    // about.
    const BackupThread backupThread;
    if (const std::function<void()> giveBack = std::exchange(loan.giveBack, {})) runLogged("Ending a backup", giveBack);
  }
  lock.lock();
  loan.state = Loan::eNone;
  // If this stayed set, stopBackupOf() would not cancel the next loan, since its exchange() would
  // return true.
  s_bCancelling = false;
  s_bLent = false;
  loan.changed.notify_all();
}

// The loop is needed because a receiver of the cancel events may deliver delayed events, and these may lend the
// document to the next backup.
void AutoSaveGate::stopBackupOf(const Document* document) {
  if (t_isBackupThread) return;
  Loan& loan = theLoan();
  for (std::unique_lock lock(loan.mutex); loan.holds(document); lock.lock()) {
    const unsigned number = loan.number;
    // The exchange comes last, so an unstoppable backup isn't asked to stop, and of several
    // callers just the first logs and sends the events.
    const bool stopsReading = loan.state == Loan::eReading && loan.isStoppable && !s_bCancelling.exchange(true);
    const std::wstring name = loan.subjectName;
    lock.unlock();
    std::optional<CancelEvents> events;
    if (stopsReading) AppLogMgr::appLog(AppLogMgr::eTrace, L"Canceling autosave of " + name);
    if (stopsReading && document && OS::platformIsUIThread()) events.emplace(const_cast<Document*>(document));
    // If the reading has ended already, this returns at once. The events object lives until the
    // end of the pass, so the finish is announced after takeBack().
    waitForEndOfReading(document, number);
    takeBack();
  }
}
}
