#pragma once
// Remembers which changes of a document its last backup holds.
#include <atomic>
#include <cstdint>

namespace Qv {
// Time is counted in epochs, and each backup begins a new epoch. A mark is the epoch of the last change. So a change
// that is made while a backup is being written stays marked when that backup succeeds. Any thread may use this class.
class BackupMarks {
public:
  using Epoch = std::uint64_t;
  using Mark = std::atomic<Epoch>;  // zero means that nothing was ever changed

  // These note a change of the document, or of one of its assets. Changes that a backup itself makes are not noted.
  void mark() { mark(m_mark); }
  void mark(Mark& mark) const {
    if (mark.load(std::memory_order_relaxed) != m_epoch.load(std::memory_order_relaxed)) renew(mark);
  }
  bool isMarked() const { return isMarked(m_mark); }
  bool isMarked(const Mark& mark) const { return mark > m_backedUp; }
  // Call this when the document is the same as its file again, such as after an undo. If a backup has begun before, the
  // document stays marked, since the copy may hold the changes that were taken back.
  void unmark();
  // Marks an unchanged assembly. The copy of a part can be recovered only with a copy of its assembly.
  void demandBackup();
  // Whether a backup has begun since the last clear().
  bool hasBackupBegun() const { return m_bBackupBegun.load(std::memory_order_relaxed); }

  Epoch beginBackup();       // returns the last epoch whose changes the backup holds
  void finishBackup(Epoch);  // call this when the backup's file is complete
  void clear();              // call this when nothing is left to back up, as after a save
  void readingEnded(bool isStopped) { m_nStopped = isStopped ? m_nStopped + 1 : 0; }
  unsigned stoppedReadings() const { return m_nStopped; }  // how many readings in a row have been stopped up to now

private:
  void renew(Mark& mark) const;

  std::atomic<Epoch> m_epoch = 1;
  std::atomic<Epoch> m_backedUp = 0;
  Mark m_mark = 0;
  std::atomic<bool> m_bBackupBegun = false;
  std::atomic<unsigned> m_nStopped = 0;
};
}
