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

  // Hands the entity to the migrator, on any loading thread. Whether the migrator runs depends only on its number. If
  // it doesn't run, the load gives a warning about these entities. An older program can cause that by saving old
  // entities into a converted file.
  void addEntity(const StrongRef<Entity>& entity);

protected:
  void document(Document* document) { m_pDocument = document; }
  // A name that is registered twice keeps its first factory.
  static void registerDocumentMigrator(const std::string& name, DocumentMigrator* (&factory)());

private:
  friend class DocumentMigrators;
  // Null for an unknown name.
  static DocumentMigrator* createRegisteredMigrator(const std::string& name, Document* document);
  void run() override;

  Document* m_pDocument = nullptr;
};
}
