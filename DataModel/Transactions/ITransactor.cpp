#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"

namespace Qv {
constinit std::atomic<std::int32_t> ITransactor::s_nObjectCount{0};

ITransactor::ITransactor(TransactionMgr* mgr, Asset* asset) : m_pTransactionMgr(mgr), m_pAsset(asset) {
  mgr->impl()->add(this);
}

ITransactor::~ITransactor() { m_pTransactionMgr->impl()->remove(this); }

void ITransactor::destroy() { delete this; }
}
