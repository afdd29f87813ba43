#pragma once
// Who keeps a document open, and who shows it.
//
// A document is kept open by references, by documents that hold it for an undo, and by the application's locks. If a
// close is asked for meanwhile, it waits until the last of these has ended.
//
// The references that an undo may bring back hold their documents open, and show them as they were. For everybody else
// a document that only an undo needs has closed: `isShown` returns false. Such a document steps aside when its files
// have changed and somebody wants to open them, or when the application closes it with unsaved changes. From then on
// nobody finds it by its path, and no save writes it.
#include "DataModel/MemberSet/ScopedLock.h"

#include <atomic>
#include <set>
#include <vector>

namespace Qv {
class Document;

class DocumentUse {
public:
  explicit DocumentUse(Document* document) : m_pDocument(document) {}

  // Locks. Any thread may take and release one.
  void addLock() { ++m_nLockCount; }
  // With `closing`, the document is to close once no lock is left. Without `atOnce`, a close that has waited for this
  // last lock comes with the application's next tasks.
  void releaseLock(bool closing, bool atOnce = true);
  unsigned lockCount() const { return m_nLockCount; }
  void addOwnLock();  // the application's locks are counted separately, too
  void releaseOwnLock(bool closing);
  bool holdBackClose();  // called by a close; true when a lock holds the close back until the last release
  bool close();          // also closes the documents that lose their last lock by this
  void cancelClose();    // called when somebody opens the document, so that it doesn't close with the next tasks
  // Closes the documents that nothing else locks, beginning with the last. No other document closes because it loses
  // its last lock here.
  static void closeOnly(const std::vector<Document*>&);
  bool spares(const Document* used) const;  // true when `used` stays open although this document lets go of it

  // ---- Windows ----
  bool isShown() const;  // true when the application has opened the document, or a document that shows it
  void enterWindow();    // called when an open has found the document
  void leaveWindow() { m_bInWindow = false; }
  bool isInWindow() const { return m_bInWindow; }
  unsigned ownLocks() const { return m_nOwnLocks; }  // the number of the application's locks
  // Called when the application closes the document; true when only an undo needs it from now on.
  bool leaveToHistory();
  // True when only an undo needs the document, and it or a document below it differs from its file.
  bool isOutdated() const;
  void stepAside();
  void comeBack() { m_bSteppedAside = false; }  // called when the document gets a path of its own
  bool hasSteppedAside() const { return m_bSteppedAside; }

  // The documents that this one holds open until it has closed, since an undo may bring back references to them.
  void holdOpen(Document*);
  std::vector<const Document*> heldDocuments() const;
  bool holds(const Document*) const;
  bool isHeld() const { return m_nHolders != 0; }
  void releaseHeldDocuments();
  // Call this when `user` gets a reference to this document. Then no undo can bring back references from here, or from
  // below, to documents that lead to the user, since they would close a cycle. So the holds on such documents end.
  // Otherwise, the documents could never close.
  void endHoldsOn(const Document* user);

private:
  void closeIfHeldBack();
  void closeReleased();
  static void closeWithNextTasks(unsigned sessionWideId);
  bool forgetHeld(const Document*);  // returns true when the caller has to release the lock

  Document* const m_pDocument;
  // These are atomic, since workers change them, too, when their documents use this one.
  // All locks: those of references, of documents that hold this one open, and of the application.
  std::atomic<unsigned> m_nLockCount = 0;
  std::atomic<unsigned> m_nOwnLocks = 0;       // the locks of the application
  std::atomic<unsigned> m_nHolders = 0;        // the number of documents that hold this one open
  std::atomic<bool> m_bCloseHeldBack = false;  // true when the document has to close with the release of its last lock
  std::atomic<bool> m_bGivenUp = false;        // true while closeOnly() closes the document
  // True from the time when the application makes or opens the document until it closes it.
  std::atomic<bool> m_bInWindow = true;
  std::atomic<bool> m_bSteppedAside = false;  // true until the document gets a path of its own

  mutable LockWord m_lockWord;         // guards the held documents, and keeps a close and the release of a lock apart
  std::set<unsigned> m_heldDocuments;  // the session-wide ids of the documents
};
}
