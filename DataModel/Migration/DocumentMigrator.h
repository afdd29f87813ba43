#pragma once
// A migrator that runs once over a document, after all its assets are migrated and fully initialised.
#include "DataModel/Migration/Migrator.h"

namespace Qv {
class Document;

class DocumentMigrator : public Migrator {
public:
  // Registers a class under the name that its default constructor gives it, before any document is opened.
  template <class T>
  static void registerClass() {
    registerDocumentMigrator(
        T().name(), *+[]() -> DocumentMigrator* { return new T; });
  }

  explicit DocumentMigrator(std::string name);
  Document* document() const { return m_pDocument; }

  // Hands the entity to the migrator, on any loading thread. That doesn't make the migrator run: only its number does.
  // When it doesn't run, the load warns of the entities that it was given. An older program can cause that by saving
  // old entities into a converted file.
  void addEntity(const StrongRef<Entity>& entity);

protected:
  void document(Document* document) { m_pDocument = document; }
  // A name that is registered twice keeps its first factory.
  static void registerDocumentMigrator(const std::string& name, DocumentMigrator* (&factory)());

private:
  friend class DocumentMigrators;
  static DocumentMigrator* createRegisteredMigrator(const std::string& name, Document* document);  // null: unknown
  void run() override;

  Document* m_pDocument = nullptr;
};
}
