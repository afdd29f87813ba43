/*
 * Hands a cache back to the cacher it was created with, and keeps a flag raised while the restore
 * runs.
 */
#include "DataModel/Transactions/TransactionStepCache.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(ITransactionStepCacher, "Qv::ITransactionStepCacher")
QV_IMPLEMENT_INTERFACE(TransactionStepUserCache, "Qv::TransactionStepUserCache")

void ITransactionStepCacher::restoreCache(std::shared_ptr<TransactionStepUserCache> cache) {
  // The destructor lowers the flag, so isRestoringCache() turns false again even when
  // onRestoreCache throws.
  struct Restoring {
    bool& flag;
    explicit Restoring(bool& f) : flag(f) { flag = true; }
    ~Restoring() { flag = false; }
  } restoring(m_bRestoring);
  onRestoreCache(std::move(cache));
}

void ITransactionStepCacher::restoreStepCacheOnCacher(std::shared_ptr<TransactionStepUserCache> cache) {
  if (cache && cache->m_pCacher) cache->m_pCacher->restoreCache(cache);
}

TransactionStepUserCache::TransactionStepUserCache(ITransactionStepCacher* cacher, std::wstring cacheName)
    : m_pCacher(cacher), m_cacheName(std::move(cacheName)) {}
}
