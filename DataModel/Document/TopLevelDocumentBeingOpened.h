#pragma once
// Which documents the user opens, as opposed to those that are opened because others refer to them.
#include <set>
#include <string>

namespace Qv {
class Document;

// A scope, on any thread. The outermost one names the documents, or declares their paths; inner ones add only documents
// whose path it has declared. The end of the outermost one announces the documents that are open by then.
class TopLevelDocumentBeingOpened {
public:
  explicit TopLevelDocumentBeingOpened(Document*);
  explicit TopLevelDocumentBeingOpened(const std::set<Document*>&);
  explicit TopLevelDocumentBeingOpened(const std::set<std::wstring>& paths);  // they needn't be open yet
  TopLevelDocumentBeingOpened(const TopLevelDocumentBeingOpened&) = delete;
  TopLevelDocumentBeingOpened& operator=(const TopLevelDocumentBeingOpened&) = delete;
  ~TopLevelDocumentBeingOpened();

  static void forget(Document*);  // for a document that has closed
  static bool isTopLevelDocument(const std::wstring& path);
  static bool isTopLevelDocument(const Document*);
  static std::set<Document*> topLevelDocuments();
  static std::set<std::wstring> topLevelPaths();
};
}
