/*
 * Passes calls on to a GlobalTransactionImpl, which the constructor creates with a pointer back to
 * this object and the destructor deletes. Documents are added before start opens the parts; commit
 * or abort then ends them, and undo and redo share one replay that differs only in direction.
 */
#include "DataModel/Transactions/GlobalTransaction.h"

#include "DataModel/Transactions/Impl/GlobalTransactionImpl.h"

namespace Qv {
constinit std::atomic<std::int32_t> GlobalTransaction::s_nObjectCount{0};
QV_IMPLEMENT_INTERFACE(GlobalTransaction, "Qv::GlobalTransaction", RefCounted)

GlobalTransaction::GlobalTransaction(const std::wstring& userName, const std::wstring& cmdKey, Change::EChangeType type)
    : m_pImpl(new GlobalTransactionImpl(this, userName, cmdKey, type)) {}
// The impl holds a strong reference to this object during operations that may drop the last part,
// or both could be deleted in the middle of the call.
GlobalTransaction::~GlobalTransaction() { delete m_pImpl; }

StrongRefCreator<GlobalTransaction> GlobalTransaction::make(const std::wstring& userName, const std::wstring& cmdKey,
                                                            Change::EChangeType type) {
  return StrongRefCreator<GlobalTransaction>(new GlobalTransaction(userName, cmdKey, type));
}

void GlobalTransaction::addDocument(Document* document) { m_pImpl->addDocument(document); }
bool GlobalTransaction::hasDocument(Document* document) const { return m_pImpl->hasDocument(document); }
// When a hook throws in one document, the parts already opened are aborted before the exception
// goes on to the caller.
void GlobalTransaction::start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName) {
  m_pImpl->start(clientEnvironementID, clientAssetName);
}
void GlobalTransaction::addDocumentTransaction(Transaction* transaction) {
  m_pImpl->addDocumentTransaction(transaction);
}
// Parts that don't hand over their children are all prepared before the first is closed. If a hook
// throws then, those already prepared are reopened.
void GlobalTransaction::commit(bool handOverChildren) { m_pImpl->commit(handOverChildren); }
void GlobalTransaction::abort(bool handOverChildren) { m_pImpl->abort(handOverChildren); }
// Has no effect while another operation on the parts is running, which the impl tells by a
// counter.
void GlobalTransaction::undo() { m_pImpl->replay(/*undoing*/ true, Occupation::eReplay); }
void GlobalTransaction::redo() { m_pImpl->replay(/*undoing*/ false, Occupation::eReplay); }
void GlobalTransaction::clearDoneChanges() { m_pImpl->clearDoneChanges(); }
void GlobalTransaction::clearUndoneChanges() { m_pImpl->clearUndoneChanges(); }
// Other transactions can leave a history together with a part. If one belongs to another global
// transaction, that one's parts follow.
void GlobalTransaction::destroyTxns() { m_pImpl->destroyTxns(); }

bool GlobalTransaction::isChanged() const { return m_pImpl->isChanged(); }
const std::wstring& GlobalTransaction::userName() const { return m_pImpl->userName(); }
const std::wstring& GlobalTransaction::cmdKey() const { return m_pImpl->cmdKey(); }
Change::EChangeType GlobalTransaction::type() const { return m_pImpl->type(); }
// Empty while an operation on the parts is running.
std::wstring GlobalTransaction::toString() const { return m_pImpl->toString(); }
std::wstring GlobalTransaction::toDetailedString(unsigned level) const { return m_pImpl->toDetailedString(level); }
}
