// When a save fails or is cut off, the file that is there stays whole.
#include "Platform/Streams/Zip/File.h"
#include "Platform/Streams/ZipContentWriter.h"
#include "Tests/FailingAllocation.h"
#include "Tests/FailingCall.h"
#include "Tests/Platform/Streams/PackageFixture.h"

#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <iostream>
#include <random>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

namespace Qv {
// The tests tell a whole file from a damaged one by its content. fill() puts one letter into all
// parts, and version() accepts a file only if its dump equals that of a freshly filled package. A
// mix of two saves, a missing part or an unreadable file therefore gives -1.
struct PackageSaveTest : PackageFixture {
  static constexpr int parts = 12;

  // Fills the package. All parts of one version have the same text.
  static void fill(ZipFolder* root, int version) {
    // The letters repeat after 26 versions, so version 27 is written as 'b' and read back as 1. A
    // test that compares numbers has to stay below 26; killWhileSaving() goes beyond that in its
    // children, but there only the sign of the result counts.
    const std::string text(20000, static_cast<char>('a' + version % 26));
    // Part 7 goes into folder "1", as 7 % 3 is 1. A package that is filled again must end up equal
    // to one that is filled for the first time, since version() compares the two.
    for (int i = 0; i < parts; ++i) write(root->createFolder(std::to_wstring(i % 3)), std::to_wstring(i), text);
  }
  // The version of a package whose parts all belong to it; -1 for any other.
  int version() const {
    const std::string tree = dumpFile();
    // The letter after the first '=' names the version: "...=bbb" gives 1. Without a '=', find()
    // returns npos, and adding 1 wraps to index 0. The min() keeps the index inside the text when
    // '=' is its last character. Whatever odd number comes out then is caught by the comparison
    // below.
    const int version = tree[std::min(tree.find('=') + 1, tree.size() - 1)] - 'a';
    Status status;
    const auto expected = ZipPackage::create({}, status);
    fill(expected->getRoot(), version);
    return dump(expected->getRoot()) == tree ? version : -1;
  }

