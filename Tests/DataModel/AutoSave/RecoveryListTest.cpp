// The shared list and its folder, as other processes or users may have left them.
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"
#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Tests/DataModel/AutoSave/Backups.h"

#include <boost/algorithm/string/replace.hpp>
#include <csignal>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace Qv {
namespace {
namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The helpers write the list, the copies and their companion files straight to disk, behind the
// controller's back. So a test can present states that another process might leave, and then see
// through the controller what is offered, refused or deleted. A file changed this way counts only
// once the controller rereads it, which offered() requests.
class RecoveryListTest : public BackupsTest {
protected:
  // Creates the missing parent folders and replaces an existing file. The temporary stream closes
  // at the end of its statement, so the text is on disk before the path is returned, and calls can
  // be nested in entry() or putList().
  static fs::path put(const fs::path& file, const std::string& text = "x") {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
    return file;
  }
  // A missing file gives an empty string. A comparison with the "x" of put() thus fails for a
  // deleted file as well as for an overwritten one.
  static std::string textOf(const fs::path& file) {
    std::ifstream stream(file);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  static fs::path list() { return recoveryFolder() / "AutoSavedFileList.xml"; }
  // Nothing is escaped: the path and the attributes go into the XML as they are, and attribute
  // values come with their own quotes. Entries made here share the element name ID_x, so a list of
  // several has repeated names.
  static std::string entry(const fs::path& copy, const std::string& attributes = "") {
    return "<ID_x " + attributes + "><RecoveryPath>" + copy.string() + "</RecoveryPath></ID_x>";
  }
  // Replaces the whole file. The same root element also serves for the ".entry" file beside a copy
  // and for a roaming list, hence the second parameter.
  static void putList(const std::string& entries, const fs::path& file = list()) {
    put(file, "<AutoSavedFileList>" + entries + "</AutoSavedFileList>");
  }
  // Leaves out the copies of this process and reads the files again, since the tests change them
  // without telling the controller.
  static std::vector<AutoSavedFileInfo> offered() {
    std::vector<AutoSavedFileInfo> records;
    controller().getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
    return records;
  }
};

// Runs each of the 13 entries against each of the 6 ways to delete, 78 rounds in all. An entry may
// name a path outside the folder, directly, through ".." or through a link, and whatever the
// controller then does, the three precious files must keep their "x".
TEST_F(RecoveryListTest, AHostileListDeletesNothingOutsideTheFolder) {
  const fs::path folder = recoveryFolder(), above = folder.parent_path();
  // Two files lie just above the recovery folder, where ".." and the links lead. The third plays
  // the user's source document, which the entries name as their SourceFile.
  const fs::path precious[] = {put(above / "precious.backup"), put(above / "precious.Blobs/image"),
                               put(m_folder.path() / "design.ovx")};
  const std::string uuid = "01234567-89ab-cdef-0123-456789abcdef";
  const std::string inside = (folder / "a.backup").string(), source = "SourceFile='" + precious[2].string() + "' ";
  // The first ten paths are not those of a copy in the folder, so they must not be offered. The
  // last three name the real a.backup and are offered despite an odd ContextFolder or a process id
  // that is no number: such an attribute must not cost the user the copy.
  const struct {
    std::string path, attributes;
    bool isOffered;
  } cases[] = {
      {precious[0].string(), source, false},
      {(folder / "../precious.backup").string(), source, false},
      {(folder / "sub/../../precious.backup").string(), source, false},
      {(folder / "toFile.backup").string(), source, false},
      {(folder / "toFolder/precious.backup").string(), source, false},
      {(folder / "..").string(), source, false},
      {(folder / "sub").string(), source, false},
      {list().string(), source, false},
      {fs::relative(precious[2]).string(), source, false},
      {"", source, false},
      {inside, source + "ContextFolder='..'", true},
      {inside, source + "ContextFolder='" + m_folder.path().string() + "'", true},
      {inside, source + "ContextFolder='" + uuid + "' Orvida_PID='many'", true},
  };
  // The second deletion looks the copy up by its source file, which is why each case carries a
  // SourceFile. The last one goes the way of a recovery: claim the copy, tie it to a document,
  // close the document.
  const std::function<void(const std::wstring&)> deletions[] = {
      [](const std::wstring& path) { controller().deleteARecoveryFile(path); },
      [&](const std::wstring&) { controller().delARecoveryFileByOriFile(precious[2].wstring()); },
      [](const std::wstring&) { controller().clearAutoSavedFileList(); },
      [](const std::wstring&) { controller().removeAllSavedFile(); },
      [](const std::wstring&) { RecoveryFolder().cleanUp(); },
      [](const std::wstring& path) {
        // Declared first, so it outlives the opening and the closing of the document.
        const Alerts ofTheMissingFolder;
        Document* const document = createDocument();
        if (controller().claimAutoSave(path)) controller().autoSavedFileOpened(document, path);
        document->close();
      }};
  for (const auto& [path, attributes, isOffered] : cases) {
    for (const auto& deletion : deletions) {
      SCOPED_TRACE(path + " " + attributes);
      // Each round needs an empty folder, because create_symlink() throws if its name is still
      // taken. This call must therefore remove the links of the round before, and without
      // following them, as they lead to the precious files.
      ASSERT_TRUE(controller().removeAllSavedFile());
      EXPECT_FALSE(fs::exists(list()));
      put(inside);
      put(folder / "sub/file");
      fs::create_symlink(precious[0], folder / "toFile.backup");
      // All four links lead to the folder above. "a.Blobs" matches the stem of a.backup, and the
      // uuid, with and without "_", matches the ContextFolder of the last case. A recursive
      // deletion that followed one of them would reach precious.Blobs/image.
      for (const std::string& name : {std::string("toFolder"), std::string("a.Blobs"), uuid, uuid + "_"})
        fs::create_directory_symlink(above, folder / name);
      putList(entry(path, attributes));
      EXPECT_EQ(offered().size(), isOffered ? 1u : 0u);
      deletion(ToIString(path));
      // An assertion that ends the test, since later rounds would be meaningless with a precious
      // file gone.
      for (const fs::path& file : precious) ASSERT_EQ(textOf(file), "x") << file;
    }
  }
}

TEST_F(RecoveryListTest, EntriesAreReadInBothFormsAndSurviveOurChanges) {
  const fs::path first = put(recoveryFolder() / "first.backup"), second = put(recoveryFolder() / "second.backup");
  // Four entries give two records. Of the two for first.backup the later one wins, ID_b has its
  // path as plain text instead of a RecoveryPath element, and the entry of gone.backup is dropped
  // because there is no such file.
  putList(entry(first, "Name='hidden by the next'") +
          "<ID_a Name='First' SavedTime='2024' Orvida_PID='7' Future='kept' " + "LineageId='line'><RecoveryPath>" +
          first.string() + "</RecoveryPath><CustomAttributes b='1' A='2'/></ID_a>" +
          "<ID_b SavedTime='2025' SourceFile='/b.ovx'>" + second.string() + "</ID_b>" +
          entry(recoveryFolder() / "gone.backup"));
  // The key has spaces and angle brackets and starts with a digit, so it could not be an XML name,
  // and the value contains quotes. Both must come back unchanged from the list.
  struct Site : AutosaveCustomDataEventSite {
    void addCustomDataForAutosave(AutosaveCustomDataEvent* event) override {
      event->customAutoSaveData()[L"1 odd <key>"] = L"a \"value\"";
    }
  } site;
  AutosaveCustomDataEventSource::get()->subscribe(&site);
  Document* const document = createDocument();
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  // Unsubscribed before the second backup below, so only the first document gets the custom data.
  AutosaveCustomDataEventSource::get()->unsubscribe(&site);

  const std::vector<AutoSavedFileInfo> records = offered();
  // The copy just made for the document is in the list as well, but offered() leaves out our own.
  // The newer SavedTime comes first: 2025, then 2024.
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(records[0].oriSourceFile(), L"/b.ovx");
  // An entry without Orvida_PID has the process id 0.
  EXPECT_EQ(records[0].orvidaPID(), 0u);
  EXPECT_EQ(records[1].fileName(), L"First");
  // The attributes of CustomAttributes and the LineageId of the entry itself appear together,
  // sorted by character code, so capitals precede "b". Name, SavedTime and the unknown Future are
  // not among them.
  EXPECT_EQ(records[1].customAutoSaveDataKeys(), (std::vector<std::wstring>{L"A", L"LineageId", L"b"}));
  // The test wrote this attribute in single quotes. Finding it in double quotes shows that the
  // backup rewrote the list and still kept an attribute it does not know.
  EXPECT_NE(textOf(list()).find("Future=\"kept\""), std::string::npos);
  const std::wstring own = controller().getAutoSavedFile(document);
  EXPECT_EQ(controller().getAutoSavedCustomKeyValue(L"1 odd <key>", own), L"a \"value\"");
  EXPECT_EQ(controller().getLineageIdFromAutoSavedFile(own), document->lineageId());

  put(list(), "no XML");  // the next change puts our entries back
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(createDocument()));
  EXPECT_TRUE(controller().getAutoSavedFiles({}).contains(own));
}

// The map tells for each file whether it outlasts both clean-ups. A listed copy keeps its Blobs
// folder and its ContextFolder, the latter also under the name with "_". Files of an unknown kind,
// such as stray.txt, stay too.
TEST_F(RecoveryListTest, TheCleanUpSparesWhatIsListedOrOwned) {
  const fs::path folder = recoveryFolder();
  const std::string named = "01234567-89ab-cdef-0123-456789abcdef";
  const std::map<std::string, bool> stays = {
      {"a.backup", true},      {"a.Blobs/b", true},    {named + "/c", true},  {named + "_/c", true},
      {"owned/c", true},       {"owned_/c", true},     {"stray.txt", true},   {"abandoned/c", false},
      {"abandoned_/c", false}, {"old.Blobs/b", false}, {"new.Blobs/b", true}, {"a.backup.saving-1", false}};
  for (const auto& [name, isKept] : stays) put(folder / name);
  // Must follow put(), because creating a file in the folder renews the folder's time. Neither
  // old.Blobs nor new.Blobs has a copy, so age alone decides: two hours old goes, fresh stays.
  fs::last_write_time(folder / "old.Blobs", fs::last_write_time(folder / "old.Blobs") - 2h);
  // Held until the end of the test. The lock on "owned_" protects "owned" as well, whereas the
  // abandoned pair has no lock and goes.
  const FolderLock owner((folder / "owned_").string(), 1s);

  // While the list cannot be read, nobody can tell which folders it names, so the clean-up has to
  // spare the named one. Only the second run, with a readable list, may judge by the entries.
  put(list(), "no XML");
  RecoveryFolder().cleanUp();
  EXPECT_TRUE(fs::exists(folder / named / "c"));
  putList(entry(folder / "a.backup", "ContextFolder='" + named + "'"));
  RecoveryFolder().cleanUp();
  for (const auto& [name, isKept] : stays) EXPECT_EQ(fs::exists(folder / name), isKept) << name;
}

// The process may be a program of any name, in another container. If it has claimed a copy, the list may still name the
// former owner.
TEST_F(RecoveryListTest, ACopyIsOffLimitsWhileItsProcessHoldsItsLock) {
  // The locked file 7.running stands for a living process 7. In the first round the list itself
  // names 7. In the second it still names 5, and only the ".entry" file beside the copy tells that
  // 7 has taken over.
  const fs::path copy = recoveryFolder() / "a.backup", running = recoveryFolder() / "7.running";
  for (const bool isListed : {true, false}) {
    SCOPED_TRACE(isListed);
    // The round before ended with the deletion of the copy, so both the copy and its entries are
    // written anew.
    put(copy);
    putList(entry(copy, isListed ? "Orvida_PID='7'" : "Orvida_PID='5'"));
    putList(entry(copy, "Orvida_PID='7'"), copy.string() + ".entry");
    Zip::File process = Zip::AsideFile::createLocked(running.string());
    EXPECT_TRUE(offered().empty());
    EXPECT_FALSE(controller().claimAutoSave(copy.wstring()));
    EXPECT_FALSE(controller().deleteARecoveryFile(copy.wstring()));
    controller().clearAutoSavedFileList();
    // Returns true although the copy stays: a copy that is in use does not count as a failure.
    EXPECT_TRUE(controller().removeAllSavedFile());
    RecoveryFolder().cleanUp();
    EXPECT_TRUE(fs::exists(copy) && fs::exists(running));

    // Replacing the handle closes the old one and with it releases the lock. The file 7.running
    // remains until the clean-up finds it unlocked and removes it.
    process = Zip::File();  // the process has ended
    EXPECT_EQ(offered().size(), 1u);
    RecoveryFolder().cleanUp();
    EXPECT_FALSE(fs::exists(running));
    EXPECT_EQ(offered().size(), 1u);  // earlier versions made no such file, and their copies are offered, too
    // The claim makes the copy ours, and the deletion that was refused above now succeeds.
    EXPECT_TRUE(controller().claimAutoSave(copy.wstring()));
    EXPECT_TRUE(controller().deleteARecoveryFile(copy.wstring()));
  }
}

// At first, the child has the same identity as this process. This also happens with a process in another container.
TEST_F(RecoveryListTest, AForkedProcessHasItsOwnLockAndKeepsNoOther) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "After a fork the sanitizer's own locks may stay with a thread that is gone.";
#endif
  const std::uint32_t own = ThisInstance::id();
  // The child sends two numbers through the pipe, its instance id and the process id of the
  // grandchild, as the parent can learn neither in another way.
  int answer[2];
  ASSERT_EQ(::pipe(answer), 0);
  const pid_t child = ::fork();
  if (child == 0) {
    // Asking for the id before the second fork gives the child its own lock, which the grandchild
    // then inherits. The grandchild lives on in pause(), so the lock becomes free only if the
    // grandchild gives it up.
    const std::uint32_t id = ThisInstance::id();
    const pid_t grandchild = ::fork();
    if (grandchild == 0) ::pause();
    // _exit() skips the destructors and exit handlers of the test program, which belong to the
    // parent.
    const std::uint32_t answers[] = {id, static_cast<std::uint32_t>(grandchild)};
    ::_exit(::write(answer[1], answers, sizeof answers) == sizeof answers ? 0 : 1);
  }
  std::uint32_t answers[2]{};
  EXPECT_EQ(::read(answer[0], answers, sizeof answers), ssize_t{sizeof answers});
  ::waitpid(child, nullptr, 0);
  // A free lock is taken for a moment and released at once with the temporary. The check of our
  // own id relies on the lock being refused even to the process that already holds it.
  const auto runs = [](std::uint32_t id) {  // the clean-up may have removed the file of an ended process
    const fs::path file = recoveryFolder() / (std::to_string(id) + ".running");
    return fs::exists(file) && !Zip::AsideFile::lockIfFree(file.string());
  };
  EXPECT_NE(answers[0], own);
  EXPECT_TRUE(runs(own));
  deliverUntil([&] { return !runs(answers[0]); });  // the grandchild releases the lock as soon as it runs
  ::kill(static_cast<pid_t>(answers[1]), SIGKILL);
  // The grandchild is no child of this process, so it cannot be waited for and is only killed, by
  // the id it was announced with.
  for (const int end : answer) ::close(end);
}

