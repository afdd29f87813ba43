#pragma once
// References that own their target: it lives at least as long as one of them.
#include "DataModel/Refs/StrongRefTracking.h"
#include "Platform/Objects/RefCounted.h"
#include "Platform/Streams/Streams.h"

#include <boost/uuid/uuid.hpp>
#include <concepts>
#include <cstddef>
#include <memory>
#include <string>
#include <utility>

namespace Qv {
class Entity;
class LinkInfo;
class MetaType;
class PassiveRefBase;
class Segment;
class Status;
class XSegEntityRef;

// A reference is null, direct or pending. A direct one owns its target. A pending one only names an entity that wasn't
// in memory, reads as null meanwhile, and becomes direct at the first look that finds the entity there. So even a
// constant reference is for one thread at a time. The end of an entity changes its document. So the last reference must
// be released on the thread that owns the document, and other threads hold a LockedStrongRef. References that form a
// cycle keep each other's entities alive, which is reported with an alert when their asset closes: make one of them a
// PassiveRef.
class StrongRefBase {
public:
  // The target, or null. This loads nothing. With `validate`, an alert is raised when a running load has not finished
  // the target.
  RefCounted* get(bool validate = false) const {
    if (validate) return resolveAndValidate();
    return m_pXSegRef ? resolve() : m_pTarget;
  }
  RefCounted* getTarget(bool validate = false) const { return get(validate); }
  bool isNull() const { return !get(); }
  bool isNotNull() const { return get() != nullptr; }
  explicit operator bool() const { return get() != nullptr; }

  void reset(const RefCounted* target = nullptr) { setTarget(target); }
  void reset(Segment* segment, uint64 entityId) { setTarget(segment, entityId); }
  void setTarget(const RefCounted* target);
  // After these three the reference is pending, or null when there is no segment, document or link.
  void setTarget(Segment* segment, uint64 entityId);
  void setTarget(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                 const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId, const std::string& metaTypeId);
  void setTarget(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid, unsigned int segmentId,
                 uint64 entityId, const std::string& metaTypeId);
  StrongRefBase& swap(StrongRefBase& other) noexcept;

  // isXSeg tells whether the reference is pending. A direct one counts as loaded and up to date, a null one as up to
  // date but not as loaded.
  bool isXSeg() const { return m_pXSegRef != nullptr; }
  const XSegEntityRef* xSegRef() const { return m_pXSegRef; }
  bool isTargetLoaded() const;
  bool isUptoDate() const;
  // May open a document. The reference stays pending after a failure, and while its target is deleted.
  void loadTarget(Status& status);
  // Gives a pending reference a test for its target. When the target doesn't pass it, the reference becomes null. The
  // readers of files call this.
  void acceptsTarget(bool (*test)(Entity*));

  // Pending references are equal when they name the same entity. The order of entities doesn't change when they are
  // loaded, nor from one run to the next; null comes first.
  friend bool operator==(const StrongRefBase& a, const StrongRefBase& b) {
    return a.get() == b.get() && ((!a.m_pXSegRef && !b.m_pXSegRef) || _order(a, b) == 0);
  }
  friend bool operator==(const StrongRefBase& a, const RefCounted* target) { return a.get() == target; }
  friend bool operator<(const StrongRefBase& a, const StrongRefBase& b) { return _order(a, b) < 0; }
  friend bool operator>(const StrongRefBase& a, const StrongRefBase& b) { return b < a; }

protected:
  struct Adopt {};  // means that the reference takes over the count with which a new object begins

  StrongRefBase() noexcept = default;
  explicit StrongRefBase(const RefCounted* target) : m_pTarget(const_cast<RefCounted*>(target)) { addRef(m_pTarget); }
  StrongRefBase(const RefCounted* target, Adopt) noexcept : m_pTarget(const_cast<RefCounted*>(target)) {}
  StrongRefBase(const StrongRefBase& other) {
    if (other.m_pXSegRef) {
      copyPending(other);
    } else {
      m_pTarget = other.m_pTarget;
      addRef(m_pTarget);
    }
  }
  StrongRefBase(StrongRefBase&& other) noexcept
      : m_pTarget(std::exchange(other.m_pTarget, nullptr)), m_pXSegRef(std::exchange(other.m_pXSegRef, nullptr)) {}
  StrongRefBase(Segment* segment, uint64 entityId);
  explicit StrongRefBase(const PassiveRefBase& other);
  ~StrongRefBase() {
    if (m_pXSegRef) deleteXSegRef();
    decRef(m_pTarget);
  }
  StrongRefBase& operator=(const StrongRefBase& other);
  StrongRefBase& operator=(StrongRefBase&& other) noexcept;

