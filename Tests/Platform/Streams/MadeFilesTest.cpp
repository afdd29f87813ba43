/*
 * Checks that files noted as made by the program can be removed again, but not once somebody has
 * changed, replaced or added something. The tests make files, note them, let a user or another
 * process interfere, and then ask areAsMade() and remove(), which must agree. A refused removal
 * must leave the whole folder untouched. The last tests cover copying to a name that may be taken
 * at some moment, and copying again after a killed process.
 */
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"
#include "Tests/FailingCall.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <sys/wait.h>
#include <sys/xattr.h>

namespace Qv::MadeFilesTests {
namespace {
// Writes into an existing file in place, so it stays the same file. The temporary stream is closed
// at the end of the statement.
void write(const std::filesystem::path& file, const std::string& text) { std::ofstream(file) << text; }

// Makes a folder "made" with the files "part" and "below/part".
void make(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder / "below");
  write(folder / "part", "as it was made");
  write(folder / "below/part", "as it was made");
}

// Lists folders as well as files, by paths relative to the folder.
std::set<std::string> filesIn(const std::filesystem::path& folder) {
  std::set<std::string> files;
  for (const std::filesystem::path& path : std::filesystem::recursive_directory_iterator(folder))
    files.insert(std::filesystem::relative(path, folder));
  return files;
}

// Fills the room that a file has for attributes. On the disks of most systems it then has none for further ones.
void fillAttributes(const std::filesystem::path& file) {
  // Tries 4096 bytes, then 2048, and so on down to 1. Calls that fail are ignored: the smaller
  // values fill what the larger ones couldn't.
  const std::string value(4096, 'x');
  for (std::size_t size = value.size(); size > 0; size /= 2)
    ::setxattr(file.c_str(), ("user." + std::to_string(size)).c_str(), value.data(), size, 0);
}
}

TEST(MadeFiles, GoOnlyAsTheyWereMade) {
  const struct {
    const char* what;
    std::function<void(const std::filesystem::path&)> change;  // what somebody does to the folder
    bool goes;
  } cases[]{
      {"nothing", [](const std::filesystem::path&) {}, true},
      {"a file is deleted", [](const std::filesystem::path& made) { std::filesystem::remove(made / "part"); }, true},
      {"the folders above are renamed",
       [](const std::filesystem::path& made) {
         // The folder gets its old path back, so notes must survive a rename of the folders above.
         std::filesystem::rename(made.parent_path(), made.parent_path().string() + "2");
         std::filesystem::rename(made.parent_path().string() + "2", made.parent_path());
       },
       true},
      {"a backup by a second name elsewhere",
       [](const std::filesystem::path& made) {
         // The second name lies outside the folder. It changes the link count of the file, which
         // must not count as an edit.
         std::filesystem::create_hard_link(made / "part", made.parent_path() / "kept");
       },
       true},
      {"written in place", [](const std::filesystem::path& made) { write(made / "below/part", "as it was edit"); },
       false},
      {"replaced",
       [](const std::filesystem::path& made) {
         write(made / "next", "as it was edit");
         // With the same size and the same time, the replacement differs in its content and in
         // being another file.
         std::filesystem::last_write_time(made / "next", std::filesystem::last_write_time(made / "part"));
         std::filesystem::rename(made / "next", made / "part");
       },
       false},
      {"a new file", [](const std::filesystem::path& made) { write(made / "below/mine", ""); }, false},
      {"a new folder", [](const std::filesystem::path& made) { std::filesystem::create_directory(made / "mine"); },
       false},
      {"a link",
       [](const std::filesystem::path& made) { std::filesystem::create_symlink(made / "part", made / "mine"); }, false},
      {"a second name",
       [](const std::filesystem::path& made) { std::filesystem::create_hard_link(made / "part", made / "mine"); },
       false},
      {"a second name in another folder",
       [](const std::filesystem::path& made) {
         std::filesystem::remove(made / "below/part");
         // The content is right and the file itself was made, but not under this name.
         std::filesystem::create_hard_link(made / "part", made / "below/part");
       },
       false},
      {"renamed", [](const std::filesystem::path& made) { std::filesystem::rename(made / "part", made / "mine"); },
       false},
      {"a copy with attributes",
       [](const std::filesystem::path& made) {
         // With -a, cp copies attributes and times too, so a note kept in an attribute would
         // travel along. The copy still belongs to the user.
         const std::string copy = "cp -a '" + (made / "part").string() + "' '" + (made / "mine").string() + "'";
         ASSERT_EQ(std::system(copy.c_str()), 0);
       },
       false},
  };
  for (const auto& [what, change, goes] : cases)
    for (const bool hasAttributes : {true, false}) {
      const TemporaryFolder folder(std::filesystem::temp_directory_path());
      const std::filesystem::path made = folder.path() / "project/made";
      make(made);
      // Has to come before noteAll(), so that noting finds the room already taken.
      if (!hasAttributes) fillAttributes(made / "part");
      MadeFiles::noteAll(made.string());
      change(made);
      // Taken after the change, because a refused removal must keep the user's additions too.
      const std::set<std::string> before = filesIn(made);
      EXPECT_EQ(MadeFiles::areAsMade(made.string()), goes) << what;
      EXPECT_EQ(MadeFiles::remove(made.string()), goes) << what;
      EXPECT_EQ(std::filesystem::exists(made), !goes) << what;
      // A removed folder can't be listed, so the check then compares the list with itself.
      EXPECT_EQ(goes ? before : filesIn(made), before) << what;
    }
}

