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

// An entity is made by its meta type or by a factory function of its class. It lives until its last StrongRef is gone.
// A PassiveRef refers to it without keeping it alive. ConcreteEntityMetaType.h tells what a derived class has to
// declare. Change the members of an entity only inside an EntityChange, on the thread that owns the document's
// transactions.
//
// Two rules decide what a save writes. First, a change doesn't mark the asset as dirty: the caller must do that
// (Asset::markDirty). Second, an entity is saved only if a root of its own segment reaches it. A strong reference from
// elsewhere isn't enough.
class Entity : public RefCounted, public IVisitable, public VelkornObjectsCounter<Entity>, public ScalableAllocated {
public:
  static constexpr std::uint32_t NOT_MIGRATING_VERSION = 0xffffffff;
  static EntityMetaType* s_metaType();

  // Don't change the order of the virtual functions: compiled add-ins rely on it.
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  ~Entity() override = 0;
  void destroy() override;

public:
  // Null when the entity's class doesn't have this interface.
  template <class Interface>
  Interface* query() const {
    return interfaceOf<Interface>(this);
  }
  // The part of the object that holds the members of that class. Null when the object has no such part.
  virtual void* queryMTInterface(const MetaType* metaType);

protected:
  // If the result is empty, toString() uses a standard text: type, id and subscriptions.
  virtual std::wstring onToString() = 0;
  virtual bool onIsValid(Status& status) const;
  virtual EntityMetaType* onMetaType() const = 0;
  virtual std::uint64_t onSizeInBytes() const;
  virtual void onPostMigrate();

public:
  // Make and delete the migration helpers for all classes of the entity. Only tests that write old versions call the
  // first one.
  virtual void doInitializeMigrationHelpers();
  virtual void doUninitializeMigrationHelpers();
  // The version in which the class was stored, until the entity is converted. After that, the current version.
  virtual std::uint32_t version() const;

protected:
  // An override must call the base class, which records the change, fires the events and calls the observers.
  // onPreChange may stop the change by an exception. An exception from onPostChange or onPreDeletion only causes an
  // alert.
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
  // Null when the entity's segment has closed although somebody still held the entity.
  Segment* segment() const { return m_pSegment; }
  Asset* asset() const;                           // null in a standalone segment
  DataModelTransactor* owningTransactor() const;  // null when there is no document
  EntityMetaType* metaType() const { return onMetaType(); }
  int refCount() const { return use_count(); }
  std::uint64_t sizeInBytes() const { return onSizeInBytes(); }
  // Whether the entity is a root. If so, also the first of its root names.
  std::pair<bool, std::string> isRoot() const;
  bool hasRootNames() const { return m_bRoot; }
  MemberSet* outerMemberSet() const;
  static int getObjectCount() { return s_nObjectCount; }

  // State. An entity is "creating" until postCreation, and reports no changes during that time. It is "scheduled for
  // deletion" from preDeletion on, unless an undo or redo brings it back. It is "destroying" while its destructors run.
  bool isCreating() const { return m_making == EMaking::eNew; }
  void clearCreating();
  bool isDestroying() const { return m_bDestroying; }
  void setDestroying();
  bool isScheduledForDeletion() const { return m_scheduledForDeletion != 0; }
  // True while an undo or redo is making the entity again and has not restored its members yet.
  bool isWithoutState() const { return m_making == EMaking::eAgain; }
  void setScheduledForDeletion();
  bool isTransacting() const;
  bool isValid(Status& status) const { return onIsValid(status); }
  std::wstring toString();
  bool finalizeInitialization() { return onFinalizeInitialization(); }

