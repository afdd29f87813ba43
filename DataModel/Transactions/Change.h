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
  // An undo never ends with an unidentified transaction. Such a transaction is undone together with the identified one
  // next to it.
  enum EChangeType : std::uint32_t { eIdentified = 0, eUnidentified = 1 };

  Change() = default;
  Change(Bulletin* bulletin) : m_address(address(bulletin) | (bulletin ? bulletinMark : 0)) {}
  Change(Transaction* transaction) : m_address(address(transaction)) {}

  Transaction* transaction() const { return isBulletin() ? nullptr : reinterpret_cast<Transaction*>(m_address); }
  Bulletin* bulletin() const { return isBulletin() ? reinterpret_cast<Bulletin*>(m_address - bulletinMark) : nullptr; }
  EChangeType type() const;
  std::wstring toString() const;
  std::wstring toDetailedString() const;
  void destroy();  // deletes the bulletin or transaction, which takes the entry out of its list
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
  // A history holds one entry for each change, so an entry is a single word: an address, whose last bit tells whether
  // it is that of a bulletin.
  static constexpr std::uintptr_t bulletinMark = 1;
  static std::uintptr_t address(const void* p) { return reinterpret_cast<std::uintptr_t>(p); }
  bool isBulletin() const { return m_address & bulletinMark; }

  std::uintptr_t m_address = 0;
};
}
