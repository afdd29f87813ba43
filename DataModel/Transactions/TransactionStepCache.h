#pragma once
// Keeps state of the application that is not made of entities in step with undo and redo.
#include "Platform/Objects/Object.h"

#include <memory>
#include <string>

namespace Qv {
class TransactionStepUserCache;

class ITransactionStepCacher {
public:
  enum CacheContext : std::uint32_t {
    eUndoStep = 0,      // the state that an undo of the whole transaction restores
    eRedoStep = 1,      // the state that a redo of the whole transaction restores
    eMidStepBegin = 2,  // the state before a step inside the open transaction
    eMidStepEnd = 3     // the state after that step
  };

protected:
  ITransactionStepCacher() = default;
  ITransactionStepCacher(const ITransactionStepCacher&) = default;
  ITransactionStepCacher& operator=(const ITransactionStepCacher&) = default;
  virtual ~ITransactionStepCacher() = default;

private:
  virtual std::shared_ptr<TransactionStepUserCache> onCacheStep(CacheContext context) = 0;
  virtual void onRestoreCache(std::shared_ptr<TransactionStepUserCache> cache) = 0;

public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  std::shared_ptr<TransactionStepUserCache> cacheStep(CacheContext context) { return onCacheStep(context); }
  void restoreCache(std::shared_ptr<TransactionStepUserCache> cache);
  bool isRestoringCache() const { return m_bRestoring; }
  // Does nothing for a null cache, and for one without a cacher.
  static void restoreStepCacheOnCacher(std::shared_ptr<TransactionStepUserCache> cache);

private:
  bool m_bRestoring = false;
};

class TransactionStepUserCache {
public:
  TransactionStepUserCache(ITransactionStepCacher* cacher, std::wstring cacheName);
  TransactionStepUserCache(const TransactionStepUserCache&) = default;
  TransactionStepUserCache& operator=(const TransactionStepUserCache&) = default;
  virtual ~TransactionStepUserCache() = default;
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  std::wstring getCacheName() const { return m_cacheName; }

private:
  friend class ITransactionStepCacher;
  ITransactionStepCacher* m_pCacher;  // not owned
  std::wstring m_cacheName;
};
}
