#pragma once
// Two macros that declare and define everything an entity class needs.
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Migration/MigrationHelper.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
// The meta type of the entity class T. It makes entities by the constructor T(segment, id). T adds its members in
// initializeMemberSet(version, set). For files of an older version, that function is called with the older number. Then
// it must add exactly the members that the class had: if (version > 0) set->addNewMember("title", &m_title);
// A class with older versions may have a QV_MIGRATION_HELPER and a conversion function,
//   EMigrationStatus postMigrate(std::uint32_t storedVersion);
// It is called on a loading thread, after that of the base class. If it returns eIncomplete, the helper is kept for a
// migrator.
template <class T>
class ConcreteEntityMetaType : public EntityMetaType {
public:
  // Not inline, since s_metaType() is called for every object and must stay short.
  [[gnu::noinline]] ConcreteEntityMetaType(const char* addInId, const char* guid, const char* name,
                                           std::uint32_t version, const MetaType* base, const char* className)
      : EntityMetaType(addInId, UniqueString::find(guid, true), name, version, base->identifier(),
                       std::is_abstract_v<T> ? eAbstract : eConcrete),
        m_className(className) {}
  static ConcreteEntityMetaType* get() { return T::s_metaType(); }

  // Each constructor of the class must call this last. The first object adds the members to the member set.
  void initializeMemberSetIfNeeded(T* entity) {
    MemberSet* const set = memberSet();
    set->fillOnce([&] {
      markCoreAddIn();
      set->initialize(static_cast<Entity*>(entity), m_className);
      entity->initializeMemberSet(version(), set);
      set->base(baseMemberSet());
    });
    if (!entity->isCreating()) prepareMigration(entity);
  }

  // The steps of a migration, for class T without its base classes.
  void createMigrationHelper(T* entity) {
    if constexpr (HasMigrationHelper<T>)
      entity->migrationHelper().createMigrationHelper(entity, this, entity->segment());
  }
  bool deleteMigrationHelper(T* entity) {
    if constexpr (HasMigrationHelper<T>) return entity->migrationHelper().deleteMigrationHelper();
    return false;
  }
  void* queryMigrationHelper(T* entity, const MetaType* metaType) {
    if constexpr (HasMigrationHelper<T>) {
      if (entity->migrationHelper()) return entity->migrationHelper()->queryMTInterface(metaType);
    }
    return nullptr;
  }
  void convert(T* entity) {
    const std::uint32_t stored = entity->Entity::migratingVersion(this);
    if (stored >= version()) return;
    EMigrationStatus status = EMigrationStatus::eComplete;
    if constexpr (requires { requires isOwnMember<T, decltype(&T::postMigrate)>; })
      status = entity->postMigrate(stored);
    if (status == EMigrationStatus::eComplete) deleteMigrationHelper(entity);
    entity->Entity::migratingVersion(this, version());
  }
  virtual std::uint64_t entityObjectSize() const { return sizeof(T); }  // sizeInBytes() is that of an Entity

protected:
  void onCreateMigrationHelper(Entity* entity) override { createMigrationHelper(static_cast<T*>(entity)); }
  void onMigratingMemberSet(Entity* prototype, std::uint32_t version, MemberSet* set) override {
    set->initialize(prototype, m_className);
    static_cast<T*>(prototype)->initializeMemberSet(version, set);
  }
  StrongRefCreator<Entity> onCreate(Segment* segment, uint64 id) override {
    if constexpr (std::is_abstract_v<T>)
      return {};
    else
      return StrongRefCreator<T>(new T(segment, id));
  }

private:
  const char* const m_className;
};

// A factory function of a class must call this last. The new entity joins the running transaction, its onPostCreation
// is called, and then it is announced. onPostCreation sees only what the factory has set before.
template <class T>
StrongRefCreator<T> created(T* newEntity) {
  StrongRefCreator<T> entity(newEntity);
  newEntity->postCreation(DataChange::eTransacted);
  return entity;
}
}

// Put this into the class. The class also needs a constructor (Qv::Segment*, Qv::uint64 id), and all its constructors
// must end with initializeMemberSetIfNeeded().
#define QV_ENTITY_CLASS(Class)                                                         \
public:                                                                                \
  static Qv::ConcreteEntityMetaType<Class>* s_metaType();                              \
  static const Qv::UniqueString* s_metaTypeId() { return s_metaType()->identifier(); } \
  void* queryMTInterface(const Qv::MetaType* metaType) override;                       \
  std::uint32_t version() const override;                                              \
  void doInitializeMigrationHelpers() override;                                        \
  void doUninitializeMigrationHelpers() override;                                      \
                                                                                       \
protected:                                                                             \
  Qv::EntityMetaType* onMetaType() const override;                                     \
  void onPostMigrate() override;                                                       \
                                                                                       \
private:                                                                               \
  friend class Qv::ConcreteEntityMetaType<Class>;                                      \
  void initializeMemberSetIfNeeded();                                                  \
  void initializeMemberSet(std::uint32_t version, Qv::MemberSet* set);

// Put this into the source file, in the namespace of the class. The module's Registration.cpp calls s_metaType().
#define QV_IMPLEMENT_ENTITY_CLASS(Class, Base, addInId, guid, currentVersion)                           \
  Qv::ConcreteEntityMetaType<Class>* Class::s_metaType() {                                              \
    static Qv::ConcreteEntityMetaType<Class> metaType(addInId, guid, #Class "MetaType", currentVersion, \
                                                      Base::s_metaType(), #Class);                      \
    return &metaType;                                                                                   \
  }                                                                                                     \
  Qv::EntityMetaType* Class::onMetaType() const { return s_metaType(); }                                \
  void* Class::queryMTInterface(const Qv::MetaType* metaType) {                                         \
    if (metaType == s_metaType()) return static_cast<Qv::Entity*>(this);                                \
    void* const ofBase = Base::queryMTInterface(metaType);                                              \
    return ofBase ? ofBase : s_metaType()->queryMigrationHelper(this, metaType);                        \
  }                                                                                                     \
  std::uint32_t Class::version() const { return migratingVersion(s_metaType()); }                       \
  void Class::doInitializeMigrationHelpers() {                                                          \
    Base::doInitializeMigrationHelpers();                                                               \
    s_metaType()->createMigrationHelper(this);                                                          \
  }                                                                                                     \
  void Class::doUninitializeMigrationHelpers() {                                                        \
    Base::doUninitializeMigrationHelpers();                                                             \
    s_metaType()->deleteMigrationHelper(this);                                                          \
  }                                                                                                     \
  void Class::onPostMigrate() {                                                                         \
    Base::onPostMigrate();                                                                              \
    s_metaType()->convert(this);                                                                        \
  }                                                                                                     \
  void Class::initializeMemberSetIfNeeded() { s_metaType()->initializeMemberSetIfNeeded(this); }
