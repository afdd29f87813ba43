// Creates new documents, and starts and stops the transactions of a document.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/PackageCreators.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
namespace {
void fireDocumentCreated(Document* document) {
  const Irrevocable irrevocable;
  DocumentEvent event(document, Event::eAfter);
  DocumentEventSource::get()->fireDocumentCreated(&event);
}
}

Document* DocumentImpl::make(const AssetType* assetType, const AssetSubType* subType, Status& status,
                             const std::wstring& extension) {
  if (!assetType || !subType) return nullptr;
  DocumentMgr* const mgr = DocumentMgr::get();
  DocumentType* const type =
      extension.empty() ? mgr->documentType(assetType->defaultDocType()) : mgr->documentType(extension);
  QV_CHECK(type || extension.empty(), "pDocType");
  Document* const document = new Document(type);
  DocumentImpl* const impl = document->impl();
  // The package must exist now, since receivers of the asset's events may save the document.
  impl->zipPackage(SavePackageCreator().create(document, status));
  Asset* const asset = Asset::create(document, assetType->name(), assetType, nullptr,
                                     AssetSubTypeMgr::get().assetSubType(subType->identifier()));
  impl->activeAsset(asset);
  QV_CHECK(!document->isDirty(/*askAdapters*/ false), "!pDocument->isDirty()");
  QV_CHECK(!document->isSmudge(), "!pDocument->isSmudge()");
  QV_CHECK(!asset || !asset->isDirty(/*askAdapter*/ false), "!pNewAsset->isDirty()");
  impl->markUpToDate();
  document->setComposition(Utility::getDefaultComposition());
  fireDocumentCreated(document);
  return document;
}

Document* DocumentImpl::make() {
  Document* const document = new Document;
  Status status;
  document->impl()->zipPackage(SavePackageCreator().create(document, status));
  document->documentType(DocumentType::defaultDocumentType());
  document->impl()->markUpToDate();
  fireDocumentCreated(document);
  return document;
}

// A new document needs no migration. So it gets the highest migrator numbers.
void DocumentImpl::markUpToDate() {
  if (m_pDocumentType) m_pMigrators->maxNumbers() = m_pDocumentType->maxMigratorNumbers();
}

// ---- Transactions ----

void DocumentImpl::createTransactionMgr() {
  m_pTxnMgr = TransactionMgr::make(m_pDocument);
  m_pTxnMgr->impl()->ownership(m_pOwnership);
  m_pDataModelTransactor = new DataModelTransactor(m_pTxnMgr);
  new DMDocumentTransactor(m_pTxnMgr);
}

bool DocumentImpl::isTransacting() const { return m_pTxnMgr && m_pTxnMgr->isTransacting(); }

// Called for each asset that is made or loaded. When all earlier assets were closed, the document has lost its
// transactor entity. The new entity isn't made before its asset has a history: a redo can restore an entity only if its
// creation was recorded.
bool DocumentImpl::startTransacting() {
  if (isTransacting()) {
    const Asset* const first = m_assets.empty() ? nullptr : m_assets.front();
    if (!m_docTransactorEntity && first && first->isTransacting() && first->segments() != 0) resetDocTransactorEntity();
    return true;
  }
  const bool isStartedAgain = !m_pTxnMgr;
  if (isStartedAgain) createTransactionMgr();
  m_pTxnMgr->startTransacting();
  if (!m_pTxnMgr->txnState()) m_pTxnMgr->txnState(new EntityTxnStream);
  resetDocTransactorEntity();
  if (isStartedAgain)
    forEachAsset([this](const Asset* asset) {
      if (asset->adapter()) catchAndAlert([&] { asset->adapter()->postStartTransacting(m_pTxnMgr); });
    });
  return true;
}

// The transactor entity is kept, since the history may refer to it. Only a second call releases it.
bool DocumentImpl::stopTransacting() {
  if (!m_pTxnMgr) {
    m_docTransactorEntity.reset();
    return false;
  }
  m_pTxnMgr->stopTransacting();
  m_pTxnMgr->destroy();
  m_pTxnMgr = nullptr;
  m_pDataModelTransactor = nullptr;
  return true;
}

void DocumentImpl::resetDocTransactorEntity() {
  const StrongRef<DocTransactorEntity> before = m_docTransactorEntity;
  if (before) {
    m_flags.xrefMissing = before->xrefMissing();
    m_flags.buComputeNeeded = before->buComputeNeeded();
  }
  if (openedForReference() || m_pContextDocumentForRWOpen) {
    m_docTransactorEntity.reset();
    return;
  }
  const Asset* const assetBefore = before ? before->asset() : nullptr;
  const auto found = std::find_if(m_assets.begin(), m_assets.end(), [&](const Asset* a) { return a != assetBefore; });
  if (found == m_assets.end() || (*found)->segments() == 0) {
    QV_CHECK(Test::TestMgr::get()->testing());
    return;
  }
  (*found)->initDefaultSegments();
  m_docTransactorEntity = DocTransactorEntity::create((*found)->segment(SegmentType::eTransientTransacted));
  const Document* const replaced = TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced();
  if (before)
    m_docTransactorEntity->refdRWDocChains(before->refdRWDocChains());
  else if (m_bRecovered || (replaced && replaced->lineageUrl() == lineageUrl()))
    recalculateRWChains();
  if (m_flags.xrefMissing) m_docTransactorEntity->xrefMissing(true);
  if (m_flags.buComputeNeeded) m_docTransactorEntity->buComputeNeeded(true);
}
}
