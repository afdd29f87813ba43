#pragma once
#include <atomic>
#include <vector>

namespace Qv {
class Document;
class Status;

// Keeps the results of a bottom-up compute of an assembly, so that its next open with a graph finds them. The results
// are made from several designs. They are valid until one of these gets a new version, or a file that is newer than all
// files that were used. This can't notice when a design without versions gets back an older file, or is saved after the
// clock was set back. To drop all results then, delete the folder "_XRef_/Computed" of the designs while none is open.
class ComputeCacheMgr {
public:
  static ComputeCacheMgr* get();

  // Writes the sub-assemblies below the document that are open from computed copies back into those copies, and then
  // records their hashes; a hash that is recorded already is skipped. The documents keep their change state. A document
  // that cannot be written is logged, its copy stays as it was and its hash is not recorded. Results that were made
  // with unsaved edits of another design, or while a part was missing, are not kept. Nothing happens while the compute
  // cache is switched off, or without a cloud cache. Call this on the UI thread, which waits while another thread does
  // the work.
  void saveBUComputeResults(Document*);

  // The flag is only stored: the caller always waits for the save.
  bool saveInBackgroundThread() const { return m_bSaveInBackgroundThread; }
  void saveInBackgroundThread(bool inBackground) { m_bSaveInBackgroundThread = inBackground; }

private:
  constexpr ComputeCacheMgr() = default;
  static void _saveToDocument(Document*, std::vector<Status>& failures);

  std::atomic<bool> m_bSaveInBackgroundThread = false;
};
}