// While the test holds the folder's lock, the backup reports failure because its entry cannot go
// into the list. The entry is not forgotten: the next backup, though of another document, brings
// it in.
TEST_F(RecoveryListTest, AnEntryWaitsForTheLockOfAStoppedProcess) {
  Document* const document = createDocument();
  {
    const FolderLock stopped(recoveryFolder().string(), 10s);
    EXPECT_FALSE(controller().forceCrashRecoveryBackup(document));
  }
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(createDocument()));
  EXPECT_TRUE(controller().getAutoSavedFiles({}).contains(controller().getAutoSavedFile(document)));
}

// A copy has an ".entry" file beside it that announces it independently of the list. The test
// turns the announcement of a real copy into that of a dead process and expects the copy to be
// offered whatever state the list is in.
TEST_F(RecoveryListTest, AnyListGetsTheCopiesThatItLacks) {
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  {
    const FolderLock keepsTheListFromBeingWritten(recoveryFolder().string(), 10s);
    EXPECT_FALSE(controller().forceCrashRecoveryBackup(document));
  }
  const fs::path own = controller().getAutoSavedFile(document), copy = recoveryFolder() / "killed.backup";
  // The failed backup has left this announcement. It is read before the next backup, which finds
  // the folder unlocked.
  std::string announcement = textOf(own.string() + ".entry");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));

  // The name is replaced before the process id. If the digits of the id occurred in the name, the
  // other order would alter the name, and it would no longer be found.
  boost::replace_all(announcement, own.stem().string(), "killed");
  boost::replace_all(announcement, std::to_string(OS::platformProcessId()), "7");
  // The states build on each other. The files made in the first one stay for the rest, and "whole"
  // changes nothing, to show that the list is still right after it was damaged and lost.
  for (const char* const state : {"not listed yet", "damaged", "lost", "whole"}) {
    SCOPED_TRACE(state);
    if (state == std::string("not listed yet")) {  // makes the two files that a killed process would have left
      fs::copy_file(own, copy);
      put(copy.string() + ".entry", announcement);
      // Announces a file outside the recovery folder. It must not add a second record in any
      // state.
      putList(entry(m_folder.path() / "a.design"), recoveryFolder() / "hostile.backup.entry");
      fs::create_directory(copy.string() + ".path");  // where a save would have noted the new path
    } else if (state == std::string("damaged")) {
      put(list(), "no XML");
    } else if (state == std::string("lost")) {
      fs::remove(list());
    }
    const std::vector<AutoSavedFileInfo> records = offered();
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0].oriSourceFile(), (m_folder.path() / "a.design").wstring());
    // The 2 is the value edited before the backup, so the record leads to the contents and not
    // merely to a file of that name.
    EXPECT_EQ(contentsOfFile(records[0].autoSavedFile())[L"A"]["Ann"], 2);
  }
  ASSERT_TRUE(controller().claimAutoSave(copy.wstring()));
  // The claim replaces the 7 in the announcement with our process id, so that other programs see
  // the new owner even without the list.
  EXPECT_NE(textOf(copy.string() + ".entry").find(std::to_string(OS::platformProcessId())), std::string::npos);
  ASSERT_TRUE(controller().deleteAutoSaveMetaData(copy.wstring()));  // the copy stays, but is not offered again
  EXPECT_TRUE(offered().empty());
  fs::remove(copy.string() + ".path");
}

