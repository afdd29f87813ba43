#pragma once
#include <boost/filesystem/path.hpp>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

namespace Qv {
// Knows which computed copies hold the results of a compute, by the hashes that name their folders. It keeps this in
// memory and in the SQLite file "ComputeCache.sqlite" in the cloud cache; without a cloud cache nothing is kept. Any
// thread may use it. Each question and each change first waits for a running load, or makes the first load itself.
// Failures of the database are logged and never thrown. A damaged file is replaced at the next change.
class ComputeCacheDBHandler {
public:
  static ComputeCacheDBHandler* get();
  static boost::filesystem::path databasePath();  // empty without a cloud cache
  ~ComputeCacheDBHandler();

  // Starts to load the file on a thread of its own. Hashes that are already in memory keep their flags.
  void readDatabase();
  bool isBUComputeSaved(const std::wstring& hash);
  // Records that the computed copy is about to be made anew from its original, without results. Returns false when the
  // file could not be written or stayed locked. Then it may still say that there are results.
  [[nodiscard]] bool forgetResults(const std::wstring& hash);
  void reset();  // empties the memory, not the file
  std::wstring toString();

private:
  friend class ComputeCacheMgr;
  ComputeCacheDBHandler() = default;
  void startLoad();  // the caller must hold m_loadMutex
  void waitForLoad();
  void _readDatabase(const boost::filesystem::path&);
  // Returns false when some hashes were not written.
  bool updateDatabase(const std::vector<std::wstring>& hashes, bool saved = true);

  std::mutex m_loadMutex;  // guards the two members below; the loader itself never takes it
  std::thread m_loader;
  bool m_bLoadStarted = false;

  std::shared_mutex m_mutex;  // guards the map
  std::unordered_map<std::wstring, bool> m_saved;
};
}
