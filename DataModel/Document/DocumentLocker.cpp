#include "DataModel/Document/DocumentLocker.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"

namespace Qv {
DocumentLocker::DocumentLocker(const std::wstring& lockName, const std::set<Document*>& documents) {
  for (Document* const document : documents) {
    if (document->isClosing()) continue;
    document->addLock(lockName);
    m_documents.insert(document);
  }
}

DocumentLocker::~DocumentLocker() {
  for (Document* const document : m_documents) document->impl()->use().releaseOwnLock(/*closing*/ false);
}
}
