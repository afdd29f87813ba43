#pragma once
// Holds a lock word during a scope, as a reader or a writer.
#include "Platform/Objects/Locks.h"

namespace Qv {
class ScopedLock : public ScopedLockBase {
public:
  // With `tryOnce`, the lock isn't waited for. Then isHeld() tells whether it was free. `option` has no effect here.
  ScopedLock(LockWord& word, ELockType type, std::uint32_t option = 0, std::uint32_t tryOnce = 0)
      : ScopedLockBase(type, option, tryOnce) {
    if (m_bTry)
      tryAcquire(word, type == eWriter);
    else
      acquire(word, type == eWriter);
  }
  ~ScopedLock() { release(); }

  // Only while this object holds no lock.
  void acquire(LockWord& word, bool writer) {
    detail::lockWaits(&word);
    writer ? word.lock() : word.lock_shared();
    taken(word, writer);
  }
  bool tryAcquire(LockWord& word, bool writer) {
    m_bHeld = writer ? word.try_lock() : word.try_lock_shared();
    if (m_bHeld) taken(word, writer);
    return m_bHeld;
  }

  // False when the lock was free for a moment. Then the guarded data may have changed, so test it again.
  bool upgradeToWriter() {
    m_bUpgraded = true;
    if (!m_pMutex || m_bWriter) return true;
    m_bWriter = true;
    return m_pMutex->upgrade();
  }

  void release() noexcept {
    if (LockWord* const word = m_pMutex) {
      m_pMutex = nullptr;
      detail::lockGiven(word);
      m_bWriter ? word->unlock() : word->unlock_shared();
    }
    ScopedLockBase::release();
  }

private:
  void taken(LockWord& word, bool writer) noexcept {
    m_pMutex = &word;
    m_bWriter = writer;
    m_bHeld = true;
    detail::lockTaken(&word);
  }

  LockWord* m_pMutex = nullptr;  // null when no lock is held
  bool m_bWriter = false;
};
}
