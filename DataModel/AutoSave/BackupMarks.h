#pragma once
// Which changes of a document its last backup holds.
#include <atomic>
#include <cstdint>

namespace Qv {
// Time is counted in epochs, and each backup begins a new one. A mark is the epoch of the last change. So a change
// that is made while a backup is being written keeps its mark when that backup succeeds. For any thread.
class BackupMarks {
public:
  using Epoch = std::uint64_t;
  using Mark = std::atomic<Epoch>;  // 0: never changed

  // Sets the document's mark, or that of one of its assets. What a backup itself changes sets none.
  void mark() { mark(m_mark); }
  void mark(Mark& mark) const {
    if (mark.load(std::memory_order_relaxed) != m_epoch.load(std::memory_order_relaxed)) renew(mark);
  }
  bool isMarked() const { return isMarked(m_mark); }
  bool isMarked(const Mark& mark) const { return mark > m_backedUp; }
  // For a document that is again as in its file, such as after an undo. Once a backup has begun, the document stays
  // marked: the copy may hold what was taken back.
  void unmark();
  void demandBackup();  // of an unchanged assembly: the copy of a part can be recovered only with that of the assembly
  bool hasBackupBegun() const { return m_bBackupBegun.load(std::memory_order_relaxed); }  // since clear()

  Epoch beginBackup();       // answers the last epoch that the backup holds
  void finishBackup(Epoch);  // once its file is whole
  void clear();              // nothing is left to back up, as after a save
  void readingEnded(bool isStopped) { m_nStopped = isStopped ? m_nStopped + 1 : 0; }
  unsigned stoppedReadings() const { return m_nStopped; }  // how many in a row, up to now

private:
  void renew(Mark& mark) const;

  std::atomic<Epoch> m_epoch = 1;
  std::atomic<Epoch> m_backedUp = 0;
  Mark m_mark = 0;
  std::atomic<bool> m_bBackupBegun = false;
  std::atomic<unsigned> m_nStopped = 0;
};
}
