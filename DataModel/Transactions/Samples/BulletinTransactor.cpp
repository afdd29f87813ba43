/*
 * Records the creation, change and deletion of process-wide named strings as bulletins, and
 * replays these on abort, undo and redo. A string and its current bulletin point to each other
 * until onPreStart or onPreCommit detaches them; the next change then makes a new bulletin. A
 * modify bulletin keeps the other value of the string, and replay swaps the two, while creations
 * and deletions are replayed by deleting or recreating the string. A bulletin's pointer may
 * outlive the string, so it is checked against the registry before use.
 */
#include "DataModel/Transactions/Samples/BulletinTransactor.h"

#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <map>
#include <utility>

namespace Qv {
namespace {
// Never destroyed, so transactors and strings that go away during process exit can still use the
// map.
std::map<std::string, TransactedString*>& allStrings() {
  static auto& all = *new std::map<std::string, TransactedString*>;
  return all;
}

const wchar_t* actionText(Bulletin::EAction action) {
  switch (action) {
    case Bulletin::eCreate: return L"Created";
    case Bulletin::eModify: return L"Modify";
    case Bulletin::eDelete: return L"Delete";
    case Bulletin::eZombie: return L"Zombie";
  }
  return L"Invalid value";
}
}

BulletinTransactor::~BulletinTransactor() {
  // The strings outlive their transactor: with both pointers null, later changes and the deletion
  // make no bulletin.
  for (const auto& [id, string] : allStrings()) {
    if (string->m_pTransactor != this) continue;
    string->m_pTransactor = nullptr;
    string->m_pBulletin = nullptr;
  }
}

const std::string& BulletinTransactor::identifier() const {
  static const std::string id = "BulletinTransactor";
  return id;
}

// ---- Strings ----

TransactedString::TransactedString(ITransactor* transactor, const std::wstring& value, const std::string& id,
                                   bool silent)
    : m_pTransactor(transactor), m_value(value), m_bSilent(silent), m_id(id) {
  // The bulletin copies value and id from the string, so it is made only after the initializers
  // have set them.
  if (!m_bSilent && m_pTransactor) m_pBulletin = new TransactedStringBulletin(transactor, this, Bulletin::eCreate);
  // emplace keeps an earlier entry of the same id, so a duplicate doesn't displace the registered
  // string.
  const auto result = allStrings().emplace(m_id, this);
  QV_CHECK(result.second);
}

TransactedString::~TransactedString() {
  if (!m_bSilent && m_pBulletin) {
    QV_CHECK(m_pBulletin->action() == Bulletin::eCreate || m_pBulletin->action() == Bulletin::eModify);
    m_pBulletin->m_pString = nullptr;
    // A string created and deleted under the same bulletin leaves nothing to replay, hence
    // eZombie. An eModify bulletin becomes eDelete and keeps the value from before the first
    // change, which is what undo must bring back.
    m_pBulletin->action(m_pBulletin->action() == Bulletin::eCreate ? Bulletin::eZombie : Bulletin::eDelete);
  } else if (!m_bSilent && m_pTransactor) {
    new TransactedStringBulletin(m_pTransactor, this, Bulletin::eDelete);
  }
  // A duplicate that failed to register must not remove the entry of the other string.
  if (get(m_id) == this) allStrings().erase(m_id);
}

TransactedString* TransactedString::get(const std::string& id) {
  const auto it = allStrings().find(id);
  return it == allStrings().end() ? nullptr : it->second;
}

void TransactedString::deleteSilently() {
  // With m_bSilent set, the destructor skips both branches that record.
  m_pBulletin = nullptr;
  m_bSilent = true;
  delete this;
}

// Each destructor erases its own entry, so begin() is fetched anew every time and the loop ends.
void TransactedString::deleteAll() {
  while (!allStrings().empty()) allStrings().begin()->second->deleteSilently();
}

std::wstring TransactedString::listAll() {
  std::wstring text;
  for (const auto& [id, string] : allStrings()) text += string->toString() + L"\r\n";
  return text;
}

void TransactedString::randomlyChangeString() {
  static int counter = 0;
  // This must run before the value changes, because a new bulletin copies the old value. Later
  // changes reuse the bulletin: from "3" to "7" to "8" it keeps "3", so abort restores "3", and
  // undo swaps the two so that redo can bring back "8".
  if (m_pBulletin)
    QV_CHECK(m_pBulletin->action() == Bulletin::eCreate || m_pBulletin->action() == Bulletin::eModify);
  else if (m_pTransactor)
    m_pBulletin = new TransactedStringBulletin(m_pTransactor, this, Bulletin::eModify);
  m_value = formatText(L"%1%", counter++);
}

std::wstring TransactedString::toString() const {
  return formatText(L"value: %1%, id: %2%, bulletin: %3%", m_value, m_id, static_cast<const void*>(m_pBulletin));
}

// ---- Bulletins ----

TransactedStringBulletin::TransactedStringBulletin(ITransactor* transactor, TransactedString* string, EAction action)
    : Bulletin(transactor, action, Change::eIdentified),
      m_pString(action == eDelete || action == eZombie ? nullptr : string),
      m_value(string->m_value),
      m_id(string->m_id) {}

TransactedStringBulletin::~TransactedStringBulletin() {
  if (TransactedString* s = string(); s && s->m_pBulletin == this) s->m_pBulletin = nullptr;
}

TransactedString* TransactedStringBulletin::string() const {
  // The stored pointer is only compared, not dereferenced, so a deleted string is recognised by
  // its missing registry entry.
  return m_pString && TransactedString::get(m_id) == m_pString ? m_pString : nullptr;
}

void TransactedStringBulletin::detach() {
  if (TransactedString* s = string()) s->m_pBulletin = nullptr;
}

TransactedString* TransactedStringBulletin::recreate() {
  return new TransactedString(itransactor(), m_value, m_id, /*silent*/ true);
}

void TransactedStringBulletin::saveAndDelete() {
  if (!QV_CHECK(string(), "m_pString")) return;
  m_value = m_pString->m_value;
  // The pointer is cleared as well, because the opposite replay step expects null when it
  // recreates the string.
  std::exchange(m_pString, nullptr)->deleteSilently();
}

void TransactedStringBulletin::swapValues() {
  if (!QV_CHECK(string(), "m_pString")) return;
  // Swapping twice restores both values, so undo and redo share this code.
  std::swap(m_value, m_pString->m_value);
  m_pString->m_bSilent = true;
}

void TransactedStringBulletin::onPreAbort(Transaction*) {
  if (action() == eDelete) recreate();
  if (action() == eZombie || action() == eDelete || !QV_CHECK(string(), "m_pString")) return;
  if (action() == eCreate) return std::exchange(m_pString, nullptr)->deleteSilently();
  m_pString->m_bSilent = true;
  m_pString->m_value = m_value;
  m_pString->m_pBulletin = nullptr;
}

void TransactedStringBulletin::onPreUndo(Transaction*) {
  if (action() == eCreate) saveAndDelete();
  if (action() == eModify) swapValues();
  if (action() != eDelete) return;
  QV_CHECK(m_pString == NULL);
  m_pString = recreate();
  // The bulletins that can be undone after this one are among the done changes. Redo looks through
  // the undone ones for the same reason.
  repoint(mgr()->currentTransaction()->doneChanges(), m_pString);
}

void TransactedStringBulletin::onPreRedo(Transaction*) {
  if (action() == eDelete) saveAndDelete();
  if (action() == eModify) swapValues();
  if (action() != eCreate) return;
  QV_CHECK(m_pString == NULL);
  m_pString = recreate();
  repoint(mgr()->currentTransaction()->undoneChanges(), m_pString);
}

// Makes the other bulletins of the id point to the new string, since they still point to the deleted one.
void TransactedStringBulletin::repoint(std::span<const Change> changes, TransactedString* string) const {
  for (const Change& change : changes) {
    if (const Transaction* transaction = change.transaction()) {
      repoint(transaction->doneChanges(), string);
      repoint(transaction->undoneChanges(), string);
      continue;
    }
    auto* tStringBulletin = dynamic_cast<TransactedStringBulletin*>(change.bulletin());
    if (QV_CHECK(tStringBulletin, "pTStringBulletin") && tStringBulletin->m_id == m_id)
      tStringBulletin->m_pString = string;
  }
}

std::wstring TransactedStringBulletin::onToString() const {
  return formatText(L"TransactedStringBulletin action: %1%, value: %2%, id: %3% address: %4%", actionText(action()),
                    m_value, m_id, static_cast<const void*>(this));
}
}
