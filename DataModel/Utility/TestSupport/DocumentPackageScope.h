#pragma once

namespace Qv {
class Document;

// Gives a document without a package one for the scope. The end of the scope saves the document unless it is read only.
class DocumentPackageScope {
public:
  DocumentPackageScope(Document*, bool readOnly);
  ~DocumentPackageScope();
  DocumentPackageScope(const DocumentPackageScope&) = delete;
  DocumentPackageScope& operator=(const DocumentPackageScope&) = delete;

private:
  Document* const m_pDocument;
  const bool m_bReadOnly;
  bool m_bOpened = false;
};
}
