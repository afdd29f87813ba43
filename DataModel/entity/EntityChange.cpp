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
// Entities don't report changes while they, their asset or their document are being created, loaded, migrated or
// closed.
bool canReport(const Entity* entity) {
  if (!entity || entity->isCreating() || entity->isDestroying() || !entity->segment()) return false;
  const Asset* const asset = entity->asset();
  if (!asset) return true;
  if (!asset->fullyInitialized() || asset->isMigrating() || asset->isClosing()) return false;
  const Document* const document = asset->document();
  return document && !document->isClosing();
}
}

QV_HOT_THREAD_LOCAL const TransactionMgr* EntityChange::s_history = nullptr;

EntityChange::EntityChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                           DataChange::ETiming timing, DataChange* details, bool active)
    : m_pEntity(entity),
      m_transact(transact),
      m_requestedType(type),
      m_timing(timing),
      m_pDetails(details),
      m_bActive(active && canReport(entity)) {
  if (entity) entity->beforeChange();
  if (!m_bActive) return;
  const TransactionMgr* const manager = entity->transactionMgr();
  m_pOuterHistory = s_history;
  const Transaction* const transaction = manager ? manager->currentTransaction() : nullptr;
  if (transaction && transaction->isPreviewOrPreviewDescendant()) DataChange::set(m_transact, DataChange::ePreview);
  if (DataChange::test(timing, DataChange::ePost)) m_ownType = type;

  if (!entity->m_pOuterChange) {
    entity->m_pOuterChange = this;
    m_keptAlive.reset(entity);
  } else if (!DataChange::test(timing, DataChange::eIndependent)) {
    if (compare(entity->m_pOuterChange)) {
      // A transaction may have been started since the outer scope was opened. It needs its own record of the state.
      if (DataChange::test(transact, DataChange::eTransacted) && !entity->bulletin()) entity->transactNewChange(type);
      return;
    }
    openInside(*entity->m_pOuterChange);
  }
  try {
    const bool isToldBefore = DataChange::test(timing, DataChange::ePre);
    if (isToldBefore) entity->preChange(m_transact, m_requestedType, m_pDetails);
    // Usually preChange() has recorded the state for an undo. It is recorded here if preChange() wasn't called, or if a
    // receiver has ended the transaction or started another one.
    if (transaction && DataChange::test(transact, DataChange::eTransacted) && !(isToldBefore && entity->bulletin()))
      entity->transactNewChange(type);
  } catch (...) {  // a receiver has stopped the change by an exception, so this scope doesn't exist
    if (entity->m_pOuterChange == this) entity->m_pOuterChange = nullptr;
    throw;
  }
  // A receiver may have delivered delayed events, and a backup may have begun there. It must be stopped too.
  if (AutoSaveGate::isAnythingLent() && m_bActive) entity->beforeChange();
  s_history = manager;
}

// Passes this change on to the outer scope, which will report it at its end.
void EntityChange::openInside(EntityChange& outer) {
  combine(outer);
  if (!m_pDetails) return;
  DataChange* const clone = m_pDetails->clone();
  if (outer.m_pDetails) {
    outer.m_pDetails->addDataChange(clone, /*own*/ true);
  } else {
    outer.m_pDetails = clone;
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

bool EntityChange::compare(const EntityChange* outer) const {
  return outer && DataChange::test(outer->m_transact, m_transact) &&
         DataChange::test(outer->m_requestedType, m_requestedType) && DataChange::test(outer->m_timing, m_timing);
}

EntityChange::~EntityChange() {
  if (m_bActive) {
    s_history = m_pOuterHistory;
    const bool isOutermost = m_pEntity->m_pOuterChange == this;
    const bool tellsItself = isOutermost || DataChange::test(m_timing, DataChange::eIndependent);
    if (tellsItself && m_pEntity->segment() && DataChange::test(m_timing, DataChange::ePost))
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

void EntityChange::add(std::shared_ptr<EntityChangeSummarizer> summarizer) {
  m_entityChangeSummarizers.push_back(std::move(summarizer));
}

void EntityChange::handleSummarizers() {
  for (const auto& summarizer : m_entityChangeSummarizers) summarizer->postType(m_ownType);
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
