// The cache has two files of the same name. The one in the cloud cache holds facts about the user's projects. The one
// beside the user's other data holds the feature flags.
#include "DataModel/Offline/OfflineFileCache.h"

#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Offline/OnlineStatusControllerBaseImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Commands/Transcripts.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Options.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Xml.h"

#include <boost/algorithm/hex.hpp>
#include <boost/filesystem/operations.hpp>
#include <exception>
#include <typeinfo>

namespace Qv {
namespace bfs = boost::filesystem;
namespace {
constexpr const wchar_t* fileName = L"OfflineCache.xml";
constexpr const wchar_t* lastDirectory = L"LastFileCacheDirectory";
constexpr const wchar_t* featureFlags = L"Flags";

// Constant initialisation makes the pointer null before any constructor of a global object can
// run, and the atomic lets instance() read it without a lock.
constinit std::atomic<IOfflineFileStatus*> registered = nullptr;

// Leaves the flag as it is when the element is missing or its value can't be read as a boolean, so
// a caller that wants a default has to set it beforehand.
void readFlag(const XMLNode& root, const wchar_t* name, std::atomic<bool>& flag) {
  if (!root[name].exists()) return;
  try {
    flag = root[name].asBool();
  } catch (const std::exception&) {
    QV_ALERT("Value in the OfflineCache.xml is not the expected type (boolean).");
  }
}

// Resolves the folders of the path as the file system does, so that neither ".." nor a link leads out of the cache.
bool isInCloudCache(const bfs::path& file) {
  const bfs::path cache = PathInfo::cloudCacheDirectory();
  // The last part of the path is not resolved below, so a "." or ".." there has to be refused
  // here.
  if (cache.empty() || file.filename_is_dot() || file.filename_is_dot_dot()) return false;
  // Only the parent folder is resolved. If the file itself is a link, the place of the link
  // counts, since removing it deletes the link and not its target. With the cache in /c, the file
  // /c/a/../../x.txt becomes /x.txt and is refused.
  const bfs::path folder = realPathOf(file.parent_path().wstring());
  return PathInfo::subDirectoryOf(realPathOf(cache.wstring()), folder / file.filename());
}

// Reads the new state from the controller when called. Callers therefore fetch the old state
// first, change the status, and call this after they have released m_mutex, so that listeners on
// other threads can use the cache meanwhile.
void fireChange(OnlineStatusController::EState before, const OnlineStatusController::ReasonInfo& reason,
                const std::optional<std::wstring>& detail) {
  OnlineStatusChangeEvent event(before, OnlineStatusController::get()->currentState(), reason, detail, Event::eNone);
  OnlineStatusEventSource::get()->fireOnlineStatusChanged(&event);
}
}

// The exchange registers the new object even if another one was there; the check only reports
// that.
IOfflineFileStatus::IOfflineFileStatus() { QV_CHECK(!registered.exchange(this), "!s_offlineFileStatus"); }

IOfflineFileStatus::~IOfflineFileStatus() {
  // Clears the registration only if it still points to this object, so destroying an older object
  // doesn't unregister a newer one. The local variable is needed because a failed exchange
  // overwrites it.
  IOfflineFileStatus* self = this;
  registered.compare_exchange_strong(self, nullptr);
}

IOfflineFileStatus* IOfflineFileStatus::instance() { return registered; }

// Gives null when nothing is registered, and also when the registered object is of another class.
OfflineFileCache* OfflineFileCache::get() { return dynamic_cast<OfflineFileCache*>(instance()); }

bool OfflineFileCache::appStartedForTests() {
  const CommandLineMgr* const commandLine = CommandLineMgr::get();
  for (const char* const action : {"execute", "autologin", "autoregister", "fullTest"})
    if (commandLine->hasAction(action)) return true;
  for (const char* const option : {"TestingDashboard", "exitAfterAddIn"})
    if (commandLine->hasOption(option)) return true;
  using Services::ApplicationEditionService;
  const auto* const edition = Services::ServiceMgr::get()->getActiveService(ApplicationEditionService::getType());
  return edition && edition->productName() == "Velkorn Test Application";
}

// ---- Files ----

bool OfflineFileCache::File::hasRoot() const { return document && document->root().exists(); }

// Returns true only if an existing file was read, so that the caller knows there is content to
// take over. Otherwise the document gets an empty root and is written at once. A failure of that
// write is not reported, but the document stays usable in memory and later saves try again.
bool OfflineFileCache::File::open(const path& folder, const wchar_t* rootName) {
  place = folder / fileName;
  document = std::make_unique<XMLDocument>(true);
  Status status;
  // With an error code, exists() doesn't throw; a folder that can't be examined counts as a
  // missing file.
  boost::system::error_code error;
  if (bfs::exists(place, error) && document->load(place.wstring(), status) && hasRoot()) return true;
  document->reset();
  document->setRoot(document->createNode(rootName));
  save(status);
  return false;
}

// Without a document or root there is nothing to write, which counts as success. So the callers
// can save both files without asking whether they were opened.
bool OfflineFileCache::File::save(Status& status) const {
  return !hasRoot() || document->save(place.wstring(), status, true, true);
}

// In a host that doesn't run the start-up hooks, get() returns the built-in controller, which does nothing. Then the
// cache makes one of its own.
OfflineFileCache::OfflineFileCache() {
  // Compares the exact dynamic type, so a controller of a derived class is left in place.
  if (typeid(*OnlineStatusController::get()) == typeid(OnlineStatusController))
    m_controller = std::make_unique<OnlineStatusControllerBaseImpl>();
  initFromXMLCache();
  if (!GeneralTaskHandler::get()->isRunning()) GeneralTaskHandler::get()->start();
}

OfflineFileCache::~OfflineFileCache() = default;

// Reads the two files, or makes them when they are missing. Without a user there are none.
void OfflineFileCache::initFromXMLCache() {
  if (OperationContext::isOperationActive(OperationContext::eShutdown)) return;
  const std::lock_guard lock(m_mutex);
  // These need a reset because readFlag keeps the old value when the new file lacks the element.
  m_bPersonalSite = m_bTeamHub = false;
  m_flags.clear();
  const path cloudCache = PathInfo::cloudCacheDirectory(false);
  if (cloudCache.empty() || (OptionMgr::get()->userFolderId().empty() && !ZRTUtil::is2LeggedZRTContext())) return;
  if (m_projectList.open(cloudCache, L"ProjectList")) readProjectList();
  // The flags stay in their stored form here; getFeatureFlagJson decodes them at each call.
  if (m_information.open(PathInfo::unbrandedUserDataDirectoryLocal(false), L"Information"))
    m_flags = m_information.document->root()[featureFlags].asHStr();
}

// The caller holds m_mutex and has opened the project list successfully.
void OfflineFileCache::readProjectList() {
  const XMLNode root = m_projectList.document->root();
  if (root[lastDirectory].exists()) m_cacheDirectory = root[lastDirectory].asStr();
  readFlag(root, L"HasAPersonalSite", m_bPersonalSite);
  readFlag(root, L"HasATeamHub", m_bTeamHub);
  readFlag(root, L"IsOrvidaInsider", m_bInsider);
}

void OfflineFileCache::reinitOfflineCache() {
  // Does nothing while the cache folder is the one that was opened last. xmlDocumentPath() has
  // released the mutex again before initFromXMLCache() locks it.
  if (PathInfo::twoPathsEqual(PathInfo::cloudCacheDirectory(false) / fileName, xmlDocumentPath())) return;
  initFromXMLCache();
  saveCurrentOfflineCache();
}

void OfflineFileCache::saveCurrentOfflineCache() {
  const std::lock_guard lock(m_mutex);
  Status status;
  m_projectList.save(status);
  m_information.save(status);
}

void OfflineFileCache::shutdown() {
  // Has to come before the reset, since a file without a document is skipped when saving. It locks
  // the mutex itself, so the lock below is taken only afterwards. From then on, the setters change
  // just the values in memory.
  saveCurrentOfflineCache();
  const std::lock_guard lock(m_mutex);
  m_projectList.document.reset();
  m_information.document.reset();
}

// ---- Status ----

bool OfflineFileCache::goOffline(const OnlineStatusController::ReasonInfo& reason,
                                 const OnlineStatusController::ResultInfo&) {
  // The status becomes offline even if a file can't be written; the result tells only whether both
  // were saved. Unlike _goOnline, a repeated call saves and fires the event again.
  const OnlineStatusController* const controller = OnlineStatusController::get();
  const auto before = controller->currentState();
  Status status;
  {
    const std::lock_guard lock(m_mutex);
    m_status = eOffline;
    m_projectList.save(status);
    m_information.save(status);
  }
  AppLogMgr::appLog(AppLogMgr::eState, L"[Online] Entered into Offline mode. Reason: " +
                                           OnlineStatusController::stateChangeReasonToString(reason));
  const bool isMaintenance = reason.reason == OnlineStatusController::eScheduledMaintenance;
  fireChange(before, reason, isMaintenance ? std::optional(controller->getScheduledMaintenanceTime()) : std::nullopt);
  return status.isOk();
}

bool OfflineFileCache::goOnline(const OnlineStatusController::ReasonInfo& reason) {
  AppLogMgr::appLog(AppLogMgr::eState, L"[Online] Entering into Online mode...");
  const bool isOnline = _goOnline(reason);
  AppLogMgr::appLog(AppLogMgr::eState,
                    formatText(L"[Online] Entered into Online mode result: %1%", isOnline ? L"Success" : L"Failure"));
  return isOnline;
}

bool OfflineFileCache::_goOnline(const OnlineStatusController::ReasonInfo& reason) {
  const auto before = OnlineStatusController::get()->currentState();
  Status status;
  {
    const std::lock_guard lock(m_mutex);
    // Being online already is a success without an event. Without a project list, as after
    // shutdown(), the change is refused and the status stays as it was.
    if (m_status == eOnline) return true;
    if (!m_projectList.hasRoot()) return false;
    m_status = eOnline;
    m_projectList.save(status);
    m_information.save(status);
  }
  QV_CHECK(status.isOk(), status.toString());
  onWentOnline();  // the status has changed, whether or not the files could be written
  fireChange(before, reason, std::nullopt);
  return status.isOk();
}

// ---- Facts ----

OfflineFileCache::path OfflineFileCache::cacheDirectory() const {
  const std::lock_guard lock(m_mutex);
  return m_cacheDirectory;
}

void OfflineFileCache::cacheDirectory(const path& directory) {
  const std::lock_guard lock(m_mutex);
  m_cacheDirectory = directory;
  // Changes only the document in memory; the file follows at the next save.
  if (m_projectList.hasRoot()) m_projectList.document->root()[lastDirectory] = directory.wstring();
}

// Sets the flag and its element under one lock, so that a save on another thread can't write the
// old value after the flag has changed. The file itself is not written here.
void OfflineFileCache::setFlag(std::atomic<bool>& flag, const wchar_t* attribute, bool newValue) {
  const std::lock_guard lock(m_mutex);
  flag = newValue;
  if (m_projectList.hasRoot()) m_projectList.document->root()[attribute] = newValue ? L"1" : L"0";
}

// The text is stored as digits, since nobody is meant to edit the services' JSON.
std::wstring OfflineFileCache::getFeatureFlagJson() const {
  const std::lock_guard lock(m_mutex);
  try {
    // Each byte takes two digits, so "{}" is stored as 7B7D. An odd number of digits or any other
    // character makes unhex throw.
    return ToIString(boost::algorithm::unhex(m_flags));
  } catch (const std::exception&) {
    return {};  // the digits are wrong: somebody has edited the file
  }
}

void OfflineFileCache::setFeatureFlagJson(const std::wstring& json) {
  // An empty text leaves the stored flags alone, so this method can't be used to clear them.
  if (json.empty()) return;
  const std::lock_guard lock(m_mutex);
  m_flags = boost::algorithm::hex(ToHString(json));
  if (!m_information.hasRoot()) return;
  m_information.document->root()[featureFlags] = m_flags;
  Status status;
  // Saves at most four times, with three pauses between. The mutex stays locked throughout, so
  // other users of the cache wait.
  for (int attempt = 1; !m_information.save(status) && attempt < 4; ++attempt) Utility::sleep(0.1);
}

OfflineFileCache::path OfflineFileCache::xmlDocumentPath() const {
  const std::lock_guard lock(m_mutex);
  return m_projectList.place;
}

std::wstring OfflineFileCache::toString() const { return L"Cache Directory: " + cacheDirectory().generic_wstring(); }

// ---- Files of the cache ----

bool OfflineFileCache::_removeOfflineFile(const path& file) {
  if (!QV_CHECK(
          isInCloudCache(file),
          "boost::icontains(filePath.generic_wstring(), PathInfo::cloudCacheDirectory().generic_wstring()) == true"))
    return false;
  boost::system::error_code error;
  // A file that doesn't exist is no error: the result is false, and the companions below are still
  // removed.
  bool isRemoved = bfs::remove(file, error);
  if (error) {
    // The usual cause of an error is a read-only file, so the attribute is removed and the removal
    // tried once more.
    QV_CHECK(OS::platformIsReadOnly(file.generic_wstring()), "Qv::OS::platformIsReadOnly(_filePath.generic_wstring())");
    OS::platformRemoveReadOnly(file.generic_wstring());
    isRemoved = bfs::remove(file, error);
  }
  if (!QV_CHECK(!error, "false"))
    AppLogMgr::appLogEx(AppLogMgr::eFailure,
                        formatText(L"Couldn't remove a file older than %1%days. File path: %2%, Error(ec): %3%",
                                   GeneralOptionGroup::offlineCacheTimePeriod(), file.generic_wstring(), error.value()),
                        "Qv::OfflineFileCache::_removeOfflineFile");
  // Errors for the companions are dropped, since many files may have none. The first name is
  // appended, the others replace the extension: for a.b these are a.b._xx, a.png and the folder
  // a.Blobs.
  boost::system::error_code ignored;
  bfs::remove(path(file) += "._xx", ignored);
  bfs::remove(path(file).replace_extension("png"), ignored);
  ExternalFiles::removeFolder(path(absolutePathOf(file.wstring())).replace_extension("Blobs").generic_wstring(),
                              /*isInCache*/ true);
  // Tells only whether the file itself was removed, whatever happened to its companions.
  return isRemoved;
}
}
