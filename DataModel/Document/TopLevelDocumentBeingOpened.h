#pragma once
// Tells which documents the user opens. Other documents are opened only because these reference them.
#include <set>
#include <string>

namespace Qv {
class Document;

// Make an object of this class while you open documents. Any thread may do so. The outermost object is given the
// documents or declares their paths. Objects inside it only add documents with one of these paths. The destructor of
// the outermost object fires an event for each of the documents that is open by then.
class TopLevelDocumentBeingOpened {
public:
  explicit TopLevelDocumentBeingOpened(Document*);
  explicit TopLevelDocumentBeingOpened(const std::set<Document*>&);
  explicit TopLevelDocumentBeingOpened(const std::set<std::wstring>& paths);  // the documents needn't be open yet
  TopLevelDocumentBeingOpened(const TopLevelDocumentBeingOpened&) = delete;
  TopLevelDocumentBeingOpened& operator=(const TopLevelDocumentBeingOpened&) = delete;
  ~TopLevelDocumentBeingOpened();

  static void forget(Document*);  // call this when the document has closed
  static bool isTopLevelDocument(const std::wstring& path);
  static bool isTopLevelDocument(const Document*);
  static std::set<Document*> topLevelDocuments();
  static std::set<std::wstring> topLevelPaths();
};
}
