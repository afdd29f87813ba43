#pragma once
// Saves open documents into their files, together with the documents that they reference, as far as these must be saved
// too. Only the UI thread uses this class. The documents are written side by side by workers.
#include "Platform/Base/Status.h"

#include <memory>
#include <set>
#include <vector>

namespace Qv {
class Document;
class DocumentSaveContext;
class NWReqInfo;

class DocumentSaver {
public:
  DocumentSaver(const std::vector<Document*>& rootDocs, bool inBackground, bool saveAsLatest);
  // For a "save as". The documents get their new paths and identifiers at once, and keep them when the save fails.
  DocumentSaver(const std::vector<Document*>& rootDocs, const std::vector<std::wstring>& docPaths, bool inBackground);
  ~DocumentSaver();
  DocumentSaver(const DocumentSaver&) = delete;
  DocumentSaver& operator=(const DocumentSaver&) = delete;

  // Call this once. After a failure, every document has its change marks again. Its file is unchanged, unless it was
  // written before another document failed.
  void save(Status&, std::shared_ptr<NWReqInfo>);
  bool isSaved() const { return m_bSaved; }

  // These save one document. If that fails, receivers of events are told.
  static bool save(Document* root, bool asLatest, Status&, std::shared_ptr<NWReqInfo>);
  static void saveAs(Document* root, const std::wstring& path, Status&);

private:
  bool canMoveTo(const Document*, const std::wstring& path);
  bool moveTo(Document*, const std::wstring& path);
  void makeSaveContexts();
  void _collectSavableDocuments();
  void add(Document*, bool isRoot);
  void checkNewOnesOfOtherThreads(const Document* root);
  void addProtected(const Document*);
  bool _notifyDocMgmtHandlers(Status&);
  bool isWritable(Status&);
  bool collectAgain(Status&);
  bool isReady(Status&);
  bool mayConvert(Status&);
  std::set<Document*> migratedDocuments() const;
  bool preSave(Status&, const std::shared_ptr<NWReqInfo>&);
  bool write(Status&);
  void tellReceivers();
  void writeDocuments();
  void writeOne(std::size_t index);
  void cancelSave(std::size_t documents, Status&);
  bool tellWhatIsLeft(Status&) const;

  const std::vector<Document*> m_rootDocs;
  std::vector<Document*> m_documents;  // referenced documents come before those that reference them
  std::set<Document*> m_protected;     // documents whose read-only files prevent a save of themselves or of others
  std::set<Document*> m_toConvert;     // migrated documents about which the application has been asked
  std::vector<Status> m_statuses;      // has the same order as m_documents, like the next member
  std::vector<std::unique_ptr<DocumentSaveContext>> m_saveContexts;
  // Errors tell why nothing can be written, and warnings which assets are saved as they were stored.
  Status m_unsavable;
  bool m_bSaved = false;
  const bool m_bSaveAs;
  const bool m_bSaveAsLatest;
  const bool m_bInBackground;
};
}