// The record is taken while all is well, and the files change afterwards, as when another program
// acts while the user is still choosing.
TEST_F(RecoveryListTest, ACopyThatCannotBeClaimedSaysWhy) {
  const fs::path copy = put(recoveryFolder() / "a.backup");
  putList(entry(copy));
  const AutoSavedFileInfo record = offered().at(0);
  // Each call tries the recovery again. The one behind << runs only if the expectation fails.
  const auto reason = [&] {
    Status status;
    EXPECT_FALSE(controller().recover(record, status));
    return ToHString(status.toString());
  };
  fs::remove(list());
  // A folder in place of the list exists but cannot be read as a file, which must be told apart
  // from a missing list.
  fs::create_directory(list());
  EXPECT_NE(reason().find("cannot be read"), std::string::npos) << reason();
  fs::remove(list());
  fs::remove(copy);
  EXPECT_NE(reason().find("Another program has taken this copy"), std::string::npos) << reason();
}

// Saving makes the recovery copy needless, and its deletion is announced to the receivers. The
// exception of one of them must end up as a single alert and must not reach the caller of the
// save.
TEST_F(RecoveryListTest, AReceiverThatThrowsAtTheEndOfACopyDoesNotFailTheSave) {
  struct Site : AutoSaveEventSite {
    void autoSavedRecoveryFileDeleted(AutoSaveEvent*) override { throw std::runtime_error("receiver"); }
  } site;
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  offered();
  Alerts alerts;
  AutoSaveEventSource::get()->subscribe(&site);
  save(document);
  AutoSaveEventSource::get()->unsubscribe(&site);
  EXPECT_EQ(alerts.take().size(), 1u);
}

