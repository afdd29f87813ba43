/*
 * Ties registration to lifetime: the constructor enters the transactor with its manager and, if it
 * has an asset, with AssetScopedTransactor, and the destructor takes it out of both.
 */
#include "DataModel/Transactions/ITransactor.h"

#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactor/AssetScopedTransactor.h"

namespace Qv {
constinit std::atomic<std::int32_t> ITransactor::s_nObjectCount{0};

ITransactor::ITransactor(TransactionMgr* mgr, Asset* asset) : m_pTransactionMgr(mgr), m_pAsset(asset) {
  mgr->impl()->add(this);
  if (asset) AssetScopedTransactor::get()->addTransactor(asset, this);
}

ITransactor::~ITransactor() {
  m_pTransactionMgr->impl()->remove(this);
  if (m_pAsset) AssetScopedTransactor::get()->removeTransactor(m_pAsset, this);
}

// Needs an object made with new.
void ITransactor::destroy() { delete this; }
}
