#pragma once
// Saves open documents, and those they reference that must be saved with them, into their files. It belongs to the UI
// thread; the documents are written side by side on workers.
#include "Platform/Base/Status.h"

#include <memory>
#include <vector>

namespace Qv {
class Document;
class DocumentSaveContext;
class NWReqInfo;

class DocumentSaver {
public:
  DocumentSaver(const std::vector<Document*>& rootDocs, bool inBackground, bool saveAsLatest);
  ~DocumentSaver();
  DocumentSaver(const DocumentSaver&) = delete;
  DocumentSaver& operator=(const DocumentSaver&) = delete;

  void save(Status&, std::shared_ptr<NWReqInfo>);  // once
  bool isSaved() const { return m_bSaved; }

private:
  void _collectSavableDocuments(const std::vector<Document*>& rootDocs);
  void initializeDirtyAssets(Status&) const;
  bool _notifyDocMgmtHandlers(Status&) const;
  bool preSave(Status&, const std::shared_ptr<NWReqInfo>&);
  void write(bool parallel);
  void postSave(const std::shared_ptr<NWReqInfo>&);
  void cancelSave(std::size_t documents);

  std::vector<Document*> m_documents;  // referenced ones before those that reference them
  std::vector<Status> m_statuses;      // of the document of the same index, as are the contexts
  std::vector<std::unique_ptr<DocumentSaveContext>> m_saveContexts;
  Status m_unsavable;  // why a root that has changes is not among the documents
  bool m_bSaved = false;
  const bool m_bSaveAsLatest;
  const bool m_bInBackground;
};
}
