#include "Platform/Streams/MadeFiles.h"

#include "Platform/Streams/Zip/File.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace Qv {
namespace {
// The name of the attribute begins with this text and ends with a hash of the file's place, since one file may have
// notes for several places. The name and the value are short: if they didn't fit into the file's inode, they would take
// a block of the disk and several times as long.
constexpr std::string_view noteBeginning = "user.qv.";

std::string hashOf(const std::string& text) { return std::to_string(std::hash<std::string>()(text)); }

struct MadeNote {
  std::string attribute, value;
  bool isFolder, hasOtherNames;
};

// The note that the file must have if nobody has written into it since. A folder's note holds only its identity, since
// a folder changes with each file in it.
std::optional<MadeNote> noteOf(const MadeFiles::Path& file, MadeFiles::Path place) {
  struct stat own, folder;
  place.remove_trailing_separator();
  const MadeFiles::Path parent = place.has_parent_path() ? place.parent_path() : ".";
  if (::lstat(file.c_str(), &own) || ::stat(parent.c_str(), &folder)) return std::nullopt;
  const bool isFolder = S_ISDIR(own.st_mode);
  if (!isFolder && !S_ISREG(own.st_mode)) return std::nullopt;
  std::string value = std::to_string(own.st_ino) + ' ';
  if (!isFolder)
    value += std::to_string(own.st_size) + ' ' + std::to_string(own.st_mtim.tv_sec) + ' ' +
             std::to_string(own.st_mtim.tv_nsec) + ' ';
  const std::string name = place.filename().string();
  return MadeNote{std::string(noteBeginning) + hashOf(std::to_string(folder.st_ino) + ' ' + name), hashOf(value + name),
                  isFolder, !isFolder && own.st_nlink > 1};
}

// The notes of files that can't have attributes.
class NotesInMemory {
public:
  static NotesInMemory& get() {
    static auto& notes = *new NotesInMemory;
    return notes;
  }
  void add(const MadeNote& note) {
    const std::lock_guard lock(m_mutex);
    m_notes.insert(note.attribute + note.value);
  }
  bool has(const MadeNote& note) {
    const std::lock_guard lock(m_mutex);
    return m_notes.contains(note.attribute + note.value);
  }
  void drop(const MadeNote& note) {
    const std::lock_guard lock(m_mutex);
    m_notes.erase(note.attribute + note.value);
  }

private:
  std::mutex m_mutex;
  std::set<std::string> m_notes;
};

bool isNoted(const MadeFiles::Path& path, const MadeNote& note) {
  std::string stored(note.value.size() + 1, '\0');  // room to see that there is more
  const ssize_t size = ::lgetxattr(path.c_str(), note.attribute.c_str(), stored.data(), stored.size());
  stored.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
  return stored == note.value || NotesInMemory::get().has(note);
}

// Visits all entries of the folder. False when a visit returns false, and when the folder can't be read: nobody knows
// then whether it is empty.
template <class Visit>
bool forEachIn(const MadeFiles::Path& folder, const Visit& visit) {
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    if (!visit(entry->path())) return false;
  return !error;
}

// Each file is checked once more before it is deleted, since somebody may have written into it after the whole folder
// was checked.
bool removeAsMade(const MadeFiles::Path& path) {
  const std::optional<MadeNote> note = noteOf(path, path);
  if (!note || !isNoted(path, *note)) return false;
  if (note->isFolder && !forEachIn(path, removeAsMade)) return false;
  const Zip::File file(note->hasOtherNames ? ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK) : -1);
  if ((note->isFolder ? ::rmdir(path.c_str()) : ::unlink(path.c_str())) != 0 && errno != ENOENT) return false;
  // If the file has another name, the user may give it this one again. Then it is the user's.
  if (file) ::fremovexattr(file.descriptor(), note->attribute.c_str());
  NotesInMemory::get().drop(*note);
  return true;
}
}

void MadeFiles::note(const Path& path) { note(path, path); }

void MadeFiles::note(const Path& file, const Path& place) {
  const std::optional<MadeNote> note = noteOf(file, place);
  if (note && ::lsetxattr(file.c_str(), note->attribute.c_str(), note->value.data(), note->value.size(), 0) != 0)
    NotesInMemory::get().add(*note);
}

void MadeFiles::forget(const Path& file, const Path& place) {
  const std::optional<MadeNote> note = noteOf(file, place);
  if (!note) return;
  ::lremovexattr(file.c_str(), note->attribute.c_str());
  NotesInMemory::get().drop(*note);
}

void MadeFiles::noteAll(const Path& folder) {
  note(folder);
  boost::system::error_code error;
  if (boost::filesystem::symlink_status(folder, error).type() == boost::filesystem::directory_file)
    forEachIn(folder, [](const Path& path) {
      noteAll(path);
      return true;
    });
}

bool MadeFiles::isNoted(const Path& path) { return isNoted(path, path); }

bool MadeFiles::isNoted(const Path& file, const Path& place) {
  const std::optional<MadeNote> note = noteOf(file, place);
  return note && Qv::isNoted(file, *note);
}

bool MadeFiles::areAsMade(const Path& path) {
  const std::optional<MadeNote> note = noteOf(path, path);
  return note && Qv::isNoted(path, *note) && (!note->isFolder || forEachIn(path, areAsMade));
}

bool MadeFiles::isOfOthers(const Path& path) {
  const std::optional<MadeNote> note = noteOf(path, path);
  if (!note || Qv::isNoted(path, *note)) return false;
  return ::lgetxattr(path.c_str(), note->attribute.c_str(), nullptr, 0) >= 0 || errno == ENODATA;
}

bool MadeFiles::remove(const Path& path) {
  struct stat found;
  if (::lstat(path.c_str(), &found) != 0) return errno == ENOENT || errno == ENOTDIR;
  return areAsMade(path) && removeAsMade(path);
}

bool MadeFiles::isNote(std::string_view attribute) { return attribute.starts_with(noteBeginning); }
}
