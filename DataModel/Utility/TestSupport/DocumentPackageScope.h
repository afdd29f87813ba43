#pragma once

namespace Qv {
class Document;

// A document without a package gets one for a scope; it is saved at the end unless it is read only.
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
