/*
 * Holds a tree of folders and parts that is read from a zip file and saved to one. Opening gives
 * each part a reference to its entry, and the shared Zip::Reader lives as long as something refers
 * to it. Saving takes a snapshot of the tree under m_treeMutex, writes it without the lock, and
 * then lets the parts that are still unchanged read from the new file. m_file and m_filePath tell
 * which file the package reads and where it was, while m_path tells where the next save goes.
 */
#include "Platform/Streams/ZipPackage.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/Extract.h"
#include "Platform/Streams/Zip/Writer.h"
#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipNames.h"

#include <string_view>
#include <unistd.h>
#include <unordered_map>

namespace Qv {
namespace {
constexpr unsigned long long worthSharing = 1 << 15;  // for fewer bytes, waking other threads takes longer than packing

void addFailure(Status& status, const std::wstring& path, const std::wstring& what, const std::exception& error) {
  status.addError(formatText(L"The package \"%1%\" could not be %2%. %3%", path, what, error.what()));
}

// Throws the stored exception again to learn its type. The bad_alloc handler has to come first,
// since that class derives from std::exception and the general handler would take it.
[[noreturn]] void throwFailure(const std::string& part, const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const std::bad_alloc&) {
    throw Zip::Error("There was no memory for " + part);
  } catch (const std::exception& error) {
    throw Zip::Error("The part " + part + " could not be written. " + error.what());
  }
}
}

ZipPackage::ZipPackage(const std::wstring& path)
    : m_treeMutex(std::make_shared<std::mutex>()), m_root(new ZipFolder(m_treeMutex, {})), m_path(path) {}

ZipPackage::~ZipPackage() = default;

std::unique_ptr<ZipPackage> ZipPackage::create(const std::wstring& path, Status&) {
  return std::unique_ptr<ZipPackage>(new ZipPackage(path));
}

ZipFolder* ZipPackage::getRoot() const { return m_root.get(); }

unsigned int ZipPackage::getOnDiskFileCount() const {
  std::lock_guard lock(*m_treeMutex);
  return m_onDiskFileCount;
}

void ZipPackage::setFilePath(const std::wstring& path) {
  std::lock_guard lock(*m_treeMutex);
  m_path = path;
}

void ZipPackage::setFilePath(std::nullptr_t) { setFilePath(std::wstring()); }

// ---- reading ----

bool ZipPackage::IsZipPackage(const std::wstring& path, Status* reason) {
  try {
    const Zip::Reader reader(ToHString(path));
    return true;
  } catch (const std::exception& error) {
    if (reason) reason->addError(ToIString(error.what()));
    return false;
  }
}

std::unique_ptr<ZipPackage> ZipPackage::open(const std::wstring& path, Status& status) {
  try {
    const auto file = std::make_shared<const Zip::Reader>(ToHString(path));
    // No other thread knows the package yet, so its members are set without the lock. If an entry
    // is refused, the exception drops the half-filled package and the caller gets null.
    std::unique_ptr<ZipPackage> package(new ZipPackage(path));
    for (const Zip::Entry& entry : file->entries()) package->addEntry(file, entry);
    package->m_file = file;
    package->m_filePath = path;
    return package;
  } catch (const std::exception& error) {
    addFailure(status, path, L"opened", error);
    return nullptr;
  }
}

// Follows the entry's path down from the root. "a/b/c" leads through the folders a and b and
// leaves "c" as the part's name; "a/b/" leaves nothing, so it adds no part.
void ZipPackage::addEntry(const std::shared_ptr<const Zip::Reader>& file, const Zip::Entry& entry) {
  if (entry.name == "./") return;  // the root
  ZipFolder* folder = m_root.get();
  std::string_view rest = entry.name;
  for (std::size_t end; (end = rest.find('/')) != rest.npos; rest.remove_prefix(end + 1)) {
    folder = folder->createFolder(fromEntryName(rest.substr(0, end)));
  }
  if (rest.empty()) return;  // the entry is a folder
  const std::wstring name = fromEntryName(rest);
  // A second part of the same name is refused rather than allowed to replace the first, and the
  // whole package then fails to open.
  if (folder->getPart(name)) throw Zip::Error("Two parts have the name " + entry.name);
  folder->addPart(name)->refill(ZipContent::ofEntry(file, entry));
  ++m_onDiskFileCount;
}

Status ZipPackage::unzip(const std::wstring& archivePath, const std::wstring& folder) {
  Status status;
  try {
    Zip::extractAll(Zip::Reader(ToHString(archivePath)), ToHString(folder));
  } catch (const std::exception& error) {
    addFailure(status, archivePath, L"unpacked", error);
  }
  return status;
}

std::wstring ZipPackage::openedPath() const {
  std::lock_guard lock(*m_treeMutex);
  return m_filePath;
}

