#include "DataModel/Document/ExternalLinkedFileMgr.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Streams/MadeFiles.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <unistd.h>

namespace Qv {
namespace {
// The same for each spelling of a path, whatever the working folder is later. A link to a file is a file of its own.
std::wstring keyOf(const std::wstring& path) {
  const boost::filesystem::path file = absolutePathOf(path);
  const boost::filesystem::path folder = realPathOf(file.parent_path().wstring());
  return (folder.empty() ? file : folder / file.filename()).wstring();
}
}

ExternalLinkedFileMgr* ExternalLinkedFileMgr::get() {
  static auto* const files = new ExternalLinkedFileMgr;  // static destructors still close documents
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
  // A file that another document has registered too stays: that document's package still uses it.
  std::erase_if(files.mapped(), [this](const std::wstring& path) {
    return std::ranges::any_of(m_files, [&path](const auto& other) { return other.second.contains(path); });
  });
  lock.unlock();
  for (const MadeFiles::Path file : files.mapped())
    if (MadeFiles::remove(file)) ::rmdir(file.parent_path().c_str());  // only an empty one goes
}

void ExternalLinkedFileMgr::forgetFiles(const Document* document) {
  const std::lock_guard lock(m_mutex);
  m_files.erase(document);
}
}