// In the first round the recovered document gets its source path back, so the save goes to
// b.design and the copy is gone after closing. In the second it keeps the path of the copy, so the
// save goes into the copy itself, which must then stay.
TEST_F(RecoveryListTest, ARecoveredDocumentKeepsItsCopyUntilItIsSavedElsewhere) {
  struct Site : DocumentEventSite {
    void documentRenamed(DocumentEvent*) override { ++renamed; }
    int renamed = 0;
  } site;
  for (const bool inPlace : {false, true}) {
    Document* document = savedDocument(inPlace ? "a.design" : "b.design");
    const std::wstring source = document->path();
    edit(document->activeAsset(), 2);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
    const std::wstring copy = controller().getAutoSavedFile(document);
    // With this set, closing the document leaves its copy behind, as a crash would. It is reset at
    // once, so that the close at the end of the round is an ordinary one.
    controller().remoteTermination(true);
    document->close();
    controller().remoteTermination(false);

    ASSERT_TRUE(controller().claimAutoSave(copy));
    // The target is the copy itself, spelled with an extra ".". Comparing the texts of the paths
    // would not notice that. The export to another folder leaves the copy in place for the opening
    // below.
    EXPECT_FALSE(controller().saveRecoveryFileAs(copy, (recoveryFolder() / "." / fs::path(copy).filename()).wstring()));
    EXPECT_TRUE(controller().saveRecoveryFileAs(copy, (m_folder.path() / "export").wstring()));
    Status status;
    document = DocumentMgr::get()->open(copy, status, nullptr);
    ASSERT_TRUE(document && document->isRecoveredFile());
    EXPECT_TRUE(controller().autoSavedFileOpened(document, copy));
    if (!inPlace) document->path(source);
    edit(document->activeAsset(), 3);
    backUp(document);
    // Back at its source path, the document goes on using the copy for its backups. In place, the
    // copy is the document's own file, so the backup needs another one.
    EXPECT_EQ(controller().getAutoSavedFile(document) == copy, !inPlace);
    DocumentEventSource::get()->subscribe(&site);
    save(document);  // the name loses its "(~recovered)"
    DocumentEventSource::get()->unsubscribe(&site);
    // Reads the counter and sets it back to 0 for the next round.
    EXPECT_EQ(std::exchange(site.renamed, 0), 1);
    document->close();
    EXPECT_EQ(fs::exists(copy), inPlace);
    // The source or copy held 2 at the recovery. The 3 shows that the later edit was saved.
    EXPECT_EQ(contentsOfFile(inPlace ? copy : source)[L"A"]["Ann"], 3);
  }
}

