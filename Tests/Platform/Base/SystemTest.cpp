/*
 * Checks the services that stand between the program and its system: threads, processes, files,
 * folders, times, versions and services that can be replaced. Much of what is tested is state of
 * the whole process, such as the root folder, environment variables, receivers and active
 * services. The tests that change such state therefore put it back before they end, above all
 * where it refers to local objects. Tests that need files derive from a fixture that makes a
 * folder of their own and directs PathInfo to it.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/Notifications.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/UniqueString.h"
#include "Tests/FailingCall.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <gtest/gtest.h>
#include <optional>
#include <sys/stat.h>
#include <thread>

namespace Qv {
namespace fs = boost::filesystem;

// Gives each test a new folder with a random name, so that runs at the same time do not meet. The
// root and the user id outlive a test, so TearDown resets both before it removes the folder.
struct TestFolder : testing::Test {
  fs::path folder = fs::temp_directory_path() / fs::unique_path("qv-%%%%%%%%");
  void SetUp() override {
    fs::create_directory(folder);
    PathInfo::root(folder);
  }
  void TearDown() override {
    PathInfo::root({});
    PathInfo::userFolderId({});
    fs::remove_all(folder);
  }
};

TEST(OS, Threads) {
  EXPECT_TRUE(OS::platformIsUIThread());
  const std::uint32_t own = OS::platformThreadId();
  std::thread([&] {
    EXPECT_FALSE(OS::platformIsUIThread());
    EXPECT_NE(OS::platformThreadId(), own);
    OS::platformThreadSetName("Qv::AutoSaveController::aVeryLongName");
    // Linux keeps 15 characters of a thread name and a terminating null. The full name does not
    // fit, so the kernel gets the part after the last "::", while platformThreadName still returns
    // the whole.
    char kernel[16];
    ::pthread_getname_np(::pthread_self(), kernel, sizeof kernel);
    EXPECT_STREQ(kernel, "aVeryLongName");
    EXPECT_EQ(OS::platformThreadName(), "Qv::AutoSaveController::aVeryLongName");
    OS::platformThreadSetName("");
    EXPECT_EQ(OS::platformThreadName(), "");
  }).join();
}

TEST(OS, ThisProcessIsInTheList) {
  const auto processes = OS::getOrvidaProcessses();
  EXPECT_TRUE(std::any_of(processes.begin(), processes.end(),
                          [](const auto& process) { return process.processId == OS::platformProcessId(); }));
  // A process can end after it was listed and before its details are read. The list must still
  // come back without an exception.
  const FailingReads allEndMeanwhile;
  EXPECT_NO_THROW(OS::getOrvidaProcessses());
}

TEST_F(TestFolder, ReadOnlyGoesByTheMode) {
  const std::wstring file = (folder / L"gr\u00F6\u00DFe.txt").wstring();
  // A file that does not exist is not read-only, and at the end of the test making one read-only
  // reports failure.
  EXPECT_FALSE(OS::platformIsReadOnly(file));
  std::ofstream(ToHString(file)) << "x";
  EXPECT_TRUE(OS::platformMakeReadOnly(file));
  EXPECT_TRUE(OS::platformIsReadOnly(file));
  EXPECT_TRUE(OS::platformRemoveReadOnly(file));
  EXPECT_FALSE(OS::platformIsReadOnly(file));
  EXPECT_FALSE(OS::platformMakeReadOnly(file + L"missing"));
}

TEST_F(TestFolder, AFolderIsLockedForAllMachinesThatUseIt) {
  for (const bool isShared : {false, true}) {
    std::optional<WindowsShare> share;
    if (isShared) share.emplace();
    // The second round succeeds only if the locks of the first round have released the folder when
    // they were destroyed.
    for (int round = 0; round < 2; ++round) {
      // Both locks belong to this one process, so the lock must also exclude its own holder's
      // process.
      const FolderLock first(folder, {}), second(folder, {});
      EXPECT_TRUE(first.isHeld());
      EXPECT_FALSE(second.isHeld());
    }
  }
}

TEST_F(TestFolder, FoldersFollowTheUser) {
  EXPECT_EQ(PathInfo::userDataDirectoryLocal(), folder / "velkorn/orvida");
  PathInfo::userFolderId(L"U1");
  EXPECT_EQ(PathInfo::userDataDirectoryLocal(false, false), folder / "velkorn/orvida/U1");
  EXPECT_EQ(PathInfo::optionsDirectory(), folder / "velkorn/orvida/U1/Options");
  EXPECT_EQ(PathInfo::optionsDirectoryOld(), folder / "velkorn/Options");
  EXPECT_EQ(PathInfo::cloudCacheDirectory(false), folder / "velkorn/cloud/U1");
  EXPECT_TRUE(fs::is_directory(PathInfo::cloudCacheDirectory(false)));
  // The slash of an id is replaced, so that "../U2" names one folder below the usual one and does
  // not lead out of it.
  PathInfo::userFolderId(L"../U2");
  EXPECT_EQ(PathInfo::userDataDirectory(), folder / "velkorn/orvida/.._U2");
  EXPECT_EQ(PathInfo::temporaryDirectory(), folder / "tmp");
  // Asking for the folder creates it again, even when it was removed after an earlier call.
  fs::remove(folder / "tmp");
  EXPECT_TRUE(fs::exists(PathInfo::temporaryDirectory()));
  PathInfo::root(fs::relative(folder));
  EXPECT_TRUE(PathInfo::temporaryDirectory().is_absolute());
  // Without a root the temporary folder lies where other users may have access too, so its mode
  // must admit the owner alone.
  PathInfo::root({});
  struct stat info;
  ASSERT_EQ(::stat(PathInfo::temporaryDirectory().c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 07777, 0700);

  // These are copies, because the calls of setenv may overwrite the text to which getenv points.
  const std::string data = std::getenv("XDG_DATA_HOME"), home = std::getenv("HOME");
  ::setenv("XDG_DATA_HOME", "", 1);
  ::setenv("HOME", fs::relative(folder).c_str(), 1);  // a relative home starts at the working folder
  // An empty XDG_DATA_HOME counts as unset, which leads to .local/share in the home folder.
  EXPECT_EQ(PathInfo::unbrandedUserDataDirectoryLocal(), folder / ".local/share/velkorn");
  ::setenv("XDG_DATA_HOME", data.c_str(), 1);
  ::setenv("HOME", home.c_str(), 1);
}

TEST(PathInfo, RelativeAndFullPaths) {
  const std::string from = "/work/designs/main.ovx";
  // Each pair is checked in both directions. A leading "./" keeps a name from being misread:
  // "c:/a.ovx" alone would look like a path with a drive, and in "./../parts\a.ovx" the backslash
  // belongs to the file name. "A:b" needs no such mark, as no slash follows the colon.
  const struct {
    const char *relative, *full;
  } both[] = {{"part.ovx", "/work/designs/part.ovx"},
              {"../parts/a.ovx", "/work/parts/a.ovx"},
              {"../../x", "/x"},
              {"A:b", "/work/designs/A:b"},
              {"./c:/a.ovx", "/work/designs/c:/a.ovx"},
              {"./../parts\\a.ovx", "/work/parts\\a.ovx"}};
  for (const auto& [relative, full] : both) {
    fs::path result;
    EXPECT_TRUE(PathInfo::getFullPathTo(from, relative, result));
    EXPECT_EQ(result, full);
    EXPECT_TRUE(PathInfo::getRelativePathTo(from, full, result));
    EXPECT_EQ(result, relative);
  }
  // A call that fails must leave the result as it was. The base has to be an absolute path, so an
  // empty or relative one fails.
  fs::path result = "untouched";
  EXPECT_FALSE(PathInfo::getFullPathTo("", "a", result));
  EXPECT_FALSE(PathInfo::getFullPathTo("designs/main.ovx", "a", result));
  for (const char* foreign : {"C:/parts/a.ovx", "C:\\parts\\a.ovx", "//server/a.ovx", "\\\\server\\a.ovx"}) {
    EXPECT_FALSE(PathInfo::getFullPathTo(from, foreign, result)) << foreign;
    EXPECT_FALSE(PathInfo::getRelativePathTo(from, foreign, result)) << foreign;
  }
  EXPECT_EQ(result, "untouched");
  // Without the leading "./" backslashes separate folders, as in paths written on Windows.
  EXPECT_TRUE(PathInfo::getFullPathTo(from, "..\\parts\\a.ovx", result));
  EXPECT_EQ(result, "/work/parts/a.ovx");
}

TEST(PathInfo, Comparisons) {
  // Dots, double slashes and a slash at the end make no difference, but upper and lower case do.
  EXPECT_TRUE(PathInfo::twoPathsEqual("/a/./b//c/", "/a/x/../b/c"));
  EXPECT_FALSE(PathInfo::twoPathsEqual("/a/B", "/a/b"));
  EXPECT_TRUE(PathInfo::subDirectoryOf("/a/b/", "/a/b/c/d"));
  // A folder does not lie below itself, "/a/bc" merely begins with the same letters, and
  // "/a/b/../c" is really "/a/c".
  for (const char* outside : {"/a/b", "/a/bc", "/a/b/../c"})
    EXPECT_FALSE(PathInfo::subDirectoryOf("/a/b", outside)) << outside;
  EXPECT_FALSE(PathInfo::subDirectoryOf("", "/a/b"));
}

TEST(PathInfo, WidePathsAreUtf8AndNeverThrow) {
  EXPECT_EQ(fs::path(L"\u00F6/\U0001F527").string(), "\xC3\xB6/\xF0\x9F\x94\xA7");
  // The stray byte and the sequence that is cut short each become one replacement character.
  EXPECT_EQ(fs::path("\xC3\xB6/\xFF/\xE2\x82").wstring(), L"\u00F6/\uFFFD/\uFFFD");
}

TEST(Time, Iso8601) {
  // The first four texts name the same moment: 01:30 at +01:30 and 19:00 of the day before at
  // -0500 are both midnight UTC. The fraction is dropped. The last row shows that -1 is a proper
  // result, so errors have to be exceptions.
  const struct {
    const char* text;
    std::int64_t seconds;
  } good[] = {{"2024-01-01T00:00:00Z", 1704067200},
              {"2024-01-01T01:30:00.25+01:30", 1704067200},
              {"20240101T000000Z", 1704067200},
              {"2023-12-31T19:00:00-0500", 1704067200},
              {"1969-12-31T23:59:59Z", -1}};
  for (const auto& [text, seconds] : good) EXPECT_EQ(Iso8601DateTime::epochTimeFromUTCString(text), seconds) << text;
  // Among these are a day that February lacks, the hour 24, a character too many and a time
  // without a zone.
  for (const char* text :
       {"", "NOW", "2024-02-30T00:00:00Z", "2024-01-01T24:00:00Z", "2024-01-01T00:00:00Zx", "2024-01-01T00:00"})
    EXPECT_THROW(Iso8601DateTime::epochTimeFromUTCString(text), std::invalid_argument) << text;
  EXPECT_THROW(Iso8601DateTime::localTimeToUTCString("yesterday"), std::invalid_argument);
  // Differences keep the fraction that epochTimeFromUTCString drops.
  EXPECT_DOUBLE_EQ(Iso8601DateTime::diffTime("2024-01-01T00:00:04.5Z", "2024-01-01T00:00:00Z"), 4.5);
  // An unreadable text does not throw here; the result is as if it stood for the start of 1970.
  EXPECT_DOUBLE_EQ(Iso8601DateTime::absoluteDiffTime("no time", "1970-01-01T00:00:02Z"), 2);
  // Here "NOW" is accepted, though epochTimeFromUTCString rejects it.
  EXPECT_GT(Iso8601DateTime::diffTime("NOW", "2024-01-01T00:00:00Z"), 0);
}

TEST(Time, LocalTimesFollowTheZone) {
  const std::string before = OS::platformGetEnvironmentVariable("TZ");
  ::setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  // The zone is one hour ahead of UTC in winter and two in summer. Half past midnight thus falls
  // on the day before, and noon in July becomes 10:00.
  EXPECT_EQ(Iso8601DateTime::localTimeToUTCString("2024-01-01T00:30:00"), "2023-12-31T23:30:00Z");
  EXPECT_EQ(Iso8601DateTime::localTimeToUTCString("2024-07-01 12:00:00"), "2024-07-01T10:00:00Z");
  // An empty text stands for a variable that was not set, so it is removed again instead of being
  // set to nothing.
  before.empty() ? ::unsetenv("TZ") : ::setenv("TZ", before.c_str(), 1);
  // An empty time stays empty, whereas other unreadable texts throw.
  EXPECT_EQ(Iso8601DateTime::localTimeToUTCString(""), "");
}

TEST(Time, ClocksAddUpByName) {
  const UniqueString* name = UniqueString::find("Test::clock", true);
  // The clock ends with each round of the loop, which makes three measurements under one name.
  // Only their number is compared, since the times vary.
  for (int i = 0; i < 3; ++i) const Clock clock(name);
  EXPECT_NE(Clock::report().find(L"Test::clock: 3, "), std::wstring::npos);
}

TEST(Analytics, ReportsFieldsInOrder) {
  std::wstring text;
  Analytics::receiver([&](const std::wstring& name, const Analytics::Fields& fields) {
    text = name;
    for (const auto& [key, value] : fields) text += L" " + key + L"=" + value;
  });
  Analytics::Report report(L"AutoSave");
  // The first value of a key wins. Options come before these fields, ordered by their number and
  // not by the order of the calls, and the unused number 1 leaves no gap.
  report.add(L"key", L"first");
  report.add(L"key", L"second");
  report.setOption(2, L"b", L"B");
  report.setOption(0, L"a", L"A");
  Analytics::trackEvent(report);
  // The receiver refers to the local text, so it must go before the test ends.
  Analytics::receiver({});
  EXPECT_EQ(text, L"AutoSave A=a B=b key=first");
}

TEST(SoftwareVersion, PackedForms) {
  using namespace SoftwareVersion;
  // The major version takes the upper 16 bits, the minor one the next 16 and the build the lower
  // 32: 5278 is 0x149E.
  EXPECT_EQ(versionInfo("2.0.5278").versionNumber(), 0x00020000'0000149E);
  EXPECT_EQ(versionString(0x00020000'0000149E), "2.0.5278");
  // The older form has 32 bits, and each value must survive the way to the new form and back.
  for (std::uint32_t legacy : {0u, 0x10FF149Eu, 0xFFFFFFFFu})
    EXPECT_EQ(convert(versionInfo(legacy).versionNumber()), legacy);
  // The older form has 8, 8 and 16 bits for the parts. 300 and 70000 do not fit and become the
  // largest values, 0xFF and 0xFFFF, instead of spilling into their neighbours.
  EXPECT_EQ(convert(VersionInfo(300, 2, 70000).versionNumber()), 0xFF02FFFFu);
  for (const char* wrong : {"", "1.2", "1.2.3.4", "1.2.x", "1..3", "-1.2.3", "1.2.3 "})
    EXPECT_EQ(versionInfo(wrong).versionNumber(), 0) << wrong;
  const std::uint64_t current = versionInfo(currentSoftwareVersion()).versionNumber();
  EXPECT_GT(current, versionInfo("2.0.5357").versionNumber());  // links saved by 2.0.5278 to 2.0.5357 get repaired
}

TEST(ReplaceableService, ReplacesAndRestores) {
  struct Mine : OldNotificationCenter {
  } mine;
  OldNotificationCenter* const builtIn = OldNotificationCenter::get();
  // The call returns the earlier replacement, which is null while the built-in one is in use.
  // Replacing with null brings the built-in one back, and must happen before the local object
  // ends.
  EXPECT_EQ(OldNotificationCenter::replace(&mine), nullptr);
  EXPECT_EQ(OldNotificationCenter::get(), &mine);
  EXPECT_EQ(OldNotificationCenter::replace(nullptr), &mine);
  EXPECT_EQ(OldNotificationCenter::get(), builtIn);
}

TEST(Services, ActiveEdition) {
  using namespace Services;
  struct Edition : ApplicationEditionService {
    std::string productName() const override { return "Test"; }
  } edition;
  const auto type = ApplicationEditionService::getType();
  EXPECT_EQ(ServiceMgr::get()->getActiveService(type), nullptr);
  ServiceMgr::get()->activate(type, &edition);
  EXPECT_EQ(ServiceMgr::get()->getActiveService(type)->productName(), "Test");
  // The manager was given the address of a local object, so it has to let go of it here.
  ServiceMgr::get()->activate(type, nullptr);
}
}
