#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"

#include <atomic>

namespace Qv {
namespace {
constinit std::atomic<int> s_nReplacementScopes = 0;
constinit std::atomic<Document*> s_pReplacedDocument = nullptr;
}

TopLevelDocumentBeingReplaced::TopLevelDocumentBeingReplaced(Document* document) {
  if (s_nReplacementScopes++ == 0) s_pReplacedDocument = document;
}

TopLevelDocumentBeingReplaced::~TopLevelDocumentBeingReplaced() {
  if (--s_nReplacementScopes == 0) s_pReplacedDocument = nullptr;
}

Document* TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced() { return s_pReplacedDocument; }

void TopLevelDocumentBeingReplaced::forget(Document* document) {
  s_pReplacedDocument.compare_exchange_strong(document, nullptr);
}
}
