#pragma once
// A scope in which changes of a document, or of all documents, are not recorded.

namespace Qv {
class Document;

class SuppressTransactions {
public:
  explicit SuppressTransactions(Document* document = nullptr) : m_pDocument(document) { suppress(document); }
  ~SuppressTransactions() { unsuppress(m_pDocument); }
  SuppressTransactions(const SuppressTransactions&) = delete;
  SuppressTransactions& operator=(const SuppressTransactions&) = delete;

  // Null stands for all documents, and needs as many calls of unsuppress as of suppress. For a single document, the
  // first unsuppress ends all its suppressions.
  static void suppress(Document* document);
  static void unsuppress(Document* document);
  static bool isSuppressed(Document* document);

private:
  Document* m_pDocument;
};
}
