#pragma once
// Saves open documents, and those they reference that must be saved with them, into their files. It belongs to the UI
// thread; the documents are written side by side on workers.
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
  // A save as. The documents get their paths and new identifiers at once, and keep them when the save fails.
  DocumentSaver(const std::vector<Document*>& rootDocs, const std::vector<std::wstring>& docPaths, bool inBackground);
  ~DocumentSaver();
  DocumentSaver(const DocumentSaver&) = delete;
  DocumentSaver& operator=(const DocumentSaver&) = delete;

  // Call it once. After a failure every document has its marks, and its old file unless it was written before another
  // failed.
  void save(Status&, std::shared_ptr<NWReqInfo>);
  bool isSaved() const { return m_bSaved; }

  // One root; receivers are told when it fails.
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
  bool isReady(Status&) const;
  std::set<Document*> migratedDocuments() const;
  bool preSave(Status&, const std::shared_ptr<NWReqInfo>&);
  bool write(Status&);
  void tellReceivers();
  void writeDocuments();
  void writeOne(std::size_t index);
  void cancelSave(std::size_t documents, Status&);
  bool tellWhatIsLeft(Status&) const;

  const std::vector<Document*> m_rootDocs;
  std::vector<Document*> m_documents;  // referenced ones before those that reference them
  std::set<Document*> m_protected;     // whose read-only files keep them or others out of m_documents
  std::vector<Status> m_statuses;      // of the document of the same index, as are the contexts
  std::vector<std::unique_ptr<DocumentSaveContext>> m_saveContexts;
  Status m_unsavable;  // errors: why nothing can be written; warnings: which assets are saved as they were stored
  bool m_bSaved = false;
  const bool m_bSaveAs;
  const bool m_bSaveAsLatest;
  const bool m_bInBackground;
};
}
