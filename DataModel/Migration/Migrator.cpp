/*
 * Forwards the calls of a migrator to its MigratorImpl, which holds the whole state.
 */
#include "DataModel/Migration/Migrator.h"

#include "DataModel/Migration/Impl/MigratorImpl.h"

#include <utility>

namespace Qv {
Migrator::Migrator(std::string name) : m_pImpl(std::make_unique<MigratorImpl>(std::move(name))) {}
// Defined here because the unique_ptr can delete a MigratorImpl only where that type is complete,
// and the header just declares it.
Migrator::~Migrator() = default;

std::string Migrator::name() const { return m_pImpl->name(); }
const std::set<StrongRef<Entity>>& Migrator::entitesToMigrate() const { return m_pImpl->entitesToMigrate(); }
bool Migrator::isRequiredToRun() const { return m_pImpl->isRequiredToRun(); }
void Migrator::markAsRequiredToRun() { m_pImpl->markAsRequiredToRun(); }
bool Migrator::isValid() const { return m_pImpl->isValid(); }
void Migrator::markAsInvalid() { m_pImpl->markAsInvalid(); }
tbb::spin_mutex& Migrator::mutex() { return m_pImpl->mutex(); }
}
