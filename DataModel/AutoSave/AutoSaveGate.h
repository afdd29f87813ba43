#pragma once
// Keeps changes and backups apart.
//
// A backup begins only while the UI thread stands still in the delivery of delayed events. There the auto-save thread
// borrows the document and all that it references, and then reads their entities while the UI thread goes on. So
// whoever is about to write anything that a backup reads passes the gate first, before the first write and before
// taking any lock. The gate stops the reading and takes the documents back. The file is written after the loan, and
// nobody waits for that but a close.
//
// Whoever knows which documents he writes to passes the gate for these alone. Opening, loading, saving and closing
// reach others, and stop any backup. A program may do this all the time. So a document whose backup was stopped three
// times in a row is read while the UI thread stands still, and the others wait at the gate for the end of the reading.
//
// While it reads, the auto-save thread waits for no other thread, which rules out a deadlock. The application's save
// hooks and receivers that run there must not wait for one either.
#include "Platform/Base/WorksFor.h"

#include <atomic>
#include <functional>
#include <vector>

namespace Qv {
class Document;

class AutoSaveGate {
public:
  // Returns when no backup reads the document, or any document for null. While nothing is lent this is one atomic
  // read. On the UI thread it may fire the cancel events; it never throws.
  static void pass(const Document* document) {
    if (isAnythingLent()) [[unlikely]]
      stopBackupOf(document);
  }
  // While this is true, a function that only looks must not store what it finds.
  static bool isAnythingLent() { return s_bLent.load(std::memory_order_acquire); }
  // Whether the running backup is to stop. Its writers ask between two entities or two pieces of a blob.
  static bool isCancelling() { return s_bCancelling.load(std::memory_order_relaxed); }
  // Whether a thread waits at the gate for this document; null asks for one that waits for any.
  static bool isWaitedFor(const Document* document);
  static bool isUIThreadWaiting();

  // For its lifetime the calling thread works for the backup: it passes the gate freely, what it changes marks nothing
  // for another backup, and it stands in for the UI thread, whose documents it has borrowed. A worker passes as `is`
  // what isBackupThread() answers on the thread that starts it.
  class BackupThread {
  public:
    explicit BackupThread(bool is = true);
    ~BackupThread();
    BackupThread(const BackupThread&) = delete;
    BackupThread& operator=(const BackupThread&) = delete;

  private:
    const bool m_bWas;
    const WorksFor m_worksFor;
  };
  static bool isBackupThread();

  // The three moments of a loan. `documents` holds `subject` too. `giveBack` runs once, on the thread that takes the
  // documents back. takeBack() does nothing while they are being read.
  static void lend(const Document* subject, std::vector<const Document*> documents, bool isStoppable = true);
  static void endReading(std::function<void()> giveBack);
  static void takeBack();

private:
  static void stopBackupOf(const Document* document);

  static inline constinit std::atomic<bool> s_bLent = false;
  static inline constinit std::atomic<bool> s_bCancelling = false;
};
}
