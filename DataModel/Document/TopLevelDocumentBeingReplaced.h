#pragma once
// The application makes an object of this class while it opens a document that replaces an open one. The outermost
// object names the document that is being replaced.

namespace Qv {
class Document;

class TopLevelDocumentBeingReplaced {
public:
  explicit TopLevelDocumentBeingReplaced(Document*);
  ~TopLevelDocumentBeingReplaced();
  TopLevelDocumentBeingReplaced(const TopLevelDocumentBeingReplaced&) = delete;
  TopLevelDocumentBeingReplaced& operator=(const TopLevelDocumentBeingReplaced&) = delete;

  // Null when there is no object of this class, or when that document has closed.
  static Document* topLevelDocumentBeingReplaced();
  static void forget(Document*);
};
}
