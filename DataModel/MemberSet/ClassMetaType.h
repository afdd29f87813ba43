#pragma once
// What the meta types of entities and of value structs have in common: classes that derive from each other, each with
// its member sets and perhaps a callback.
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

namespace Qv {
class DataModelCallback;
class MemberSet;
class Segment;

// The second base class of Type, which is a MetaType in the first place.
template <class Type>
class ClassMetaType {
public:
  static constexpr std::uint32_t currentVersion = 0xFFFFFFFF;  // whatever its number
  // The current set, or one of an older version; that is null unless a migration has needed it.
  MemberSet* memberSet(std::uint32_t version = currentVersion) const {
    return version == currentVersion ? m_pMemberSet : findMemberSet(version);
  }
  Type* baseType() const;  // null: no base class, or an unknown one

  // For the walk that reads a segment's records: the set of the version that the segment stores, and the class that was
  // the base of that set then. The base is null when there was none, or when it is unknown here. The file names that
  // class: unless it is the base of the set, the caller has to find out whether the object has such a part. A damaged
  // file throws.
  MemberSet* storedMemberSet(const Segment& segment) const;
  Type* storedBaseType(const MemberSet& storedSet, const Segment& segment) const;
  static constexpr int maxStoredLevels = 64;  // a file could name bases in a circle

  // Callbacks are attached while the member set is filled, before anything is asked about them. Not owned.
  void dataModelCallback(DataModelCallback* callback);
  DataModelCallback* dataModelCallback() const { return m_pCallback; }

protected:
  class Answer {  // found once; two threads may look for it at the same time, and find the same
    friend class ClassMetaType;
    std::atomic<bool> m_bKnown = false;
    std::atomic<bool> m_bYes = false;
  };

  ClassMetaType();
  ~ClassMetaType();
  ClassMetaType(const ClassMetaType&) = delete;
  ClassMetaType& operator=(const ClassMetaType&) = delete;

  // Makes the set of an older version unless it is there: fill(set) registers the members, and sets the base
  // if that was another one than now.
  template <class Fill>
  void makeOlderMemberSet(std::uint32_t version, Fill&& fill) {
    if (!memberSet(version)) makeLocked(version, std::forward<Fill>(fill));
  }

  // Whether this class or one that it derives from has a callback, or one that asks for a certain hook. Most have none;
  // then the hooks around each object are one test.
  bool hasCallbacks() const {
    return m_hasCallbacks.m_bKnown.load(std::memory_order_acquire) ? m_hasCallbacks.m_bYes.load() : findCallbacks();
  }
  bool asksFor(bool (DataModelCallback::*hook)() const, Answer& answer) const;
  template <class Call>
  void forEachCallback(Call&& call) const {  // this class's first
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
  MemberSet* m_pMemberSet;                                    // the own one, unless a test writes an older version
  std::atomic<OlderMemberSet*> m_pOlderMemberSets = nullptr;  // a list that only grows; read without a lock
  mutable Answer m_hasCallbacks;
  mutable std::atomic<Type*> m_pBaseType = nullptr;  // found once
};
}
