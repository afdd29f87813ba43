#pragma once
// The scope in which an entity's members change.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/entity/EntityChangeSummarizer.h"
#include "Platform/Base/ThreadLocal.h"
#include "Platform/Objects/DataChange.h"

#include <memory>
#include <vector>

namespace Qv {
class Entity;
class TransactionMgr;

// Open one on the stack before the change, on the thread that owns the document's transactions. The outermost scope of
// an entity records its state, keeps it alive, and notifies once before and once after all that changes inside. An
// inner scope only adds what the outer one doesn't cover. A scope does nothing for a null entity, while the entity is
// made or destroyed, and while its asset or document is initialised, migrated or closed.
//
// A receiver of the first notification may throw: the exception leaves the constructor, and the change is not made.
// A change marks nothing dirty. The caller does that with Asset::markDirty; a request does it itself.
//
// The recorded state is that of the whole entity, whatever changes. Keep large arrays that users edit in entities of a
// megabyte or less, owned by the one that stands for the whole.
class EntityChange {
public:
  // The details may be null. They stay the caller's and have to outlive the scope.
  EntityChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
               DataChange::ETiming timing, DataChange* details, bool active);
  // A transacted change with notifications before and after it.
  explicit EntityChange(Entity* entity, const DataChange::EChangeType& type = DataChange::eAll)
      : EntityChange(entity, DataChange::eTransacted, type, DataChange::ePreAndPost, nullptr, true) {}
  ~EntityChange();
  EntityChange(const EntityChange&) = delete;
  EntityChange& operator=(const EntityChange&) = delete;

  // When the scope ends, the summarizer is told all kinds of change that were made inside. Only for an outermost scope.
  void add(std::shared_ptr<EntityChangeSummarizer> summarizer);

private:
  friend class Entity;
  friend class EntityTxnStream;
  void openInside(EntityChange& outer);
  void combine(EntityChange& outer) const;
  bool compare(const EntityChange* outer) const;  // whether the outer scope covers this one
  void handleSummarizers();

  // The history of the entity that changes or ends now on this thread; null: none does. Whatever entity dies meanwhile
  // had its last owner in that document.
  static QV_HOT_THREAD_LOCAL const TransactionMgr* s_history;

  Entity* m_pEntity;
  const TransactionMgr* m_pOuterHistory = nullptr;
  StrongRef<RefCounted> m_keptAlive;  // by the outermost scope: a receiver may release the last other reference
  DataChange::ETransact m_transact;
  DataChange::EChangeType m_requestedType;
  DataChange::EChangeType m_ownType;  // what is told at the end, inner scopes included
  DataChange::ETiming m_timing;
  DataChange* m_pDetails;
  std::vector<std::shared_ptr<EntityChangeSummarizer>> m_entityChangeSummarizers;
  bool m_bActive;
  bool m_bOwnsDetails = false;
};
}