  // EXPECT_EXIT looks for the result in what the process writes to stderr. The exit code is 0 for
  // bad results too, so the text alone decides whether the test passes. _Exit() skips destructors
  // and exit handlers.
  [[noreturn]] static void endWith(const std::string& result) {
    std::cerr << result << std::endl;
    std::_Exit(0);
  }
  // Two processes at a time save the same file, and are killed. This runs in a process of its own, which has no threads
  // yet: a fork would lose them.
  void killWhileSaving() {
    std::mt19937 random(1);
    Status status;
    // The package is made and filled before the first fork, so each child starts with its own copy
    // of it. The parent's copy stays at version 0, which the last save relies on.
    auto package = ZipPackage::create(path(), status);
    fill(package->getRoot(), 0);
    int interrupted = 0;
    unsigned longest = 8000;  // in microseconds; raised on a machine that is so slow that it hardly gets to a save
    for (int round = 0; round < 200; ++round) {
      // At least one round in 16 should leave a trace of a cut-off save. If there is none by round
      // 16, 0 < 1 raises the longest wait from 8000 to 9000, and it grows by an eighth each round
      // until the count catches up.
      if (interrupted < round / 16) longest += longest / 8;
      pid_t children[2];
      for (pid_t& child : children) {
        child = ::fork();
        // Only a child enters this loop, and it leaves it only by being killed. The version rises
        // with every save, so neighbouring saves differ and a mixture of them would show.
        for (int version = round; child == 0; ++version) {
          fill(package->getRoot(), version);
          package->save(status);
        }
      }
      std::this_thread::sleep_for(std::chrono::microseconds(random() % longest));
      // SIGKILL can't be caught, so a save gets no chance to tidy up. Both children are killed
      // before either is waited for, and the folder is looked at only when both are gone;
      // otherwise one could still be changing it.
      for (const pid_t child : children) ::kill(child, SIGKILL);
      for (const pid_t child : children) ::waitpid(child, nullptr, 0);
      // A second file beside a.zip is taken as the trace of a save that didn't get to its end.
      interrupted += filesInFolder() > 1;
      // In the first rounds both children may die before any save is complete. Then there is no
      // a.zip yet, and that is no harm.
      if (std::filesystem::exists(file("a.zip")) && version() < 0) endWith("a save that was cut off did harm");
    }
    // Unless more than 10 rounds met a save halfway, the run has proved too little to pass.
    if (interrupted <= 10) endWith("hardly a save was cut off");
    if (!package->save(status) || version() != 0) endWith("the last save failed");
    // The save above also had to clear away what the killed ones left behind: a.zip must be the
    // only entry.
    for (const auto& left : std::filesystem::directory_iterator(m_folder))
      if (left.path() != file("a.zip")) endWith("killed saves left " + left.path().filename().string());
    endWith("all is well");
  }
  // This runs in a process without threads, too. The first child makes the file.
  void killAtEachCallOnAWindowsShare() {
    const WindowsShare share;
    int end = 0;
    // Child n is killed at its nth call. If a save made three such calls, children 1 to 3 would be
    // killed and child 4 would reach its end, which stops the loop. Child 0 ends normally as well,
    // so "call <= 1" is needed to get from it to the first kill.
    for (int call = 0; call <= 1 || WIFSIGNALED(end); ++call) {
      const pid_t child = ::fork();
      if (child == 0) {
        Status status;
        const auto package = call == 0 ? ZipPackage::create(path(), status) : ZipPackage::open(path(), status);
        // This is made once the package is there, so that the kill hits the saving and not the
        // opening.
        const FailingCall killing(call, /*kills*/ true);
        fill(package->getRoot(), call == 0 ? 0 : 1);
        std::_Exit(package->save(status) ? 0 : 1);
      }
      ::waitpid(child, &end, 0);
      // Both 0 and 1 are fine here, as the kill may come before or after the new file has taken
      // its place.
      if (version() < 0) endWith("a save that was cut off did harm");
    }
    // end == 0 means that the last child wasn't killed and that its save reported success. Its
    // version must then be in the file, with nothing beside it.
    endWith(end == 0 && version() == 1 && filesInFolder() == 1 ? "all is well" : "the last save failed");
  }
};

TEST_F(PackageSaveTest, KilledAtAnyMoment) {
  // In this style GoogleTest starts the test program anew for the death test instead of merely
  // forking. That gives killWhileSaving() the process without threads that it needs for its own
  // forks.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(killWhileSaving(), testing::ExitedWithCode(0), "all is well");
}

TEST_F(PackageSaveTest, KilledAtAnyCallOnAWindowsShare) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(killAtEachCallOnAWindowsShare(), testing::ExitedWithCode(0), "all is well");
}

// A file that has only the name a.zip.replaced is opened as a.zip on a share, and is left alone on
// any other drive. The WindowsShare object makes the difference, and so it is created only after
// the first attempt to open.
TEST_F(PackageSaveTest, OnlyOnAWindowsShareAReplacedFileComesBack) {
  Status status;
  auto package = ZipPackage::create(path(), status);
  fill(package->getRoot(), 0);
  package->save(status);
  std::filesystem::rename(file("a.zip"), file("a.zip.replaced"));
  EXPECT_FALSE(ZipPackage::open(path(), status));  // a user has given a file this name
  const WindowsShare share;
  EXPECT_TRUE(ZipPackage::open(path(), status));
  WindowsShare::renameElsewhere(file("a.zip"), file("a.zip.replaced"));
  EXPECT_EQ(version(), 0) << "This machine has it open, and so can't give it the name back.";
  fill(package->getRoot(), 1);
  EXPECT_TRUE(package->save(status) && version() == 1 && filesInFolder() == 1) << ToHString(status.toString());
  // One rename is made here and the other elsewhere. The folder ends up as it was, but what this
  // machine remembers of the two names no longer fits it, and the save has to cope with that.
  std::filesystem::rename(file("a.zip"), file("a.zip.replaced"));
  WindowsShare::renameElsewhere(file("a.zip.replaced"), file("a.zip"));
  fill(package->getRoot(), 2);
  EXPECT_TRUE(package->save(status) && version() == 2) << "This machine believes in both names.";
  package = nullptr;
  // Another machine renames the file, just after this one has looked for that name.
  WindowsShare::renameElsewhere(file("a.zip"), file("a.zip.replaced"));
  EXPECT_TRUE(ZipPackage::open(path(), status));
}

