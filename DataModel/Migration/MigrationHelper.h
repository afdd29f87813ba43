#pragma once
// Holds stored members that a class no longer has, from the load of an object until they are converted.
#include "DataModel/MemberSet/MemberSet.h"
#include "Platform/Objects/ScalableAllocated.h"

#include <memory>
#include <string>

namespace Qv {
class MetaType;
class MigrationHelperSlotBase;
class Segment;

// A class derives its own helper from this one and adds the old members. The segment owns the helper. It deletes the
// helper once the object is converted, or else after the last migrator, but never later than the object. The
// postSegmentLoad hook is not called for a value inside a helper, but for the place to which the conversion has moved
// it.
class MigrationHelper : public ScalableAllocated {
public:
  explicit MigrationHelper(Segment* segment) : m_pSegment(segment) {}
  MigrationHelper(const MigrationHelper& other) : m_pSegment(other.m_pSegment) {}
  MigrationHelper& operator=(const MigrationHelper& other);
  virtual ~MigrationHelper();

  // The object that takes the stored members of a former base class; null when the helper has none for this meta type.
  virtual void* queryMTInterface(const MetaType* metaType);
  Segment* segment() const { return m_pSegment; }

private:
  friend class MigrationHelperSlotBase;
  friend class MigratorImpl;

  Segment* m_pSegment;
  // The slot that points to this helper; emptied when the helper is deleted.
  MigrationHelperSlotBase* m_pSlot = nullptr;
  void* m_pInstance = nullptr;  // with the meta type, the key under which the segment keeps this helper
  MetaType* m_pMetaType = nullptr;
  std::shared_ptr<MigrationHelper> m_pSelf;  // owns nothing; migrators watch it to learn that a value is gone
  unsigned m_nWaitingMigrators = 0;          // migrators that were given the helper's value and have not run yet
};

// Where an object keeps its helper. The slot and the helper point to each other, so either may be destroyed first.
class MigrationHelperSlotBase {
public:
  MigrationHelperSlotBase() = default;
  // The copy of a value uses the original's helper, but is not told when that is deleted.
  MigrationHelperSlotBase(const MigrationHelperSlotBase& other) : m_pHelper(other.m_pHelper) {}
  MigrationHelperSlotBase& operator=(const MigrationHelperSlotBase& other);
  ~MigrationHelperSlotBase() { deleteMigrationHelper(); }

  explicit operator bool() const { return m_pHelper != nullptr; }
  // False when the object has no helper of its own.
  bool deleteMigrationHelper() { return m_bOwnHelper && unregister(); }

protected:
  void registerHelper(void* instance, MetaType* metaType, MigrationHelper* helper);

  bool m_bOwnHelper = false;  // comes first: member sets can't follow a pointer at the start of an object
  MigrationHelper* m_pHelper = nullptr;

private:
  friend class MigrationHelper;
  bool unregister();
};

template <class Helper>
class MigrationHelperSlot : public MigrationHelperSlotBase {
public:
  Helper* get() const { return static_cast<Helper*>(m_pHelper); }  // null unless the object is being migrated
  Helper* operator->() const { return get(); }

  // Registers a field of the helper as a member of an older version. Include MemberTypes.h.
  template <class Field>
  Member* addNewMember(MemberSet* set, const std::string& id, Field Helper::*field) {
    Member* const member = set->addNewMember(id, &(get()->*field), {}, reinterpret_cast<void**>(&m_pHelper));
    member->set(Member::eInMigrationHelper);
    return member;
  }
  void createMigrationHelper(void* instance, MetaType* metaType, Segment* segment) {
    if (!m_bOwnHelper) registerHelper(instance, metaType, new Helper(segment));
  }
};

// Whether a pointer to a member names a member that the class T declares itself, and doesn't inherit.
template <class T, class PointerToMember>
constexpr bool isOwnMember = false;
template <class T, class Type>
constexpr bool isOwnMember<T, Type T::*> = true;
}

// For an entity class or a value struct whose older versions stored members that it no longer has. What follows the
// macro is private.
#define QV_MIGRATION_HELPER(Helper)                                                \
public:                                                                            \
  Qv::MigrationHelperSlot<Helper>& migrationHelper() { return m_migrationHelper; } \
                                                                                   \
private:                                                                           \
  Qv::MigrationHelperSlot<Helper> m_migrationHelper;

namespace Qv {
template <class T>
concept HasMigrationHelper = requires(T& object) {
  requires isOwnMember<T, decltype(&T::migrationHelper)>;
  object.migrationHelper().deleteMigrationHelper();
};
}
