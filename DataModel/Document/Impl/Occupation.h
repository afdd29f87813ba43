#pragma once
// Decides whether an operation on a document is possible now.
//
// Applications call the library from events, observers and hooks, and so while the library is working on a document.
// The table in Occupation.cpp has a row for each kind of such work, and a column for each operation that may have to
// wait for its end. Each operation asks here before it changes anything. A refusal becomes its error, its alert or its
// exception. No other code decides this.
//
// Each document belongs to one thread (Transactions/Impl/Ownership.h). This is the UI thread, unless another thread has
// taken the document. All other threads are refused. A worker thread of the library has the rights of the thread that
// it works for.
#include <string>

namespace Qv {
class Asset;
class Document;
class Segment;
class TransactionMgr;

class Occupation {
public:
  enum EOperation {
    eSave,        // writes the document into its own file
    eSaveAs,      // Writes the document to another path. If it was a copy for a context, it no longer is one.
    eCopy,        // copies assets of the document into another file or document
    eLend,        // lets a backup read the document, while the UI thread goes on
    eEdit,        // a change by a request or a command that the next save will write
    eCompute,     // a change by a request that only smudges the document, or that is a preview
    eRename,      // Renames an asset. No undo takes that back, so the asset must be marked as changed.
    eMove,        // gives the document another path without saving it
    eRelink,      // moves the document into a context, or edits the links in its file
    eClose,       // closes the document
    eCloseAsset,  // closes or erases an asset
    eSetAside,    // sets an asset aside that is marked for delete
    eCloseSegment,
    eTransact,         // any change of the history
    eReplay,           // an undo or a redo, also one of another document that includes this one
    eFollow,           // the next step of an undo or redo that is already running
    eTakeAway,         // a command deletes entities, which other code may be using
    eStopTransacting,  // ends the history
    eFill,             // adds a new asset, or loads the remaining assets
    eOperations
  };

  // These functions return the reason why the operation is impossible now, and when it will be possible. The text is
  // empty if nothing prevents the operation.
  static std::wstring refusal(EOperation, const Document*);
  static std::wstring refusal(EOperation, const Asset*);
  static std::wstring refusal(EOperation, const Segment*);
  static std::wstring refusal(EOperation, const TransactionMgr*);
  // Also refuses a path of a file that the document references, directly or not, since a save there would destroy that
  // file.
  static std::wstring refusalToWrite(EOperation, const Document*, const std::wstring& path);

  // Whether another thread owns the document. If so, the caller may not even read its change marks.
  static bool isWithOtherThread(const Document*);
  // Whether the UI thread has handed the document over to another thread, or is about to do so. Backups leave out such
  // documents.
  static bool isHandedOver(const Document*);

  // Returns whether the operation is possible. If not, an alert has the reason.
  template <class Subject>
  static bool permits(EOperation operation, const Subject* subject) {
    return isPermitted(refusal(operation, subject));
  }

private:
  static bool isPermitted(const std::wstring& refusal);
};
}
