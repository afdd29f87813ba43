// The files beside a package: each package on the disk has those that it was saved with, whatever happens.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/Impl/CleanUps.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/FailingCall.h"
#include "Tests/Seeds.h"

#include <csignal>
#include <fstream>
#include <iostream>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace Qv {
namespace {
namespace fs = std::filesystem;

// Saves documents that have notes inside the package and in files beside it, disturbs the saves,
// and then reads the packages back from the disk. The disturbances are failing calls, killed
// processes, competing writers, copies, renames and deleted folders. Most tests take a document
// from createVersion(), alter it with change() and compare contents() with version(). Both notes
// carry one text, so two different texts mean that a package shows files of another save. The
// number of files beside the package tells whether a clean-up took too much or too little. Tests
// that loop empty the folder after each round, because the next one uses the same names.
class ExternalFilesTest : public BlobsTest {
public:
  using BlobsTest::Images;

protected:
  // Makes a document with one note inside the package and one beside it. Both have the same text, which tells the
  // version.
  Document* createVersion(const std::string& text) {
    // The document is returned open and already stored once, so a test can go on to change it, and
    // has to close it itself.
    Document* const document = createDocument();
    addNote(document->asset(0u), "in", text, /*external*/ false);
    addNote(document->asset(0u), "out", text, /*external*/ true);
    document->path(path("a.design"));
    save(document);
    return document;
  }
  // Changes the document in memory only; the test decides when and how it is saved. Both notes
  // must exist in the first asset.
  static void change(const Document* document, const std::string& text) {
    for (const char* name : {"in", "out"}) note(document, name)->text(text);
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  // Looks only in the first asset. Notes of other assets, such as B in later tests, are reached
  // through their own asset.
  static StrongRef<Note> note(const Document* document, const std::string& name) {
    return StrongRef<Note>(design(document->asset(0u))->rootEntity(name));
  }
  // version("new") is {in: new, out: new}. Notes of the first asset have their bare name as the
  // key, while a note n of an asset B has the key "B/n".
  static Images version(const std::string& text) { return {{"in", text}, {"out", text}}; }
  // This hides the function of the base class that takes a path, so calls with a path must be
  // written as BlobsTest::externalFiles(...).
  std::size_t externalFiles() const { return BlobsTest::externalFiles(path("a.design")).size(); }
  // The user renames the document with its folder, and back later. Meanwhile there is another folder of that name.
  void saveUnderAnotherName() {
    for (const std::string ending : {".design", ".Blobs"}) fs::rename(path("a" + ending), path("b" + ending));
    // The package, now b.design, was saved when its folder was a.Blobs. The empty folder of that
    // name is a decoy: a save that looks for the old files there finds nothing.
    fs::create_directory(path("a.Blobs"));
    Document* const document = open(path("b.design"));
    // Nothing has changed in the document, so it is marked to make the save write the package anew
    // under the other name.
    document->asset(0u)->markDirty(/*newRevision*/ true);
    Status status;
    EXPECT_TRUE(document->save(status) && document->close());
    // The decoy must go before the renaming, because a folder cannot be renamed to a name that a
    // filled folder has.
    fs::remove_all(path("a.Blobs"));
    for (const std::string ending : {".design", ".Blobs"}) fs::rename(path("b" + ending), path("a" + ending));
  }

  void killAtEachCall();
  [[noreturn]] void saveNextVersion(int call);
  [[noreturn]] void endInTheRestAfterACleanUp();

  void makePairs();
  void changePairs(unsigned seed);
  void checkPairs();
  void compete(unsigned seed);
};

// Saves the next version in another process, which is killed at that call that changes a file. With 0 it is not killed.
void ExternalFilesTest::saveNextVersion(int call) {
  addNote(createDocument()->asset(0u), "n", "", /*external*/ false);  // makes the serializer known
  // Only the first child finds no document and makes version 0. Later ones take up what the child
  // before them has left, whether that was killed or not.
  Document* const document = fs::exists(path("a.design")) ? open(path("a.design")) : createVersion("0");
  const Images found = document ? contents(document) : Images();
  // The killed save may have left the old version or the new one, but not a mixture. Comparing
  // with the version made from the inner text demands that the outer one is equal. Exit code 1
  // reports a document that doesn't open or is mixed.
  if (found.size() != 2 || found != version(found.at("in"))) std::_Exit(1);
  // The texts count the versions: after "0" comes "1". So each save has to store a new text.
  change(document, std::to_string(std::stoi(found.at("in")) + 1));
  // It is created after the document was opened and changed, so the count of calls begins with the
  // save. It still exists during the close below, whose calls count too.
  const FailingCall failing(call, /*kills*/ true);
  Status status;
  const bool isSaved = document->save(status);
  // _Exit runs no destructors of static objects and no exit handlers, which belong to the process
  // that was forked. Code 2 means that the save or the close failed without a kill.
  std::_Exit(isSaved && document->close() ? 0 : 2);
}

// This process must have no threads yet: a fork would lose them.
void ExternalFilesTest::killAtEachCall() {
  // Runs one save in a child and tells whether a signal ended it. If the child ends by itself with
  // an error, its code becomes the code of this process, so that the death test shows which check
  // failed.
  const auto isKilled = [this](int call) {
    const pid_t child = ::fork();
    // The child doesn't come back from this call, so the code below runs only in the parent.
    if (child == 0) saveNextVersion(call);
    int end = 0;
    ::waitpid(child, &end, 0);
    if (WIFEXITED(end) && WEXITSTATUS(end) != 0) std::_Exit(WEXITSTATUS(end));
    return WIFSIGNALED(end);
  };
  int call = 1;
  // The loop ends at the first call number that the save and the close don't reach, since that
  // child ends normally. Up to there each number gets its own killed child.
  while (isKilled(call)) {
    ++call;
    // After each kill an undisturbed save must succeed on what was left, and must bring the folder
    // back to one external file. Version numbers therefore go on rising during the loop.
    if (isKilled(0) || externalFiles() != 1u || m_folder.files() != 2)
      std::_Exit(3);  // the files that the killed process has left are deleted now
  }
  // If calls 1 to 8 were killed, call is at least 9 here. A smaller number means that hardly any
  // calls were caught and the test has proved little, which gives code 4.
  std::_Exit(call > 8 ? 0 : 4);
}

TEST_F(ExternalFilesTest, KilledAtEachStageOfASave) {
  // In this style the test program is started again for the death test, so threads of earlier
  // tests don't exist in the process that forks.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(killAtEachCall(), testing::ExitedWithCode(0), "");
}

// Three processes at a time open, change and save one document, and are killed at any moment. The document holds pairs
// of notes, one inside the package and one beside it, which always get the same text.
constexpr int pairs = 8;

// Ends the process instead of recording a test failure, because it runs in forked children, of
// which the parent sees only the exit code.
void require(bool condition, const std::string& what) {
  if (condition) return;
  std::cerr << what << std::endl;
  std::_Exit(1);
}

// The pairs are compared each for itself, not with one another, since every pair gets a random
// text of its own. For example, in3 and out3 may both be "17" while in4 and out4 are still "0".
void requireWholePairs(const ExternalFilesTest::Images& notes) {
  for (int i = 0; i < pairs; ++i) {
    const auto in = notes.find("in" + std::to_string(i)), out = notes.find("out" + std::to_string(i));
    // This must come first: the next line reads through both iterators, which is not allowed at
    // the end of the map.
    require(in != notes.end() && out != notes.end(), "A note is missing");
    require(in->second == out->second, in->second + " inside, and outside " + out->second);
  }
}

void ExternalFilesTest::makePairs() {
  Document* const document = createDocument();
  // This makes 16 notes in one asset, in0 to in7 inside the package and out0 to out7 beside it.
  // checkPairs() relies on the 8 external ones when it counts files.
  for (int i = 0; i < pairs; ++i)
    for (const std::string kind : {"in", "out"})
      addNote(document->asset(0u), kind + std::to_string(i), "0", /*external*/ kind == "out");
  document->path(path("a.design"));
  save(document);
  document->close();
}

void ExternalFilesTest::changePairs(unsigned seed) {
  // The seed fixes which pairs change and to what text. The moments at which the processes meet
  // still differ from run to run.
  std::mt19937 random(seed);
  for (int time = 0; time < 5; ++time) {
    Document* const document = open(path("a.design"));
    require(document, "The document doesn't open");
    for (int saves = 0; saves < 3; ++saves) {
      // The check is repeated before each save, so it also covers the state of the open document
      // after a save that failed or met another version.
      requireWholePairs(contents(document));
      for (int i = 0; i < pairs; ++i) {
        // About one pair in four changes. The others keep their files, which the next package has
        // to name again, even though other processes may be cleaning up the same folder.
        if (random() % 4 != 0) continue;
        // The text is drawn once before the inner loop, so both notes of the pair get the same
        // one.
        const std::string text = std::to_string(random());
        for (const std::string kind : {"in", "out"}) note(document, kind + std::to_string(i))->text(text);
      }
      document->asset(0u)->markDirty(/*newRevision*/ true);
      Status status;
      document->save(status);  // the save may fail, but then it must say so
    }
    require(document->close(), "The document doesn't close");
  }
}

void ExternalFilesTest::checkPairs() {
  // The names are collected in a vector first, because the loop deletes files of the folder that
  // it would otherwise still be iterating over.
  for (const fs::path& file : std::vector<fs::path>(fs::directory_iterator(m_folder.path()), {})) {
    if (file.extension() == ".Blobs") continue;
    // A killed process can leave a file with this beginning half written, so its content is not
    // looked at. Every other package must hold whole pairs, also the versions kept under other
    // names.
    if (!file.filename().string().starts_with("a.design.saving-")) requireWholePairs(contents(file.wstring()));
    if (file.filename() != "a.design") fs::remove(file);  // other versions that were kept
  }
  Document* const document = open(path("a.design"));
  // With the other versions gone, their external files have no owner. One more save has to delete
  // these, after which just the 8 files of a.design may be left.
  document->asset(0u)->markDirty(/*newRevision*/ true);
  save(document);
  document->close();
  require(externalFiles() == pairs, "Files without an owner are left: " + std::to_string(externalFiles()));
}

void ExternalFilesTest::compete(unsigned seed) {
  std::mt19937 random(seed);
  // Forks a child for the work and returns its process id to the parent. The child ends in here
  // with 1 if a test expectation failed in it, as the parent wouldn't learn of that otherwise.
  const auto start = [this](const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child != 0) return child;
    addNote(createDocument()->asset(0u), "n", "", /*external*/ false);  // makes the serializer known
    work();
    std::_Exit(HasFailure() ? 1 : 0);
  };
  const auto end = [](pid_t child) {
    int result = 0;
    ::waitpid(child, &result, 0);
    // A child may end with code 0 or by SIGKILL, which compete() itself sends. Any other signal,
    // such as that of a crash, or another code ends the whole run with 1.
    if (WIFEXITED(result) ? WEXITSTATUS(result) != 0 : WTERMSIG(result) != SIGKILL) std::_Exit(1);
  };
  end(start([this] { makePairs(); }));
  std::vector<pid_t> children;
  for (int i = 0; i < 12; ++i) {
    // The number is drawn in the parent when the lambda is made. So each child has its own seed,
    // and all of them follow from the one seed of this round.
    children.push_back(start([this, own = random()] { changePairs(own); }));
    // The first two rounds only start a child. From the third on there are three, of which one is
    // ended, so 10 of the 12 end inside the loop and the last two after it.
    if (children.size() < 3) continue;
    ::usleep(random() % 300'000);
    const auto one = children.begin() + random() % 3;
    // Three times out of four the chosen child is killed at a random moment within 0.3 seconds;
    // otherwise it may finish. If it has already ended, the signal does no harm, since its id
    // stays taken until end() waits for it.
    if (random() % 4 != 0) ::kill(*one, SIGKILL);
    end(*one);
    children.erase(one);
  }
  for (const pid_t child : children) end(child);
  // The check comes after all the writers have ended, so nobody else touches the folder while it
  // counts the files.
  end(start([this] { checkPairs(); }));
  fs::remove_all(path("a.Blobs"));
  fs::remove(path("a.design"));
}

TEST_F(ExternalFilesTest, ProcessesThatCompeteForADocumentLoseNothing) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [this] {
    for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(2); ++seed) {
      // The seed is printed before the round, so that after a failure the output names the one to
      // repeat.
      std::cerr << "Seed " << seed << std::endl;
      compete(seed);
    }
    std::_Exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST_F(ExternalFilesTest, FailingAtEachStageOfASave) {
  // Each round lets one call later fail, on a new document. The loop ends with the first save in
  // which no call failed, and that save is checked too.
  for (int call = 1, failed = true; failed; ++call) {
    SCOPED_TRACE(call);
    Document* const document = createVersion("old");
    change(document, "new");
    Alerts alerts;
    Status status;
    {
      // The block limits the failure to this one save. The saves, the close and the reading below
      // must work undisturbed.
      const FailingCall failing(call);
      document->save(status, nullptr);
      failed = failing.hasFailed();
    }
    // The open document may show the new version even when the save reports an error. In rounds
    // with an odd number it is then saved again; in the others it is closed at once, so both ways
    // on are tried.
    const bool isStored = contents(document) == version("new"), savesAgain = isStored && call % 2;
    if (savesAgain) save(document);
    ASSERT_TRUE(document->close());
    // What counts is what the save reported, not whether a call failed: after an error the old
    // version must be on the disk, otherwise the new one. A failed call that the save coped with
    // therefore expects "new".
    EXPECT_EQ(contents(path("a.design")), version(status.isError() && !savesAgain ? "old" : "new"));
    // Whichever version is left, the external file of the other must be gone after the close.
    EXPECT_EQ(externalFiles(), 1u);
    EXPECT_EQ(m_folder.files(), 2);
    for (const char* name : {"a.Blobs", "a.design"}) fs::remove_all(path(name));
  }
}

// Calls a function in the last event of each save.
class InSave : DocumentEventSite {
public:
  // The action is stored before the subscription, so an event finds it ready. The source gets a
  // pointer to this object, hence the destructor has to take it back.
  explicit InSave(std::function<void()> action) : m_action(std::move(action)) {
    DocumentEventSource::get()->subscribe(this);
  }
  ~InSave() override { DocumentEventSource::get()->unsubscribe(this); }

private:
  // An exception of the action goes on from here into the save, which the next test uses to make a
  // save fail.
  void documentLinksPresaved(DocumentEvent*) override { m_action(); }
  const std::function<void()> m_action;
};

TEST_F(ExternalFilesTest, FailingAtEachStageOfASaveAfterAnUndoOrAFailure) {
  // Leaves a document whose last stored package lacks the note "out", while the document in memory
  // has it again. The next save must bring it back with its file.
  const auto undo = [this] {
    Document* const document = createVersion("text");
    Asset* const asset = document->asset(0u);
    TransactionUtil::Transactor transaction(asset, "");
    design(asset)->removeRoot("out");
    asset->markDirty(/*newRevision*/ true);
    transaction.commit();
    save(document);
    // The save has come between the commit and this undo, so the note returns after a package
    // without it was written.
    document->transactionMgr()->undo(nullptr);
    return document;
  };
  // Leaves a document whose first save failed in its last event. No earlier version is on the
  // disk, and files with the text "lost" must not turn up later.
  const auto failure = [this] {
    // The receiver lives until the lambda returns, so only the save in here fails by it and not
    // those in the loop below.
    const InSave receiver([] { throw std::runtime_error("no"); });
    Document* const document = createDocument();
    addNote(document->asset(0u), "in", "lost", /*external*/ false);
    addNote(document->asset(0u), "out", "lost", /*external*/ true);
    document->path(path("a.design"));
    Status status;
    EXPECT_FALSE(document->save(status));
    change(document, "text");
    return document;
  };
  for (const std::function<Document*()>& prepare : {std::function<Document*()>(undo), {failure}})
    for (int call = 1, failed = true; failed; ++call) {
      SCOPED_TRACE(call);
      Alerts alerts;
      Document* const document = prepare();
      Status status;
      {
        const FailingCall failing(call);
        document->save(status, nullptr);
        failed = failing.hasFailed();
      }
      // A failure is allowed at any call, but the next save, now without one, must put everything
      // right. So the expected result is the same for every call.
      if (status.isError()) save(document);
      ASSERT_TRUE(document->close());
      EXPECT_EQ(contents(path("a.design")), version("text"));
      for (const char* name : {"a.Blobs", "a.design"}) fs::remove_all(path(name));
    }
}

// The user makes the copies with the library, or with a program that copies files without heeding the lock.
TEST_F(ExternalFilesTest, TwoProcessesKeepTheirVersionsApart) {
  // The arguments are prefixes of the path: "" is the folder of the test itself and "first/" a
  // folder in it. The old files are removed first, as fs::copy reports an error if the target file
  // exists.
  const auto copyState = [this](const std::string& from, const std::string& to) {
    fs::create_directories(path(to));
    for (const char* name : {"a.Blobs", "a.design"}) {
      fs::remove_all(path(to + name));
      fs::copy(path(from + name), path(to + name), fs::copy_options::recursive);
    }
  };
  for (const bool isCopied : {false, true}) {
    SCOPED_TRACE(isCopied);
    Document* document = createVersion("first");
    if (isCopied) {
      // The order builds an open document that holds "first" over a disk that holds "second". Both
      // states are put aside, the first is put back and opened, and then the second is copied over
      // it without the document being told.
      copyState("", "first/");
      change(document, "second");
      save(document);
      ASSERT_TRUE(document->close());
      copyState("", "second/");
      copyState("first/", "");
      document = open(path("a.design"));
      copyState("second/", "");
    } else {
      saveElsewhere(path("a.design"), "second");
    }
    // The document must go on showing its own version, although the package at its path is now the
    // other one.
    EXPECT_EQ(contents(document), version("first"));
    addNote(document->asset(0u), "more", "more", /*external*/ true);
    Status status;
    EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
    // The save doesn't overwrite the version that it didn't know. It keeps that under another
    // name, where its external file must still be found.
    EXPECT_EQ(contents(path("a (other version 1).design")), version("second"));
    fs::remove(path("a (other version 1).design"));  // the files of this version go with the next save
    change(document, "third");
    save(document);
    ASSERT_TRUE(document->close());
    EXPECT_EQ(contents(path("a.design")), (Images{{"in", "third"}, {"more", "more"}, {"out", "third"}}));
    // The document needs two files, those of "out" and "more". When the states were copied by
    // hand, one more file stays.
    EXPECT_EQ(externalFiles(), isCopied ? 3u : 2u) << "Nothing goes that others have put there.";
    for (const char* name : {"a.Blobs", "a.design"}) fs::remove_all(path(name));
  }
}

// An undo or a deletion sets an asset aside. The asset may come back with its files, even if the document was saved
// meanwhile. If it doesn't, the files are deleted when the document closes.
TEST_F(ExternalFilesTest, AssetsThatAreSetAsideKeepTheirFilesUntilTheClose) {
  // The three flags give eight cases. They cover whether a package has named the file of B before
  // B is set aside, whether B goes by a deletion or by undoing the copy, and whether it returns.
  for (const bool isSavedBefore : {false, true})
    for (const bool isDeleted : {false, true})
      for (const bool comesBack : {false, true}) {
        SCOPED_TRACE(std::to_string(isSavedBefore) + std::to_string(isDeleted) + std::to_string(comesBack));
        Document* const source = createDocument();
        Asset* const copied = createAsset(source, L"B");
        addNote(copied, "n", "text", /*external*/ true);
        source->path(path("source.design"));
        save(source);
        Document* const document = createVersion("first");
        Status status;
        TransactionMgr* const mgr = document->transactionMgr();
        // The copy is a transaction of its own, so that undoing it takes away just the asset B.
        mgr->start(L"Copy");
        DocumentMgr::get()->copyAssetsToDocument({copied}, document, status, false, false, false, nullptr);
        mgr->commit();
        ASSERT_EQ(document->allAssets(), 2u) << ToHString(status.toString());
        if (isSavedBefore) save(document);
        if (isDeleted) {
          mgr->start(L"Delete");
          document->allAsset(1u)->markForDelete(status);
          mgr->commit();
        } else {
          mgr->undo(nullptr);
        }
        // Two saves follow while B is set aside. Their packages don't name its file, yet neither
        // clean-up may delete it.
        for (const char* text : {"second", "third"}) {
          change(document, text);
          save(document);
        }
        if (comesBack) {
          // B returns the opposite way to how it went: a deletion is undone, an undone copy is
          // done again.
          isDeleted ? mgr->undo(nullptr) : mgr->redo(nullptr);
          ASSERT_EQ(document->allAssets(), 2u);
          document->allAsset(1u)->markDirty(/*newRevision*/ true);
          save(document);
        }
        ASSERT_TRUE(document->close() && source->close());
        Images expected = version("third");
        if (comesBack) expected["B/n"] = "text";
        EXPECT_EQ(contents(path("a.design")), expected);
        // One file belongs to "out". The second one, of B, may be there only if B came back;
        // otherwise the close must have deleted it.
        EXPECT_EQ(externalFiles(), comesBack ? 2u : 1u);
        for (const fs::path& file : std::vector<fs::path>(fs::directory_iterator(m_folder.path()), {}))
          fs::remove_all(file);
      }
}

// Nobody has looked at the deleted asset B before. Then these steps follow: C is loaded, which refers to B (c); the
// document is saved (s), or saved elsewhere (S); the deletion is undone (u).
TEST_F(ExternalFilesTest, ADeletedAssetIsReadFromWhereItWasStored) {
  using std::string;
  // In "cus", for example, C is loaded, the deletion undone and the document saved, so B/n is
  // expected again. In "scs" nothing is undone and B stays away. The flag chooses the form in
  // which the first save writes the document.
  for (const auto& [steps, isBinary] :
       {std::pair<string, bool>("cus", true), {"scs", false}, {"sus", true}, {"Sus", false}}) {
    SCOPED_TRACE(steps);
    Document* document = createVersion("text");
    Asset *const deleted = createAsset(document, L"B"), *const other = createAsset(document, L"C");
    addNote(deleted, "n", "text", /*external*/ true);
    EXPECT_TRUE(other->addAssetRef(deleted, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative));
    other->markDirty(/*newRevision*/ true);
    {
      // The switch is in a block of its own so that it holds for this save only.
      const BinaryPersistenceSwitch form(isBinary);
      save(document);
    }
    ASSERT_TRUE(document->close());
    // The document is opened without initializing it, and only the first asset is loaded next. So
    // B is still unread when it is deleted.
    document = open(path("a.design"), /*initialize*/ false);
    Status status;
    document->asset(0u)->fullyInitializeIfNeeded(status);
    document->transactionMgr()->start(L"Delete");
    document->asset(L"B")->markForDelete(status);
    document->markDirty(/*newVersion*/ true);
    document->transactionMgr()->commit();
    ExternalFiles& files = document->impl()->externalFiles();
    for (const char step : steps) {
      if (step == 'c') document->asset(L"C")->fullyInitializeIfNeeded(status);
      if (step == 's') document->save(status);
      // After this the document lies at b.design, while B was stored only beside a.design. When
      // "Sus" undoes the deletion, B must still be read from the old place.
      if (step == 'S') document->saveAs(path("b.design"), status);
      // Each step starts after the clean-up of the one before, so a file that it wrongly deletes
      // is missed here and not just by chance.
      files.waitForCleanUp();
      if (step != 'u') continue;
      document->transactionMgr()->undo();
      // The count is taken after the undo and compared after a further clean-up. If it falls, the
      // clean-up still took the files of the returned asset for unneeded ones.
      const std::size_t before = BlobsTest::externalFiles(document->path()).size();
      files.setAside({}, document->path());  // a save begins like this; an earlier clean-up may still be under way
      ExternalFiles::cleanUp({{&files, document->path()}});
      EXPECT_EQ(BlobsTest::externalFiles(document->path()).size(), before);
    }
    EXPECT_FALSE(status.isError()) << ToHString(status.toString());
    // The path is read before the close and not fixed as a.design, because the step S has changed
    // it.
    const std::wstring file = document->path();
    ASSERT_TRUE(document->close());
    Images expected = version("text");
    if (steps.find('u') != steps.npos) expected["B/n"] = "text";
    EXPECT_EQ(contents(file), expected);
    for (const fs::path& one : std::vector<fs::path>(fs::directory_iterator(m_folder.path()), {})) fs::remove_all(one);
  }
}

TEST_F(ExternalFilesTest, ANameMayBeginWithWhiteSpace) {
  for (const std::string name : {" b.design", "\tb.design"}) {
    Document* const document = createVersion("first");
    Status status;
    // contents() below reads exactly this name, so a save that dropped the leading blank or tab
    // would be noticed.
    document->saveAs(path(name), status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    ASSERT_TRUE(document->close());
    EXPECT_EQ(contents(path(name)), version("first"));
  }
}

TEST_F(ExternalFilesTest, AnAssetMayHaveALongName) {
  Document* const document = createVersion("first");
  Status status;
  // Common file systems on Linux allow 255 bytes for a file name. A name of 210 characters leaves
  // 45 for whatever else would be put into one.
  document->asset(0u)->rename(status, std::wstring(210, L'x'));
  addNote(document->asset(0u), "more", "more", /*external*/ true);
  change(document, "second");
  save(document);
  EXPECT_EQ(contents(document), (Images{{"in", "second"}, {"more", "more"}, {"out", "second"}}));
}

// Others have put something in the place of a file that the document doesn't need any more.
TEST_F(ExternalFilesTest, OnlyFilesOfTheLibraryGo) {
  Document* const document = createVersion("first");
  const fs::path file = BlobsTest::externalFiles(path("a.design")).front();
  // This overwrites the file that the first version uses, under the same name. The next save gives
  // that name up, but must see that the content is no longer what the library wrote.
  std::ofstream(file) << "a drawing";
  writeFile("a.Blobs/mine", "another");
  change(document, "second");
  save(document);
  ASSERT_TRUE(document->close());
  EXPECT_EQ(readFile(file.wstring()) + readFile(path("a.Blobs/mine")), "a drawinganother");
  // The three are the overwritten file, the file "mine" and the one of the second version.
  EXPECT_EQ(externalFiles(), 3u);
}

// The package doesn't tell whose a file is. The application tells it when it saves the part again. A file that is no
// longer used before that stays.
TEST_F(ExternalFilesTest, AFileOfTheApplicationsOwnGoesAlsoInALaterSession) {
  for (const bool wasUndone : {false, true}) {
    ASSERT_TRUE(createVersion("first")->close());
    Document* const document = open(path("a.design"));
    // With the flag, the document stops using the file of the earlier session before it has saved
    // that part again, and the undo then brings the note back.
    if (wasUndone) {
      setImage(document->asset(0u), "out", L"");
      save(document);
      document->transactionMgr()->undo(nullptr);
    }
    change(document, "second");
    save(document);
    setImage(document->asset(0u), "out", L"");
    save(document);
    ASSERT_TRUE(document->close());
    // Without the undo, saving "second" makes the owner of the first file known, so in the end
    // both files go. With it, the first file was given up too early and stays, which leaves one.
    EXPECT_EQ(externalFiles(), wasUndone ? 1u : 0u);
    for (const char* name : {"a.Blobs", "a.design"}) fs::remove_all(path(name));
  }
}

// The clean-up after a save runs beside the application, and takes a while when the folder has many packages.
TEST_F(ExternalFilesTest, ACleanUpSparesWhatTheDocumentNeedsWhenAnotherProcessReplacesItsFile) {
  Document* const document = createVersion("first");
  // Every package in the folder may name files beside it, so the clean-up has to look at the
  // copies as well. They make it last long enough for the next save elsewhere to fall into it.
  for (int i = 0; i < 300; ++i) fs::copy(path("a.design"), path("copy" + std::to_string(i) + ".design"));
  change(document, "second");
  Status status;
  EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
  saveElsewhere(path("a.design"), "other");
  document->impl()->externalFiles().waitForCleanUp();
  // The package at the path is now that of the other version, so it can't be what keeps the files
  // of "second". They must be spared because this open document needs them.
  EXPECT_EQ(contents(document), version("second"));
}

// When the folder has many packages, a close leaves the clean-up to a background thread. Each round makes it read a
// large package first, so that the rename happens after it has listed the folder and before it reads the last files.
TEST_F(ExternalFilesTest, APackageThatIsRenamedDuringACleanUpKeepsItsFiles) {
  const ExternalRecord record(path("part.design"), L"asset", L"file", L"");
  Status status;
  // The large package has 3000 parts and doesn't name the file. The small one, first called "0",
  // is the one that does.
  const auto large = ZipPackage::create(path("large"), status), naming = ZipPackage::create(path("0"), status);
  for (int i = 0; i < 3000; ++i) large->getRoot()->createPart(std::to_wstring(i), 0, 0)->write(i);
  record.write(*naming->getRoot(), L"file" + BlobPart::externalSuffix());
  ASSERT_TRUE(large->save(status) && naming->save(status));
  const std::map<std::wstring, PackagesBeside::Places> wanted{{path("large"), {record.relativePlace()}}};
  for (int i = 0; i < 10; ++i) {
    fs::copy_file(path("large"), path("large" + std::to_string(i)));
    // In round 0 the thread renames "0" to "1", in round 9 "9" to "10". The scan in this thread
    // runs meanwhile, and may have listed a name that no longer exists when it comes to read it.
    std::thread user([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      fs::rename(path(std::to_string(i)), path(std::to_string(i + 1)));
    });
    const auto named = PackagesBeside::at(path("large"))->whichAreNamed(wanted);
    // The thread refers to the loop variable and must have finished renaming before the next round
    // begins.
    user.join();
    // An empty answer passes as well. What may not happen is an answer that leaves out the place
    // which the renamed package names.
    EXPECT_TRUE(named.empty() || named.begin()->second.ofOthers.contains(record.relativePlace()));
  }
}

TEST_F(ExternalFilesTest, FilesBesideManyPackagesGoAfterTheClose) {
  for (int i = 0; i < 600; ++i) writeFile("drawing" + std::to_string(i), "");
  // The old document's file has a mark.
  const std::map<std::string, std::size_t> expectedFiles{{"a", 1}, {"b", 1}, {"copied", 3}};
  // For "a" and "b" only the file of "second" may be left. For "copied" the number is 3: the new
  // file, the old one that copy.design still names, and the mark of the old one.
  for (const auto& [name, count] : expectedFiles) {
    Document* const document = createDocument();
    addNote(document->asset(0u), "n", "first", /*external*/ true);
    document->path(path(name + ".design"));
    save(document);
    if (count == 3) fs::copy(path(name + ".design"), path("copy.design"));
    note(document, "n")->text("second");
    document->asset(0u)->markDirty(/*newRevision*/ true);
    Status status;
    EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
    ASSERT_TRUE(document->close());
  }
  for (const auto& [name, count] : expectedFiles) {
    const std::wstring document = path(name + ".design");
    // The clean-up goes on after the close, so the count is polled, for at least 10 seconds (1000
    // times 10 ms) before the test gives up.
    for (int wait = 0; wait < 1000 && BlobsTest::externalFiles(document).size() != count; ++wait)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(BlobsTest::externalFiles(document).size(), count) << name;
    EXPECT_EQ(contents(document), (Images{{"n", "second"}}));
  }
  EXPECT_EQ(contents(path("copy.design")), (Images{{"n", "first"}}));
}

TEST_F(ExternalFilesTest, AFileThatAFailedSaveHasLeftGoesWithTheNextSave) {
  const WindowsShare share;  // on a share it is harder to have the folder alone
  const std::wstring base = path("a.design");
  Document* const document = createVersion("first");
  ExternalFiles& files = document->impl()->externalFiles();
  // Puts a file into the folder without any package that names it, which is the state after a save
  // that failed between the two steps.
  EXPECT_TRUE(files.store(writeFile("note", "lost"), files.reserve({base, L"A", L"1.note", L""}, base), base));
  document->asset(0u)->markDirty(/*newRevision*/ true);
  save(document);
  EXPECT_EQ(externalFiles(), 1u);
}

TEST_F(ExternalFilesTest, AMissingFileIsToldOfUntilItsBlobIsStoredAgain) {
  ASSERT_TRUE(createVersion("first")->close());
  fs::remove_all(path("a.Blobs"));
  Document* const document = open(path("a.design"));
  document->asset(0u)->markDirty(/*newRevision*/ true);
  Status status;
  // The save succeeds although the file of "out" is gone, but its status has to name the folder
  // where it was looked for.
  EXPECT_TRUE(document->save(status));
  EXPECT_NE(status.toString().find(path("a.Blobs")), std::wstring::npos);
  // New texts are stored in new files, so from here on the document is whole again and no longer
  // depends on the deleted folder.
  for (const char* text : {"second", "third"}) {
    change(document, text);
    save(document);
    EXPECT_EQ(contents(document), version(text));
  }
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("a.design")), version("third"));
}

// After the rename, the packages still name files in the folder of the former name.
TEST_F(ExternalFilesTest, AVersionThatWasRenamedWithItsFolderNeverShowsALaterImage) {
  Document* const document = createVersion("monday");
  for (const std::string next : {"tuesday", "wednesday"}) {
    // The text is read before the renaming and serves as the new name, so each package is called
    // after the version that it must show.
    const std::string former = contents(document).at("out");
    for (const std::string ending : {".design", ".Blobs"}) fs::rename(path("a" + ending), path(former + ending));
    // The document still has the path a.design, so this save makes a new a.Blobs. The renamed
    // package names files in just that folder, and must not find the new image at its old place.
    change(document, next);
    save(document);
  }
  // The inner note is right, as it went along in the package. The outer one is "?", which stands
  // for a file that isn't found; "tuesday" in monday.design would be the error.
  for (const std::string former : {"monday", "tuesday"})
    EXPECT_EQ(contents(path(former + ".design")), (Images{{"in", former}, {"out", "?"}}));
}

// Somebody puts back an earlier version of the document file without the files that belong to it.
TEST_F(ExternalFilesTest, AnEarlierFileAloneNeverShowsALaterImage) {
  Status status;
  // The saves before and after the undo store the note's return, so that a place once given up
  // might be used a second time.
  const auto removeAndUndo = [&](Document* document) {
    setImage(document->asset(0u), "out", L"");
    save(document);
    document->transactionMgr()->undo(nullptr);
    save(document);
  };
  const auto copyOver = [&](Document* document) {
    ASSERT_TRUE(document->close());
    // Only the parameter is set anew here; the caller's pointer still refers to the closed
    // document and isn't used after this. The copy is written over a.design from a document that
    // was not initialized.
    document = open(path("b.design"), /*initialize*/ false);
    document->saveCopyAs(path("a.design"), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  };
  const auto saveOver = [&](Document* document) { document->saveAs(path("a.design"), status); };
  // Each way names the document that is edited and the step that brings the result to a.design.
  // The first two edit a.design itself, the others b.design.
  const std::tuple<std::string, std::string, std::function<void(Document*)>> ways[] = {
      {"plain", "a.design", [](Document*) {}},
      {"undo", "a.design", removeAndUndo},
      {"copy", "b.design", copyOver},
      {"save as", "b.design", saveOver}};
  for (const auto& [way, edited, next] : ways) {
    SCOPED_TRACE(way);
    for (int version = 0; version < 4; ++version) {
      Document* const document = version == 0 ? createVersion("0") : open(path(edited));
      if (version == 0 && edited != "a.design") document->saveAs(path(edited), status);
      change(document, std::to_string(version));
      save(document);
      next(document);
      EXPECT_TRUE(status.isOk()) << status.toString();
      // Some ways leave other documents open than the one opened here, so all are closed before
      // the package is copied.
      DocumentMgr::get()->impl()->closeAll();
      fs::create_directory(path("backup"));
      // Only the package is kept, not the files beside it. Putting it back later thus meets the
      // folder as the last version left it.
      fs::copy(path("a.design"), path("backup/" + std::to_string(version)));
    }
    for (int version = 0; version < 4; ++version) {
      fs::rename(path("backup/" + std::to_string(version)), path("a.design"));
      const std::string shown = contents(path("a.design")).at("out");
      // Version 3 must show its own image, since its files are the current ones. An earlier
      // version may show its own or "?": if version 1 shows "2", the expected value is "1" and the
      // test fails.
      EXPECT_EQ(shown, version == 3 || shown != "?" ? std::to_string(version) : "?");
    }
    for (const char* name : {"a.Blobs", "a.design", "b.Blobs", "b.design"}) fs::remove_all(path(name));
  }
}

TEST_F(ExternalFilesTest, ARenamedDocumentHoldsTheFilesInTheFolderOfItsFormerName) {
  ASSERT_TRUE(createVersion("first")->close());
  fs::rename(path("a.design"), path("b.design"));
  Document* const document = open(path("b.design"));
  // The first save finds the old folder a.Blobs, the second one doesn't. Both must succeed, and
  // afterwards the text of "out" can't come from a.Blobs any more.
  for (const bool isDeleted : {false, true}) {
    if (isDeleted) fs::remove_all(path("a.Blobs"));
    document->asset(0u)->markDirty(/*newRevision*/ true);
    save(document);
  }
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("b.design")), version("first"));
}

