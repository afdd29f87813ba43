// Consoles that share a home are killed, and their work is recovered.
#include "Tests/Seeds.h"
#include "Tests/TemporaryFolder.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <random>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace {
namespace fs = std::filesystem;
using namespace std::chrono_literals;

// A console in a process of its own. Its standard output and standard error come through one pipe.
class RunningConsole {
public:
  // Starts the console in the folder, with a home below it. Consoles that get the same folder
  // therefore share their home.
  explicit RunningConsole(const fs::path& folder) {
    const fs::path program = fs::read_symlink("/proc/self/exe").parent_path() / "qvhost";
    int input[2], output[2];
    // Without O_CLOEXEC, a console started later would inherit the pipes of this one and keep them
    // open after its death. The end of its output would then not be seen. dup2 clears the flag for
    // the three standard streams.
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("There is no pipe");
    m_process = fork();
    if (m_process < 0) throw std::runtime_error("There is no process");
    if (m_process == 0) {
      dup2(input[0], STDIN_FILENO);
      dup2(output[1], STDOUT_FILENO);
      dup2(output[1], STDERR_FILENO);
      if (chdir(folder.c_str()) == 0) execl(program.c_str(), "qvhost", "--home", "home", nullptr);
      _exit(127);
    }
    close(input[0]);
    // As long as this process held the writing end, reading would not come to an end when the
    // console is gone.
    close(output[1]);
    m_input = input[1];
    m_output = output[0];
  }
  ~RunningConsole() {
    // The number is 0 once the console has been ended by kill or exit. A signal to process 0 would
    // go to the whole group of the test program, so neither may be called a second time.
    if (m_process != 0) kill();
    close(m_input);
    close(m_output);
  }

  void type(const std::string& lines) { EXPECT_EQ(write(m_input, lines.data(), lines.size()), std::ssize(lines)); }
  // Searches everything printed since the start, so a text that came earlier is found at once. It
  // cannot be used to wait for a second occurrence.
  bool waitFor(const std::string& text) {
    while (m_text.find(text) == std::string::npos)
      if (!readMore()) return false;
    return true;
  }
  // Both end the console, and return all that it has printed.
  std::string kill() {
    ::kill(m_process, SIGKILL);
    return end();
  }
  // The console reads its input in order, so it carries out what was typed before it ends.
  std::string exit() {
    type("exit\n");
    return end();
  }

private:
  // Waits up to a minute for output. It returns false at the end of the output, after an error or
  // when the minute is over, so a silent console makes waitFor fail instead of blocking it.
  bool readMore() {
    pollfd output{m_output, POLLIN, 0};
    char bytes[4096];
    const ssize_t count = poll(&output, 1, /*milliseconds*/ 60000) == 1 ? read(m_output, bytes, sizeof bytes) : 0;
    if (count > 0) m_text.append(bytes, count);
    return count > 0;
  }
  std::string end() {
    // Reads to the end before waiting for the process: a console that still prints into a full
    // pipe could not end.
    while (readMore()) {}
    waitpid(std::exchange(m_process, 0), nullptr, 0);
    return m_text;
  }

  // 0 after the console has ended and has been waited for.
  pid_t m_process;
  int m_input, m_output;
  std::string m_text;
};

class Recovery : public testing::Test {
protected:
  // Each test has a folder of its own. This first console sets up the home there before the others
  // start.
  Recovery() { run("Options.CrashRecoveryTime 0\n"); }

  std::string run(const std::string& lines) {
    RunningConsole console(m_folder.path());
    console.type(lines);
    return console.exit();
  }
  fs::path recoveryFolder() const { return m_folder.path() / "home/velkorn/orvida/CrashRecovery"; }
  // Counts the backups in all folders below. The recovery folder must exist, or the iterator
  // throws.
  long copies() const {
    return std::count_if(fs::recursive_directory_iterator(recoveryFolder()), {},
                         [](const fs::path& file) { return file.extension() == ".backup"; });
  }
  static bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

  const TemporaryFolder m_folder;
};

