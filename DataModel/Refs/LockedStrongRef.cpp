#include "DataModel/Refs/LockedStrongRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/Tasks.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>

namespace Qv {
namespace {
constexpr std::chrono::milliseconds tickInterval{10};

struct AssetLockInfo {
  int count = 0;
  int waiters = 0;
  std::vector<StrongRef<Entity>> left;  // the last references to entities, for the owning thread to release
};

// While the mutex is held, no entity may be released.
struct AssetLocks {
  static AssetLocks& get() {
    static auto& locks = *new AssetLocks;
    return locks;
  }
  void dropIfUnused(Asset* asset) {
    const AssetLockInfo& info = infos[asset];
    if (info.count == 0 && info.waiters == 0 && info.left.empty()) infos.erase(asset);
  }

  std::mutex mutex;
  std::condition_variable unlocked;
  std::map<Asset*, AssetLockInfo> infos;
};

// Whether the calling thread itself owns the asset's document. Then the thread keeps it while `owned` lives. False for
// a thread that only works for the owner: since the owner runs at the same time, such a thread must not delete
// entities.
bool owns(const Asset* asset, OwnedDocuments& owned) {
  if (!WorksFor::itself()) return false;
  return asset ? owned.add(asset->document()->impl()->ownership()) : OS::platformIsUIThread();
}

// The caller must hold the mutex, so that nobody closes the asset before its entities are released.
void releaseLeftEntitiesLater(Asset* asset) {
  const auto addTask = [asset] {
    Application::get()->tasks().add(LambdaTask::make("Release entities that workers have left", [asset] {
      LockedStrongRefBase::releaseLeftEntities(asset);
      return true;
    }));
  };
  if (asset)
    asset->document()->impl()->ownership()->whenBack(addTask);
  else
    addTask();
}

// The caller must hold the mutex. One task releases all entities that have been left by then.
void leaveToOwner(AssetLockInfo& info, Asset* asset, StrongRef<Entity> last) {
  info.left.push_back(std::move(last));
  if (info.left.size() == 1) releaseLeftEntitiesLater(asset);
}
}

LockedStrongRefBase::LockedStrongRefBase(Entity* entity) {
  if (!entity || entity->isScheduledForDeletion() || entity->isWithoutState() || !entity->addRefUnlessEnding()) return;
  m_strongRef = StrongRefCreator<Entity>(entity);  // takes over the count that addRefUnlessEnding has added
  m_pAsset = entity->asset();
  AssetLocks& locks = AssetLocks::get();
  const std::lock_guard guard(locks.mutex);
  ++locks.infos[m_pAsset].count;
}

LockedStrongRefBase::LockedStrongRefBase(LockedStrongRefBase&& other) noexcept
    : m_strongRef(std::move(other.m_strongRef)), m_pAsset(other.m_pAsset) {}

LockedStrongRefBase::~LockedStrongRefBase() { unlock(); }

LockedStrongRefBase& LockedStrongRefBase::operator=(LockedStrongRefBase&& other) {
  if (&other == this) return *this;
  unlock();
  m_strongRef = std::move(other.m_strongRef);
  m_pAsset = other.m_pAsset;
  return *this;
}

// Releases the target before the lock, since a thread that waits for the lock may then close the asset at once.
void LockedStrongRefBase::unlock() {
  Entity* const entity = m_strongRef.target();
  if (!entity) return;
  Asset* const asset = m_pAsset;
  entity->addRef();
  m_strongRef.reset();
  OwnedDocuments owned;
  StrongRef<Entity> last;
  if (!entity->decRefUnlessLast()) last = StrongRefCreator<Entity>(entity);
  if (last && owns(asset, owned)) last.reset();

  AssetLocks& locks = AssetLocks::get();
  const std::lock_guard guard(locks.mutex);
  AssetLockInfo& info = locks.infos[asset];
  if (last) leaveToOwner(info, asset, std::move(last));
  if (--info.count == 0 && info.waiters != 0) locks.unlocked.notify_all();
  locks.dropIfUnused(asset);
}

// The asset may have closed before the task runs. Then none of its entities are left, and the pointer is not used.
void LockedStrongRefBase::releaseLeftEntities(Asset* asset) {
  OwnedDocuments owned;
  std::vector<StrongRef<Entity>> left;  // released after the guard
  AssetLocks& locks = AssetLocks::get();
  const std::lock_guard guard(locks.mutex);
  const auto found = locks.infos.find(asset);
  if (found == locks.infos.end() || found->second.left.empty()) return;
  if (!owns(asset, owned)) return releaseLeftEntitiesLater(asset);
  left.swap(found->second.left);
  locks.dropIfUnused(asset);
}

void LockedStrongRefBase::leave(const StrongRef<Entity>& last) {
  Asset* const asset = last->asset();
  AssetLocks& locks = AssetLocks::get();
  const std::lock_guard guard(locks.mutex);
  leaveToOwner(locks.infos[asset], asset, last);
}

void LockedStrongRefBase::waitForLockedAsset(Asset* asset) {
  AssetLocks& locks = AssetLocks::get();
  std::unique_lock guard(locks.mutex);
  AssetLockInfo& info = locks.infos[asset];
  ++info.waiters;
  while (!locks.unlocked.wait_for(guard, tickInterval, [&] { return info.count == 0; })) {
    guard.unlock();
    catchAndAlert(IIdleHandler::tick);
    guard.lock();
  }
  --info.waiters;
  locks.dropIfUnused(asset);
  guard.unlock();
  releaseLeftEntities(asset);
}

void LockedStrongRefBase::waitForLockedDocument(Document* document) {
  for (unsigned int i = 0; i < document->assets(); ++i)
    if (document->asset(i)->fullyInitialized()) waitForLockedAsset(document->asset(i));
}

bool LockedStrongRefBase::assetHasWaiters(Asset* asset) {
  AssetLocks& locks = AssetLocks::get();
  const std::lock_guard guard(locks.mutex);
  const auto found = locks.infos.find(asset);
  return found != locks.infos.end() && found->second.waiters != 0;
}

bool LockedStrongRefBase::documentHasWaiters(Document* document) {
  for (unsigned int i = 0; i < document->assets(); ++i)
    if (document->asset(i)->fullyInitialized() && assetHasWaiters(document->asset(i))) return true;
  return false;
}
}
