// The files beside a package: each package on the disk has those that it was saved with, whatever happens.
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/FailingCall.h"

#include <sys/wait.h>

namespace Qv {
namespace {
namespace fs = std::filesystem;

class ExternalFilesTest : public BlobsTest {
protected:
  // One note inside the package and one beside it, with the same text in each version.
  Document* createVersion(const std::string& text) {
    Document* const document = createDocument();
    addNote(document->asset(0u), "in", text, /*external*/ false);
    addNote(document->asset(0u), "out", text, /*external*/ true);
    document->path(path("a.design"));
    save(document);
    return document;
  }
  static void change(const Document* document, const std::string& text) {
    for (const char* name : {"in", "out"}) note(document, name)->text(text);
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  static StrongRef<Note> note(const Document* document, const std::string& name) {
    return StrongRef<Note>(design(document->asset(0u))->rootEntity(name));
  }
  static Images version(const std::string& text) { return {{"in", text}, {"out", text}}; }
  long externalFiles(const std::string& folder = "a.Blobs") const {
    return fs::exists(path(folder)) ? std::distance(fs::directory_iterator(path(folder)), {}) : 0;
  }

  void killAtEachCall();
  [[noreturn]] void saveNextVersion(int call);
};

// In a process of its own, which is killed at that call that changes a file. Number 0 is none.
void ExternalFilesTest::saveNextVersion(int call) {
  addNote(createDocument()->asset(0u), "n", "", /*external*/ false);  // Makes the serializer known.
  Document* const document = fs::exists(path("a.design")) ? open(path("a.design")) : createVersion("0");
  const Images found = document ? contents(document) : Images();
  if (found.size() != 2 || found != version(found.at("in"))) std::_Exit(1);
  change(document, std::to_string(std::stoi(found.at("in")) + 1));
  const FailingCall failing(call, /*kills*/ true);
  Status status;
  std::_Exit(document->save(status) ? 0 : 2);
}

// This process must have no threads yet: a fork would lose them.
void ExternalFilesTest::killAtEachCall() {
  const auto isKilled = [this](int call) {
    const pid_t child = ::fork();
    if (child == 0) saveNextVersion(call);
    int end = 0;
    ::waitpid(child, &end, 0);
    if (WIFEXITED(end) && WEXITSTATUS(end) != 0) std::_Exit(WEXITSTATUS(end));
    return WIFSIGNALED(end);
  };
  int call = 1;
  while (isKilled(call)) {
    ++call;
    if (isKilled(0) || externalFiles() != 1 || m_folder.files() != 2)
      std::_Exit(3);  // what the killed one left is gone
  }
  std::_Exit(call > 8 ? 0 : 4);
}

TEST_F(ExternalFilesTest, KilledAtEachStageOfASave) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(killAtEachCall(), testing::ExitedWithCode(0), "");
}

TEST_F(ExternalFilesTest, FailingAtEachStageOfASave) {
  for (int call = 1, failed = true; failed; ++call) {
    SCOPED_TRACE(call);
    Document* const document = createVersion("old");
    change(document, "new");
    Alerts alerts;
    Status status;
    {
      const FailingCall failing(call);
      document->save(status, nullptr);
      failed = failing.hasFailed();
    }
    const bool isStored = contents(document) == version("new"), savesAgain = isStored && call % 2;
    if (savesAgain) save(document);
    ASSERT_TRUE(document->close());
    EXPECT_EQ(contents(path("a.design")), version(status.isError() && !savesAgain ? "old" : "new"));
    EXPECT_EQ(externalFiles(), 1);
    EXPECT_EQ(m_folder.files(), 2);
    for (const char* name : {"a.Blobs", "a.design"}) fs::remove_all(path(name));
  }
}

// Another process saves the file, which then has other external files, while the document is open here.
TEST_F(ExternalFilesTest, TwoProcessesKeepTheirVersionsApart) {
  const auto copyState = [this](const std::string& from, const std::string& to) {
    fs::create_directories(path(to));
    for (const char* name : {"a.Blobs", "a.design"}) {
      fs::remove_all(path(to + name));
      fs::copy(path(from + name), path(to + name), fs::copy_options::recursive);
    }
  };
  Document* document = createVersion("first");
  copyState("", "first/");
  change(document, "second");
  save(document);
  ASSERT_TRUE(document->close());
  copyState("", "second/");
  copyState("first/", "");
  document = open(path("a.design"));
  copyState("second/", "");

  EXPECT_EQ(contents(document), version("first"));
  addNote(document->asset(0u), "more", "more", /*external*/ true);
  Status status;
  EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
  ASSERT_TRUE(document->close());
  EXPECT_EQ(contents(path("a.design")), (Images{{"in", "first"}, {"more", "more"}, {"out", "first"}}));
  EXPECT_EQ(contents(path("a (other version 1).design")), version("second"));
}

// Documents whose names differ only in the extension share a folder, and a copy made by hand names the original's.
TEST_F(ExternalFilesTest, NoDocumentTakesTheFilesOfAnother) {
  for (const std::string other : {"a.other", "copy of a.design"})
    for (const bool isCopiedByTheUser : {false, true})
      for (const bool erases : {false, true}) {
        SCOPED_TRACE(other + std::to_string(isCopiedByTheUser) + std::to_string(erases));
        Document* const document = createDocument();
        Asset* const asset = createAsset(document, L"B");
        addNote(asset, "n", "old", /*external*/ true);
        document->path(path(isCopiedByTheUser ? "a.design" : other));
        save(document);
        Status status;
        if (isCopiedByTheUser)
          fs::copy_file(path("a.design"), path(other));
        else
          document->saveAs(path("a.design"), status);
        StrongRef<Note>(design(asset)->rootEntity("n"))->text("new");
        asset->markDirty(/*newRevision*/ true);
        if (erases) asset->erase(status);
        save(document);
        ASSERT_TRUE(document->close());
        EXPECT_EQ(contents(path(other)), (Images{{"B/n", "old"}}));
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
  document->saveAs(writeFile("blocked", "") + L"/b.design", status);
  EXPECT_TRUE(status.isError());
  fs::remove(path("blocked"));
  save(document);
  EXPECT_EQ(contents(path("a.design")), (Images{{"B/n", "text"}}));
}
}
}
