/*
 * Answers for a history entry by asking the bulletin or child transaction it points to, and
 * searches lists of such entries from either end. An empty entry points to neither: destroy
 * ignores it, but type and the two text methods need a filled one.
 */
#include "DataModel/Transactions/Change.h"

#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"

#include <algorithm>

namespace Qv {
Change::EChangeType Change::type() const { return isBulletin() ? bulletin()->type() : transaction()->type(); }

std::wstring Change::toString() const { return isBulletin() ? bulletin()->toString() : transaction()->toString(); }

std::wstring Change::toDetailedString() const {
  return isBulletin() ? bulletin()->toString() : transaction()->toDetailedString(0);
}

void Change::destroy() {
  if (isBulletin()) return bulletin()->destroy(/*detach*/ true);
  Transaction* child = transaction();
  // A part of a global transaction isn't destroyed alone, since the parts in the other documents'
  // histories have to go with it.
  if (GlobalTransaction* global = child ? child->globalTransaction() : nullptr) return global->destroyTxns();
  if (child) child->destroy();
}

// A null transaction matches the first bulletin in the list, because transaction() is null for
// bulletins too.
bool Change::checkTransactionExists(std::span<const Change> list, const Transaction* transaction) {
  return std::any_of(list.begin(), list.end(), [&](const Change& c) { return c.transaction() == transaction; });
}

Transaction* Change::findFirstTransaction(std::span<const Change> list) {
  const auto it = std::find_if(list.begin(), list.end(), [](const Change& c) { return c.transaction(); });
  return it == list.end() ? nullptr : it->transaction();
}

Transaction* Change::findLastTransaction(std::span<const Change> list, bool includeUncommitted) {
  const auto it = std::find_if(list.rbegin(), list.rend(), [&](const Change& c) {
    return c.transaction() && (includeUncommitted || c.transaction()->isCommitted());
  });
  return it == list.rend() ? nullptr : it->transaction();
}

bool Change::removeIfFound(std::vector<Change>& list, const Change& change) {
  const auto it = std::find(list.rbegin(), list.rend(), change);
  if (it == list.rend()) return false;
  // A reverse iterator's base() lies one past its element. In {a, b, a} the last a has index 2,
  // it.base() is at 3, and std::next(it).base() is at 2, which is erased.
  list.erase(std::next(it).base());
  return true;
}
}
