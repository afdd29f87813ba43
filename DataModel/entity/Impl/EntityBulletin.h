#pragma once
// The record of one entity in one transaction. It restores the entity's state in an abort, undo or redo.
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Objects/DataChange.h"

#include <string>
#include <vector>

namespace Qv {
class Entity;
class UniqueString;

// A bulletin finds its entity by segment and id, since the entity may be destroyed and made again. The states lie in
// the temporary stream of the transaction manager. A replay always restores a whole state. The entity points to its
// bulletin in the running transaction. This pointer is cleared whenever a transaction starts or ends, so that the next
// change makes a new bulletin.
class EntityBulletin final : public Bulletin {
public:
  static constexpr int changeTypeBits = 16;
  static void* operator new(std::size_t);
  static void operator delete(void* bulletin);
  EntityBulletin(ITransactor* transactor, Entity* entity, EAction action, Change::EChangeType kind,
                 const DataChange::EChangeType& type);

  Entity* entity() const;  // null while the entity doesn't exist
  EntityTxnStream* entityTxnStream() const;
  // False when the state before a modification could not be recorded.
  bool canRevert() const { return action() != eModify || m_beforePosition != EntityTxnStream::noPosition; }
  // True for the creation of an entity, if no document has recorded any state since.
  bool isNewerThanStates() const { return action() == eCreate && m_beforePosition == EntityTxnStream::statesOfAll(); }
  void addChangeType(const DataChange::EChangeType& type);
  void postCreate(const Entity* entity);  // notes the entity's class, since the entity may have to be made again
  void noteRootNames();                   // call this before the entity's root names change for the first time

protected:
  ~EntityBulletin() override;

private:
  void onPreStart(Transaction*) override { detach(); }
  void onPostStart(Transaction*) override {}
  void onPreCommit(Transaction* transaction) override;
  void onPostCommit(Transaction*) override {}
  void onPreAbort(Transaction* transaction) override;
  void onPostAbort(Transaction* transaction) override;
  void onPreUndo(Transaction* transaction) override;
  void onPostUndo(Transaction* transaction) override;
  void onPreRedo(Transaction* transaction) override;
  void onPostRedo(Transaction* transaction) override;
  void onPreNotifyChange(bool undoing) override;
  void onPostNotifyChange(bool undoing) override;
  void onPostTransactNotifyChange(bool undoing) override;
  bool onIsSameTypeChange(Bulletin* other) const override;
  std::wstring onToString() const override;
  bool onIsSameObject(Bulletin* other) const override;
  void onMergeBulletin(Bulletin* other) override;
  bool onHandleAssetDelete(Asset* asset) override;

  void detach();
  DataChange::ETransact replayFlags() const;
  Entity* entityOfReplay() const;  // also finds an entity that an earlier replay has lost
  void makeAgain();
  void revert();  // restores the state before the transaction
  void restore(Entity* entity, uint64 position);
  void scheduleDeletion(Entity* entity);  // the entity is deleted at the end of the replay, unless somebody holds it
  void markChanged();                     // marks the asset as changed at the end of the replay
  void takeRootNames(bool remember);
  void takeOverRootNames(const EntityBulletin& other);
  void giveRootNames(Entity* entity, std::vector<std::string> EntityTxnStream::RootNames::*names);

  const DataChange::EChangeType& changeType() const;
  const UniqueString* metaTypeId() const;  // null when it isn't noted yet

  // A history has a bulletin for each changed entity, so the members are kept small.
  // The position of the state before the transaction. A creation has no such state. It keeps the number of states that
  // had been recorded at that time.
  uint64 m_beforePosition : EntityTxnStream::positionBits;
  uint64 m_changeType : changeTypeBits;  // The number of the combination of change kinds. Only few combinations occur.
  // Separates the bit fields. As a single run of 15 bytes, clang 14 would write them together with the first byte of
  // the next bulletin, which another thread may be using.
  uint64 : 0;
  uint64 m_afterPosition : EntityTxnStream::positionBits;  // the position of the state before the last undo
  uint64 m_metaType : 21 = 0;                              // the number of the identifier; 0 when it isn't noted yet
  uint64 m_bAttached : 1 = true;                           // true while the entity may point to this bulletin
  uint64 m_bPreChangeTold : 1 = false;
  // True when the stream keeps root names for this bulletin. Hardly any bulletin has some.
  uint64 m_bRootNames : 1 = false;
};
}
