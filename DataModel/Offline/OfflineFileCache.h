#pragma once
// Whether the data model works online, and what a user's session must know after a restart without a connection.
#include "Platform/Events/OnlineStatus.h"

#include <boost/filesystem/path.hpp>
#include <memory>
#include <mutex>

namespace Qv {
class Status;
class XMLDocument;

class IOfflineFileStatus {  // an object registers itself; instance() returns the newest object
public:
  enum EOfflineStatus : std::uint32_t { eUnknown, eOffline, eOnline };
  static IOfflineFileStatus* instance();  // null when there is none
  virtual EOfflineStatus offlineStatus() const = 0;

protected:
  IOfflineFileStatus();
  IOfflineFileStatus(const IOfflineFileStatus&) = delete;
  IOfflineFileStatus& operator=(const IOfflineFileStatus&) = delete;
  virtual ~IOfflineFileStatus();
};

// The application derives its cache and makes one object. The values that are set here are written to the cache's two
// files at the next change of the status, by saveCurrentOfflineCache() and by shutdown().
class OfflineFileCache : public CloudStatusEventSite, public IOfflineFileStatus {
public:
  using path = boost::filesystem::path;
  static OfflineFileCache* get();  // null when there is none
  static bool appStartedForTests();

  EOfflineStatus offlineStatus() const override { return m_status; }
  void offlineStatus(EOfflineStatus status) { m_status = status; }
  // Both set the status, save the files and fire the online status event. They return false when a file could not be
  // saved, though the status has changed. goOnline also returns false, and changes nothing, while there is no user.
  virtual bool goOffline(const OnlineStatusController::ReasonInfo&, const OnlineStatusController::ResultInfo&);
  virtual bool goOnline(const OnlineStatusController::ReasonInfo&);

  path cacheDirectory() const;
  void cacheDirectory(const path&);
  bool hasAPersonalSite() const { return m_bPersonalSite; }
  void hasAPersonalSite(bool has) { setFlag(m_bPersonalSite, L"HasAPersonalSite", has); }
  bool hasTeamHub() const { return m_bTeamHub; }
  void hasTeamHub(bool has) { setFlag(m_bTeamHub, L"HasATeamHub", has); }
  bool isOrvidaInsider() const { return m_bInsider; }
  void setIsOrvidaInsider(bool is) { setFlag(m_bInsider, L"IsOrvidaInsider", is); }
  std::wstring getFeatureFlagJson() const;
  // Saves the text at once, unless it is empty. Its encoding in the file hides nothing: so it must not contain a
  // secret.
  void setFeatureFlagJson(const std::wstring&);
  virtual bool isProductRelease() const { return false; }

  path xmlDocumentPath() const;
  void reinitOfflineCache();  // call this after another user has signed in
  void saveCurrentOfflineCache();
  void shutdown();
  std::wstring toString() const;

protected:
  OfflineFileCache();
  ~OfflineFileCache() override;
  virtual void onWentOnline() = 0;
  bool canGoOffline(const OnlineStatusController::ResultInfo&) const { return m_status != eOffline; }
  void initFromXMLCache();
  // Removes a file of the cloud cache, its picture and its blobs, except for blobs that another file there needs. When
  // the file itself can't be removed, the others are removed all the same, but the result is false. For a path outside
  // the cache, nothing is removed.
  bool _removeOfflineFile(const path&);

private:
  struct File {
    bool open(const path& folder, const wchar_t* rootName);  // false when there was no such file yet
    bool save(Status&) const;                                // true also when there is nothing to save
    bool hasRoot() const;
    std::unique_ptr<XMLDocument> document;
    path place;
  };

  bool _goOnline(const OnlineStatusController::ReasonInfo&);
  void readProjectList();
  void setFlag(std::atomic<bool>& flag, const wchar_t* attribute, bool newValue);

  std::unique_ptr<OnlineStatusController> m_controller;  // null when the process had one already
  std::atomic<EOfflineStatus> m_status = eUnknown;
  std::atomic<bool> m_bPersonalSite = false;
  std::atomic<bool> m_bTeamHub = false;
  std::atomic<bool> m_bInsider = false;
  mutable std::mutex m_mutex;  // guards the members below
  path m_cacheDirectory;
  std::string m_flags;  // the feature flags as they are stored
  File m_projectList;
  File m_information;
};
}
