#pragma once
// The member type of a value struct T, which registers its members in initializeMemberSet(version, set).
#include "DataModel/MemberSet/ValueMetaType.h"

#include <concepts>
#include <string>

namespace Qv {
class MigrationHelper;

// A struct that can be migrated also has migratingVersion() and migrationHelper(), which give references to its fields,
// and each class of a hierarchy has its own.
template <class T>
concept MigratingValue = requires(T& value) {
  { value.migratingVersion() } -> std::same_as<std::uint32_t&>;
  { value.migrationHelper() } -> std::same_as<MigrationHelper*&>;
};

// T may also have toString(), and when others derive from it a virtual queryMTInterface(const ValueMetaType*).
template <class T>
class ConcreteValueMetaType : public ValueMetaType {
public:
  ConcreteValueMetaType(const char* identifier, std::uint32_t version, const char* className,
                        const std::string& addInIdentifier = {}, const UniqueString* pBaseIdentifier = nullptr)
      : ValueMetaType(UniqueString::find(identifier, true), className + std::string("ValueMetaType"), version,
                      className, pBaseIdentifier, addInIdentifier) {}

  // The last step of the constructors of structs that can be migrated.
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

  void initializeMemberSet(std::uint32_t version, MemberSet* pSet, void* p, Context) override {
    static_cast<T*>(p)->initializeMemberSet(version, pSet);
  }
  void onMigratingMemberSet(void* p, std::uint32_t version, MemberSet* pSet, Context) override {
    pSet->initialize(p, className().c_str());
    static_cast<T*>(p)->initializeMemberSet(version, pSet);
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
    else
      return nullptr;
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
