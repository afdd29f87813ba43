/*
 * Keeps a process-wide count for suppressing all documents and a locked set for single ones.
 * Queries read the two atomics first and take the mutex only when the set may hold something.
 */
#include "DataModel/Transactions/SuppressTransactions.h"

#include <atomic>
#include <mutex>
#include <set>

namespace Qv {
namespace {
constinit std::atomic<int> allDocuments{0};
// The size of the set below. The set is usually empty, and then a change of an entity needn't take the lock.
constinit std::atomic<std::size_t> singleDocuments{0};

struct Suppressed {
  std::mutex mutex;
  std::set<Document*> documents;
};
Suppressed& suppressed() {
  static Suppressed& all = *new Suppressed;
  return all;
}
}

void SuppressTransactions::suppress(Document* document) {
  if (!document) {
    ++allDocuments;
    return;
  }
  std::lock_guard lock(suppressed().mutex);
  suppressed().documents.insert(document);
  // Updated under the lock, so the count matches the set whenever the mutex is released.
  singleDocuments = suppressed().documents.size();
}

void SuppressTransactions::unsuppress(Document* document) {
  if (!document) {
    --allDocuments;
    return;
  }
  std::lock_guard lock(suppressed().mutex);
  suppressed().documents.erase(document);
  singleDocuments = suppressed().documents.size();
}

bool SuppressTransactions::isSuppressed(Document* document) {
  if (allDocuments != 0) return true;
  if (singleDocuments == 0) return false;
  std::lock_guard lock(suppressed().mutex);
  // Null is never inserted, so for a null document only allDocuments counts.
  return suppressed().documents.contains(document);
}
}
