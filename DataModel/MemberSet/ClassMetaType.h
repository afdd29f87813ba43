#pragma once
// The common part of the meta types of entities and of value structs: the member sets of a class, its base class, and
// its callback, if it has one.
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

namespace Qv {
class DataModelCallback;
class MemberSet;
class Segment;

// `Type` derives from MetaType and from this class.
template <class Type>
class ClassMetaType {
public:
  static constexpr std::uint32_t currentVersion = 0xFFFFFFFF;  // means the current version, whichever number it has
  // The current member set, or that of an older version. An older set is null until a migration has needed it.
  MemberSet* memberSet(std::uint32_t version = currentVersion) const {
    return version == currentVersion ? m_pMemberSet : findMemberSet(version);
  }
  Type* baseType() const;  // null when there is no base class, or when it is unknown

  // For reading stored objects. storedMemberSet() is the set of the version in which the segment stores the class.
  // storedBaseType() is the base class of that time. It is null when there was none, or when it is unknown here. The
  // name of that class comes from the file. So unless it is the base of the set, the caller must check whether the
  // object has such a part. Both throw when the file is damaged.
  MemberSet* storedMemberSet(const Segment& segment) const;
  Type* storedBaseType(const MemberSet& storedSet, const Segment& segment) const;
  static constexpr int maxStoredLevels = 64;  // a limit, since a damaged file could name base classes in a circle

  // The callback must be attached while the member set is being filled. The meta type doesn't own it.
  void dataModelCallback(DataModelCallback* callback);
  DataModelCallback* dataModelCallback() const { return m_pCallback; }

protected:
  // Caches a yes or no. Two threads may look for the answer at the same time, since both find the same.
  class Answer {
    friend class ClassMetaType;
    std::atomic<bool> m_bKnown = false;
    std::atomic<bool> m_bYes = false;
  };

  ClassMetaType();
  ~ClassMetaType();
  ClassMetaType(const ClassMetaType&) = delete;
  ClassMetaType& operator=(const ClassMetaType&) = delete;

  // Makes the member set of an older version, unless it exists. fill(set) adds the members. It also sets the base, if
  // the class had another base class in that version.
  template <class Fill>
  void makeOlderMemberSet(std::uint32_t version, Fill&& fill) {
    if (!memberSet(version)) makeLocked(version, std::forward<Fill>(fill));
  }

  // Whether this class or one of its base classes has a callback, or has one that asks for the given hook. Most classes
  // have none. So a single test is enough to skip the hooks of an object.
  bool hasCallbacks() const {
    return m_hasCallbacks.m_bKnown.load(std::memory_order_acquire) ? m_hasCallbacks.m_bYes.load() : findCallbacks();
  }
  bool asksFor(bool (DataModelCallback::*hook)() const, Answer& answer) const;
  // Calls the callback of this class first, and then the callbacks of its base classes.
  template <class Call>
  void forEachCallback(Call&& call) const {
    for (const ClassMetaType* type = this; type; type = type->baseType())
      if (type->m_pCallback) call(*type->m_pCallback);
  }

  DataModelCallback* m_pCallback = nullptr;

private:
  friend class MigrationDebugHelper;
  struct OlderMemberSet;
  const Type& self() const { return static_cast<const Type&>(*this); }
  MemberSet* findMemberSet(std::uint32_t version) const;
  void makeLocked(std::uint32_t version, const std::function<void(MemberSet*)>& fill);
  bool findCallbacks() const;
  void forEachMemberSet(const std::function<void(MemberSet&)>& call);

  const std::unique_ptr<MemberSet> m_pOwnMemberSet;
  MemberSet* m_pMemberSet;  // points to m_pOwnMemberSet, unless a test writes an older version
  // A list that only grows, so it can be read without a lock.
  std::atomic<OlderMemberSet*> m_pOlderMemberSets = nullptr;
  mutable Answer m_hasCallbacks;
  mutable std::atomic<Type*> m_pBaseType = nullptr;  // cached by baseType()
};
}