// The left copy names the same source as our document and is even found for it by its stem "old".
// The backup must still write a file of its own, which makes two entries instead of one
// overwritten copy.
TEST_F(RecoveryListTest, ABackupSparesTheCopyThatAnotherProgramHasLeftMeanwhile) {
  Document* const document = savedDocument("a.design");
  const fs::path abandoned = put(recoveryFolder() / "old.backup");
  putList(entry(abandoned, "SourceFile='" + ToHString(document->path()) + "'"));
  ASSERT_EQ(offered().size(), 1u);
  EXPECT_EQ(controller().getSavedUuidNameByDoc(document), L"old");
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  EXPECT_TRUE(fs::exists(abandoned));
  EXPECT_EQ(controller().getAutoSavedFiles({}).size(), 2u);
}

// Only a.backup moves, hence the 1. The name of taken.backup is already in use in the recovery
// folder, gone.backup does not exist, and outside.backup does not lie in the roaming folder. What
// is not moved stays where it was.
TEST_F(RecoveryListTest, RoamingCopiesMoveOver) {
  const fs::path roaming = m_folder.path() / "roaming";
  // A text other than the default "x" shows whether the roaming file of the same name has replaced
  // this one.
  put(recoveryFolder() / "taken.backup", "ours");
  putList(entry(put(roaming / "a.backup"), "Name='A' DocGuid='guid'") + entry(put(roaming / "taken.backup")) +
              entry(roaming / "gone.backup") + entry(put(m_folder.path() / "outside.backup")),
          roaming / "AutoSavedFileList.xml");
  EXPECT_EQ(controller().migrateRoamingRecoveryEntries((roaming / "AutoSavedFileList.xml").wstring()), 1);
  const std::vector<AutoSavedFileInfo> records = offered();
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(records[0].autoSavedFile(), (recoveryFolder() / "a.backup").wstring());
  EXPECT_EQ(records[0].documentGuid(), "guid");
  EXPECT_FALSE(fs::exists(roaming / "a.backup"));
  EXPECT_EQ(textOf(recoveryFolder() / "taken.backup"), "ours");
  EXPECT_TRUE(fs::exists(roaming / "taken.backup") && fs::exists(m_folder.path() / "outside.backup"));
}

