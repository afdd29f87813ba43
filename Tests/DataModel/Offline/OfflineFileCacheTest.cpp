/*
 * Runs an offline file cache against a temporary folder and checks what it remembers, how it moves
 * the online status and which files a removal may take. The fixture sets the root path and a user
 * before each test body, so a cache built there works below that folder. The current cache is also
 * reachable through a static get(), which has to return null once the instance is gone, so a
 * second cache is built only after the first has ended.
 */
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "DataModel/Offline/OnlineStatusControllerBaseImpl.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/Options.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/Alerts.h"
#include "Tests/FailingCall.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <optional>
#include <set>

namespace Qv {
namespace {
class Cache : public OfflineFileCache {
public:
  using OfflineFileCache::_removeOfflineFile;
  void onWentOnline() override { ++timesOnline; }
  int timesOnline = 0;
};

class OfflineFileCacheTest : public testing::Test {
protected:
  OfflineFileCacheTest() {
    PathInfo::root(m_folder.path().string());
    OptionMgr::get()->userFolderId(L"ada");
  }
  // This body runs before the members are destroyed, so the root path is reset while its folder
  // still exists.
  ~OfflineFileCacheTest() override {
    OptionMgr::get()->userFolderId(L"");
    PathInfo::root({});
  }
  const TemporaryFolder m_folder;
  // Optional so that a test can destroy the controller before it builds a cache.
  std::optional<OnlineStatusControllerBaseImpl> m_controller{std::in_place};
};
}

TEST_F(OfflineFileCacheTest, FactsOutlastARestart) {
  {
    Cache cache;
    cache.cacheDirectory(L"/cache/Zoë");
    cache.hasTeamHub(true);
    cache.setFeatureFlagJson(L"{\"flag\":\"é\"}");
    // Empty text must not replace the stored flags: the next instance still has to return the JSON
    // set just before.
    cache.setFeatureFlagJson(L"");
    cache.shutdown();
  }
  EXPECT_EQ(OfflineFileCache::get(), nullptr);
  const Cache cache;
  EXPECT_EQ(cache.cacheDirectory(), L"/cache/Zoë");
  EXPECT_TRUE(cache.hasTeamHub());
  EXPECT_FALSE(cache.hasAPersonalSite());
  EXPECT_EQ(cache.getFeatureFlagJson(), L"{\"flag\":\"é\"}");
}

TEST_F(OfflineFileCacheTest, TheControllerFollowsTheCache) {
  struct Receiver : OnlineStatusEventSite {
    Receiver() { OnlineStatusEventSource::get()->subscribe(this); }
    ~Receiver() override { OnlineStatusEventSource::get()->unsubscribe(this); }
    void onlineStatusChanged(OnlineStatusChangeEvent* event) override {
      text += std::to_string(event->previous()) + ">" + std::to_string(event->current()) + " ";
    }
    std::string text;
  } receiver;
  OnlineStatusController* const controller = OnlineStatusController::get();
  EXPECT_EQ(controller->currentState(), OnlineStatusController::eUnknown);
  EXPECT_FALSE(controller->goOnline({}).success);  // there is no cache
  Cache cache;
  EXPECT_TRUE(controller->goOffline({}, {}).success);
  EXPECT_EQ(controller->currentState(), OnlineStatusController::eOffline);
  bool isOnline = false;
  // Only the first pass changes the state. The second has to report success too, but adds neither
  // an event nor a call of onWentOnline, so the text ends at "1>2 " and the count stays 1.
  for (int i = 0; i < 2; ++i) controller->goOnline({}, [&](const auto& result) { isOnline = result.success; });
  EXPECT_TRUE(isOnline);
  EXPECT_EQ(receiver.text, "0>1 1>2 ");
  EXPECT_EQ(cache.timesOnline, 1);

  controller->goOffline({}, {});
  Alerts alerts;
  // While this is in force, going online returns false and raises one alert, yet the state still
  // moves from 1 to 2 and onWentOnline still runs.
  const FailingCall fullDisk(1);
  EXPECT_FALSE(cache.goOnline({}));
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(receiver.text, "0>1 1>2 2>1 1>2 ");
  EXPECT_EQ(cache.timesOnline, 2);
}

TEST_F(OfflineFileCacheTest, BringsAControllerWhenThereIsNone) {
  m_controller.reset();
  const Cache cache;
  EXPECT_TRUE(OnlineStatusController::get()->goOffline({}, {}).success);
  EXPECT_EQ(OnlineStatusController::get()->currentState(), OnlineStatusController::eOffline);
}

TEST_F(OfflineFileCacheTest, RemovesNothingOutsideTheCache) {
  Cache cache;
  const std::filesystem::path folder = PathInfo::cloudCacheDirectory().string();
  const std::filesystem::path outside = folder.parent_path() / "outside";
  std::filesystem::create_directories(outside / "a.Blobs");
  std::ofstream(outside / "a.ovx") << "mine";
  std::filesystem::create_directory_symlink(outside, folder / "link");
  Alerts alerts;
  // The third path looks harmless as text, since it shortens to outside/a.ovx within the folder.
  // On disk, link leads to the outside folder, so ".." is that folder's parent and the path
  // reaches the real file. The last two name the cache folder itself and its parent. take() also
  // empties the list, so each path must raise its own alert.
  for (const char* const path : {"../outside/a.ovx", "link/a.ovx", "link/../outside/a.ovx", ".", ".."}) {
    EXPECT_FALSE(cache._removeOfflineFile((folder / path).string())) << path;
    EXPECT_EQ(alerts.take().size(), 1u) << path;
  }
  EXPECT_TRUE(exists(outside / "a.ovx") && exists(outside / "a.Blobs"));
}

TEST_F(OfflineFileCacheTest, RemovesFilesWithTheirCompanions) {
  Cache cache;
  const std::filesystem::path folder = PathInfo::cloudCacheDirectory().string(), file = folder / "a.ovx";
  std::filesystem::create_directories(folder / "a.Blobs");
  for (const char* const name :
       {"a.ovx._xx", "a.png", "a.Blobs/asset-blob", "a.Blobs/asset-own", "a.Blobs/asset-needed", "b.ovx"})
    std::ofstream(folder / name) << name;
  const auto savePackage = [](const std::filesystem::path& path, const std::vector<ExternalRecord>& blobs) {
    Status status;
    const auto package = ZipPackage::create(path.wstring(), status);
    // The position in the list names the entry, so two records become "0" and "1" plus the suffix
    // and don't collide.
    for (const ExternalRecord& blob : blobs)
      blob.write(*package->getRoot(), std::to_wstring(&blob - &blobs.front()) + BlobPart::externalSuffix());
    ASSERT_TRUE(package->save(status));
  };
  const std::filesystem::path ofOther = folder / "a (other version 1).ovx";
  savePackage(file, {{file.wstring(), L"asset", L"own", L""}});
  // Asset and blob name are joined to a file name, so the first record protects
  // a.Blobs/asset-needed. The second belongs to b.ovx and therefore must not protect
  // a.Blobs/asset-blob.
  savePackage(ofOther, {{file.wstring(), L"asset", L"needed", L""},
                        {(folder / "b.ovx").wstring(), L"asset", L"blob", L""}});  // the folder of this blob isn't here
  const auto left = [&] {
    std::set<std::string> names;
    // Only bare file names are collected, so an empty a.Blobs folder wouldn't show here and needs
    // its own check at the end.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
      if (entry.is_regular_file() && entry.path().filename() != ".lock") names.insert(entry.path().filename().string());
    return names;
  };
  {
    Alerts alerts;
    const UndeletableFile locked(file.string());
    EXPECT_FALSE(cache._removeOfflineFile(file.string()));
  }
  using Names = std::set<std::string>;
  // The failed removal has already taken the companions and asset-blob, which no package refers
  // to. asset-own stays because a.ovx is still there and needs it.
  EXPECT_EQ(left(),
            (Names{"OfflineCache.xml", "a (other version 1).ovx", "a.ovx", "asset-needed", "asset-own", "b.ovx"}));
  EXPECT_TRUE(cache._removeOfflineFile(file.string()));
  EXPECT_EQ(left(), (Names{"OfflineCache.xml", "a (other version 1).ovx", "asset-needed", "b.ovx"}));
  std::filesystem::remove(ofOther);
  // The file is already gone, so the result is false, but the call still cleans up: without the
  // other version nothing needs asset-needed, and the emptied folder goes too.
  EXPECT_FALSE(cache._removeOfflineFile(file.string()));
  EXPECT_EQ(left(), (Names{"OfflineCache.xml", "b.ovx"}));
  EXPECT_FALSE(exists(folder / "a.Blobs"));
}
}
