/*
 * Stores option groups in files below a temporary root and reads them back through fresh groups.
 * An Option joins the group given as its owner; load fills the options from the file, and
 * OptionMgr saves groups by name. Groups of the same name share a file, so two of them in one
 * process can stand for two processes.
 */
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Options.h"
#include "Tests/TemporaryFolder.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

using namespace Qv;
namespace {
struct Group : OptionGroup {
  Group() : OptionGroup("TestGroup", L"", L"") {}
  void onOptionChanged(OptionBase* option) override {
    OptionGroup::onOptionChanged(option);
    ++changes;
  }
  // The older file is a second place to read from, besides the path that is returned for saving.
  std::wstring onPersistFile(std::vector<std::wstring>& older) const override {
    older.push_back(olderFile());
    return OptionGroup::onPersistFile(older);
  }
  static std::wstring olderFile() { return (PathInfo::optionsDirectory() / "Older.xml").wstring(); }
  Option<bool> isOn{"On", true, this};
  Option<int> count{"Count", 3, this};
  Option<unsigned> size{"Size", 4, this};
  Option<double> time{"Time", 5.0, this};
  int changes = 0;
};

class Options : public ::testing::Test {
protected:
  // The root is set before a test makes its groups, and reset before the folder is removed.
  Options() { PathInfo::root(root); }
  ~Options() override {
    PathInfo::root({});
    boost::filesystem::remove_all(root);
  }
  bool save() { return OptionMgr::get()->save({L"TestGroup"}, status, false, false, false); }
  const boost::filesystem::path root = boost::filesystem::temp_directory_path() / boost::filesystem::unique_path();
  Status status;
};

TEST_F(Options, StoredValuesComeBackAndStrangersStay) {
  const DeletedWorkingFolder isNotAsked;
  Group first, other;
  ASSERT_TRUE(first.load(status, false));  // there is no file yet
  first.isOn.value(false);
  first.time.value(0.1);
  // Setting an equal value is no change, so four assignments give three changes.
  first.time.value(0.1);
  first.count.value(-7);
  EXPECT_EQ(first.changes, 3);
  ASSERT_TRUE(save()) << status.toString().c_str();
  // This group was never loaded and still holds defaults such as Count 3. Only what was changed in
  // it may go to the file, or it would overwrite the -7 of the first group. The number is above
  // the range of int, so it must be read back as unsigned.
  other.size.value(4000000000u);
  ASSERT_TRUE(save());  // this save keeps what another process has written

  Group second;
  ASSERT_TRUE(second.load(status, false));
  EXPECT_EQ(std::tuple(second.isOn.value(), second.count.value(), second.size.value(), second.time.value()),
            std::tuple(false, -7, 4000000000u, 0.1));
  // Values that come from the file don't count as changes.
  EXPECT_EQ(second.changes, 0);
  Option<int> late("Count", 1, &second);  // this option is made after its owner was loaded
  EXPECT_EQ(late.value(), -7);
}

TEST_F(Options, GroupsThatAreSavedAtOnceKeepEachOthersValues) {
  constexpr int rounds = 10;
  const auto countUp = [](const std::string& name) {
    for (int round = 0; round < rounds; ++round) {
      // A new group in each round has to take its value from the file. If a save of the other
      // thread wrote back an old copy of this group, the count would fall behind the round.
      OptionGroup group(name, L"", L"");
      Option<int> count("Count", 0, &group);
      Status status;
      ASSERT_TRUE(group.load(status, false));
      ASSERT_EQ(count.value(), round);
      count.value(round + 1);
      ASSERT_TRUE(OptionMgr::get()->save({ToIString(name)}, status, false, false, false));
    }
  };
  std::thread other(countUp, "First");
  countUp("Second");
  other.join();
}

TEST_F(Options, OlderFilesAndUnreadableValues) {
  // "12x" is not a number, so Count keeps its default 3, while Size is still taken from the same
  // group.
  std::ofstream(boost::filesystem::path(Group::olderFile()).string())
      << "<Options><Group Name='TestGroup'>"
         "<Option Id='Count' Value='12x'/><Option Id='Size' Value='8'/></Group></Options>";
  Group group;
  ASSERT_TRUE(group.load(status, false));
  EXPECT_EQ(group.count.value(), 3);
  EXPECT_EQ(group.size.value(), 8u);
  // No option was changed here, yet the values read from the older file must reach the new one.
  // Otherwise Size would be back at 4 once the older file is gone.
  ASSERT_TRUE(save());
  boost::filesystem::remove(Group::olderFile());
  Group moved;
  ASSERT_TRUE(moved.load(status, false));
  EXPECT_EQ(moved.size.value(), 8u);
}

TEST_F(Options, FailedSaveStaysMarkedAndGoesToTheSameUser) {
  Group group;
  ASSERT_TRUE(group.load(status, false));
  std::vector<std::wstring> older;
  const boost::filesystem::path file = group.onPersistFile(older);
  group.count.value(9);
  // A folder that isn't empty stands where the file belongs, so the save can't put the file there.
  boost::filesystem::create_directories(file / "in the way");
  EXPECT_FALSE(save());
  EXPECT_TRUE(status.isError());
  boost::filesystem::remove_all(file);
  // The user changes between the failed save and the next one. The pending value still goes to the
  // file of the user it was set for, though the group now answers another path.
  OptionMgr::get()->userFolderId(L"somebody else");
  EXPECT_TRUE(save());
  EXPECT_TRUE(boost::filesystem::is_regular_file(file));
  EXPECT_NE(group.onPersistFile(older), file.wstring());
  OptionMgr::get()->userFolderId(L"");
}
}
