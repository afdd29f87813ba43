#pragma once
// Keeps changes away from documents that a backup is reading.
//
// A backup begins only while the UI thread stands still in the delivery of delayed events. During that time, the
// auto-save thread borrows the document and all documents that it references. Then it reads their entities while the UI
// thread goes on. So before code writes anything that a backup reads, and before it takes any lock, it calls pass().
// That stops the reading and takes the documents back. The backup's file is written after the documents were given
// back. Nothing but a close waits for that.
//
// Code that knows which documents it changes calls pass() for these alone. Opening, loading, saving and closing affect
// further documents, so they stop any backup. A program may do such things all the time. So when the backups of a
// document were stopped three times in a row, the next one reads it while the UI thread stands still, and pass() waits
// for the end of the reading.
//
// While it reads, the auto-save thread waits for no other thread, so a deadlock is impossible. The application's save
// hooks and receivers that run on it must not wait for another thread either.
#include "Platform/Base/WorksFor.h"

#include <atomic>
#include <functional>
#include <vector>

namespace Qv {
class Document;

class AutoSaveGate {
public:
  // Returns when no backup reads the document any more; with null, when no backup reads any document. As long as
  // nothing is lent, this costs one atomic read. On the UI thread it may fire the cancel events. It never throws.
  static void pass(const Document* document) {
    if (isAnythingLent()) [[unlikely]]
      stopBackupOf(document);
  }
  // While this is true, a function that only reads a document must not cache what it finds.
  static bool isAnythingLent() { return s_bLent.load(std::memory_order_acquire); }
  // Whether the running backup has to stop. It asks this between two entities, or between two pieces of a blob.
  static bool isCancelling() { return s_bCancelling.load(std::memory_order_relaxed); }
  // Whether a thread is waiting in pass() with this argument, which may be null.
  static bool isWaitedFor(const Document* document);
  static bool isUIThreadWaiting();

  // While a BackupThread object lives, the calling thread works for the backup. pass() doesn't stop it, its changes
  // don't mark anything for the next backup, and it may do what the UI thread may, whose documents it has borrowed. A
  // worker gets as `is` what isBackupThread() returns on the thread that starts it.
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

  // The three steps of a loan. `documents` includes `subject`. `giveBack` runs once, on the thread that takes the
  // documents back. takeBack() does nothing while the documents are being read.
  static void lend(const Document* subject, std::vector<const Document*> documents, bool isStoppable = true);
  static void endReading(std::function<void()> giveBack);
  static void takeBack();

private:
  static void stopBackupOf(const Document* document);

  static inline constinit std::atomic<bool> s_bLent = false;
  static inline constinit std::atomic<bool> s_bCancelling = false;
};
}