// The file is not stored again at the place that the package of the first version names: a copy of that package would
// show the second version.
TEST_F(ExternalFilesTest, AFileThatAReceiverDeletesDuringTheSaveIsStoredAgain) {
  Document* const document = createVersion("first");
  // The name is noted before the save, because afterwards the folder would list the file of the
  // second version.
  const fs::path ofFirst = BlobsTest::externalFiles(path("a.design")).front();
  change(document, "second");
  {
    // The folder disappears in the last event of the save, and with it whatever had been put
    // there. The finished package must still have its file.
    const InSave receiver([this] { fs::remove_all(path("a.Blobs")); });
    save(document);
  }
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("a.design")), version("second"));
  EXPECT_FALSE(fs::exists(ofFirst));
}

TEST_F(ExternalFilesTest, ManyFilesTakeFewDescriptors) {
  rlimit limit;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &limit), 0);
  // dup returns the lowest free number, so all descriptors below it are in use. It is closed at
  // once, as just the number is wanted.
  const int next = ::dup(0);
  ::close(next);
  // This leaves at most 50 descriptors for 200 external files. Holding one open per file would
  // fail. The limit holds for the whole process and is put back at the end.
  const rlimit small{static_cast<rlim_t>(next) + 50, limit.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &small);
  Document* document = createDocument();
  for (int i = 0; i < 200; ++i) addNote(document->asset(0u), std::to_string(i), "text", /*external*/ true);
  document->path(path("a.design"));
  save(document);
  const Images expected = contents(document);
  ASSERT_TRUE(document->close());
  document = open(path("a.design"));
  Status status;
  document->saveCopyAs(path("b.design"), status, false, false);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  // The same text is set again, so one expected result serves for both packages while all 200
  // notes are written to once more.
  for (int i = 0; i < 200; ++i) note(document, std::to_string(i))->text("text");
  document->asset(0u)->markDirty(/*newRevision*/ true);
  save(document);
  ASSERT_TRUE(document->close());
  for (const char* name : {"a.design", "b.design"}) EXPECT_EQ(contents(path(name)), expected);
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

