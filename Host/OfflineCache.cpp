/*
 * Provides the offline file cache and a command that removes single files from it. The cache makes
 * the otherwise inherited _removeOfflineFile public, so that the command can call it through the
 * reference it holds.
 */
#include "Host/OfflineCache.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

namespace Host {
namespace {
using namespace Qv;

class OfflineCache : public OfflineFileCache {
public:
  OfflineCache() { offlineStatus(eOnline); }  // the files are all here
  using OfflineFileCache::_removeOfflineFile;

protected:
  void onWentOnline() override {}
};

class TextCmdOfflineFileCacheDelete : public TextCommand {
public:
  explicit TextCmdOfflineFileCacheDelete(OfflineCache& cache)
      : TextCommand(L"OfflineFileCache", L"Delete", L"<path> Removes a closed document from the file cache"),
        m_cache(cache) {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    const std::wstring& path = parameters[0];
    const auto folder = PathInfo::cloudCacheDirectory();
    // Both checks come before the removal: a path outside the cache folder is refused, and so is a
    // document that is still open.
    if (!PathInfo::subDirectoryOf(folder, path))
      return {1, formatText(L"%1% is not in the cache, which is %2%", path, folder.wstring())};
    if (DocumentMgr::get()->document(path)) return {1, formatText(L"%1% is open", path)};
    return m_cache._removeOfflineFile(path) ? TextCommandResult()
                                            : TextCommandResult(1, formatText(L"%1% could not be removed", path));
  }

private:
  OfflineCache& m_cache;
};
}

void registerOfflineCache() {
  // Must be built before the command, which keeps a reference to it. Statics are destroyed in
  // reverse order, so the cache also outlives the command.
  static OfflineCache cache;
  static TextCmdOfflineFileCacheDelete deleteFile(cache);
}
}