TEST_F(Recovery, TheWorkOfAKilledConsoleGetsIntoItsFile) {
  run("Document.Create OrvidaAssetType\nMemberSet.CreateEmployeeSample /inActiveAsset\nDocumentMgt.Save staff.ovx\n");
  // The list comes back when the next console makes a backup by itself, so its presence tells when
  // to go on.
  fs::remove(recoveryFolder() / "AutoSavedFileList.xml");
  RunningConsole killed(m_folder.path());
  killed.type("Document.Open staff.ovx\nMemberSet.ChangeEmployeeSample /inActiveAsset\n");
  for (const auto end = std::chrono::steady_clock::now() + 60s;
       !fs::exists(recoveryFolder() / "AutoSavedFileList.xml");) {
    ASSERT_LT(std::chrono::steady_clock::now(), end);
    std::this_thread::sleep_for(100ms);
  }
  // The owner of the copy still runs, so nothing is offered to others.
  EXPECT_EQ(run("Document.Recover\n"), "");
  killed.kill();

  const std::string recovered =
      "Unsaved work of 1 document was found. Document.Recover lists it.\nDocument 1: staff.ovx (~recovered)\n";
  EXPECT_EQ(run("Document.Recover 1\n"), recovered);  // left unsaved again, it is still offered
  // There is one copy, so 2 is just outside the range.
  EXPECT_TRUE(has(run("Document.Recover 2\n"), "There is no copy 2 to recover"));
  // Saving the recovered document settles the matter: its copy must be gone afterwards.
  EXPECT_TRUE(run("Document.Recover 1\nDocumentMgt.Save\n").starts_with(recovered));
  EXPECT_EQ(copies(), 0);
  EXPECT_EQ(std::distance(fs::directory_iterator(m_folder.path()), {}), 2);  // only the home and the file
  // The changed salary has reached the file itself, which now opens under its plain name without
  // the mark of a recovered document.
  const std::string reopened = run("Document.Open staff.ovx\nEntity.Dump 1\n");
  EXPECT_TRUE(reopened.starts_with("Document 1: staff.ovx\n") && has(reopened, "salary: 135000")) << reopened;
}

TEST_F(Recovery, ARunningConsoleHearsOfTheEndOfAnother) {
  // Has to be written before the two consoles start. The stream creates no folders, so this relies
  // on the first run in the constructor having made the one for the options.
  std::ofstream(fs::path(m_folder.path() / "home/velkorn/orvida/Options/GlobalOptions.xml"))
      << "<Options><Group Name='AutoSaveOptionsGroup'><Option Id='RecoveryScanTime' Value='1'/></Group></Options>";
  RunningConsole killed(m_folder.path());
  killed.type("Document.Create OrvidaAssetType\nAutoSave.ForceCrashRecoveryBackup\n");
  ASSERT_TRUE(killed.waitFor("Document was auto-saved"));
  RunningConsole other(m_folder.path());
  other.type("AutoSave.Status\n");
  // The other console has looked and found nothing before the first one is killed. What it reports
  // later must come from a scan while it runs.
  ASSERT_TRUE(other.waitFor("0 files available for recovery"));
  killed.kill();
  EXPECT_TRUE(other.waitFor("Recovered Document Found: Another instance of Orvida closed unexpectedly."));
  other.type("Document.Recover 1\nDocumentMgt.Save new.ovx\nDocumentMgt.List\n");
  const std::string text = other.exit();
  // The document had no file, so it comes back as Untitled and takes the name under which it is
  // saved.
  EXPECT_TRUE(has(text, "Document 1: Untitled (~recovered)\n") && has(text, "display name: new.ovx\n")) << text;
}

// A console that starts is told of the copies that are there, but not of those that others leave afterwards.
TEST_F(Recovery, TheFirstBackupOfAFileReplacesACopyThatWasThereAtTheStart) {
  run("Document.Create OrvidaAssetType\nDocumentMgt.Save a.ovx\n");
  // Works once for each console, because waitFor would find the message of an earlier backup at
  // once.
  const auto backUp = [](RunningConsole& console) {
    console.type("Document.Open a.ovx\nAssetMgt.Create a.ovx OrvidaAssetType A\nAutoSave.ForceCrashRecoveryBackup\n");
    EXPECT_TRUE(console.waitFor("Document was auto-saved"));
  };
  RunningConsole survivor(m_folder.path()), killed(m_folder.path());
  survivor.type("AutoSave.Status\n");
  // Makes sure that this console has started before the other one leaves its copy.
  ASSERT_TRUE(survivor.waitFor("0 files available for recovery"));
  backUp(killed);
  killed.kill();
  survivor.type("Document.Recover\n");
  // This console has not named the file yet, so the name can only come from the list of copies.
  ASSERT_TRUE(survivor.waitFor("a.ovx"));
  backUp(survivor);
  // The copy of the killed console stays beside the survivor's own, as it was not there when the
  // survivor started.
  EXPECT_EQ(copies(), 2);
  survivor.kill();
  RunningConsole next(m_folder.path());
  backUp(next);
  // Both copies were there when this console started. Its first backup takes the place of one, so
  // there are 2 and not 3.
  EXPECT_EQ(copies(), 2);
}