// Tells whether the path now leads to another file than the one the package reads. If no file is
// there, or m_path differs from m_filePath, the answer is no. The members are copied under the
// lock, and the disk is asked after its release.
bool ZipPackage::fileChangedByOthers() const {
  std::shared_ptr<const Zip::Reader> file;
  std::string path;
  {
    std::lock_guard lock(*m_treeMutex);
    if (m_path != m_filePath) return false;  // that file was never this package's
    file = m_file;
    path = ToHString(m_path);
  }
  return file && ::access(path.c_str(), F_OK) == 0 && !file->isAt(path);
}

// Asks about the file that the reader holds open, not about what is at the path now.
bool ZipPackage::isOverwritten() const {
  const std::shared_ptr<const Zip::Reader> file = this->file();
  if (file) NetworkDrive::refreshState(file->file().descriptor());
  return file && file->changedByOthers();
}

bool ZipPackage::readsFileAt(const std::wstring& path) const {
  const std::shared_ptr<const Zip::Reader> file = this->file();
  return file && file->isAt(ToHString(path));
}

// The lock isn't held while the drive is asked for the file, since that can take a second.
std::shared_ptr<const Zip::Reader> ZipPackage::file() const {
  std::lock_guard lock(*m_treeMutex);
  return m_file;
}

std::filesystem::file_time_type ZipPackage::fileTime() const {
  using namespace std::chrono;
  std::lock_guard lock(*m_treeMutex);
  if (!m_file) return std::filesystem::file_time_type::min();
  return file_clock::from_sys(sys_time(seconds(m_file->time().tv_sec) + nanoseconds(m_file->time().tv_nsec)));
}

// ---- saving ----

struct ZipPackage::SavedPart {
  std::string name;
  ZipPart* part;  // null for an empty folder; the part may be gone when the file is written
  // A snapshot: it stays the same when the part is written or deleted during the save.
  ZipContent content;
};

// The caller holds the lock.
void ZipPackage::collect(const ZipFolder& folder, const std::string& path, std::vector<SavedPart>& parts) {
  // The order of this list becomes the order of the entries in the new file, on which readFrom
  // relies.
  for (ZipPart* part : folder.m_parts.inOrder()) {
    parts.push_back({path + toEntryName(part->m_name), part, part->content()});
  }
  for (const ZipFolder* child : folder.m_folders.inOrder()) {
    const std::string childPath = path + toEntryName(child->m_name) + "/";
    // A folder that holds something is implied by the paths of its contents, so only an empty one
    // gets an entry of its own.
    if (child->m_parts.inOrder().empty() && child->m_folders.inOrder().empty())
      parts.push_back({childPath, nullptr, {}});
    collect(*child, childPath, parts);
  }
}

// Nearly all parts are in the same file, which is mostly unchanged. So that file is asked only once.
std::vector<ZipPackage::SavedPart> ZipPackage::takeOutLost(std::vector<SavedPart>& parts,
                                                           const std::function<bool(const std::string&)>& mayLack) {
  std::vector<SavedPart> lost;
  const Zip::Reader* whole = nullptr;
  std::erase_if(parts, [&](const SavedPart& one) {
    const Zip::Reader* const file = one.content.file.get();
    // Once a file is found unchanged, its other parts pass with a pointer comparison. Parts in
    // memory and empty folders have no file and can't be lost.
    if (!file || file == whole) return false;
    if (!file->changedByOthers()) whole = file;
    // The file has changed, so the part is given up only if the caller can do without it and
    // isLost confirms the loss. mayLack gets the last step of the path, "b" for "a/b". Without a
    // slash, rfind gives npos, and adding one makes that 0, so the whole name is passed.
    if (file == whole || !mayLack(one.name.substr(one.name.rfind('/') + 1)) || !one.content.isLost()) return false;
    lost.push_back(one);
    return true;
  });
  return lost;
}

bool ZipPackage::save(Status& status, const std::function<void()>& beforeReplace,
                      const std::function<bool(const std::string&)>& mayLack) {
  std::wstring path;
  std::vector<SavedPart> parts;
  try {
    {
      std::lock_guard lock(*m_treeMutex);
      path = m_path;
      collect(*m_root, {}, parts);
    }
    if (path.empty()) throw Zip::Error("It has no path");
    // A read-only file could still be replaced, since that takes no right to write into it.
    if (OS::platformIsReadOnly(path)) throw Zip::Error("The file is read-only");
    const std::vector<SavedPart> lost = mayLack ? takeOutLost(parts, mayLack) : std::vector<SavedPart>();
    // Handed to the writer's commit. If the file of a lost part is whole again by then, the part
    // could be saved after all, so the save fails rather than drop it.
    const auto replace = [&] {
      for (const SavedPart& one : lost)
        if (!one.content.file->changedByOthers()) throw Zip::Error("A disk was away for a moment");
      if (beforeReplace) beforeReplace();
    };
    // If write throws, readFrom isn't reached, and the parts go on reading from where they did.
    readFrom(write(path, parts, replace), path, parts);
    std::wstring names;
    for (const SavedPart& one : lost) names += (names.empty() ? L"" : L", ") + fromEntryName(one.name);
    if (!lost.empty())
      status.addWarning(
          formatText(L"\"%1%\" lacks parts that can no longer be read from the file that held them: %2%", path, names));
    return true;
  } catch (const std::exception& error) {
    addFailure(status, path, L"saved", error);
    return false;
  }
}