TEST(MadeFiles, AreKnownToOtherProcesses) {
  const TemporaryFolder folder;
  const std::filesystem::path made = folder.path() / "made";
  // The child makes and notes the files, then kills itself. No destructor or exit handler runs, so
  // the notes must already be stored where this process finds them.
  const pid_t maker = ::fork();
  if (maker == 0) {
    make(made);
    write(folder.path() / "new", "a part");
    // Notes the file under its later name before the rename, so it doesn't stand there unnoted for
    // a moment.
    MadeFiles::note((folder.path() / "new").string(), (folder.path() / "part").string());
    std::filesystem::rename(folder.path() / "new", folder.path() / "part");
    MadeFiles::noteAll(made.string());
    ::kill(::getpid(), SIGKILL);
  }
  ::waitpid(maker, nullptr, 0);
  // Has the same content as "part" but no note, so it must stay to the end.
  write(folder.path() / "mine", "a part");
  std::filesystem::create_hard_link(folder.path() / "part", folder.path() / "backup");
  MadeFiles::note((folder.path() / "backup").string());
  EXPECT_TRUE(MadeFiles::remove((folder.path() / "backup").string())) << "A file can be made under several names.";
  // The same file gets the same name again, this time without a note. The earlier note must have
  // gone with the removal.
  std::filesystem::create_hard_link(folder.path() / "part", folder.path() / "backup");
  EXPECT_FALSE(MadeFiles::remove((folder.path() / "backup").string())) << "Now the user has given it the name.";
  std::filesystem::remove(folder.path() / "backup");
  // The empty last part gives the path a slash at its end, which must make no difference.
  EXPECT_TRUE(MadeFiles::remove((made / "").string()));
  EXPECT_TRUE(MadeFiles::remove((folder.path() / "part").string()));
  EXPECT_TRUE(MadeFiles::remove((folder.path() / "part").string())) << "It is gone.";
  EXPECT_FALSE(MadeFiles::remove((folder.path() / "mine").string()));
  // Nothing else may be left in the folder, not even files that hold notes.
  EXPECT_EQ(filesIn(folder.path()), std::set<std::string>{"mine"});
}

// At some moment of the copying, the user makes a file of the same name.
TEST(MadeFiles, TakeOnlyFreeNames) {
  const TemporaryFolder folder;
  const std::filesystem::path original = folder.path() / "part", copy = folder.path() / "copy";
  write(original, "a part");
  for (const bool isPlain : {false, true})
    for (int call = 1, isDuring = true; isDuring; ++call) {
      SCOPED_TRACE(testing::Message() << isPlain << ", " << call);
      std::optional<PlainRenames> plain;
      // Stays in force until the end of the round, as the optional is destroyed there.
      if (isPlain) plain.emplace();
      // Frees the name before the calls are counted.
      std::filesystem::remove(copy);
      bool isMine = false;
      const CallOfOthers user(call, [&] {
        // If the copy already has its name, the user comes too late and writes nothing.
        isMine = !std::filesystem::exists(copy);
        if (isMine) write(copy, "mine");
      });
      boost::system::error_code error;
      const bool isCopied = copyFileToFreeName(original.string(), copy.string(), error, /*isNoted*/ true);
      isDuring = user.hasCome();
      EXPECT_EQ(isCopied, !isMine);
      EXPECT_EQ(error == boost::system::errc::file_exists, isMine);
      EXPECT_EQ(MadeFiles::areAsMade(copy.string()), !isMine);
      // "mine" has 4 bytes and "a part" has 6, so the size tells whose file survived.
      EXPECT_EQ(std::filesystem::file_size(copy), isMine ? 4u : 6u);
      // Neither outcome may leave a temporary file behind.
      EXPECT_EQ(filesIn(folder.path()), (std::set<std::string>{"copy", "part"}));
    }
  boost::system::error_code error;
  // A folder takes the name just as a file does.
  EXPECT_FALSE(copyFileToFreeName(original.string(), folder.path().string(), error));
  EXPECT_EQ(error, boost::system::errc::file_exists);
}

// A process was killed while it copied, and has left half a copy.
TEST(MadeFiles, HaveCopiesThatCanBeMadeAgain) {
  const TemporaryFolder folder;
  const std::filesystem::path original = folder.path() / "part", copy = folder.path() / "copy";
  write(original, "a part");
  // Four of the six bytes, under a temporary name. The next copy has to succeed in spite of it and
  // clear it away.
  write(folder.path() / "copy.saving-1", "a pa");
  boost::system::error_code error;
  EXPECT_TRUE(copyFileKeepingTime(original.string(), copy.string(), error)) << error.message();
  EXPECT_EQ(filesIn(folder.path()), (std::set<std::string>{"copy", "part"}));
  EXPECT_TRUE(MadeFiles::areAsMade(copy.string()));
  // Copying notes the copy as made, but not the file it came from.
  EXPECT_FALSE(MadeFiles::areAsMade(original.string()));
}
}
