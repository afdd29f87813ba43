#pragma once
// One backup of one document, in the steps that AutoSaveTask.h tells.
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/BackupMarks.h"
#include "DataModel/AutoSave/Impl/OwnCopies.h"
#include "DataModel/Document/DelayDocumentClosing.h"

#include <atomic>
#include <functional>
#include <memory>

namespace Qv {
class AutoSaveContext;
class AutoSaveController;
class ZipPackage;
struct AutoSaveChain;

// For the auto-save thread. A step after a failed one does nothing, and neither does a second read(); the failure is
// told by report(). Only prepare() looks at more of the document than its entities and blobs. A close of the document
// waits for the end of this object.
class Backup {
public:
  static bool copyMetaFile(const std::wstring& documentPath, const std::wstring& recoveryPath, Status&);

  Backup(AutoSaveController&, Document*, const AutoSaveChain&, std::atomic<bool>& isWriting);
  ~Backup();
  Document* document() const { return m_pDocument; }

  // For the time while the UI thread is parked, like the constructor. Whoever comes to the gate stops the reading, or
  // waits for its end when it isn't stoppable.
  void prepare(const std::vector<Document*>& documentsToLend, bool isStoppable);
  void read();
  bool isCancelled() const;                            // by a change, a save or a close
  bool isHandedOver() const { return m_bHandedOver; }  // a worker wanted the document during the reading
  bool write();                                        // true: the copy is on disk and recorded
  // Whether the list must be written at once: the copy could not be announced, or it replaces one that a killed process
  // has left.
  bool needsList() const { return !m_bAnnounced || !m_superseded.empty(); }
  void deleteSuperseded();
  void report();

private:
  template <class Step>
  void guarded(Step step);
  void makeContext(const std::vector<Document*>& sortedBelow);
  void endReading();
  void announce(bool hasUnsavedChanges);

  AutoSaveController& m_controller;
  Document* const m_pDocument;
  const AutoSaveChain& m_chain;
  std::atomic<bool>& m_bWriting;
  const DelayDocumentClosing m_closeDelay;
  const std::wstring m_displayName;
  const std::wstring m_documentPath;
  AutoSaveEvent m_event;
  OwnCopies::Place m_place;
  AutoSavedFileInfo m_entry;
  std::wstring m_superseded;
  BackupMarks::Epoch m_epoch = 0;
  bool m_bReading = false;
  bool m_bHandedOver = false;
  bool m_bAnnounced = false;
  std::shared_ptr<ZipPackage> m_pPrevious;
  std::shared_ptr<AutoSaveContext> m_pContext;  // goes to the thread that takes the document back
  std::function<void(Status&)> m_writePackage;
  Status m_status;
};
}
