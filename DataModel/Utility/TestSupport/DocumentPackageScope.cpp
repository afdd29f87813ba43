/*
 * Lends a document a package, made for reading or for saving, and takes it away at the end of the
 * scope.
 */
#include "DataModel/Utility/TestSupport/DocumentPackageScope.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/PackageCreators.h"
#include "Platform/Base/Status.h"

namespace Qv {
DocumentPackageScope::DocumentPackageScope(Document* document, bool readOnly)
    : m_pDocument(document), m_bReadOnly(readOnly) {
  DocumentImpl* const impl = document->impl();
  // This package belongs to somebody else. m_bOpened stays false, so the destructor neither saves
  // nor removes it.
  if (impl->zipPackage()) return;
  Status status;
  impl->zipPackage(readOnly ? OpenPackageCreator().create(document, status)
                            : SavePackageCreator().create(document, status));
  m_bOpened = true;
}

DocumentPackageScope::~DocumentPackageScope() {
  if (!m_bOpened) return;
  DocumentImpl* const impl = m_pDocument->impl();
  Status status;
  // m_bOpened is set whatever the creator returned, hence the test for a package.
  if (!m_bReadOnly && impl->zipPackage()) impl->zipPackage()->save(status);
  impl->zipPackage(nullptr);
}
}
