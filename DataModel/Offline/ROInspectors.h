#pragma once
// Inspectors tell why a document is read-only. There is one for each reason, and they are attached when the document is
// made.
#include "DataModel/Document/ROType.h"

#include <list>
#include <memory>
#include <shared_mutex>
#include <vector>

namespace Qv {
class Document;

class IROInspector {
public:
  virtual ~IROInspector();
  virtual bool isReadOnly() const = 0;
  virtual ROType roType() const = 0;
  // Makes an inspector update the data that it has cached. Callers use refresh(). An inspector overrides one of the two
  // functions, or none if it caches nothing.
  virtual void refresh() { update(); }
  virtual void update() {}
};

// The application derives a factory for reasons of its own. Each new document is offered to the registered factories,
// on the thread that makes it and before it has any content; documents that exist already are not.
class IReadOnlyStatusInspectorFactory {
public:
  virtual bool createROInspectors(Document*) = 0;  // adds to getROInspectors(); called only if isApplicable()
  virtual bool isApplicable(Document*) = 0;
  virtual void registerToFactoryManager();
  virtual void unRegisterFromFactoryManager();  // the destructor does not do this
  virtual ~IReadOnlyStatusInspectorFactory();

protected:
  std::list<std::unique_ptr<IROInspector>>& getROInspectors(Document*);  // they are deleted with the document
};

class FSBasedDocROStatusEvalFactory : public IReadOnlyStatusInspectorFactory {  // the library's own inspectors
public:
  static FSBasedDocROStatusEvalFactory* get();
  bool createROInspectors(Document*) override;
  bool isApplicable(Document*) override { return true; }
};

class ROInspectorFactoryManager {
public:
  static ROInspectorFactoryManager* get();
  virtual void registerFactory(IReadOnlyStatusInspectorFactory*);  // not owned
  virtual void unRegisterFactory(IReadOnlyStatusInspectorFactory*);
  virtual ~ROInspectorFactoryManager();
  // A lock is held while the factories are called, so they must not register or unregister any factory.
  void createROInspectorsForDocument(Document*);

private:
  ROInspectorFactoryManager() = default;

  std::shared_mutex m_mutex;
  std::vector<IReadOnlyStatusInspectorFactory*> m_factories;
};
}