// Each console adds assets A1, A2 and so on to a document of its own, and forces a backup after each.
TEST_F(Recovery, TwoConsolesAreKilledAtRandomMoments) {
  // Has the default seed, so victims and delays are the same in each run. What the consoles have
  // done when the signal arrives still varies.
  std::mt19937 random;
  std::unique_ptr<RunningConsole> consoles[2];
  std::string names[2];
  int made[2] = {};
  // Only types, without waiting for answers, so a backlog builds up in which the kill can strike.
  // The numbers of the assets go on from call to call.
  const auto work = [&](int i, int assets) {
    for (; assets > 0; --assets)
      consoles[i]->type("AssetMgt.Create " + names[i] + " OrvidaAssetType A" + std::to_string(++made[i]) +
                        "\nAutoSave.ForceCrashRecoveryBackup\n");
  };
  const auto start = [&](int i, unsigned number) {
    consoles[i] = std::make_unique<RunningConsole>(m_folder.path());
    names[i] = "d" + std::to_string(number) + ".ovx";
    made[i] = 0;
    consoles[i]->type("Document.Create OrvidaAssetType\nDocumentMgt.Save " + names[i] + "\n");
    // A failing ASSERT leaves this lambda but not the test. That is why the loop below also asks
    // HasFailure.
    ASSERT_TRUE(consoles[i]->waitFor("Path: "));
  };
  start(0, 0);
  start(1, 1);
  for (unsigned round = 0; round < Qv::seeds(20) && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const int victim = static_cast<int>(random() % 2), survivor = 1 - victim;
    work(survivor, 1);
    // The survivor surely has a copy from here on, which the checks at the end of the round count
    // on.
    ASSERT_TRUE(consoles[survivor]->waitFor("Document was auto-saved"));
    work(survivor, 10);
    work(victim, 30);
    // Waits between 0 and just under 30 milliseconds, so the kill falls at different places in the
    // 30 backups.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 30000));
    std::istringstream printed(consoles[victim]->kill());
    // Each line with "auto-saved" stands for the next asset, but only the complete message counts
    // as finished. If the third such line is the last complete one, A3 must be in the copy. A
    // message cut off by the kill does not match.
    int asset = 0, lastFinished = 0;
    for (std::string line; std::getline(printed, line);) {
      if (has(line, "auto-saved")) ++asset;
      if (line == "Document was auto-saved") lastFinished = asset;
    }

    const std::string listed = run("Document.Recover\n");
    // The survivor still runs, so its document must not be offered, whatever state its backup is
    // in.
    EXPECT_FALSE(has(listed, names[survivor])) << listed;
    // A copy may be missing only if no backup was reported as finished.
    EXPECT_TRUE(has(listed, names[victim]) || lastFinished == 0) << listed;
    if (has(listed, names[victim])) {
      // A copy can be complete although its message was not printed any more. Then lastFinished is
      // 0, but the copy must have at least A1.
      const std::string check = "Asset.Activate A" + std::to_string(std::max(lastFinished, 1)) + " " + names[victim];
      const std::string text = run("Document.Recover 1\n" + check + "\n");
      // The activation prints nothing when it succeeds. If the asset were missing, a message would
      // follow and the text would end differently.
      EXPECT_TRUE(text.ends_with(": " + names[victim] + " (~recovered)\n")) << text;
    }
    // The rounds take turns with the two commands. Either must remove the victim's copy and leave
    // that of the running survivor.
    run(round % 2 ? "AutoSave.ClearCrashRecoveryFiles\n" : "AutoSave.DeleteAllCrashRecoveryFiles\n");
    std::ifstream file(recoveryFolder() / "AutoSavedFileList.xml");
    const std::string list(std::istreambuf_iterator<char>(file), {});
    EXPECT_TRUE(has(list, names[survivor]) && !has(list, names[victim]) && copies() == 1) << list;
    // The numbers 0 and 1 are taken by the first two documents, so round 0 starts d2.ovx and no
    // name is used twice.
    start(victim, round + 2);
  }
}
}
