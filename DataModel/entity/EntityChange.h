#pragma once
// The scope in which the members of an entity may be changed.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/entity/EntityChangeSummarizer.h"
#include "Platform/Base/ThreadLocal.h"
#include "Platform/Objects/DataChange.h"

#include <memory>
#include <vector>

namespace Qv {
class Entity;
class TransactionMgr;

// Make an EntityChange on the stack before the change, on the thread that owns the document's transactions. Scopes of
// the same entity may be nested. The outermost one records the entity's state, keeps the entity alive, and notifies
// once before and once after all changes inside. An inner scope adds only what the outer one doesn't cover. A scope
// does nothing when the entity is null, is being made or destroyed, or when its asset or document is being initialized,
// migrated or closed.
//
// A receiver of the first notification may throw. The exception leaves the constructor, and the change is not made.
// A change doesn't mark the asset as dirty. Call Asset::markDirty for that. A request does it by itself.
//
// The whole entity is recorded, whatever changes. So keep large arrays that users edit in separate entities of a
// megabyte or less, and let the main entity own them.
class EntityChange {
public:
  // The details may be null. The caller owns them, and must keep them until the scope ends.
  EntityChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
               DataChange::ETiming timing, DataChange* details, bool active);
  // A recorded change with notifications before and after it.
  explicit EntityChange(Entity* entity, const DataChange::EChangeType& type = DataChange::eAll)
      : EntityChange(entity, DataChange::eTransacted, type, DataChange::ePreAndPost, nullptr, true) {}
  ~EntityChange();
  EntityChange(const EntityChange&) = delete;
  EntityChange& operator=(const EntityChange&) = delete;

  // At the end of the scope, the summarizer is told which kinds of change were made inside. Only for an outermost
  // scope.
  void add(std::shared_ptr<EntityChangeSummarizer> summarizer);

private:
  friend class Entity;
  friend class EntityTxnStream;
  void openInside(EntityChange& outer);
  void combine(EntityChange& outer) const;
  bool compare(const EntityChange* outer) const;  // true when the outer scope covers this one
  void handleSummarizers();

  // The history of the document whose entity is being changed or destroyed on this thread; null when there is none. If
  // another entity is destroyed meanwhile, its last owner was in that document.
  static QV_HOT_THREAD_LOCAL const TransactionMgr* s_history;

  Entity* m_pEntity;
  const TransactionMgr* m_pOuterHistory = nullptr;
  // Set by the outermost scope, since a receiver may release the last other reference.
  StrongRef<RefCounted> m_keptAlive;
  DataChange::ETransact m_transact;
  DataChange::EChangeType m_requestedType;
  DataChange::EChangeType m_ownType;  // the kinds of change to report at the end, including those of inner scopes
  DataChange::ETiming m_timing;
  DataChange* m_pDetails;
  std::vector<std::shared_ptr<EntityChangeSummarizer>> m_entityChangeSummarizers;
  bool m_bActive;
  bool m_bOwnsDetails = false;
};
}