  // The target when it is of the class that has this meta type, or of one derived from it.
  static RefCounted* targetOfType(const StrongRefBase& source, const MetaType* metaType);

private:
  static void addRef(const RefCounted* target) {
    if (!target) return;
    StrongRefTracking::handleTarget(target);
    target->addRef();
  }
  static void decRef(const RefCounted* target) {
    if (!target) return;
    StrongRefTracking::handleTarget(target);
    target->decRef();
  }
  RefCounted* resolve() const;  // finds the target of a pending reference
  RefCounted* resolveAndValidate() const;
  RefCounted* resolveBesideBackup() const;
  static int _order(const StrongRefBase& a, const StrongRefBase& b);
  void setXSegRef(XSegEntityRef* ref);
  void copyPending(const StrongRefBase& other);
  void deleteXSegRef() const;

  // When the reference is read during a backup, both are set: the backup may be reading the description, so that stays.
  mutable RefCounted* m_pTarget = nullptr;
  mutable XSegEntityRef* m_pXSegRef = nullptr;  // owned
};

// Whether the class declares its own meta type. For a class that only inherits one, dynamic_cast is used.
template <class T>
class ConcreteEntityMetaType;
template <class T>
concept HasMetaType = requires {
  { T::s_metaType() } -> std::convertible_to<ConcreteEntityMetaType<T>*>;
};

template <class T>
class StrongRef : public StrongRefBase {
public:
  StrongRef() noexcept = default;
  StrongRef(std::nullptr_t) noexcept {}
  StrongRef(const T* target) : StrongRefBase(target) {}
  StrongRef(Segment* segment, uint64 entityId) : StrongRefBase(segment, entityId) {}
  // Like the constructor above, this makes a pending reference, which owns nothing until it is first read. To own the
  // target at once, pass the target itself.
  explicit StrongRef(const PassiveRefBase& other) : StrongRefBase(other) {}
  StrongRef(const StrongRef&) = default;
  StrongRef(StrongRef&&) noexcept = default;
  StrongRef& operator=(const StrongRef&) = default;
  StrongRef& operator=(StrongRef&&) noexcept = default;
  StrongRef& operator=(const T* target) {  // changes no count when that is the target already
    setTarget(target);
    return *this;
  }

  // Converted to a base class, a reference keeps its target. Converted to a derived class, it is null unless the target
  // is of that class.
  template <class U>
  requires(!std::same_as<T, U> && std::derived_from<U, T>) StrongRef(const StrongRef<U>& other)
      : StrongRefBase(static_cast<const StrongRefBase&>(other)) {}
  template <class U>
  requires(!std::same_as<T, U> && std::derived_from<U, T>) StrongRef(StrongRef<U>&& other)
  noexcept : StrongRefBase(static_cast<StrongRefBase&&>(other)) {}
  template <class U>
  requires(!std::derived_from<U, T> && std::derived_from<T, U>) StrongRef(const StrongRef<U>& source)
      : StrongRefBase(castTarget(source)) {}

  T* target() const { return static_cast<T*>(get()); }  // the entity as a plain pointer, or null
  T* operator->() const { return target(); }
  T& operator*() const { return *target(); }

protected:
  StrongRef(const T* target, Adopt adopt) noexcept : StrongRefBase(target, adopt) {}

private:
  static const RefCounted* castTarget(const StrongRefBase& source) {
    if constexpr (HasMetaType<T>)
      return targetOfType(source, T::s_metaType());
    else
      return dynamic_cast<const T*>(source.get());
  }
};

// Does the same conversion by name. Null when the target is not of the class T.
template <class T, class U>
StrongRef<T> dynamic_cast_StrongRef(const StrongRef<U>& source) {
  return source;
}

// The result of factories. It takes over the count with which a new object begins. So the object is deleted together
// with it, unless somebody has taken a StrongRef.
template <class T>
class StrongRefCreator : public StrongRef<T> {
public:
  StrongRefCreator() noexcept = default;
  StrongRefCreator(std::nullptr_t) noexcept {}
  explicit StrongRefCreator(const T* newObject) noexcept : StrongRef<T>(newObject, StrongRefBase::Adopt()) {}
  template <class U>
  requires(!std::same_as<T, U> && std::derived_from<U, T>) StrongRefCreator(StrongRefCreator<U>&& other)
  noexcept : StrongRef<T>(static_cast<StrongRef<U>&&>(other)) {}
};
}
