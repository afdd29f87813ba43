#pragma once
// The names of the sample and test migrators that have run, in their order.
#include "Platform/Base/Status.h"

#include <string>
#include <vector>

namespace Qv {
// Any thread may call these.
void recordAssetMigratorRun(const std::string& name);
void recordDocumentMigratorRun(const std::string& name);
void recordSegmentMigratorRun(const std::string& name);

// These may be called only while no migrator runs.
std::vector<std::string>& ranAssetMigrators();
std::vector<std::string>& ranDocumentMigrators();
std::vector<std::string>& ranSegmentMigrators();

// Returns the migrator, or fails the load when there is none. For samples whose old data would be lost without it.
template <class Migrator>
Migrator* requiredMigrator(Migrator* migrator) {
  if (!migrator) throw Exception(L"The old data needs a migrator that is not declared.");
  return migrator;
}
}
