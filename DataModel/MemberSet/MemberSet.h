#pragma once
// The persisted members that one class adds to those of its base class.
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

// A set is filled once, then read by any number of threads without a lock. Members are stored in the byte order of
// their ids, and the ids themselves are not stored: adding, removing or retyping a member, or giving it an id that
// changes the order, needs a new version of the class. Most classes only call addNewMember, in their
// initializeMemberSet.
class MemberSet : public IVisitable {
public:
  MemberSet() = default;
  ~MemberSet() override;
  MemberSet(const MemberSet&) = delete;
  MemberSet& operator=(const MemberSet&) = delete;

  // Filling. A class calls fillOnce in its constructors. `fill` runs for its first object only, however many threads
  // make one at the same time. It initializes the set with that object, in which the places of the members are measured
  // for all others, adds the members and sets the base.
  template <class Fill>
  void fillOnce(Fill&& fill) {
    if (!isReady()) fillLocked(std::forward<Fill>(fill));
  }
  void markReady();  // for sets that are filled otherwise, under a lock of their owner's
  bool isReady() const { return m_bReady.load(std::memory_order_acquire); }
  void initialize(void* object, const char* className);
  void initialize(Entity* object, const char* className) { initialize(static_cast<void*>(object), className); }
  bool initialized() const { return m_pBaseToInitialize != nullptr; }
  // The field lies in the object that the set was initialized with. If it lies in an implementation object instead,
  // `impl` is the address of the pointer to that. The set owns the member, and the member owns the functions.
  Member* addNewMember(const std::string& id, void* field, const char* typeName, MemberMetaType* meta,
                       TemplatizedFunctions* functions, const std::string& scriptId = {}, void** impl = nullptr);
  // The same with type name, member type and functions taken from the field's type; include MemberTypes.h.
  template <class T>
  Member* addNewMember(const std::string& id, T* field, const std::string& scriptId = {}, void** impl = nullptr);

  // Look-ups answer null for an unknown id. The first two go on in the base sets.
  Member* member(const std::string& id) const;
  Member* operator[](const std::string& id) const { return member(id); }
  Member* memberFromScriptId(const std::string& scriptId) const;
  Member* member(std::uint32_t index) const { return m_orderedMembers[index]; }  // in the order of registration
  std::uint32_t size() const { return static_cast<std::uint32_t>(m_members.size()); }
  const std::map<std::string, Member*>& members() const { return m_members; }

  // Addresses.
  void* memberData(const Member* member, void* object) const;
  void* memberData(const std::string& id, void* object) const { return memberData(member(id), object); }
  static void* voidPointerFromOffset(std::uint64_t offset, void* base);
  void* realBaseAddress(Entity* entity) const;  // where this set's offsets apply
  void* realBaseAddress(void* value) const;
  void* holderAddress(const VisitorContext& context) const;  // the same for the object that the visit is in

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
  void visitDirectly(Visitor* visitor, const VisitorContext& context, void* object);  // for the visitor
  bool isPlain() const { return m_bPlain; }  // holds neither references nor value structs
  bool storesBytes() const;  // true when its members surely take a byte in a stream; the set has to be ready
  void* identity() override { return this; }
  EType type() const override { return eMemberSet; }

private:
  friend class Member;
  enum EStep : std::uint8_t { eSingleValue, eWhole, eHasChildren };
  // A member as a walk meets it.
  struct Step {
    Member* member;
    std::uint64_t offsetToData;
    std::uint64_t offsetToImpl;
    std::uint32_t intrinsic;  // the IntrinsicMetaTypeBase::EIntrinsic of a single value
    EStep kind;
    bool isPlain;  // holds neither references nor value structs
    void* data(void* object) const;
  };
  static constexpr std::size_t purposes = 8;  // cloning, copying an asset, undo: which members are walked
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
  EntityMetaType* m_pEntityMetaType = nullptr;  // m_pMeta, cast once
  ValueMetaType* m_pValueMetaType = nullptr;
  std::atomic<bool> m_bReady = false;  // members and base are there
  std::array<std::vector<Step>, purposes> m_walks;
  bool m_bPlain = false;
};
}