  // Changes. Applications don't call these. They open an EntityChange, and end their factory functions with created().
  void preChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  void postChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  EntityChange* outerChange() const { return m_pOuterChange; }
  void postTransactChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details);
  void postCreation(DataChange::ETransact transact);  // created() calls this with eTransacted
  void postTransactCreation(DataChange::ETransact transact);
  void preDeletion(DataChange::ETransact transact);
  // Records the state of the entity before its first change in a transaction.
  void transactChange(const DataChange::EChangeType& type);
  // Does the same for a change that can still be refused. Throws when the state can't be recorded for an undo.
  void transactNewChange(const DataChange::EChangeType& type);
  EntityBulletin* bulletin() const { return m_pBulletin; }
  void bulletin(EntityBulletin* bulletin) { m_pBulletin = bulletin; }

  // Observers are called in the order in which they subscribed. The entity doesn't own them. A subscription ends when
  // the entity or the observer is destroyed. The list from entityObservers() may contain null.
  void subscribe(IEntityObserver* observer) { subscribe(observer, -1); }
  void unsubscribe(IEntityObserver* observer);
  bool hasEntityObserver(IEntityObserver* observer) const;
  void entityObservers(std::vector<IEntityObserver*>& observers) const;
  bool isObserving(const Entity* subject) const;
  bool isHasEntitySubjects() const;

  // Named values. They can be numbers, texts, uuids, value structs, references to Entity, and vectors of all these
  // except structs. Include NamedValues.h to use them. Adding, setting and deleting them are recorded changes.
  // The values must be heap objects. An entity takes at most 100,000. One more, a null pointer, or a value of another
  // type is refused with an alert. addValue returns false when the value is refused or the name is in use. Then the
  // caller still owns the value.
  template <class T>
  bool addValue(const std::string& name, T* value);
  // The entity always takes ownership of the value, and deletes the former value of that name.
  template <class T>
  void setValue(const std::string& name, T* value);
  // Null when there is no value with this name and type. Open an EntityChange before you change the value through the
  // pointer. Don't use the pointer after an undo, redo or abort.
  template <class T>
  T* getValue(const std::string& name) const;
  template <class T>
  bool getValue(const std::string& name, T& value) const;
  bool deleteValue(const std::string& name);

  // ---- Cloning and migration ----

  // The class of the entity's clones: a concrete base class, or null for the entity's own class. Any other class causes
  // an alert.
  const EntityMetaType* cloneAsMetaType() const;
  void cloneAsMetaType(const EntityMetaType* metaType);
  // True when the entity has another class than it was stored or copied with. If the stored class is unknown here, the
  // entity has one of its base classes. A pasted entity may have a class that the target's asset has chosen.
  bool addinMissing() const { return m_bAddinMissing; }
  void addinMissing(bool missing);
  bool isMigrating() const { return m_bMigrating; }
  void markMigrating() { m_bMigrating = true; }
  void clearMigrating() { m_bMigrating = false; }
  std::uint32_t migratingVersion(const EntityMetaType* metaType) const;

  // Visiting. The named values come first, then the member sets from the entity's own class down to this one.
  static IVisitable* extractIVisitable(Entity* entity) { return entity; }
  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eEntity; }
  bool needVisitedCheck() const override { return true; }

protected:
  explicit Entity(Segment* segment);  // for a new entity
  // For an entity that has an id already, because it is loaded, or made again by an undo or redo.
  Entity(Segment* segment, uint64 id);
  explicit Entity(DummyInternalClass);  // For classes that are only declared. It aborts the process if it is called.
  Entity(const Entity&) = delete;
  Entity& operator=(const Entity&) = delete;

  void subscribe(IEntityObserver* observer, int position);
  void addSubscribedObserver(Entity* observer, int& position);
  EntityObservers* subscribedObservers();  // makes the list when it is missing

  // The history of the entity, as bits in its named value "EntityGenesis".
  uint64 getEntityProgression() const;
  void setEntityProgression(uint64 bits);  // adds these bits to the present ones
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
  struct Rare;  // data that hardly any entity has

  Entity(Segment* segment, uint64 id, bool isNew);  // doesn't record the creation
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
  NameValueMap* nameValuePair() const;  // null when the entity has no named values
  NameValueMap& makeNameValuePair();
  void destroyNameValuePair();

  static SharedCount s_nObjectCount;

  // To keep entities small, data that most entities lack is behind a pointer, which is null until the first use.
  const uint64 m_id;
  Segment* m_pSegment;
  // The record of the entity in the running transaction, which owns the bulletin.
  EntityBulletin* m_pBulletin = nullptr;
  EntityObservers* m_pSubscribedObservers = nullptr;
  EntitySubjects* m_pSubjects = nullptr;
  // The number of the replay that has scheduled the deletion, or liveDeletion; 0 when none is scheduled.
  std::atomic<std::uint32_t> m_scheduledForDeletion = 0;
  enum class EMaking : std::uint8_t { eDone, eNew, eAgain };
  std::atomic<EMaking> m_making = EMaking::eDone;
  bool m_bDestroying = false;
  // True when a selection has ever contained the entity. Only then are selections searched for it.
  bool m_bSelected = false;
  bool m_bAddinMissing : 1 = false;
  bool m_bMigrating : 1 = false;
  bool m_bHeldByTransactor : 1 = false;
  bool m_bRoot : 1 = false;  // true when the segment has root names for the entity
  EntityChange* m_pOuterChange = nullptr;
  Rare* m_pRare = nullptr;
};
}
