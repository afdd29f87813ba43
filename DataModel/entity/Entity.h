#pragma once
// The base class of every object that lives in a segment.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Visitor/IVisitable.h"
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/DataChange.h"
#include "Platform/Objects/InterfaceOf.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Objects/ScalableAllocated.h"

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class DataModelTransactor;
class EntityBulletin;
class EntityChange;
class EntityMetaType;
class EntityObservers;
class EntitySubjects;
class IEntityObserver;
class MemberMetaType;
class MemberSet;
class NameValueMap;
class TransactionMgr;

// An entity is made by its meta type or by its class's factory, and lives until its last StrongRef is gone. A
// PassiveRef names it without keeping it. ConcreteEntityMetaType.h tells what a derived class has to declare. An
// entity's members change only inside an EntityChange, on the thread that owns the document's transactions.
//
// Two rules decide what a save writes. An edit marks nothing dirty: the caller marks the asset (Asset::markDirty). And
// an entity is saved only when a root of its own segment reaches it; a strong reference from elsewhere doesn't keep it.
class Entity : public RefCounted, public IVisitable, public VelkornObjectsCounter<Entity>, public ScalableAllocated {
public:
  static constexpr std::uint32_t NOT_MIGRATING_VERSION = 0xffffffff;
  static EntityMetaType* s_metaType();

  // The order of the virtual functions is fixed: compiled add-ins rely on it.
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  ~Entity() override = 0;
  void destroy() override;

public:
  template <class Interface>
  Interface* query() const {  // null when the entity's class does not have that interface
    return interfaceOf<Interface>(this);
  }
  // The part of the object that holds the members of that meta type; null when it has none.
  virtual void* queryMTInterface(const MetaType* metaType);

protected:
  virtual std::wstring onToString() = 0;  // an empty answer stands for the standard text: type, id and subscriptions
  virtual bool onIsValid(Status& status) const;
  virtual EntityMetaType* onMetaType() const = 0;
  virtual std::uint64_t onSizeInBytes() const;
  virtual void onPostMigrate();

public:
  // These make and delete the migration helpers of all classes of the entity. Only tests that write old versions call
  // the first.
  virtual void doInitializeMigrationHelpers();
  virtual void doUninitializeMigrationHelpers();
  // The version that the class was stored with, until the entity is converted; then the class's current version.
  virtual std::uint32_t version() const;

protected:
  // Overrides call the base, which records the change, fires the events and tells the observers. An exception from
  // onPreChange stops the change. One from onPostChange or onPreDeletion only raises an alert.
  virtual void onPreChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  virtual void onPostChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  virtual void onPreDeletion(DataChange::ETransact transact);
  virtual void onPostCreation(DataChange::ETransact transact);
  virtual void onPostTransactChange(DataChange::ETransact transact, const DataChange::EChangeType& type,
                                    DataChange* details);
  virtual void onPostTransactCreation(DataChange::ETransact transact);
  virtual bool onFinalizeInitialization();

public:
  // Identity
  uint64 id() const { return m_id; }
  Segment* segment() const { return m_pSegment; }  // null for a leaked entity whose segment has closed
  Asset* asset() const;                            // null in a standalone segment
  DataModelTransactor* owningTransactor() const;   // null without a document
  EntityMetaType* metaType() const { return onMetaType(); }
  int refCount() const { return use_count(); }
  std::uint64_t sizeInBytes() const { return onSizeInBytes(); }
  std::pair<bool, std::string> isRoot() const;  // whether it is a root, and the first of its names if so
  bool hasRootNames() const { return m_bRoot; }
  MemberSet* outerMemberSet() const;
  static int getObjectCount() { return s_nObjectCount; }

  // State. An entity is creating until postCreation, and reports no changes meanwhile. It is scheduled for deletion
  // from preDeletion on, unless an undo or redo brings it back, and destroying while its destructors run.
  bool isCreating() const { return m_making == EMaking::eNew; }
  void clearCreating();
  bool isDestroying() const { return m_bDestroying; }
  void setDestroying();
  bool isScheduledForDeletion() const { return m_scheduledForDeletion != 0; }
  bool isWithoutState() const { return m_making == EMaking::eAgain; }  // an undo or redo is making it again
  void setScheduledForDeletion();
  bool isTransacting() const;
  bool isValid(Status& status) const { return onIsValid(status); }
  std::wstring toString();
  bool finalizeInitialization() { return onFinalizeInitialization(); }

  // Changes. Applications open an EntityChange and end their factories with created(); the library calls these.
  void preChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  void postChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  EntityChange* outerChange() const { return m_pOuterChange; }
  void postTransactChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  void postCreation(DataChange::ETransact transact);  // the factory's last step, with eTransacted
  void postTransactCreation(DataChange::ETransact transact);
  void preDeletion(DataChange::ETransact transact);
  void transactChange(const DataChange::EChangeType& type);  // records the state before the transaction's first change
  // The same for a change that can still be refused: throws when the state can't be recorded for an undo.
  void transactNewChange(const DataChange::EChangeType& type);
  EntityBulletin* bulletin() const { return m_pBulletin; }
  void bulletin(EntityBulletin* bulletin) { m_pBulletin = bulletin; }

  // Observers are told in the order in which they subscribed. The entity doesn't own them, and a subscription ends with
  // either side. In the list that entityObservers gives, null stands for a place that is empty.
  void subscribe(IEntityObserver* observer) { subscribe(observer, -1); }
  void unsubscribe(IEntityObserver* observer);
  bool hasEntityObserver(IEntityObserver* observer) const;
  void entityObservers(std::vector<IEntityObserver*>& observers) const;
  bool isObserving(const Entity* subject) const;
  bool isHasEntitySubjects() const;