// Ends while the thread rests after its first folder, which takes an hour.
void ExternalFilesTest::endInTheRestAfterACleanUp() {
  AutoSaveController::setDisabledInServiceContext(false);
  AutoSaveController::get();
  for (const char* const name : {"0/a.design", "1/a.design", "0/a.Blobs/A-note%old", "1/a.Blobs/A-note%old"}) {
    fs::create_directories(fs::path(path(name)).parent_path());
    writeFile(name, "");
  }
  CleanUps& cleanUps = CleanUps::get();
  cleanUps.restForWork = 10'000'000;
  // With these values the thread would rest for an hour after the first folder, so a process that
  // waited for it would run into the alarm below.
  cleanUps.longestRest = cleanUps.longestFinish = std::chrono::hours(1);
  // The two documents lie in different folders. When the old file of the first has gone, the
  // thread is at its rest and the second folder is still to be done.
  for (const char* const name : {"0/a.design", "1/a.design"}) cleanUps.start(nullptr, path(name));
  while (fs::exists(path("0/a.Blobs/A-note%old"))) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  ::alarm(60);
  // This has to cut the rest short and still clean the second folder. If it takes longer than the
  // 60 seconds of the alarm, the signal ends the process and the death test fails.
  AutoSaveController::get()->shutdown();
  std::_Exit(fs::exists(path("1/a.Blobs/A-note%old")) ? 1 : 0);
}

