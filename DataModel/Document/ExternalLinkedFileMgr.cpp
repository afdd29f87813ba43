#include "DataModel/Document/ExternalLinkedFileMgr.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace bfs = boost::filesystem;

bool ExternalLinkedFileMgr::registerFile(const Document* document, const std::wstring& path) {
  boost::system::error_code error;
  if (!bfs::exists(path, error)) return false;
  const std::lock_guard lock(m_mutex);
  return m_files[document].insert(path).second;
}

bool ExternalLinkedFileMgr::unregisterFile(const Document* document, const std::wstring& path) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_files.find(document);
  return found != m_files.end() && found->second.erase(path) != 0;
}

void ExternalLinkedFileMgr::deleteFiles(const Document* document) {
  std::unique_lock lock(m_mutex);
  const auto files = m_files.extract(document);
  lock.unlock();
  if (!files) return;
  for (const bfs::path file : files.mapped()) {
    boost::system::error_code error;  // whatever can't be deleted stays
    bfs::remove(file, error);
    if (bfs::is_empty(file.parent_path(), error) && !error) bfs::remove(file.parent_path(), error);
  }
}

void ExternalLinkedFileMgr::forgetFiles(const Document* document) {
  const std::lock_guard lock(m_mutex);
  m_files.erase(document);
}
}
