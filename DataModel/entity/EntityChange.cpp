#include "DataModel/entity/EntityChange.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"

namespace Qv {
namespace {
// Entities, assets and documents that come or go don't report changes.
bool canReport(const Entity* pEntity) {
  if (!pEntity || pEntity->isCreating() || pEntity->isDestroying() || !pEntity->segment()) return false;
  const Asset* const pAsset = pEntity->asset();
  if (!pAsset) return true;
  if (!pAsset->fullyInitialized() || pAsset->isMigrating() || pAsset->isClosing()) return false;
  const Document* const pDocument = pAsset->document();
  return pDocument && !pDocument->isClosing();
}
}

EntityChange::EntityChange(Entity* pEntity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                           DataChange::ETiming timing, DataChange* pDetails, bool active)
    : m_pEntity(pEntity),
      m_transact(transact),
      m_requestedType(type),
      m_timing(timing),
      m_pDetails(pDetails),
      m_bActive(active && canReport(pEntity)) {
  if (pEntity) pEntity->beforeChange();
  if (!m_bActive) return;
  const TransactionMgr* const pMgr = pEntity->transactionMgr();
  const Transaction* const pTransaction = pMgr ? pMgr->currentTransaction() : nullptr;
  if (pTransaction && pTransaction->isPreviewOrPreviewDescendant()) DataChange::set(m_transact, DataChange::ePreview);
  if (DataChange::test(timing, DataChange::ePost)) m_ownType = type;

  if (!pEntity->m_pOuterChange) {
    pEntity->m_pOuterChange = this;
    m_keptAlive.reset(pEntity);
  } else if (!DataChange::test(timing, DataChange::eIndependent)) {
    if (compare(pEntity->m_pOuterChange)) {
      // A transaction that was started since the outer scope opened has a record of its own to make.
      if (DataChange::test(transact, DataChange::eTransacted) && !pEntity->bulletin()) pEntity->transactChange(type);
      return;
    }
    openInside(*pEntity->m_pOuterChange);
  }
  if (!DataChange::test(timing, DataChange::ePre)) return;
  try {
    pEntity->preChange(m_transact, m_requestedType, m_pDetails);
  } catch (...) {  // whoever listens can stop the change; then there is no scope
    if (pEntity->m_pOuterChange == this) pEntity->m_pOuterChange = nullptr;
    throw;
  }
  // A listener may have delivered delayed events, and a backup may have begun there.
  if (AutoSaveGate::isAnythingLent() && m_bActive) pEntity->beforeChange();
}

// The outer scope will tell of this change, too.
void EntityChange::openInside(EntityChange& outer) {
  combine(outer);
  if (!m_pDetails) return;
  DataChange* const pClone = m_pDetails->clone();
  if (outer.m_pDetails) {
    outer.m_pDetails->addDataChange(pClone, /*own*/ true);
  } else {
    outer.m_pDetails = pClone;
    outer.m_bOwnsDetails = true;
  }
}

void EntityChange::combine(EntityChange& outer) const {
  DataChange::set(outer.m_transact, m_transact);
  DataChange::set(outer.m_timing, m_timing);
  DataChange::EChangeType type = m_ownType;
  for (std::size_t i = 0; i < type.bits.size(); ++i) type.bits[i] &= ~DataChange::eDoNotChangeRevisionGUID.bits[i];
  DataChange::set(outer.m_ownType, type);
}

bool EntityChange::compare(const EntityChange* pOuter) const {
  return pOuter && DataChange::test(pOuter->m_transact, m_transact) &&
         DataChange::test(pOuter->m_requestedType, m_requestedType) && DataChange::test(pOuter->m_timing, m_timing);
}

EntityChange::~EntityChange() {
  if (m_bActive) {
    const bool isOutermost = m_pEntity->m_pOuterChange == this;
    const bool tellsItself = isOutermost || DataChange::test(m_timing, DataChange::eIndependent);
    if (tellsItself && DataChange::test(m_timing, DataChange::ePost))
      catchAndAlert([this] { m_pEntity->postChange(m_transact, m_ownType, m_pDetails); });
    if (isOutermost) {
      m_pEntity->m_pOuterChange = nullptr;
      catchAndAlert([this] { handleSummarizers(); });
    } else if (tellsItself) {
      QV_CHECK(m_entityChangeSummarizers.size() == 0);
    }
  }
  if (m_bOwnsDetails) delete m_pDetails;
}

void EntityChange::add(std::shared_ptr<EntityChangeSummarizer> pSummarizer) {
  m_entityChangeSummarizers.push_back(std::move(pSummarizer));
}

std::shared_ptr<EntityChangeSummarizer> EntityChange::findSummarizer(const UniqueString* pInterfaceId) const {
  for (const auto& pSummarizer : m_entityChangeSummarizers)
    if (pSummarizer->getInterfaceId() == pInterfaceId) return pSummarizer;
  return {};
}

void EntityChange::handleSummarizers() {
  for (const auto& pSummarizer : m_entityChangeSummarizers) pSummarizer->postType(m_ownType);
  m_entityChangeSummarizers.clear();
}

// ---- summarizers ----

QV_IMPLEMENT_INTERFACE(EntityChangeSummarizer, "Qv::EntityChangeSummarizer")
EntityChangeSummarizer::~EntityChangeSummarizer() = default;

void EntityChangeSummarizer::preChange(const DataChange::EChangeType& type, DataChange::ETiming timing) {
  if (DataChange::test(timing, DataChange::ePre)) onPreChange(type);
}
void EntityChangeSummarizer::postChange(const DataChange::EChangeType& type, DataChange::ETiming timing) {
  if (DataChange::test(timing, DataChange::ePost)) onPostChange(type);
}
}
