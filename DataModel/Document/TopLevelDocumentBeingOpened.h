#pragma once
// Which documents the user opens, as opposed to those that are opened because others refer to them.
#include <set>
#include <string>

namespace Qv {
class Document;

// A scope, on any thread. The outermost one names the documents; inner ones add only those whose path was declared. Its
// end announces the documents that are open by then.
class TopLevelDocumentBeingOpened {
public:
  explicit TopLevelDocumentBeingOpened(Document*);
  explicit TopLevelDocumentBeingOpened(const std::set<Document*>&);
  explicit TopLevelDocumentBeingOpened(const std::set<std::wstring>& paths);  // they needn't be open yet
  TopLevelDocumentBeingOpened(const TopLevelDocumentBeingOpened&) = delete;
  TopLevelDocumentBeingOpened& operator=(const TopLevelDocumentBeingOpened&) = delete;
  ~TopLevelDocumentBeingOpened();

  static void forget(Document*);  // it is gone
  static bool isTopLevelDocument(const std::wstring& path);
  static bool isTopLevelDocument(const Document*);
  static std::set<Document*> topLevelDocuments();
  static std::set<std::wstring> topLevelPaths();
};
}