TEST_F(ExternalFilesTest, TheEndOfTheProcessDoesNotWaitForTheRestAfterACleanUp) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(endInTheRestAfterACleanUp(), testing::ExitedWithCode(0), "");
}

// Documents whose names differ only in the extension share a folder. A copy of a document made by hand names the files
// of the original.
TEST_F(ExternalFilesTest, NoDocumentTakesTheFilesOfAnother) {
  enum EUsersCopy { eNone, eWhole, eStillBeingMade };
  // "a.other" shares the folder a.Blobs with a.design, while "copy of a.design" has a name of its
  // own. With three kinds of copy and the two values of erases there are 12 cases.
  for (const std::string other : {"a.other", "copy of a.design"})
    for (const EUsersCopy usersCopy : {eNone, eWhole, eStillBeingMade})
      for (const bool erases : {false, true}) {
        SCOPED_TRACE(other + std::to_string(usersCopy) + std::to_string(erases));
        Document* const document = createDocument();
        Asset* const asset = createAsset(document, L"B");
        addNote(asset, "n", "old", /*external*/ true);
        // Without a copy by the user, the document begins as the other file and moves to a.design
        // by saveAs. Otherwise it begins as a.design and the other file is a plain copy of the
        // package.
        document->path(path(usersCopy != eNone ? "a.design" : other));
        save(document);
        Status status;
        if (usersCopy != eNone)
          fs::copy_file(path("a.design"), path(other));
        else
          document->saveAs(path("a.design"), status);
        const std::string whole = readFile(path(other));
        // Half a package stands for a copy that is still being written. Its list of files can't be
        // read during the save, so the save can't know that it needs the old file.
        if (usersCopy == eStillBeingMade) fs::resize_file(path(other), whole.size() / 2);
        StrongRef<Note>(design(asset)->rootEntity("n"))->text("new");
        asset->markDirty(/*newRevision*/ true);
        if (erases) asset->erase(status);
        save(document);
        ASSERT_TRUE(document->close());
        // The copy is completed only after the close, and must then still find the file of "old".
        if (usersCopy == eStillBeingMade) writeFile(other, whole);
        if (usersCopy == eWhole) saveUnderAnotherName();
        EXPECT_EQ(contents(path(other)), (Images{{"B/n", "old"}}));
        // If B was erased, a.design has no images, although the other package still shows the old
        // one.
        EXPECT_EQ(contents(path("a.design")), (erases ? Images() : Images{{"B/n", "new"}}));
        for (const fs::path& file : std::vector<fs::path>(fs::directory_iterator(m_folder.path()), {}))
          fs::remove_all(file);
      }
}

