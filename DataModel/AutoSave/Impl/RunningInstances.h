#pragma once
// Which of the processes that share a recovery folder still run.
//
// The records there name the process that they belong to. Each process holds the lock of a file "ID.running" in the
// folder, from before its first record there until it ends, however it ends. This works for programs of any name, in
// any container and on any machine. Where there is no such file, or no lock, the system's list of processes is asked,
// which has only those of this program's name in this container.
#include <boost/filesystem/path.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <set>

namespace Qv {
class AutoSavedFileInfo;

// Any thread may use it.
class ThisInstance {
public:
  // Call this for a record that is about to be written in the present user's recovery folder.
  static std::uint32_t id();
  static bool owns(const AutoSavedFileInfo&);
};

// The other processes that still run. Their records must be left alone. An object checks each process only once, so
// make a new object after the list has been read.
class OtherInstances {
public:
  OtherInstances();  // checks the processes in the present user's folder
  explicit OtherInstances(boost::filesystem::path recoveryFolder) : m_folder(std::move(recoveryFolder)) {}
  bool own(const AutoSavedFileInfo&);  // true when the record belongs to another process that still runs
  bool exist();

  static bool isRunningFile(const boost::filesystem::path& file);  // by its name
  static void removeIfEnded(const boost::filesystem::path& runningFile);

private:
  bool isRunning(std::uint32_t id);
  const std::set<std::uint32_t>& listedBySystem();

  const boost::filesystem::path m_folder;
  std::map<std::uint32_t, bool> m_known;
  std::optional<std::set<std::uint32_t>> m_listedBySystem;
};
}
