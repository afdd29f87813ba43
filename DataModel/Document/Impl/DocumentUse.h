#pragma once
// Who keeps a document open, and who shows it.
//
// A document is kept open by references, by documents that hold it for an undo, and by the application's locks. A close
// that is asked for meanwhile waits for the release of the last of them.
//
// The references that an undo may bring back hold their documents open, and show them as they were. For everybody else
// a document that only an undo needs has closed: `isShown` returns false. It steps aside when its files differ and
// somebody wants those, or when the application closes it with unsaved changes. From then on nobody finds it by its
// path, and no save writes it.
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
  // `closing`: the release also asks for the document's close. Without `atOnce`, a close that waited for this last lock
  // comes with the next tasks.
  void releaseLock(bool closing, bool atOnce = true);
  unsigned lockCount() const { return m_nLockCount; }
  void addOwnLock();  // the same two for the application's locks
  void releaseOwnLock(bool closing);
  bool holdBackClose();  // for a close: whether a lock holds it back until the last release
  bool close();          // also closes the documents that lose their last lock by it
  void cancelClose();    // for whoever opens the document: it no longer closes with the next tasks
  // Closes those that nothing else locks, the last first. No other document closes for the loss of their locks.
  static void closeOnly(const std::vector<Document*>&);

  // Windows
  bool isShown() const;  // the application has opened the document, or one that shows it
  void enterWindow();    // an open has found it
  void leaveWindow() { m_bInWindow = false; }
  bool isInWindow() const { return m_bInWindow; }
  unsigned ownLocks() const { return m_nOwnLocks; }  // the application's
  bool leaveToHistory();    // for the application's close; true: from now on only an undo needs it
  bool isOutdated() const;  // only an undo needs it, and it or what it references differs from the files
  void stepAside();
  void comeBack() { m_bSteppedAside = false; }  // it gets a path of its own
  bool hasSteppedAside() const { return m_bSteppedAside; }

  // The documents that this one holds open until it has closed, for references that may come back.
  void holdOpen(Document*);
  std::vector<const Document*> heldDocuments() const;
  bool holds(const Document*) const;
  bool isHeld() const { return m_nHolders != 0; }
  void releaseHeldDocuments();
  // Call it when `user` gets a reference to this document. It ends the holds, here and below, on documents that lead to
  // the user: these could never close, and the references for which they are held can't come back, since they would
  // close a cycle.
  void endHoldsOn(const Document* user);

private:
  void closeIfHeldBack();
  void closeReleased();
  static void closeWithNextTasks(unsigned sessionWideId);
  bool forgetHeld(const Document*);  // true: its lock is the caller's now

  Document* const m_pDocument;
  // Workers whose documents use this one change these, too.
  std::atomic<unsigned> m_nLockCount = 0;      // of references, of documents that hold it open, and the application's
  std::atomic<unsigned> m_nOwnLocks = 0;       // the application's among them
  std::atomic<unsigned> m_nHolders = 0;        // the documents that hold it open
  std::atomic<bool> m_bCloseHeldBack = false;  // the release of the last lock makes up for it
  std::atomic<bool> m_bInWindow = true;        // the application has made or opened it, and not closed it since
  std::atomic<bool> m_bSteppedAside = false;   // until it gets a path of its own

  mutable LockWord m_lockWord;         // guards what follows, and the release of a lock against a close
  std::set<unsigned> m_heldDocuments;  // by session-wide id
};
}