TEST_F(ExternalFilesTest, TheOldFileKeepsItsExternalFilesAfterAFailedSaveAs) {
  Document* const document = createDocument();
  addNote(createAsset(document, L"B"), "n", "text", /*external*/ true);
  document->path(path("a.design"));
  save(document);
  Alerts alerts;
  Status status;
  document->asset(1u)->erase(status);
  // "blocked" is an ordinary file, so no file can be made below it and the saveAs must fail.
  document->saveAs(writeFile("blocked", "") + L"/b.design", status);
  EXPECT_TRUE(status.isError());
  fs::remove(path("blocked"));
  // The obstacle is gone, so this save can succeed. B is erased in the document, but a.design,
  // which was last written before that, must still show it with its file.
  save(document);
  EXPECT_EQ(contents(path("a.design")), (Images{{"B/n", "text"}}));
}

// The user has moved the folder away and put a copy in its place.
TEST_F(ExternalFilesTest, AFolderThatWasReplacedIsHeldAnew) {
  const std::wstring base = path("a.design");
  createVersion("first")->close();
  ExternalFiles files;
  // This reservation makes the object hold the folder a.Blobs before the folder is replaced.
  files.reserve({base, L"A", L"1.note", L""}, base);
  fs::rename(path("a.Blobs"), path("moved"));
  fs::copy(path("moved"), path("a.Blobs"));
  // The copy gets no lock file, so what the object holds belongs to the folder that was moved away
  // and says nothing about the new one.
  fs::remove(path("a.Blobs/.lock"));
  // The second reservation has to notice the exchange and hold the new folder. Otherwise the save
  // elsewhere below could delete the stored file, which no package names yet.
  const ExternalRecord record = files.reserve({base, L"A", L"2.note", L""}, base);
  EXPECT_TRUE(files.store(writeFile("note", "new"), record, base));
  saveElsewhere(base, "other");
  EXPECT_FALSE(record.file(base).empty());
}