// The commands run in this order on shared state, so a line often depends on those before it: the
// second GatherDiagnostics fails because the first has already filled the target, and once index 1
// is deleted, nothing is left for DeleteAll.
TEST_F(RecoveryListTest, Commands) {
  const fs::path copy = put(recoveryFolder() / "a.backup");
  putList(entry(copy, "Name='A' SavedTime='2024'"));
  offered();
  createDocument();
  const struct {
    std::string line;
    int code;
    std::string message;  // the message, or a part of it
  } cases[] = {
      {"AutoSave.Status", 0, "1 files available for recovery.\n\tFile Name: A\n\tFile Saved Time: 2024\n0 files were"},
      {"AutoSave.GatherDiagnostics " + m_folder.path().string(), 0, ""},
      {"AutoSave.GatherDiagnostics " + m_folder.path().string(), 1, "Not all crash recovery files could be copied"},
      {"AutoSave.RemoveCrashRecoveryFile " + copy.string(), 1, "Failed to remove the auto saved file"},
      {"AutoSave.DeleteCrashRecoveryFile -1", 1, "Please specify an index between 1 to 1 for deletion"},
      {"AutoSave.DeleteCrashRecoveryFile 1", 0, "Deleted auto saved file (" + copy.string() + ") successfully"},
      {"AutoSave.DeleteAllCrashRecoveryFiles", 1, "No auto saved files for deletion"},
      {"AutoSave.ForceCrashRecoveryBackup 0", 1, "Unknown document session id provided"},
      {"Options.CrashRecovery /off", 0, "Auto-save for crash recovery is off"},
      {"AutoSave.ForceCrashRecoveryBackup", 1, "Document was NOT auto-saved"},
      {"Options.CrashRecovery /on /off", 0, "Auto-save for crash recovery is on"},
      {"AutoSave.ForceCrashRecoveryBackup", 0, "Document was auto-saved"},
      {"AutoSave.ClearCrashRecoveryFiles", 0, "Cleared all auto-saved files successfully"},
      {"Options.CrashRecoveryTime 1e", 1, "Improper value for crash recovery time!"},
      {"Options.CrashRecoveryTime 120.5", 1, "Improper value 120.5 for crash recovery time!"},
      {"Options.AutoVersioningTime -1", 1, "Improper value 4294967295 for automatic versioning time!"},
      {"Options.AutoVersioningTime 30", 0, "You have set auto-save time to 30 minutes\nCrash recovery time is 5"},
      {"Options.CrashRecoveryTime 45.5", 0, "Auto-versioning time is 30 minutes."},
      {"Options.CrashRecoveryTime 60", 0, "Auto-versioning time is 60 minutes."},
      {"Options.CrashRecoveryTime 5", 0, "You have set crash recovery time to 5 minutes."},
  };
  // A message counts as right if it contains the expected part, so an empty part fits any message.
  // Where -1 is given for a time, the message shows it as an unsigned 32-bit number, 4294967295.
  for (const auto& [line, code, message] : cases) {
    const TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(ToIString(line));
    EXPECT_EQ(result.code, code) << line;
    EXPECT_NE(ToHString(result.message).find(message), std::string::npos) << line << ": " << result.message;
  }
  // The diagnostics took the list along but not the copy itself, although it still existed at that
  // time.
  EXPECT_TRUE(fs::exists(m_folder.path() / "CrashRecovery/AutoSavedFileList.xml"));
  EXPECT_FALSE(fs::exists(m_folder.path() / "CrashRecovery/a.backup"));
}

