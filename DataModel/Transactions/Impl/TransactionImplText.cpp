// A transaction as text, and the check of its lists.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionPacket.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr const wchar_t* newLine = L"\r\n";

const std::wstring& shownName(const std::wstring& userName) {
  static const std::wstring& unnamed = *new std::wstring(L"(Unnamed)");
  return userName.empty() ? unnamed : userName;
}

const wchar_t* stateWord(bool committed) { return committed ? L"committed" : L"uncommitted"; }

std::size_t countBulletins(std::span<const Change> changes) {
  return std::count_if(changes.begin(), changes.end(), [](const Change& change) { return change.bulletin(); });
}

std::wstring changesToString(std::span<const Change> changes, const wchar_t* title, const wchar_t* none,
                             unsigned level) {
  const std::wstring indent(2 * level, L' ');
  if (changes.empty()) return indent + none + newLine;
  std::wstring text = indent + title + newLine;
  for (const Change& change : changes) {
    if (change.bulletin())
      text += indent + L"  " + change.toString() + newLine;
    else
      text += change.transaction()->toDetailedString(level + 1) + (level == 0 ? newLine : L"");
  }
  return text;
}
}

std::wstring TransactionImpl::toString() const {
  const std::size_t done = countBulletins(doneChanges()), undone = countBulletins(undoneChanges());
  return formatText(std::wstring(L"Transaction name: %1%, %2%, Done Bulletins: %3%, Done Child Txns: %4%, "
                                 L"Undone Bulletins: %5%, Undone Child Txns: %6%"),
                    shownName(m_userName), stateWord(m_bIsCommitted), done, doneChanges().size() - done, undone,
                    undoneChanges().size() - undone);
}

std::wstring TransactionImpl::toDetailedString(unsigned level) const {
  const std::wstring indent(2 * level, L' ');
  const Document* document = m_pTransactionMgr->document();
  std::wstring text = indent +
                      formatText(std::wstring(L"Transaction name: %1%, ID: %2%, %3%, Doc: %4%"), shownName(m_userName),
                                 m_id, stateWord(m_bIsCommitted), document ? document->displayName() : std::wstring()) +
                      newLine;
  text += indent + (m_packets.empty() ? L"No transaction packets" : L"Transaction packets") + newLine;
  for (TransactionPacket* packet : m_packets) {
    text += indent + L"  ";
    if (packet->asset()) text += L"Asset Name: " + packet->asset()->name() + L": ";
    text += packet->toString() + newLine;
  }
  text += changesToString(doneChanges(), L"Done changes", L"No done changes", level);
  text += changesToString(undoneChanges(), L"Undone changes", L"No Undone changes", level);
  if (m_globalTransaction) text += newLine + m_globalTransaction->toDetailedString(level);
  return text;
}

void TransactionImpl::check() const {
  // Checks only the newest entries. A check of all of them at each commit would take so long that nobody could see what
  // a long history costs otherwise.
  constexpr std::size_t most = 1000;
  const auto checkEntry = [this](const Change& change, EPlace place) {
    if (change.bulletin())
      QV_CHECK(change.bulletin()->transaction() == m_pInterface && !change.transaction());
    else
      QV_CHECK(change.transaction()->parent() == m_pInterface && change.transaction()->impl()->m_place == place);
  };
  const auto done = doneChanges(), undone = undoneChanges();
  for (const Change& change : done.last(std::min(done.size(), most))) checkEntry(change, EPlace::eDone);
  for (const Change& change : undone.first(std::min(undone.size(), most))) checkEntry(change, EPlace::eUndone);
  QV_CHECK(std::is_sorted(m_doneChildren.begin(), m_doneChildren.end()));
  QV_CHECK(m_doneChildren.empty() || done[m_doneChildren.back()].transaction());
  QV_CHECK(m_nUnidentifiedBoundary < static_cast<std::int32_t>(done.size()));
}
}