TEST_F(ExternalFilesTest, NothingIsLeftWhenTheDocumentComesBackFromAFailedSaveAs) {
  Document* const document = createVersion("first");
  // The target is a folder with something in it, which a package can't replace, so the saveAs must
  // fail.
  fs::create_directories(path("b.design/folder"));
  {
    Alerts alerts;
    Status status;
    document->saveAs(path("b.design"), status);
    EXPECT_TRUE(status.isError());
  }
  // The document is led back to its old path by hand. The save there must succeed, and the folder
  // b.Blobs of the failed attempt must not stay.
  document->path(path("a.design"));
  save(document);
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("a.design")), version("first"));
  EXPECT_EQ(externalFiles(), 1u);
  EXPECT_FALSE(fs::exists(path("b.Blobs")));
}

TEST_F(ExternalFilesTest, ASymbolicLinkLeadsToTheFilesOfTheDocument) {
  const DeletedWorkingFolder isNotAsked;
  Document* document = createVersion("first");
  // This note is not changed later. Its file must therefore be found again through the link and
  // kept by the save.
  addNote(document->asset(0u), "more", "more", /*external*/ true);
  save(document);
  ASSERT_TRUE(document->close());
  fs::create_directory(path("links"));
  fs::create_symlink(path("a.design"), path("links/b.design"));
  document = open(path("links/b.design"));
  change(document, "second");
  save(document);
  const Images expected{{"in", "second"}, {"more", "more"}, {"out", "second"}};
  EXPECT_EQ(contents(document), expected);
  ASSERT_TRUE(document->close());
  // The text is new under the real name as well, so the save wrote to the target of the link and
  // didn't put a file in the link's place.
  EXPECT_EQ(contents(path("a.design")), expected);
  EXPECT_EQ(externalFiles(), 2u);
  document = open(path("a.design"));
  fs::copy(path("a.design"), path("c.design"));
  fs::create_symlink(path("c.design"), path("links/c.design"));
  Status status;
  // Here the link leads to a file that already exists as a copy. The files must end up where
  // c.design itself finds them.
  document->saveCopyAs(path("links/c.design"), status, false, false);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("c.design")), expected);
}

