/*
 * Implements the defaults of the observer interfaces, whose handlers do nothing, and the end of an
 * observer, which takes it out of the lists that still contain it.
 */
#include "DataModel/entity/IEntityObserver.h"

#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"

#include <memory>

namespace Qv {
QV_IMPLEMENT_INTERFACE(IEntityObserver, "Qv::IEntityObserver")

IEntityObserver::~IEntityObserver() {
  // Owns the lists' record until the loop is done. Each remove() has to take its list out of that
  // record, or the loop wouldn't end.
  const std::unique_ptr<Impl> impl(m_pImpl.load());
  while (EntityObservers* const list = impl ? impl->anyList() : nullptr) list->remove(this);
}

IEntityObserver::Impl& IEntityObserver::impl() {
  if (Impl* const impl = m_pImpl.load(std::memory_order_acquire)) return *impl;
  auto fresh = std::make_unique<Impl>();
  Impl* expected = nullptr;
  // Two threads may both make an Impl. The loser's is deleted by its unique_ptr, and the winner's
  // is returned to both.
  return m_pImpl.compare_exchange_strong(expected, fresh.get()) ? *fresh.release() : *expected;
}

void IEntityObserver::onObservedEntityPreChange(StrongRef<Entity>, DataChange::ETransact,
                                                const DataChange::EChangeType&, DataChange*) {}
void IEntityObserver::onObservedEntityPostChange(StrongRef<Entity>, DataChange::ETransact,
                                                 const DataChange::EChangeType&, DataChange*) {}
void IEntityObserver::onObservedEntityPreDeletion(StrongRef<Entity>, DataChange::ETransact) {}
bool IEntityObserver::isTransactedObserver() const { return true; }

QV_IMPLEMENT_INTERFACE(INonTxdEntityObserver, "Qv::INonTxdEntityObserver", IEntityObserver)
bool INonTxdEntityObserver::isTransactedObserver() const { return false; }
INonTxdEntityObserver::~INonTxdEntityObserver() {
  if (!m_pSubjects) return;
  // Must come before the deletion, because the subjects to leave are known only from this object.
  m_pSubjects->unsubscribeAll();
  delete m_pSubjects;
}
}
