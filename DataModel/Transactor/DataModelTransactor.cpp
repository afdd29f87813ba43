#include "DataModel/Transactor/DataModelTransactor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"

#include <algorithm>

namespace Qv {
DataModelTransactor::DataModelTransactor(TransactionMgr* pMgr)
    : ITransactor(pMgr, nullptr), m_pDocument(pMgr->document()) {}

const std::string& DataModelTransactor::staticIdentifier() {
  static const auto& identifier = *new std::string("DataModelTransactor");
  return identifier;
}

void DataModelTransactor::registerEntity(const StrongRef<Entity>& entity) {
  if (entity->m_bHeldByTransactor) return;
  entity->m_bHeldByTransactor = true;
  m_entities.push_back(entity);
}

bool DataModelTransactor::unregisterEntity(const StrongRef<Entity>& entity) {
  if (!entity->m_bHeldByTransactor) return false;
  entity->m_bHeldByTransactor = false;
  m_entities.erase(std::find(m_entities.begin(), m_entities.end(), entity));
  return true;
}

// What an aborted transaction has recorded is not needed any more; previews abort one at each move of the mouse.
std::size_t DataModelTransactor::openTransactions() const {
  std::size_t count = 0;
  for (const Transaction* t = mgr()->currentTransaction(); t && t->parent(); t = t->parent()) ++count;
  return count;
}

void DataModelTransactor::postStart() {
  const auto* const pTxnStream = static_cast<EntityTxnStream*>(mgr()->txnState());
  m_txnStateEnds.resize(openTransactions());
  if (pTxnStream && !m_txnStateEnds.empty()) m_txnStateEnds.back() = pTxnStream->end();
}

void DataModelTransactor::postAbort() {
  destroyEntities();
  auto* const pTxnStream = static_cast<EntityTxnStream*>(mgr()->txnState());
  const std::size_t aborted = openTransactions();
  if (pTxnStream && aborted < m_txnStateEnds.size()) pTxnStream->shorten(m_txnStateEnds[aborted]);
}

// Dying entities release others, which may die at once now.
void DataModelTransactor::destroyEntities() {
  if (auto* const pTxnStream = static_cast<EntityTxnStream*>(mgr()->txnState())) pTxnStream->finishReplay();
  m_bCanDeleteEntity = true;
  const std::vector<StrongRef<Entity>> entities = std::move(m_entities);
  m_entities.clear();
  for (const StrongRef<Entity>& entity : entities) entity->m_bHeldByTransactor = false;
}

void DataModelTransactor::finishReplay() {
  destroyEntities();
  Asset* const pAsset = m_pDocument && m_pDocument->assets() ? m_pDocument->asset(0) : nullptr;
  if (pAsset) pAsset->markSmudge();
}
}