TEST_F(PackageSaveTest, AWindowsShareKeepsWhatOthersSave) {
  const WindowsShare share;
  Status status;
  const auto package = ZipPackage::create(path(), status);
  std::vector<std::shared_ptr<ZipPackage>> ofOthers;  // others have all versions of the file open
  for (int next = 0; next < 3; ++next) {
    // The callback runs while the old file is still in place, so it sees the version before. In
    // the first round there is no file, and version() gives the expected -1; in the second it
    // gives 0.
    fill(package->getRoot(), next);
    // Every save checks whether others have written the file.
    EXPECT_TRUE(package->save(status, [&] { EXPECT_EQ(version(), next - 1); })) << ToHString(status.toString());
    WindowsShare::tellOwnTimes(m_folder);
    // The package's own save must not look to it like one by somebody else.
    EXPECT_FALSE(package->fileChangedByOthers());
    EXPECT_EQ(version(), next);
    EXPECT_EQ(filesInFolder(), 1);
    // These packages live until the test ends, so every later save has to replace a file that is
    // still open.
    ofOthers.push_back(ZipPackage::open(path(), status));
  }
  const auto other = ZipPackage::create(path("b.zip"), status);
  fill(other->getRoot(), 5);
  for (const bool isNextSaveKilled : {false, true}) {
    // The rename below uses up b.zip and puts a foreign file in the place of a.zip, so both are
    // saved anew in each round.
    EXPECT_TRUE(package->save(status) && other->save(status));
    WindowsShare::renameElsewhere(file("b.zip"), file("a.zip"));
    // A save that is killed between its two renames leaves the file under this name only. The
    // change by others must be noticed there too.
    if (isNextSaveKilled) WindowsShare::renameElsewhere(file("a.zip"), file("a.zip.replaced"));
    EXPECT_TRUE(package->fileChangedByOthers()) << isNextSaveKilled;
  }
  EXPECT_TRUE(package->save(status) && other->save(status));
  WindowsShare::renameElsewhere(file("b.zip"), file("a.zip"), /*hasJustLooked*/ true);
  EXPECT_TRUE(package->save(status, [&] { EXPECT_TRUE(package->fileChangedByOthers()); }));
  // A program that has just given the file its name keeps it locked for another moment.
  Zip::File writer(::open(file("a.zip").c_str(), O_RDWR | O_CLOEXEC));
  // All zeros but the type means a lock from the first byte to the end, however long the file
  // gets. An F_OFD_SETLK lock belongs to the open file and not to the process, so it also holds
  // against other descriptors of this same process, which an ordinary fcntl lock would not.
  struct flock whole {};
  whole.l_type = F_WRLCK;
  ASSERT_EQ(::fcntl(writer.descriptor(), F_OFD_SETLK, &whole), 0);
  // The thread gives up the locked file after 20 ms. Meanwhile version() must wait or try again
  // instead of reporting a file it can't read. The thread uses the local writer, so it is joined
  // before the test ends.
  std::thread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    writer = Zip::File();
  });
  // Version 2 is what package has held since the loop above. The file that other put in its place
  // would give 5.
  EXPECT_EQ(version(), 2);
  end.join();
  // The bound is loose on purpose: on a slow machine 20 opens may take longer than a second, but
  // they must not ask once each.
  const int before = WindowsShare::questionsForKind();
  for (int open = 0; open < 20; ++open) EXPECT_EQ(version(), 2);
  // A thread asks for the kind of the drive only once a second.
  EXPECT_LT(WindowsShare::questionsForKind(), before + 20);
}

TEST_F(PackageSaveTest, OtherDrivesTellLateWhatOthersSave) {
  Status status;
  const auto package = ZipPackage::create(path(), status), other = ZipPackage::create(path(), status);
  // The other package saves last, so a.zip is no longer the file that the first one wrote. Both
  // are still empty, so their trees don't tell them apart.
  ASSERT_TRUE(package->save(status) && other->save(status));
  {
    const OutdatedDrive drive(OutdatedDrive::eNfs, file("a.zip"));
    EXPECT_TRUE(package->save(status, [&] { EXPECT_TRUE(package->fileChangedByOthers()); }));
  }
  std::filesystem::copy_file(file("a.zip"), file("b.zip"));
  {
    const OutdatedDrive drive(OutdatedDrive::eNfs3, file("a.zip"));
    // This puts another file with the very same bytes in place. The package must notice it
    // although the content hasn't changed.
    std::filesystem::rename(file("b.zip"), file("a.zip"));
    EXPECT_TRUE(package->save(status, [&] { EXPECT_TRUE(package->fileChangedByOthers()); }));
  }
  fill(other->getRoot(), 1);
  other->setFilePath(path("b.zip"));
  ASSERT_TRUE(other->save(status));
  // version() opens and reads a.zip by its name. The package has to notice the change whether or
  // not somebody in this process has done so before.
  for (const bool isOpenedFirst : {false, true}) {
    ASSERT_TRUE(package->save(status));
    const OutdatedDrive drive(OutdatedDrive::eSshfs, file("a.zip"));
    store(file("a.zip"), load(file("b.zip")));
    if (isOpenedFirst) {
      EXPECT_EQ(version(), 1);
    }
    EXPECT_TRUE(package->isOverwritten());
  }
}

