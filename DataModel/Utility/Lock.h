#pragma once
// A handle that keeps an object locked, under the name of the code that made the handle. Handles are equal when their
// targets are.
#include <compare>
#include <cstdint>
#include <string>

namespace Qv {
class LockBase {
public:
  LockBase() = default;
  explicit LockBase(void* target) : m_pTarget(target) {}
  bool isNull() const { return !m_pTarget; }
  bool isNotNull() const { return m_pTarget; }
  explicit operator bool() const { return m_pTarget; }
  friend bool operator==(const LockBase& a, const LockBase& b) { return a.m_pTarget == b.m_pTarget; }
  friend std::strong_ordering operator<=>(const LockBase& a, const LockBase& b) {
    return reinterpret_cast<std::uintptr_t>(a.m_pTarget) <=> reinterpret_cast<std::uintptr_t>(b.m_pTarget);
  }
  void* getTarget() const { return m_pTarget; }
  void setTarget(void* target) { m_pTarget = target; }  // does not lock or release anything, like the other setter
  const std::wstring& source() const { return m_source; }
  void setSource(const std::wstring& source) { m_source = source; }

private:
  void* m_pTarget = nullptr;
  std::wstring m_source;
};

// Locks its target while it lives; each copy adds a lock of its own. A document closes when its last lock is released.
template <class T>
class Lock : public LockBase {
public:
  Lock() = default;
  explicit Lock(T* target) : LockBase(target) { add(); }
  Lock(const Lock& other) : LockBase(other) { add(); }
  ~Lock() { release(); }
  Lock& operator=(const Lock& other) {
    other.add();  // adds first, since `other` may be this object
    release();
    LockBase::operator=(other);
    return *this;
  }
  Lock& operator=(T* target) {
    if (target != getTarget()) {
      release();
      setTarget(target);
      add();
    }
    return *this;
  }
  T* target() const { return static_cast<T*>(getTarget()); }

private:
  void add() const {
    if (target()) target()->addLock(source());
  }
  void release() const {
    if (target()) target()->releaseLock(source());
  }
};
}
