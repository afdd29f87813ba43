// Merges the bulletins of each object, so that as few as possible are left. The others become zombies.
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"

#include <algorithm>
#include <boost/functional/hash.hpp>
#include <boost/unordered/unordered_flat_set.hpp>

namespace Qv {
namespace {
constinit bool compressionEnabled = true;

// For sets that hold one bulletin for each entity.
struct EntityHash {
  std::size_t operator()(const Bulletin* bulletin) const {
    return boost::hash<std::pair<Segment*, uint64>>()({bulletin->segment(), bulletin->entityId()});
  }
};
struct IsSameEntity {
  bool operator()(const Bulletin* a, const Bulletin* b) const {
    return a->entityId() == b->entityId() && a->segment() == b->segment();
  }
};

bool isZombie(const Bulletin* bulletin) { return bulletin->action() == Bulletin::eZombie; }

std::vector<Bulletin*> allBulletins(const Transaction* transaction) {
  std::vector<Bulletin*> all;
  all.reserve(transaction->totalDoneChanges());
  transaction->impl()->forEachBulletin(/*reverse*/ false, [&](Bulletin* bulletin) { all.push_back(bulletin); });
  return all;
}

// Merges bulletins of any kind, by asking each bulletin that is kept whether it is about the same object.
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

void mergeByEntity(const std::vector<Bulletin*>& bulletins) {
  boost::unordered_flat_set<Bulletin*, EntityHash, IsSameEntity> kept;
  kept.reserve(bulletins.size());
  for (Bulletin* next : bulletins) {
    if (isZombie(next) || !next->segment()) continue;
    const auto [it, isFirst] = kept.insert(next);
    if (isFirst) continue;
    Bulletin* first = *it;
    if (first->action() == Bulletin::eModify && next->action() == Bulletin::eDelete) {
      next->mergeBulletin(first);  // so an undo brings back the state before the modification
      first->action(Bulletin::eZombie);
      kept.erase(it);
      kept.insert(next);
      continue;
    }
    if (next->action() == Bulletin::eModify) {
      // A redo has deleted the entity while the application held it, and the application has changed it since.
      if (first->action() == Bulletin::eDelete) first->action(Bulletin::eModify);
      first->mergeBulletin(next);
    }
    if (first->action() == Bulletin::eCreate && next->action() == Bulletin::eDelete) {
      first->action(Bulletin::eZombie);
      kept.erase(it);
    }
    next->action(Bulletin::eZombie);
  }
}
}

void TransactionMgrImpl::setBulletinCompressionEnabled(bool enabled) { compressionEnabled = enabled; }

std::vector<Bulletin*> TransactionMgrImpl::mergeBulletins(std::vector<Bulletin*> bulletins) {
  return compressionEnabled ? TransactionImpl::_compressEntityBulletins(std::move(bulletins))
                            : mergeBySameObject(bulletins);
}

void TransactionMgrImpl::compressBulletins(Transaction* transaction) {
  if (!transaction->impl()->needsCompression()) return;
  std::vector<Bulletin*> all = allBulletins(transaction);
  const std::size_t count = all.size();
  if (mergeBulletins(std::move(all)).size() < count) transaction->impl()->removeZombieBulletins();
}

// Keeps one bulletin for each entity, in the order of recording. Bulletins of other kinds stay as they are, and so do
// those of entities whose asset is gone.
std::vector<Bulletin*> TransactionImpl::_compressEntityBulletins(std::vector<Bulletin*> bulletins) {
  mergeByEntity(bulletins);
  std::erase_if(bulletins, isZombie);
  return bulletins;
}
}