TEST_F(PackageSaveTest, FailuresLeaveFileAndTreeAsTheyWere) {
  Status status;
  auto package = ZipPackage::create(path(), status);
  fill(package->getRoot(), 1);
  ASSERT_TRUE(package->save(status));
  const std::string old = load(file("a.zip"));
  package = ZipPackage::open(path(), status);
  // This part is in memory only, so the tree differs from the file, and a save that went through
  // by mistake would change the bytes.
  write(package->getRoot(), L"new", std::string(5000, 'n'));
  const std::string tree = dump(package->getRoot());

  // Expects a save to fail with exactly one top-level message that contains the reason, and to
  // leave no trace: the same bytes in a.zip, the same tree in memory, no further file. The first
  // argument only names the case in the output.
  const auto fails = [&](const char* why, const char* reason) {
    status.clear();
    EXPECT_FALSE(package->save(status)) << why;
    EXPECT_EQ(status.topLevelStatusCodes().size(), 1u) << why;
    EXPECT_NE(ToHString(status.toString()).find(reason), std::string::npos) << ToHString(status.toString());
    EXPECT_TRUE(load(file("a.zip")) == old) << why;
    EXPECT_EQ(dump(package->getRoot()), tree) << why;
    EXPECT_EQ(filesInFolder(), 1) << why;
  };
  std::filesystem::permissions(file("a.zip"), std::filesystem::perms::owner_read);
  fails("read-only file", "read-only");
  std::filesystem::permissions(file("a.zip"), std::filesystem::perms::owner_all);

  // By default, writing beyond the size limit kills the process with this signal. When it is
  // ignored, the write fails with an error that the save can report.
  const auto oldHandler = ::signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  for (rlim_t room : {std::size_t{0}, std::size_t{500}, old.size() / 2, old.size()}) {  // the new file is longer
    // Only the soft limit is lowered. The hard one stays, or the process could not raise the limit
    // again without privileges. The limit holds for the whole process, so it is lifted before the
    // results are checked.
    const rlimit small{room, limit.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    const bool saved = package->save(status);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_FALSE(saved) << room;
    EXPECT_TRUE(load(file("a.zip")) == old) << room;
    EXPECT_EQ(filesInFolder(), 1) << room;
  }
  ::signal(SIGXFSZ, oldHandler);

  package->setFilePath(nullptr);
  fails("no path", "path");
  package->setFilePath(path("missing/a.zip"));
  fails("no folder", "No such file");
  package->setFilePath(ToIString(m_folder.string()));
  fails("a folder", "no file");
  package->setFilePath(path());
  package->getRoot()->getPart(L"new")->fail(std::make_exception_ptr(std::bad_alloc()));
  // The part remembers that a write to it ran out of memory. The save must report this rather than
  // store the part as if it were complete.
  fails("no memory for a write", "memory");

  const unsigned int parts = package->getRoot()->parts();
  for (int number = 1; number < 10; ++number) {
    // The first to the ninth allocation fail in turn. Afterwards the number of parts must be the
    // old one, so a creation that was broken off leaves no half-made part in the tree.
    const FailingAllocation failing(number);
    try {
      package->getRoot()->createPart(L"another", 0, 0);
    } catch (const std::bad_alloc&) {}
  }
  package->getRoot()->deletePart(L"another");
  EXPECT_EQ(package->getRoot()->parts(), parts);

  ZipContentWriter writer;
  {
    // The failure strikes while the content is written, but it is reported only by the save of the
    // part that gets this content. The block ends before that, so the save itself runs without
    // failing calls.
    const FailingCall noFile(1);
    while (writer.write(old.data(), static_cast<unsigned int>(old.size()))) {}  // writes until a block has to be packed
  }
  package->getRoot()->createPart(L"new", writer.finish());
  status.clear();
  EXPECT_FALSE(package->save(status));
  EXPECT_NE(status.toString().find(L"Too many open files"), std::wstring::npos) << ToHString(status.toString());

  write(package->getRoot(), L"new", std::string(5000, 'n'));
  std::wstring reasons;
  // Each pass lets one call fail, a later one every time. The first pass in which none fails has
  // gone beyond the last call of a save, so all of them have had their turn.
  for (int call = 1, hasFailed = true; hasFailed; ++call) {
    const std::string before = load(file("a.zip"));
    status.clear();
    const FailingCall failing(call);
    const bool isSaved = package->save(status);
    hasFailed = failing.hasFailed();
    // A save may succeed in spite of a failed call, but if it reports failure, the file must be as
    // it was just before. Without a failed call it has to succeed.
    EXPECT_TRUE(isSaved || (hasFailed && load(file("a.zip")) == before)) << call;
    reasons += status.toString();
  }
  EXPECT_NE(reasons.find(L"Writing to disk failed"), std::wstring::npos) << "A power cut could empty the file";
  EXPECT_EQ(dumpFile(), tree);
}

// The test runs code in the moment before the new file takes the place of the old one.
TEST_F(PackageSaveTest, PartsMayBeWrittenWhileNobodyElseReplacesTheFile) {
  Status status;
  const auto package = ZipPackage::create(path(), status);
  write(package->getRoot(), L"a", "old");
  ASSERT_TRUE(package->save(status));
  bool isLocked = false;
  EXPECT_TRUE(package->save(status, [&] {
    // The new file already has its content, so this text reaches the tree but not the file: "new"
    // in one, "old" in the other.
    write(package->getRoot(), L"a", "new");
    const Zip::File other(::open(file("a.zip").c_str(), O_RDWR | O_CLOEXEC));
    struct flock whole {};
    whole.l_type = F_WRLCK;
    // EAGAIN says that somebody else holds a lock. It is the running save, which keeps others from
    // writing to the file in this moment.
    isLocked = ::fcntl(other.descriptor(), F_OFD_SETLK, &whole) != 0 && errno == EAGAIN;
  }));
  EXPECT_TRUE(isLocked);
  EXPECT_EQ(dump(package->getRoot()), "a=new ");
  EXPECT_EQ(dumpFile(), "a=old ");
}

TEST_F(PackageSaveTest, ASaverSeesWhatItReplacesThoughNothingWasThereAtFirst) {
  Status status;
  const auto package = ZipPackage::create(path(), status);
  fill(package->getRoot(), 1);
  std::string seen;
  // The first call finds nothing and puts a file there. The save must then call again before it
  // replaces that file, which gives "nothing, " and "theirs". The second call stores the same text
  // once more, and no third one follows.
  EXPECT_TRUE(package->save(status, [&] {
    seen += std::filesystem::exists(file("a.zip")) ? load(file("a.zip")) : "nothing, ";
    store(file("a.zip"), "theirs");
  }));
  EXPECT_EQ(seen, "nothing, theirs");
  EXPECT_EQ(dumpFile(), dump(package->getRoot()));
  EXPECT_EQ(filesInFolder(), 1);
}

TEST_F(PackageSaveTest, ALinkThatIsChangedMeanwhileLeadsToNobodyElsesFiles) {
  for (const char* const folder : {"old", "new"}) std::filesystem::create_directory(file(folder));
  // A relative target counts from the folder that holds the link, so "old" is the one beside
  // "current".
  std::filesystem::create_directory_symlink("old", file("current"));
  store(file("new/a.zip"), "whole");
  store(file("new/a.zip.saving-1"), "half");
  Status status;
  const auto package = ZipPackage::create(path("current/a.zip"), status);
  fill(package->getRoot(), 1);
  // The link is turned to the other folder in the middle of the save. The save must end in the
  // folder where it began, and must neither replace nor clear away anything in the new one.
  EXPECT_TRUE(package->save(status, [&] {
    std::filesystem::remove(file("current"));
    std::filesystem::create_directory_symlink("new", file("current"));
  }));
  EXPECT_EQ(load(file("new/a.zip")) + load(file("new/a.zip.saving-1")), "wholehalf");
  EXPECT_EQ(dumpFile("old/a.zip"), dump(package->getRoot()));
}

// Somebody writes into the file while it is open. So the bytes that it held are checked before they are saved anew.
TEST_F(PackageSaveTest, FileChangedByOthers) {
  Status status;
  auto package = ZipPackage::create(path(), status);
  fill(package->getRoot(), 1);
  ASSERT_TRUE(package->save(status));
  const std::string good = load(file("a.zip"));
  const std::string tree = dump(package->getRoot());
  // Only the time of the file changes, not its bytes. That must not keep the package from saving
  // them elsewhere.
  std::filesystem::last_write_time(file("a.zip"),
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  package->setFilePath(path("b.zip"));
  EXPECT_TRUE(package->save(status)) << ToHString(status.toString());
  EXPECT_EQ(dumpFile("b.zip"), tree);

  package = ZipPackage::open(path(), status);
  std::string damaged = good;
  // One byte differs and the length stays the same, so comparing sizes would not reveal the
  // damage. The save must fail and leave the good b.zip from before.
  damaged[40] = static_cast<char>(damaged[40] + 1);
  store(file("a.zip"), damaged);
  std::filesystem::last_write_time(file("a.zip"),
                                   std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  package->setFilePath(path("b.zip"));
  EXPECT_FALSE(package->save(status));
  EXPECT_EQ(dumpFile("b.zip"), tree);

  const auto unchanged = ZipPackage::open(path("b.zip"), status);
  // The same question is asked before and after reads begin to fail, so the second answer can only
  // come from the failure.
  EXPECT_FALSE(unchanged->isOverwritten());
  const FailingReads failing(ESTALE);  // as if NFS had deleted the file
  EXPECT_TRUE(unchanged->isOverwritten());
  EXPECT_TRUE(unchanged->getRoot()->folder(0)->part(0)->content().isLost());
}

TEST_F(PackageSaveTest, ADiskMayBeAwayForAMoment) {
  Status status;
  auto package = ZipPackage::create(path(), status);
  fill(package->getRoot(), 0);
  ASSERT_TRUE(package->save(status));
  const auto unplug = [&] { std::filesystem::rename(file("a.zip"), file("gone")); };
  const auto plugIn = [&] {
    // What comes back is a copy and thus a different file to the system, with the same bytes and,
    // through the next line, the same time. A descriptor of the old file doesn't lead to it.
    std::filesystem::copy_file(file("gone"), file("a.zip"));
    std::filesystem::last_write_time(file("a.zip"), std::filesystem::last_write_time(file("gone")));
    std::filesystem::remove(file("gone"));
  };
  // The first round uses a package that wrote the file itself, the second one that opened it.
  for (const bool isSaved : {true, false}) {
    if (!isSaved) package = ZipPackage::open(path(), status);
    const FailingReads dead(EIO, file("a.zip"));
    unplug();
    plugIn();
    write(package->getRoot(), L"new", "text");
    EXPECT_TRUE(package->save(status)) << ToHString(status.toString());
    EXPECT_EQ(dumpFile(), dump(package->getRoot()));
    unplug();
    plugIn();
    EXPECT_FALSE(package->fileChangedByOthers());
  }

  // While the disk is away, the parts in memory can be saved elsewhere. A file that comes back takes nobody's place.
  const auto copy = ZipPackage::open(path(), status);
  const FailingReads dead(EIO, file("a.zip"));
  unplug();
  for (ZipPackage* const one : {copy.get(), package.get()}) {
    write(one->getRoot(), L"new", "newer");
    EXPECT_FALSE(one->save(status));
    EXPECT_TRUE(one->isOverwritten());
  }
  copy->setFilePath(path("b.zip"));
  // The callback agrees to go on. Only the part "new" is in memory; the others are on the disk
  // that is away, so b.zip holds that one part alone.
  EXPECT_TRUE(copy->save(status, {}, [](const std::string&) { return true; })) << ToHString(status.toString());
  EXPECT_EQ(dumpFile("b.zip"), "new=newer ");
  int asked = 0;
  // The disk comes back while the save is asking for the second time. Had the save gone on, it
  // would have replaced a whole file by one that lacks most parts. So it fails, and the next save
  // has all parts again.
  EXPECT_FALSE(package->save(status, {}, [&](const std::string&) {
    if (++asked == 2) plugIn();
    return true;
  }));
  EXPECT_TRUE(package->save(status)) << ToHString(status.toString());
  EXPECT_EQ(dumpFile(), dump(package->getRoot()));
}
}
