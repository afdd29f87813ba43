#pragma once
// The application holds such a scope while it opens a document that takes the place of an open one. The outermost scope
// names the document that is replaced.

namespace Qv {
class Document;

class TopLevelDocumentBeingReplaced {
public:
  explicit TopLevelDocumentBeingReplaced(Document*);
  ~TopLevelDocumentBeingReplaced();
  TopLevelDocumentBeingReplaced(const TopLevelDocumentBeingReplaced&) = delete;
  TopLevelDocumentBeingReplaced& operator=(const TopLevelDocumentBeingReplaced&) = delete;

  static Document* topLevelDocumentBeingReplaced();  // Null outside a scope, and once that document is gone.
  static void forget(Document*);
};
}
