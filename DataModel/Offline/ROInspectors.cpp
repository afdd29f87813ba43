/*
 * Attaches to a new document the inspectors that tell why it is read-only. The manager offers the
 * document to the registered factories in the order of their registration, and each applicable one
 * appends to the document's own list. The built-in factory adds two inspectors: one caches what
 * the disk says until the next update, the other works out its answer at each query. A factory has
 * to be registered before the document is made.
 */
#include "DataModel/Offline/ROInspectors.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/FeatureFlags.h"

#include <algorithm>
#include <mutex>

namespace Qv {
namespace {
class FileSystemROInspector : public IROInspector {
public:
  explicit FileSystemROInspector(Document* document) : m_pDocument(document) { update(); }
  // Only the disk flag is cached; whether the document is on disk is asked each time.
  bool isReadOnly() const override { return m_bReadOnlyOnDisk && m_pDocument->isOnDisk(); }
  ROType roType() const override { return ROType::eFileSystem; }
  void update() override {
    // Without a path there is no file to ask about, so the flag is false until an update after the
    // path is set.
    m_bReadOnlyOnDisk = !m_pDocument->path().empty() && OS::platformIsReadOnly(m_pDocument->absolutePath());
  }

private:
  Document* const m_pDocument;
  bool m_bReadOnlyOnDisk = false;
};

class HistoricalDocumentByTimeROInspector : public IROInspector {
public:
  explicit HistoricalDocumentByTimeROInspector(Document* document) : m_pDocument(document) {}
  bool isReadOnly() const override {
    return Utility::openAtTimeEnabled() && !DocumentMgr::get()->documentTimestamp(m_pDocument).empty();
  }
  ROType roType() const override { return ROType::eHistoricalTime; }

private:
  Document* const m_pDocument;
};
}

IROInspector::~IROInspector() = default;
IReadOnlyStatusInspectorFactory::~IReadOnlyStatusInspectorFactory() = default;

void IReadOnlyStatusInspectorFactory::registerToFactoryManager() {
  ROInspectorFactoryManager::get()->registerFactory(this);
}

void IReadOnlyStatusInspectorFactory::unRegisterFromFactoryManager() {
  ROInspectorFactoryManager::get()->unRegisterFactory(this);
}

std::list<std::unique_ptr<IROInspector>>& IReadOnlyStatusInspectorFactory::getROInspectors(Document* document) {
  return document->impl()->readOnlyInspectors();
}

FSBasedDocROStatusEvalFactory* FSBasedDocROStatusEvalFactory::get() {
  static FSBasedDocROStatusEvalFactory factory;
  return &factory;
}

bool FSBasedDocROStatusEvalFactory::createROInspectors(Document* document) {
  auto& inspectors = getROInspectors(document);
  // The inspectors keep a bare pointer to the document, which works because its list owns them and
  // they go with it.
  inspectors.push_back(std::make_unique<FileSystemROInspector>(document));
  inspectors.push_back(std::make_unique<HistoricalDocumentByTimeROInspector>(document));
  return true;
}

ROInspectorFactoryManager::~ROInspectorFactoryManager() = default;

ROInspectorFactoryManager* ROInspectorFactoryManager::get() {
  static ROInspectorFactoryManager mgr;
  return &mgr;
}

void ROInspectorFactoryManager::registerFactory(IReadOnlyStatusInspectorFactory* factory) {
  const std::unique_lock lock(m_mutex);
  // A second registration changes nothing, so a document doesn't get a factory's inspectors twice,
  // and one call of unRegisterFactory is enough.
  if (std::find(m_factories.begin(), m_factories.end(), factory) == m_factories.end()) m_factories.push_back(factory);
}

void ROInspectorFactoryManager::unRegisterFactory(IReadOnlyStatusInspectorFactory* factory) {
  // The exclusive lock waits for running calls of createROInspectorsForDocument, so the manager no
  // longer uses the factory once this returns.
  const std::unique_lock lock(m_mutex);
  std::erase(m_factories, factory);
}

void ROInspectorFactoryManager::createROInspectorsForDocument(Document* document) {
  // The lock is shared, so threads that make documents at the same time may call one factory
  // concurrently.
  const std::shared_lock lock(m_mutex);
  for (IReadOnlyStatusInspectorFactory* const factory : m_factories)
    if (factory->isApplicable(document)) factory->createROInspectors(document);
}
}