// The copies of this process are in the list, too, and are newer.
TEST_F(RecoveryListTest, CommandsGoByWhatIsOffered) {
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  const fs::path own = controller().getAutoSavedFile(document);
  std::string entries = textOf(list());
  // Cuts off the closing tag so that the two entries can follow our own. The tag is put back when
  // the list is written.
  entries.resize(entries.rfind("</AutoSavedFileList>"));
  const fs::path older = put(recoveryFolder() / "older.backup"), newer = put(recoveryFolder() / "newer.backup");
  for (const fs::path& copy : {older, newer})
    entries += "<ID_" + copy.stem().string() + " SavedTime='" + (copy == older ? "2024" : "2025") + "'><RecoveryPath>" +
               copy.string() + "</RecoveryPath></ID_" + copy.stem().string() + ">";
  put(list(), entries + "</AutoSavedFileList>");
  ASSERT_EQ(offered().size(), 2u);
  const auto execute = [](const wchar_t* line) { return TextCommandMgr::get()->executeCommandWithoutOutput(line); };
  EXPECT_TRUE(execute(L"AutoSave.Status").message.find(L"2 files available") != std::wstring::npos);
  // The index counts what is offered, newest first and without our own copy: 1 is newer, 2 is
  // older. Counting our copy as well would make 2 the newer one.
  EXPECT_EQ(execute(L"AutoSave.DeleteCrashRecoveryFile 2").code, 0);
  EXPECT_TRUE(fs::exists(newer) && !fs::exists(older));
  EXPECT_EQ(execute(L"AutoSave.DeleteAllCrashRecoveryFiles").code, 0);
  EXPECT_TRUE(fs::exists(own) && !fs::exists(newer));

  // Unlike DeleteAllCrashRecoveryFiles, these three also remove our own copy. Each asks for the
  // path when it runs, since the backup between the rounds makes a new copy.
  const std::function<void()> deletions[] = {
      [&] { execute(L"AutoSave.ClearCrashRecoveryFiles"); },
      [&] { execute((L"AutoSave.RemoveCrashRecoveryFile " + controller().getAutoSavedFile(document)).c_str()); },
      [&] { controller().deleteARecoveryFile(controller().getAutoSavedFile(document)); }};
  for (const auto& deletion : deletions) {
    deletion();
    EXPECT_EQ(controller().getAutoSavedFile(document), L"");
    backUp(document);  // the changes of the document have a copy again
  }
}