  // Named values: numbers, texts, uuids, value structs, references to Entity, and vectors of all but the structs. To
  // use them, include NamedValues.h. The values are heap objects. An entity takes at most 100,000; one more, a null
  // pointer, or a value of another type is refused with an alert. Adding, setting and deleting are recorded changes.
  // addValue answers false when the value is refused or the name is in use, and then the caller still owns the value.
  template <class T>
  bool addValue(const std::string& name, T* value);
  // The entity takes the value over in any case, and deletes the one that had the name.
  template <class T>
  void setValue(const std::string& name, T* value);
  // Null when there is no such value of this type. A change through the pointer needs an EntityChange around it, and
  // the pointer doesn't outlast an undo, redo or abort.
  template <class T>
  T* getValue(const std::string& name) const;
  template <class T>
  bool getValue(const std::string& name, T& value) const;
  bool deleteValue(const std::string& name);

  // Cloning and migration

  // The class that clones of the entity get: a concrete base class, or null for its own. Any other raises an alert.
  const EntityMetaType* cloneAsMetaType() const;
  void cloneAsMetaType(const EntityMetaType* metaType);
  // Whether the entity has another class than it was stored or copied with. That is a base class when its own is
  // unknown here, or the class that the asset into which it was pasted puts in place of its own.
  bool addinMissing() const { return m_bAddinMissing; }
  void addinMissing(bool missing);
  bool isMigrating() const { return m_bMigrating; }
  void markMigrating() { m_bMigrating = true; }
  void clearMigrating() { m_bMigrating = false; }
  std::uint32_t migratingVersion(const EntityMetaType* metaType) const;

  // Visiting: the named values, then the member sets from the entity's own class down to this one.
  static IVisitable* extractIVisitable(Entity* entity) { return entity; }
  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eEntity; }
  bool needVisitedCheck() const override { return true; }

protected:
  explicit Entity(Segment* segment);    // a new entity
  Entity(Segment* segment, uint64 id);  // one that has an id already: loaded, or made again by an undo or redo
  explicit Entity(DummyInternalClass);  // for classes that are only declared; it aborts when it is reached
  Entity(const Entity&) = delete;
  Entity& operator=(const Entity&) = delete;

  void subscribe(IEntityObserver* observer, int position);
  void addSubscribedObserver(Entity* observer, int& position);
  EntityObservers* subscribedObservers();  // made when missing

  // What the entity has been through, as bits in its named value "EntityGenesis".
  uint64 getEntityProgression() const;
  void setEntityProgression(uint64 bits);  // added to those it has
  void resetGenesis(uint64 value);

  void migratingVersion(const EntityMetaType* metaType, std::uint32_t version);
  EMigrationStatus postMigrate(std::uint32_t version);

private:
  friend class CloningStream;
  friend class DataModelTransactor;
  friend class EntityBulletin;
  friend class EntityChange;
  friend class EntityMetaType;
  friend class EntityObservers;
  friend class EntitySubjects;
  friend class EntityTxnStream;
  friend class LogicalSelection;
  friend class SegmentImpl;
  template <class T>
  friend class ConcreteEntityMetaType;
  template <class T>
  friend class ::VelkornObjectsCounter;
  struct Rare;  // what hardly any entity has

  Entity(Segment* segment, uint64 id, bool isNew);  // without a record of its creation
  void beforeChange() const;                        // stops a backup that is reading the segment
  TransactionMgr* transactionMgr() const;
  bool isDoingUndoRedoOrAbort() const;
  bool isHeardByObservers() const;
  EntityBulletin* makeBulletin(int action, const DataChange::EChangeType& type = DataChange::eNone);
  bool canDelete() const;
  bool isWithOtherThread() const;
  void transactDelete();
  void firePostCreation(DataChange::ETransact transact);
  void firePreDeletion(DataChange::ETransact transact);
  void endSubscriptions(DataChange::ETransact transact);
  void nullSegment();
  void dropObservers();
  Rare& rare();
  void visitStoredMemberSets(Visitor* visitor);

  bool _storeValue(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value,
                   bool replace);
  void* _getValue(const std::string& name, const MemberMetaType* type, const MemberMetaType* elementType) const;
  NameValueMap* nameValuePair() const;  // null: there is none
  NameValueMap& makeNameValuePair();
  void destroyNameValuePair();

  static SharedCount s_nObjectCount;

  // Everything that most entities don't have is a pointer, null until its first use.
  const uint64 m_id;
  Segment* m_pSegment;
  EntityBulletin* m_pBulletin = nullptr;  // records the entity in the running transaction, which owns the bulletin
  EntityObservers* m_pSubscribedObservers = nullptr;
  EntitySubjects* m_pSubjects = nullptr;
  std::atomic<std::uint32_t> m_scheduledForDeletion = 0;  // the number of the replay that did it, or liveDeletion
  enum class EMaking : std::uint8_t { eDone, eNew, eAgain };
  std::atomic<EMaking> m_making = EMaking::eDone;
  bool m_bDestroying = false;
  bool m_bSelected = false;  // a selection has named it at some time; only then are selections looked for
  bool m_bAddinMissing : 1 = false;
  bool m_bMigrating : 1 = false;
  bool m_bHeldByTransactor : 1 = false;
  bool m_bRoot : 1 = false;  // the segment keeps names for it
  EntityChange* m_pOuterChange = nullptr;
  Rare* m_pRare = nullptr;
};
}
