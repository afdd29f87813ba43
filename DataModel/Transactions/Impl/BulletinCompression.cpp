// One object is represented by as few bulletins as possible. Those that are not needed become zombies.
#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"

namespace Qv {
namespace {
constinit bool compressionEnabled = true;

struct EntityKey {
  Segment* segment;
  uint64 id;
  friend bool operator==(const EntityKey&, const EntityKey&) = default;
  friend std::size_t hash_value(const EntityKey& key) {
    return std::hash<uint64>()(key.id * 0x9E3779B97F4A7C15u ^ reinterpret_cast<std::uintptr_t>(key.segment));
  }
};

bool isZombie(const Bulletin* bulletin) { return bulletin->action() == Bulletin::eZombie; }

std::vector<Bulletin*> allBulletins(const Transaction* transaction) {
  std::vector<Bulletin*> all;
  all.reserve(transaction->totalDoneChanges());
  transaction->impl()->forEachBulletin(/*reverse*/ false, [&](Bulletin* bulletin) { all.push_back(bulletin); });
  return all;
}

// For bulletins of any kind; asks each kept one whether it is about the same object.
std::vector<Bulletin*> mergeBySameObject(const std::vector<Bulletin*>& bulletins) {
  std::vector<Bulletin*> kept;
  for (Bulletin* next : bulletins) {
    if (isZombie(next)) continue;
    const auto same = next->action() == Bulletin::eCreate
                          ? kept.end()
                          : std::find_if(kept.begin(), kept.end(), [&](Bulletin* b) { return b->isSameObject(next); });
    Bulletin* first = same == kept.end() ? nullptr : *same;
    if (first && next->action() == Bulletin::eModify && first->action() <= Bulletin::eModify) {
      if (first->action() == Bulletin::eModify) first->mergeBulletin(next);
      next->action(Bulletin::eZombie);
      continue;
    }
    if (first && next->action() == Bulletin::eDelete && first->action() <= Bulletin::eModify) {
      const bool neverExisted = first->action() == Bulletin::eCreate;
      if (!neverExisted) next->mergeBulletin(first);
      first->action(Bulletin::eZombie);
      kept.erase(same);
      if (neverExisted) {
        next->action(Bulletin::eZombie);
        continue;
      }
    }
    kept.push_back(next);
  }
  return kept;
}
}

void TransactionMgrImpl::setBulletinCompressionEnabled(bool enabled) { compressionEnabled = enabled; }

std::vector<Bulletin*> TransactionMgrImpl::mergeBulletins(const std::vector<Bulletin*>& bulletins) {
  return compressionEnabled ? TransactionImpl::_compressEntityBulletins(bulletins) : mergeBySameObject(bulletins);
}

std::vector<Bulletin*> TransactionMgrImpl::compressBulletins(Transaction* transaction) {
  const std::vector<Bulletin*> all = allBulletins(transaction);
  std::vector<Bulletin*> kept = mergeBulletins(all);
  if (kept.size() < all.size()) transaction->impl()->removeZombieBulletins();
  return kept;
}

// One bulletin stays for each entity, in the order of recording. Bulletins of other kinds, and those of entities whose
// asset is gone, stay as they are.
std::vector<Bulletin*> TransactionImpl::_compressEntityBulletins(std::vector<Bulletin*> bulletins) {
  boost::unordered_flat_map<EntityKey, Bulletin*> kept;
  kept.reserve(bulletins.size());
  for (Bulletin* next : bulletins) {
    if (isZombie(next) || !next->segment()) continue;
    const auto [it, isFirst] = kept.try_emplace(EntityKey{next->segment(), next->entityId()}, next);
    if (isFirst) continue;
    Bulletin* first = it->second;
    if (first->action() == Bulletin::eModify && next->action() == Bulletin::eDelete) {
      next->mergeBulletin(first);  // an undo brings the state before the modification back
      first->action(Bulletin::eZombie);
      it->second = next;
      continue;
    }
    if (first->action() <= Bulletin::eModify && next->action() == Bulletin::eModify) first->mergeBulletin(next);
    if (first->action() == Bulletin::eCreate && next->action() == Bulletin::eDelete) {
      first->action(Bulletin::eZombie);
      kept.erase(it);
    }
    next->action(Bulletin::eZombie);
  }
  std::erase_if(bulletins, isZombie);
  return bulletins;
}
}
