#include "DataModel/Transactions/Bulletin.h"

#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
constinit std::atomic<std::int32_t> Bulletin::s_nObjectCount{0};

Bulletin::Bulletin(ITransactor* transactor, EAction action, Change::EChangeType type)
    : m_pTransaction(transactor->mgr()->currentTransaction()),
      m_pTransactor(transactor),
      m_pSegment(nullptr),
      m_entityId(0),
      m_action(action),
      m_type(type),
      m_bDetach(true),
      m_bEntity(false) {
  if (QV_CHECK(m_pTransaction)) m_pTransaction->impl()->add(this);
}

Bulletin::Bulletin(ITransactor* transactor, EAction action, Change::EChangeType type, Segment* segment, uint64 entityId)
    : m_pTransaction(transactor->mgr()->currentTransaction()),
      m_pTransactor(transactor),
      m_pSegment(segment),
      m_entityId(entityId),
      m_action(action),
      m_type(type),
      m_bDetach(true),
      m_bEntity(true) {
  if (QV_CHECK(m_pTransaction)) m_pTransaction->impl()->add(this);
}

Bulletin::~Bulletin() {
  if (m_bDetach && m_pTransaction) m_pTransaction->impl()->remove(this);
}

void Bulletin::action(EAction action) {
  m_action = action;
  if (action == eZombie) m_pTransaction->impl()->setNeedsCompression();
}

void Bulletin::destroy(bool detach) {
  m_bDetach = detach;
  if (m_bEntity || !m_pTransaction) {
    delete this;
  } else {  // the application's destructor may call back
    const auto forgetting = mgr()->impl()->forgetting();
    delete this;
  }
}

void Bulletin::changeParentTo(Transaction* transaction) {
  m_pTransaction->impl()->remove(this);
  m_pTransaction = transaction;
  m_pTransaction->impl()->add(this);
}

TransactionMgr* Bulletin::mgr() const { return m_pTransaction->mgr(); }
}