// The folder of the path is a symbolic link, which is changed while the document is open.
TEST_F(ExternalFilesTest, TheFilesGoAlongWhenThePathLeadsElsewhere) {
  for (const std::string way : {"save", "saveAs", "move"}) {
    SCOPED_TRACE(way);
    Status status;
    Document* document = createVersion("first");
    addNote(document->asset(0u), "more", "more", /*external*/ true);
    document->saveAs(path(way + "/old/a.design"), status);
    ASSERT_TRUE(document->close());
    fs::create_directory(path(way + "/new"));
    // The target is relative and counts from the folder of the link, so "current" leads to "old"
    // beside it.
    fs::create_directory_symlink("old", path(way + "/current"));
    // For "move", the new folder already has the package but not the files beside it.
    if (way == "move") fs::copy(path(way + "/old/a.design"), path(way + "/new"));
    document = open(path(way + (way == "move" ? "/old" : "/current") + "/a.design"));
    EXPECT_TRUE(document->path(path(way + "/current/a.design")));
    fs::remove(path(way + "/current"));
    fs::create_directory_symlink("new", path(way + "/current"));
    // The link leads to the new folder by now, but the document must still read the images of the
    // version that it was opened with.
    const Images before = contents(document);
    change(document, "second");
    way == "saveAs" ? document->saveAs(document->path(), status) : save(document);
    EXPECT_TRUE(status.isOk()) << status.toString();
    ASSERT_TRUE(document->close());
    EXPECT_EQ(before, (Images{{"in", "first"}, {"more", "more"}, {"out", "first"}}));
    // The old folder must be left as it was. The new one needs the changed file and also that of
    // "more", which this save didn't change and had to bring along.
    EXPECT_EQ(contents(path(way + "/old/a.design")), before);
    EXPECT_EQ(contents(path(way + "/new/a.design")), (Images{{"in", "second"}, {"more", "more"}, {"out", "second"}}));
  }
}
}
}
