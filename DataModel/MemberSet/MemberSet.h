#pragma once
// The persisted members of one class, without those of its base class.
#include "DataModel/MemberSet/Member.h"
#include "DataModel/Visitor/IVisitable.h"
#include "Platform/Objects/Locks.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Entity;
class EntityMetaType;
class MemberMetaType;
class MetaType;
class ValueMetaType;

// A set is filled once. Then any number of threads can read it without a lock. Members are stored in the byte order of
// their ids, and the ids themselves are not stored. So a class needs a new version whenever a member is added or
// removed, changes its type, or gets an id that changes the order. Most classes only call addNewMember, in their
// initializeMemberSet.
class MemberSet : public IVisitable {
public:
  MemberSet() = default;
  ~MemberSet() override;
  MemberSet(const MemberSet&) = delete;
  MemberSet& operator=(const MemberSet&) = delete;

  // Filling. A class calls fillOnce in its constructors. `fill` runs only for the first object of the class, even if
  // several threads make one at the same time. It initializes the set with that object, adds the members, and sets the
  // base. The positions of the members are measured in that object, and are valid for all others.
  template <class Fill>
  void fillOnce(Fill&& fill) {
    if (!isReady()) fillLocked(std::forward<Fill>(fill));
  }
  void markReady();  // For a set that is filled without fillOnce(). Its owner must hold a lock while it does that.
  bool isReady() const { return m_bReady.load(std::memory_order_acquire); }
  void initialize(void* object, const char* className);
  void initialize(Entity* object, const char* className) { initialize(static_cast<void*>(object), className); }
  bool initialized() const { return m_pBaseToInitialize != nullptr; }
  // The field must lie in the object with which the set was initialized. If it lies in an implementation object
  // instead, `impl` is the address of the pointer to that object. The set owns the member, and the member owns the
  // functions.
  Member* addNewMember(const std::string& id, void* field, const char* typeName, MemberMetaType* meta,
                       TemplatizedFunctions* functions, const std::string& scriptId = {}, void** impl = nullptr);
  // Does the same, but finds the type name, member type and functions by the field's type. Include MemberTypes.h for
  // it.
  template <class T>
  Member* addNewMember(const std::string& id, T* field, const std::string& scriptId = {}, void** impl = nullptr);

  // These return null for an unknown id. The first two also search the base sets.
  Member* member(const std::string& id) const;
  Member* operator[](const std::string& id) const { return member(id); }
  Member* memberFromScriptId(const std::string& scriptId) const;
  Member* member(std::uint32_t index) const { return m_orderedMembers[index]; }  // in the order of registration
  std::uint32_t size() const { return static_cast<std::uint32_t>(m_members.size()); }
  const std::map<std::string, Member*>& members() const { return m_members; }

  void* memberData(const Member* member, void* object) const;
  void* memberData(const std::string& id, void* object) const { return memberData(member(id), object); }
  static void* voidPointerFromOffset(std::uint64_t offset, void* base);
  void* realBaseAddress(Entity* entity) const;  // the address to which the offsets of this set must be added
  void* realBaseAddress(void* value) const;
  void* holderAddress(const VisitorContext& context) const;  // the same address for the object that is being visited

  MemberSet* base() const { return m_pBase; }
  void base(MemberSet* object) { m_pBase = object; }
  MetaType* meta() const { return m_pMeta; }
  void meta(MetaType* memberMeta);
  EntityMetaType* entityMetaType() const { return m_pEntityMetaType; }  // null for the set of a value struct
  const std::string& name() const { return m_name; }
  LockWord& mutex() { return m_mutex; }
  std::wstring toString() const;
  std::wstring getMembersInfo() const;

  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void visitDirectly(Visitor* visitor, const VisitorContext& context, void* object);  // only for the visitor
  bool isPlain() const { return m_bPlain; }  // true when no member contains references or value structs
  bool storesBytes() const;  // True when the members always take at least one byte in a stream. The set must be ready.
  void* identity() override { return this; }
  EType type() const override { return eMemberSet; }

private:
  friend class Member;
  enum EStep : std::uint8_t { eSingleValue, eWhole, eHasChildren };
  // A member, prepared for a fast walk.
  struct Step {
    Member* member;
    std::uint64_t offsetToData;
    std::uint64_t offsetToImpl;
    std::uint32_t intrinsic;  // the IntrinsicMetaTypeBase::EIntrinsic of a single value
    EStep kind;
    bool isPlain;  // true when the member contains neither references nor value structs
    void* data(void* object) const;
  };
  // The number of combinations of cloning, copying an asset, and undo. They decide which members are visited.
  static constexpr std::size_t purposes = 8;
  static std::size_t purpose(const VisitorContext& context);
  static bool isWalked(const Member& member, std::size_t purpose);
  void fillLocked(const std::function<void()>& fill);
  static Step makeStep(Member* member);
  void prepareWalks();

  std::map<std::string, Member*> m_members;  // owned
  std::map<std::string, Member*> m_membersByScriptId;
  std::vector<Member*> m_orderedMembers;
  void* m_pBaseToInitialize = nullptr;
  std::string m_name;
  MetaType* m_pMeta = nullptr;
  MemberSet* m_pBase = nullptr;
  LockWord m_mutex;
  EntityMetaType* m_pEntityMetaType = nullptr;  // the same object as m_pMeta
  ValueMetaType* m_pValueMetaType = nullptr;
  std::atomic<bool> m_bReady = false;  // true when all members have been added and the base is set
  std::array<std::vector<Step>, purposes> m_walks;
  bool m_bPlain = false;
};
}
