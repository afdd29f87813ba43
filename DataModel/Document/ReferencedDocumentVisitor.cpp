#include "DataModel/Document/ReferencedDocumentVisitor.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"

namespace Qv {
ReferencedDocumentVisitor::ReferencedDocumentVisitor(const Document* root, bool includeRoot, bool descend,
                                                     const std::function<bool(const Document*)>& stop) {
  const std::vector<Document*> documents = walkDocuments(root, [&](const Document* document) {
    std::vector<Document*> referenced;
    if (document != root && (!descend || (stop && stop(document)))) return referenced;
    for (const Asset* const asset : document->impl()->collectAllAssets())
      for (const Asset* const target : asset->impl()->targets()) referenced.push_back(target->document());
    return referenced;
  });
  m_documents.assign(documents.begin(), includeRoot ? documents.end() : documents.end() - 1);
}
}
