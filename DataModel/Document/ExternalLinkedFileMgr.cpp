#include "DataModel/Document/ExternalLinkedFileMgr.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Streams/MadeFiles.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <unistd.h>

namespace Qv {
namespace {
// The key of a file is the same for each spelling of its path, and stays valid when the current folder changes. A
// symbolic link to a file counts as a file of its own.
std::wstring keyOf(const std::wstring& path) {
  const boost::filesystem::path file = absolutePathOf(path);
  const boost::filesystem::path folder = realPathOf(file.parent_path().wstring());
  return (folder.empty() ? file : folder / file.filename()).wstring();
}
}

ExternalLinkedFileMgr* ExternalLinkedFileMgr::get() {
  // Never destroyed, since static destructors still close documents.
  static auto* const files = new ExternalLinkedFileMgr;
  return files;
}

bool ExternalLinkedFileMgr::registerFile(const Document* document, const std::wstring& path) {
  boost::system::error_code error;
  if (!boost::filesystem::exists(path, error)) return false;
  const std::lock_guard lock(m_mutex);
  if (!m_files[document].insert(keyOf(path)).second) return false;
  MadeFiles::note(path);
  return true;
}

bool ExternalLinkedFileMgr::unregisterFile(const Document* document, const std::wstring& path) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_files.find(document);
  return found != m_files.end() && found->second.erase(keyOf(path)) != 0;
}

void ExternalLinkedFileMgr::deleteFiles(const Document* document) {
  std::unique_lock lock(m_mutex);
  auto files = m_files.extract(document);
  if (!files) return;
  // If another document has registered the file too, the file stays, since that document's package still uses it.
  std::erase_if(files.mapped(), [this](const std::wstring& path) {
    return std::ranges::any_of(m_files, [&path](const auto& other) { return other.second.contains(path); });
  });
  lock.unlock();
  for (const MadeFiles::Path file : files.mapped())
    if (MadeFiles::remove(file)) ::rmdir(file.parent_path().c_str());  // deletes the folder only if it is empty
}

void ExternalLinkedFileMgr::forgetFiles(const Document* document) {
  const std::lock_guard lock(m_mutex);
  m_files.erase(document);
}
}