// The document is recovered within the same process and saved, and then the tracker is asked twice
// for its report. Only the first request may yield one.
TEST_F(RecoveryListTest, TheTrackerTellsWhatBecomesOfARecoveredDocument) {
  Document* document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  controller().remoteTermination(true);
  document->close();
  controller().remoteTermination(false);
  std::vector<AutoSavedFileInfo> records;
  // The copy was made by this process, so our own must be included here, or there would be no
  // record to recover.
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  Status status;
  document = controller().recover(records.at(0), status);
  ASSERT_TRUE(document) << status.toString();
  save(document);
  std::wstring reports;
  Analytics::receiver([&](const std::wstring& name, const Analytics::Fields& fields) {
    reports += name;
    for (const auto& [key, value] : fields) reports += L" " + key + L"=" + value;
  });
  CrashRecoveryEvent event(document->lineageId(), Event::eAfter);
  event.followUpWorkflow("Save");
  for (int i = 0; i < 2; ++i)
    AutoSaveEventSource::get()->fireCrashRecoveryAnalytics(&event);  // the second event reports nothing
  // The receiver refers to the local string, so it must be removed before the test ends.
  Analytics::receiver({});
  EXPECT_TRUE(reports.starts_with(L"CrashRecovery")) << reports;
  EXPECT_NE(reports.find(L"Follow-upWorkflow=Save"), std::wstring::npos) << reports;
  // The first and the last occurrence are the same, so the field was reported exactly once.
  EXPECT_EQ(reports.find(L"Follow-upWorkflow"), reports.rfind(L"Follow-upWorkflow"));
}

TEST_F(RecoveryListTest, TheTrackerReportsFailuresButNoCancels) {
  std::wstring reports;
  // Hides the fixture's backUp() in this test. It makes no copy but only fires the event of a
  // finished backup, failed if an error code is given.
  const auto backUp = [](bool forced, const std::string& errorCode) {
    AutoSaveEvent event({}, nullptr, false, Event::eAfter, forced, L"lineage", /*isEIPActive*/ forced);
    Status status;
    if (!errorCode.empty()) status.addError(L"Disk full", errorCode);
    event.status(status);
    AutoSaveEventSource::get()->fireAutoSaveAnalytics(&event);
  };
  // The tracker is shared by the whole process and may hold counts from earlier tests. This
  // failure makes it report them before the receiver is set.
  backUp(false, "counts begin anew");
  Analytics::receiver([&](const std::wstring&, const Analytics::Fields& fields) {
    for (const auto& [key, value] : fields) reports += key + L"=" + value + L" ";
  });
  for (const bool forced : {true, false, false}) backUp(forced, "");
  // The message remains "Disk full", so only the code marks these as cancels. They must neither
  // cause a report nor be counted.
  for (const char* const cancel : {"DocSaveCancel", "DocSaveCancelled", "Auto-save cancelled"}) backUp(false, cancel);
  for (int i = 0; i < 9; ++i) AutoSaveWorkflowTracker::get()->crashRecoveryAnalyticsReporter(false, true, L"");
  // Three successes, three cancels and nine ignored recoveries have reported nothing so far.
  EXPECT_EQ(reports, L"");
  backUp(false, "Disk");
  AutoSaveWorkflowTracker::get()->crashRecoveryAnalyticsReporter(false, true, L"");
  Analytics::receiver({});
  // One forced and two normal backups succeeded, which gives 3. The failed one raises NormalBackup
  // and NonEIP_autosave from 2 to 3, where counted cancels would have made them 6. The nine
  // ignored recoveries and the one after the failure make 10.
  for (const wchar_t* const part :
       {L"BackupSaveSuccessful=3 ", L"BackupSaveErrors=Disk full ForcedBackup=1 NormalBackup=3 ", L"NonEIP_autosave=3 ",
        L"FileRecoveryDialog=1 ", L"RecoveryIgnored=10 "})
    EXPECT_NE(reports.find(part), std::wstring::npos) << reports;
}
}
}