std::shared_ptr<const Zip::Reader> ZipPackage::write(const std::wstring& path, const std::vector<SavedPart>& parts,
                                                     const std::function<void()>& beforeReplace) const {
  // Each part has a fixed slot, its index in parts, so the entries keep that order whichever
  // thread adds them.
  Zip::Writer writer(ToHString(path), parts.size());
  unsigned long long size = 0;
  for (const SavedPart& part : parts) size += part.content.size;
  const auto add = [&](std::size_t i) {
    const auto& [name, part, content] = parts[i];
    // A part that missed a write must not be saved as if it were complete, so a noted failure
    // stops the whole save.
    if (content.failure) throwFailure(name, content.failure);
    if (content.file && !content.file->changedByOthers()) {
      writer.copy(i, name, *content.file, *content.entry);
    } else {  // also when others have written into the file: packing anew checks the bytes, so no damage is copied
      const auto bytes = content.bytes();
      writer.add(i, name, {bytes, bytes ? bytes->bytes() : nullptr}, content.size);
    }
  };
  // With 32768 bytes in all, the calling thread does the work alone; with one more, the parts are
  // shared out.
  if (size > worthSharing)
    Zip::forEachPiece(parts.size(), add);
  else
    for (std::size_t i = 0; i < parts.size(); ++i) add(i);
  return writer.commit(beforeReplace, m_savedFileTime);
}

// From now on the parts read from the new file, except those that were written meanwhile. Folders that were taken out
// keep reading the old one.
void ZipPackage::readFrom(const std::shared_ptr<const Zip::Reader>& file, const std::wstring& path,
                          const std::vector<SavedPart>& parts) {
  // The part pointers serve only as keys here and are never followed, since a part may have been
  // deleted during the save. The parts to change are found by walking the present tree.
  std::unordered_map<const ZipPart*, std::size_t> slots(parts.size());
  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (parts[i].part) slots.emplace(parts[i].part, i);
  }
  std::lock_guard lock(*m_treeMutex);
  m_onDiskFileCount = static_cast<unsigned int>(slots.size());
  m_file = file;
  m_filePath = path;
  const auto visit = [&](const ZipFolder& folder, const auto& self) -> void {
    for (ZipPart* part : folder.m_parts.inOrder()) {
      const auto slot = slots.find(part);
      // Parts that were added during the save aren't in the new file and stay as they are.
      if (slot == slots.end()) continue;
      part->moveToFile(parts[slot->second].content, ZipContent::ofEntry(file, file->entries()[slot->second]));
    }
    for (const ZipFolder* child : folder.m_folders.inOrder()) self(*child, self);
  };
  visit(*m_root, visit);
}

// Moves parts over to the other package's file where name, checksum and size agree, so parts that
// differ keep the content they have here. Then each named root part is taken from the other
// package, or deleted if that has none. The other package must have a file, because its entries
// are read at once.
void ZipPackage::adopt(const ZipPackage& other, const std::vector<std::wstring>& rootParts) {
  std::unordered_map<std::string_view, const Zip::Entry*> entries;
  for (const Zip::Entry& entry : other.m_file->entries()) entries.emplace(entry.name, &entry);
  {
    std::lock_guard lock(*m_treeMutex);
    std::vector<SavedPart> parts;
    collect(*m_root, {}, parts);
    for (const SavedPart& one : parts) {
      const auto found = one.content.file == m_file ? entries.find(one.content.entry->name) : entries.end();
      if (found != entries.end() && found->second->checksum == one.content.entry->checksum &&
          found->second->size == one.content.size)
        one.part->moveToFile(one.content, ZipContent::ofEntry(other.m_file, *found->second));
    }
    m_file = other.m_file;
    m_onDiskFileCount = other.m_onDiskFileCount;
  }
  for (const std::wstring& name : rootParts) {
    if (const ZipPart* const part = other.m_root->getPart(name))
      m_root->createPart(name, part->content());
    else
      m_root->deletePart(name);
  }
}
}
