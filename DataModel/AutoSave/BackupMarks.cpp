/*
 * Counts epochs, so that a finished backup clears just the changes marked before it began.
 */
#include "DataModel/AutoSave/BackupMarks.h"

#include "DataModel/AutoSave/AutoSaveGate.h"

namespace Qv {
void BackupMarks::renew(Mark& mark) const {
  if (!AutoSaveGate::isBackupThread()) mark = m_epoch.load();
}

void BackupMarks::unmark() {
  if (!m_bBackupBegun) m_mark = 0;
}

void BackupMarks::demandBackup() {
  m_bBackupBegun = true;
  m_mark = m_epoch.load();
}

// If this returns 1, a change marked 1 is covered, while a later one gets 2 and stays marked.
BackupMarks::Epoch BackupMarks::beginBackup() {
  m_bBackupBegun = true;
  return m_epoch++;
}

void BackupMarks::finishBackup(Epoch epoch) {
  Epoch before = m_backedUp;
  // Never lowers m_backedUp, even when an older backup finishes last.
  while (before < epoch && !m_backedUp.compare_exchange_weak(before, epoch)) {}
}

void BackupMarks::clear() {
  finishBackup(m_epoch++);
  m_bBackupBegun = false;
  m_nStopped = 0;
}
}
