#pragma once
// The member type of a value struct T. T adds its members in initializeMemberSet(version, set).
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Migration/MigrationHelper.h"
#include "DataModel/Visitor/VisitorContext.h"

#include <concepts>
#include <string>

namespace Qv {
// A struct may keep its stored version and its migration helper in fields of its own. Then migratingVersion() and
// migrationHelper() must return references to them. Each class of a hierarchy has its own fields.
template <class T>
concept MigratingValue = requires(T& value) {
  { value.migratingVersion() } -> std::same_as<std::uint32_t&>;
  { value.migrationHelper() } -> std::same_as<MigrationHelper*&>;
};

// T may also have toString(). A base struct of others may have a virtual queryMTInterface(const ValueMetaType*). It
// must begin at the address of the whole value, since its hooks get that address. If older versions of T exist in
// files, T may have a QV_MIGRATION_HELPER and a public conversion function,
//   EMigrationStatus postMigrate(std::uint32_t storedVersion, const VisitorContext& context);
// If it returns eIncomplete, the helper is kept for a migrator.
template <class T>
class ConcreteValueMetaType : public ValueMetaType {
public:
  ConcreteValueMetaType(const char* identifier, std::uint32_t version, const char* className,
                        const std::string& addInIdentifier = {}, const UniqueString* baseIdentifier = nullptr)
      : ValueMetaType(UniqueString::find(identifier, true), className + std::string("ValueMetaType"), version,
                      className, baseIdentifier, addInIdentifier) {}

  static ConcreteValueMetaType* init() { return T::s_metaType(); }  // the only object of this class

  // A MigratingValue must call this at the end of its constructors.
  void initializeValue(T* p) {
    initializeMemberSetIfNeeded(p);
    p->migratingVersion() = version();
    p->migrationHelper() = nullptr;
  }

protected:
  using Context = const VisitorContext&;
  std::uint64_t doSizeInBytes(Context) override { return sizeof(T); }
  void* doConstruct() override { return new T(); }
  void* doConstruct(void* p, Context) override { return new (p) T(); }
  void doDestruct(void* p) override { delete static_cast<T*>(p); }
  std::wstring doToString(const void* p, Context context) override {
    if constexpr (requires(const T& value) { value.toString(); })
      return static_cast<const T*>(p)->toString();
    else
      return ValueMetaType::doToString(p, context);
  }

  void initializeMemberSet(std::uint32_t version, MemberSet* set, void* p, Context) override {
    static_cast<T*>(p)->initializeMemberSet(version, set);
  }
  void onMigratingMemberSet(void* p, std::uint32_t version, MemberSet* set, Context) override {
    set->initialize(p, className().c_str());
    static_cast<T*>(p)->initializeMemberSet(version, set);
  }
  void* doQueryMTInterface(void* p) override {
    if constexpr (requires(T & value) { value.queryMTInterface(this); })
      return static_cast<T*>(p)->queryMTInterface(this);
    else
      return p;
  }

  MigrationHelper* doMigrationHelper(void* p) override {
    if constexpr (MigratingValue<T>)
      return static_cast<T*>(p)->migrationHelper();
    else if constexpr (HasMigrationHelper<T>)
      return static_cast<T*>(p)->migrationHelper().get();
    else
      return nullptr;
  }
  void doCreateMigrationHelper(void* p, Context context) override {
    if constexpr (HasMigrationHelper<T>)
      static_cast<T*>(p)->migrationHelper().createMigrationHelper(p, this, context.segment());
  }
  bool doDeleteMigrationHelper(void* p, Context) override {
    if constexpr (HasMigrationHelper<T>)
      return static_cast<T*>(p)->migrationHelper().deleteMigrationHelper();
    else
      return false;
  }
  EMigrationStatus onPostMigrate(void* p, std::uint32_t storedVersion, Context context) override {
    if constexpr (requires { requires isOwnMember<T, decltype(&T::postMigrate)>; })
      return static_cast<T*>(p)->postMigrate(storedVersion, context);
    else
      return EMigrationStatus::eComplete;
  }
  void doMigratingVersion(void* p, std::uint32_t version, Context) override {
    if constexpr (MigratingValue<T>) static_cast<T*>(p)->migratingVersion() = version;
  }
  std::uint32_t doMigratingVersion(void* p, Context context) override {
    if constexpr (MigratingValue<T>)
      return static_cast<T*>(p)->migratingVersion();
    else
      return ValueMetaType::doMigratingVersion(p, context);
  }
};
}
