#pragma once
// An entry of a transaction's done or undone list: a bulletin or a child transaction.
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace Qv {
class Bulletin;
class Transaction;

class Change {
public:
  // Unidentified transactions are no target of an undo; they go with the identified one next to them.
  enum EChangeType : std::uint32_t { eIdentified = 0, eUnidentified = 1 };

  Change() = default;
  Change(Bulletin* bulletin) : m_pBulletin(bulletin) {}
  Change(Transaction* transaction) : m_pTransaction(transaction) {}

  Transaction* transaction() const { return m_pTransaction; }
  Bulletin* bulletin() const { return m_pBulletin; }
  EChangeType type() const;
  std::wstring toString() const;
  std::wstring toDetailedString() const;
  void destroy();  // deletes what the entry holds, which leaves its list
  friend bool operator==(const Change&, const Change&) = default;

  static bool checkTransactionExists(std::span<const Change> list, const Transaction* transaction);
  static Transaction* findFirstTransaction(std::span<const Change> list);
  static Transaction* findLastTransaction(std::span<const Change> list, bool includeUncommitted);
  // Erase the last entry that is equal; false when there is none.
  static bool removeIfFound(std::vector<Change>& list, const Change& change);
  static bool removeIfFound(std::vector<Change>& list, Bulletin* bulletin) {
    return removeIfFound(list, Change(bulletin));
  }
  static bool removeIfFound(std::vector<Change>& list, Transaction* child) {
    return removeIfFound(list, Change(child));
  }

private:
  Transaction* m_pTransaction = nullptr;
  Bulletin* m_pBulletin = nullptr;
};
}
