#pragma once
// Takes a lock word for a scope, as reader or writer.
#include "Platform/Objects/Locks.h"

namespace Qv {
class ScopedLock : public ScopedLockBase {
public:
  // With `tryOnce` a word that is not free at once is left alone; isHeld() tells. The option has no effect here.
  ScopedLock(LockWord& word, ELockType type, std::uint32_t option = 0, std::uint32_t tryOnce = 0)
      : ScopedLockBase(type, option, tryOnce) {
    if (m_bTry)
      tryAcquire(word, type == eWriter);
    else
      acquire(word, type == eWriter);
  }
  ~ScopedLock() { release(); }

  // For a lock that holds nothing.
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

  // False: the word was free for a moment, so what it guards may have changed. Test again before acting.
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

  LockWord* m_pMutex = nullptr;  // null: holds none
  bool m_bWriter = false;
};
}
