#pragma once
// The one answer to "may this happen to the document now?".
//
// An application calls back in from events, observers and hooks, and so in the middle of whatever the library does. The
// table in Occupation.cpp has a row for each thing that a document can be in the middle of, and a column for each
// operation that may have to wait for its end. An operation asks here before it has changed anything, and a refusal
// becomes its error, its alert or its exception. Nothing else decides this.
//
// Each document has one owner among the threads (Transactions/Impl/Ownership.h), the UI thread unless another one has
// taken it, and all others are refused. A thread of the library's own may do what the thread may that it works for.
#include <string>

namespace Qv {
class Asset;
class Document;
class Segment;
class TransactionMgr;

class Occupation {
public:
  enum EOperation {
    eSave,        // into the document's own file
    eSaveAs,      // as the file at another path; a copy ceases to be one
    eCopy,        // of its assets, into another file or another document
    eLend,        // to a backup, which reads it while the UI thread goes on
    eEdit,        // by a request or a command, and meant to be saved
    eCompute,     // by a request that only smudges, or is a preview
    eRename,      // of an asset; no undo takes that back, and it needs its mark
    eMove,        // to another path, without a save
    eRelink,      // its entry into a context, or an edit of the links in its file
    eClose,       // of the document
    eCloseAsset,  // also an erase
    eSetAside,    // of an asset that is marked for delete
    eCloseSegment,
    eTransact,         // any change of the history
    eReplay,           // an undo or a redo, also of another document that takes this one along
    eFollow,           // the next step of such a replay that is running
    eTakeAway,         // by a command: entities go that somebody may be at work on
    eStopTransacting,  // the end of the history
    eFill,             // with a new asset, or with those that are not loaded yet
    eOperations
  };

  // Why it can't be done now, and when it can; empty when nothing speaks against it.
  static std::wstring refusal(EOperation, const Document*);
  static std::wstring refusal(EOperation, const Asset*);
  static std::wstring refusal(EOperation, const Segment*);
  static std::wstring refusal(EOperation, const TransactionMgr*);
  // Also for a file that the document, or one below it, references: a save there would destroy that one.
  static std::wstring refusalToWrite(EOperation, const Document*, const std::wstring& path);

  // Whether another thread owns it. Then not even its marks can be read.
  static bool isWithOtherThread(const Document*);
  // Whether the UI thread has handed it over, or is about to; to whichever thread. No backup reads it then.
  static bool isHandedOver(const Document*);

  // The same for operations that answer no reason: an alert tells it.
  template <class Subject>
  static bool permits(EOperation operation, const Subject* subject) {
    return isPermitted(refusal(operation, subject));
  }

private:
  static bool isPermitted(const std::wstring& refusal);
};
}
