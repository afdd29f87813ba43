/*
 * Keeps one set of blocked documents for the whole process: constructors add to it, destructors
 * erase from it and blocking() looks there. A null document is never added.
 */
#include "DataModel/Utility/EIPUIBlocker.h"

#include <set>

namespace Qv {
namespace {
std::set<const Document*>& blockedDocuments() {
  static std::set<const Document*> documents;
  return documents;
}
}

EIPUIBlocker::EIPUIBlocker(const Document* document) : m_pDocument(document) {
  if (document) blockedDocuments().insert(document);
}

EIPUIBlocker::~EIPUIBlocker() {
  if (m_pDocument) blockedDocuments().erase(m_pDocument);
}

bool EIPUIBlocker::blocking(const Document* document) { return blockedDocuments().contains(document); }
}
