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

// The second base class of Type, which is a MetaType in the first place.
template <class Type>
class ClassMetaType {
public:
  static constexpr std::uint32_t currentVersion = 0xFFFFFFFF;  // whatever its number
  // The current set, or one of an older version; that is null unless a migration has needed it.
  MemberSet* memberSet(std::uint32_t version = currentVersion) const {
    return version == currentVersion ? m_pMemberSet.get() : findMemberSet(version);
  }
  Type* baseType() const;  // null: no base class, or an unknown one

  // Callbacks are attached while the member set is filled, before anything is asked about them. Not owned.
  void dataModelCallback(DataModelCallback* pCallback);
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

  // Makes the set of an older version unless it is there: fill(set) registers the members and sets the base.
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
    for (const ClassMetaType* pType = this; pType; pType = pType->baseType())
      if (pType->m_pCallback) call(*pType->m_pCallback);
  }

  DataModelCallback* m_pCallback = nullptr;

private:
  struct OlderMemberSet;
  const Type& self() const { return static_cast<const Type&>(*this); }
  MemberSet* findMemberSet(std::uint32_t version) const;
  void makeLocked(std::uint32_t version, const std::function<void(MemberSet*)>& fill);
  bool findCallbacks() const;

  const std::unique_ptr<MemberSet> m_pMemberSet;
  std::atomic<OlderMemberSet*> m_pOlderMemberSets = nullptr;  // a list that only grows; read without a lock
  mutable Answer m_hasCallbacks;
  mutable std::atomic<Type*> m_pBaseType = nullptr;  // found once
};
}
