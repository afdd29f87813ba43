#pragma once
// Records one entity in one transaction and takes it back and forth in an abort, undo or redo.
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Objects/DataChange.h"

#include <string>
#include <vector>

namespace Qv {
class Entity;
class UniqueString;

// A bulletin knows its entity by segment and id, since the entity may die and be made again. States lie in the
// manager's temporary stream, and a replay writes whole states back. The entity points to the one bulletin that records
// it now; that pointer goes when a transaction starts or ends, so that the next change makes a new bulletin.
class EntityBulletin final : public Bulletin {
public:
  static constexpr int changeTypeBits = 16;
  static void* operator new(std::size_t);
  static void operator delete(void* bulletin);
  EntityBulletin(ITransactor* transactor, Entity* entity, EAction action, Change::EChangeType kind,
                 const DataChange::EChangeType& type);

  Entity* entity() const;  // null while it doesn't exist
  EntityTxnStream* entityTxnStream() const;
  // False when the state before a modification could not be written.
  bool canRevert() const { return action() != eModify || m_beforePosition != EntityTxnStream::noPosition; }
  // Whether it is the creation of an entity, and no document has recorded any state since.
  bool isNewerThanStates() const { return action() == eCreate && m_beforePosition == EntityTxnStream::statesOfAll(); }
  void addChangeType(const DataChange::EChangeType& type);
  void postCreate(const Entity* entity);  // notes its class: the entity may have to be made again
  void noteRootNames();                   // before the first change of them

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
  Entity* entityOfReplay() const;  // also one that an earlier replay has lost
  void makeAgain();
  void revert();  // to the state before the transaction
  void restore(Entity* entity, uint64 position);
  void scheduleDeletion(Entity* entity);  // at the end of the replay, unless somebody holds it
  void markChanged();                     // the asset, at the end of the replay
  void takeRootNames(bool remember);
  void takeOverRootNames(const EntityBulletin& other);
  void giveRootNames(Entity* entity, std::vector<std::string> EntityTxnStream::RootNames::*names);

  const DataChange::EChangeType& changeType() const;
  const UniqueString* metaTypeId() const;  // null: not noted yet

  // A history holds one of these for each change, so they are kept small.
  // Where the stream has the state before the transaction. A creation has none, and keeps the number of states that
  // there were then.
  uint64 m_beforePosition : EntityTxnStream::positionBits;
  uint64 m_changeType : changeTypeBits;  // the number of the set of kinds; only few sets occur
  // This parts the fields. Were they one run of 15 bytes, clang 14 would write them back with a byte of the next
  // bulletin, perhaps another thread's.
  uint64 : 0;
  uint64 m_afterPosition : EntityTxnStream::positionBits;  // of the state before the last undo
  uint64 m_metaType : 21 = 0;                              // the number of its identifier; 0: not noted yet
  uint64 m_bAttached : 1 = true;                           // the entity may point here
  uint64 m_bPreChangeTold : 1 = false;
  uint64 m_bRootNames : 1 = false;  // the stream keeps them, hardly any bulletin has some
};
}
