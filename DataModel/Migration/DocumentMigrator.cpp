#include "DataModel/Migration/DocumentMigrator.h"

#include "DataModel/Migration/Impl/MigratorImpl.h"
#include "DataModel/Migration/Impl/MigratorRegistry.h"

#include <utility>

namespace Qv {
DocumentMigrator::DocumentMigrator(std::string name) : Migrator(std::move(name)) {}

void DocumentMigrator::registerDocumentMigrator(const std::string& name, DocumentMigrator* (&factory)()) {
  MigratorRegistry<DocumentMigrator>::add(name, factory);
}

DocumentMigrator* DocumentMigrator::createRegisteredMigrator(const std::string& name, Document* document) {
  DocumentMigrator* const migrator = MigratorRegistry<DocumentMigrator>::create(name);
  if (migrator) migrator->document(document);
  return migrator;
}

void DocumentMigrator::addEntity(const StrongRef<Entity>& entity) { impl()->addEntity(entity); }
void DocumentMigrator::run() { migrate(); }
}
