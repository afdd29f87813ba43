#pragma once
// One backup of one document. AutoSaveTask.h lists the steps.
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

// One backup of a document, on the auto-save thread. Call the steps in their order. After a failure the others do
// nothing, and report() tells of it. Only prepare() looks at more of the document than its entities and blobs. A close
// of the document waits until this object is destroyed.
class Backup {
public:
  static bool copyMetaFile(const std::wstring& documentPath, const std::wstring& recoveryPath, Status&);

  Backup(AutoSaveController&, Document*, const AutoSaveChain&, std::atomic<bool>& isWriting);
  ~Backup();
  Document* document() const { return m_pDocument; }

  // Call this while the UI thread is parked; the same goes for the constructor. If the reading is stoppable, a thread
  // that comes to the gate stops it. Otherwise that thread waits for its end.
  void prepare(const std::vector<Document*>& documentsToLend, bool isStoppable);
  void read();
  bool isCancelled() const;                            // true when a change, a save or a close has cancelled the backup
  bool isHandedOver() const { return m_bHandedOver; }  // true when a worker wanted the document during the reading
  bool write();                                        // returns true when the copy is on disk and recorded
  // Whether the list must be written at once: because the copy could not be announced, or because it replaces a copy
  // that a killed process has left.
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
