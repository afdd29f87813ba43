#pragma once
// The place of stored members that a class no longer has, from the load of an object until they are converted.
#include "DataModel/MemberSet/MemberSet.h"
#include "Platform/Objects/ScalableAllocated.h"

#include <memory>
#include <string>

namespace Qv {
class MetaType;
class MigrationHelperSlotBase;
class Segment;

// A class derives its helper from this one and adds the old members. The segment owns it. It lives until the conversion
// of its object is complete, else until the last migrator has run, and never longer than its object. A value that
// lies in a helper gets no postSegmentLoad hook there; it gets it where the conversion has put it.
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
  MigrationHelperSlotBase* m_pSlot = nullptr;  // it is emptied when the helper goes
  void* m_pInstance = nullptr;                 // with the meta type, what the helper of a slot is registered under
  MetaType* m_pMetaType = nullptr;
  std::shared_ptr<MigrationHelper> m_pSelf;  // owns nothing; migrators watch it to learn that a value is gone
  unsigned m_nWaitingMigrators = 0;          // those that were handed its value and have not run
};

// Where an object keeps its helper. A slot and its helper know each other, so either may go first.
class MigrationHelperSlotBase {
public:
  MigrationHelperSlotBase() = default;
  // The copy of a value sees the helper of the original, and is not told when that goes.
  MigrationHelperSlotBase(const MigrationHelperSlotBase& other) : m_pHelper(other.m_pHelper) {}
  MigrationHelperSlotBase& operator=(const MigrationHelperSlotBase& other);
  ~MigrationHelperSlotBase() { deleteMigrationHelper(); }

  explicit operator bool() const { return m_pHelper != nullptr; }
  bool deleteMigrationHelper() { return m_bOwnHelper && unregister(); }  // false: the object has no helper of its own

protected:
  void registerHelper(void* instance, MetaType* metaType, MigrationHelper* helper);

  bool m_bOwnHelper = false;  // first, since a member set can't reach through a pointer at the start of an object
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

// Whether a pointer to a member names one that the class T declares itself, not one that it inherits.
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
