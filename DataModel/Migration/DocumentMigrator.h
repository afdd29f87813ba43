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

  // May be called on any loading thread. It does not make the migrator run: only its number does. The load warns of
  // entities that were added to a migrator which doesn't run, such as those that an older program has put into a
  // converted file.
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
