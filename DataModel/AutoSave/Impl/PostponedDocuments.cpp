#include "DataModel/AutoSave/Impl/PostponedDocuments.h"

#include "DataModel/AutoSave/AutoSaveController.h"

#include <algorithm>
#include <utility>

namespace Qv {
// A worker may have the document nearly all the time. Only frequent looks find the short moments in between.
void PostponedDocuments::add(Document* document, bool isHandedOver) {
  constexpr std::chrono::milliseconds soon(100);
  m_nextLooks[document] = isHandedOver ? std::chrono::steady_clock::now() + soon : m_controller.nextLookAt(document);
}

std::vector<Document*> PostponedDocuments::takeAll() {
  std::vector<Document*> documents;
  for (const auto& [document, time] : std::exchange(m_nextLooks, {})) documents.push_back(document);
  return documents;
}

PostponedDocuments::SteadyTime PostponedDocuments::nextLook() const {
  SteadyTime first = SteadyTime::max();
  for (const auto& [document, time] : m_nextLooks) first = std::min(first, time);
  return first;
}

// If a document was changed again meanwhile, its rest time begins anew.
std::vector<Document*> PostponedDocuments::takeRested() {
  const SteadyTime now = std::chrono::steady_clock::now();
  std::vector<Document*> rested;
  for (auto& [document, time] : m_nextLooks) {
    if (time > now) continue;
    if (m_controller.isAutoSaveAllowedFor(document))
      rested.push_back(document);
    else
      time = m_controller.nextLookAt(document);
  }
  for (Document* const document : rested) m_nextLooks.erase(document);
  return rested;
}
}
