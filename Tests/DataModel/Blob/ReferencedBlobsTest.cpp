// Blobs of a document that is opened from a copy.
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/FailingCall.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace Qv {
namespace {
// The parameter says whether references open from shared copies.
class ReferencedBlobsTest : public BlobsTest, public testing::WithParamInterface<bool> {
protected:
  // The part has one note in its own file and one in an external file, so a test can tell which of
  // the two got lost. Members are initialized before this body runs, so m_copies is already in
  // force here.
  ReferencedBlobsTest() {
    Document* const part = createDocument();
    addNote(part->asset(0u), "in", "inside", /*external*/ false);
    addNote(part->asset(0u), "out", "outside", /*external*/ true);
    part->saveAs(path("part.design"), m_status);
    part->close();
  }
  ~ReferencedBlobsTest() override { m_pMgr->impl()->closeAll(); }  // this must happen before the folder is deleted

  Document* loaded(Document* document) {
    // A null pointer would crash the whole test program at the next line, while an exception fails
    // just this test.
    if (!document) throw std::runtime_error("The document doesn't open");
    document->asset(0u)->fullyInitializeIfNeeded(m_status);
    return document;
  }

  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  // What the part holds until a test saves something else over it; the tests compare with this.
  const Images m_stored{{"in", "inside"}, {"out", "outside"}};
  DocumentMgr* const m_pMgr = DocumentMgr::get();
  Status m_status;
};
INSTANTIATE_TEST_SUITE_P(WithCopies, ReferencedBlobsTest, testing::Bool());

// A class of its own, so that its tests run with shared copies alone: they look into the _XRef_
// folder or renew the copy there.
class SharedCopiesTest : public ReferencedBlobsTest {};
INSTANTIATE_TEST_SUITE_P(WithCopies, SharedCopiesTest, testing::Values(true));

TEST_P(ReferencedBlobsTest, ExternalFilesAreReadThroughAReference) {
  std::filesystem::create_directory(path("links"));
  // The folder of the link has no part.Blobs, so the external note is found only if the link is
  // followed to the real file.
  std::filesystem::create_symlink(path("part.design"), path("links/part.design"));
  for (const std::string name : {"part.design", "links/part.design"}) {
    SCOPED_TRACE(name);
    EXPECT_EQ(contents(loaded(m_pMgr->openForReference(path(name), m_status, nullptr))), m_stored);
    // Without this the next open could return the document that is still open and would read
    // nothing from the disk. It closes top too, which is why the loop creates a new one.
    m_pMgr->impl()->closeAll();
    Document* const top = createDocument();
    top->saveAs(path("top.design"), m_status);
    EXPECT_EQ(contents(loaded(m_pMgr->openForReferenceXA(path(name), top, m_status, nullptr))), m_stored);
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(ReferencedBlobsTest, OpenCopiesKeepTheirExternalFilesWhenTheOriginalChanges) {
  Document* const top = createDocument();
  top->saveAs(path("top.design"), m_status);
  // This one opens before the original changes and the shared one after it, so they must show
  // different versions at the same time.
  Document* const inContext = loaded(m_pMgr->openForReferenceXA(path("part.design"), top, m_status, nullptr));
  saveElsewhere(path("part.design"), "second");
  Document* const shared = loaded(m_pMgr->openForReference(path("part.design"), m_status, nullptr));
  // With the original's external files gone, whatever is still readable has to come from files
  // that the open documents have for themselves.
  std::filesystem::remove_all(path("part.Blobs"));
  EXPECT_EQ(contents(inContext), m_stored);
  // Without shared copies the reference reads the external files of the original, which were just
  // removed, so nothing is expected of it.
  if (GetParam()) {
    EXPECT_EQ(contents(shared), (Images{{"in", "second"}, {"out", "second"}}));
  }

  addNote(inContext->asset(0u), "new", "added", /*external*/ false);
  save(inContext);
  m_pMgr->impl()->closeAll();
  // The original has changed since it was opened in the context, so the saved work goes to a file
  // beside it, together with the external note of the first version.
  EXPECT_EQ(contents(path("part (other version 1).design")),
            (Images{{"in", "inside"}, {"new", "added"}, {"out", "outside"}}));
  if (GetParam()) {  // the files of the outdated copy go when the copy is made anew
    // The new time alone makes the copy count as outdated; the bytes of the original are the same
    // as before.
    std::filesystem::last_write_time(path("part.design"), std::filesystem::file_time_type::clock::now());
    m_pMgr->openForReference(path("part.design"), m_status, nullptr);
    EXPECT_FALSE(std::filesystem::exists(path("_XRef_/part.design.Files")));
  }
}

TEST_P(ReferencedBlobsTest, AnOpenCopyKeepsItsExternalFilesWhenAnotherProcessRenewsIt) {
  Document* const part = loaded(m_pMgr->openForReference(path("part.design"), m_status, nullptr));
  saveElsewhere(path("part.design"), "second");
  boost::system::error_code error;
  if (GetParam()) {
    // The direct call goes past the document manager, as another process would, so the open
    // document isn't told that its file was replaced.
    ASSERT_TRUE(FilesOfCopy::copyDocumentFile(path("part.design"), part->absolutePath(), path("part.design"), error));
  }
  EXPECT_EQ(contents(part), m_stored);
  // The open document still finds the file that an asset would load only now.
  const ExternalRecord record = ExternalRecord::allIn(*part->impl()->zipPackage()->getRoot()).at(0);
  // Reading contents above could be served by what is already loaded. This asks for the path of
  // the external file and reads it from the disk.
  EXPECT_EQ(readFile(record.file(part->impl()->externalFiles().storedBaseOf(record, part))), "outside");
}

TEST_P(ReferencedBlobsTest, AnOpenDocumentTakesItsExternalFilesIntoAContext) {
  Document* const top = createDocument();
  top->saveAs(path("top.design"), m_status);
  Document* const part = loaded(m_pMgr->openForReference(path("part.design"), m_status, nullptr));
  // The part was opened without a context and joins it while it is open. Its external files have
  // to come along, since the renewal below replaces the shared copy that they belonged to.
  m_pMgr->updateRefDocForXA(part, top, /*addToChain*/ true);
  saveElsewhere(path("part.design"), "second");
  ASSERT_NE(m_pMgr->openForReference(path("part.design"), m_status, nullptr), part);  // renews the shared copy
  EXPECT_EQ(contents(part), m_stored);
}

TEST_P(ReferencedBlobsTest, WorkInAContextKeepsItsExternalFilesAndLeavesThoseOfTheOriginal) {
  Document* const top = createDocument();
  top->saveAs(path("top.design"), m_status);
  Document* const part = loaded(m_pMgr->openForReferenceXA(path("part.design"), top, m_status, nullptr));
  EXPECT_EQ(contents(part), m_stored);
  addNote(part->asset(0u), "new", "added", /*external*/ true);
  save(part);
  const Images edited = contents(part);
  ASSERT_TRUE(part->close());
  // Opening in the same context again has to find the saved work there and not start over from the
  // original.
  EXPECT_EQ(contents(loaded(m_pMgr->openForReferenceXA(path("part.design"), top, m_status, nullptr))), edited);
  m_pMgr->impl()->closeAll();
  // The note added in the context must reach neither the original nor its folder of external
  // files.
  EXPECT_EQ(contents(path("part.design")), m_stored);
  EXPECT_EQ(contents(path("part (other version 1).design")),
            (Images{{"in", "inside"}, {"new", "added"}, {"out", "outside"}}));
}

TEST_P(ReferencedBlobsTest, WorkThatOutlivesItsContextTakesItsExternalFilesToItsNextPath) {
  Document* const top = createDocument();
  top->saveAs(path("top.design"), m_status);
  Document* const part = loaded(m_pMgr->openForReferenceXA(path("part.design"), top, m_status, nullptr));
  // The lock keeps the part open when the context closes; otherwise there would be no document
  // left to save under the next path.
  part->addLock(L"window");
  addNote(part->asset(0u), "new", "added", /*external*/ true);
  save(part);
  ASSERT_TRUE(top->close());
  part->saveAs(path("else.design"), m_status);
  EXPECT_TRUE(m_status.isOk()) << m_status.toString();
  part->releaseLock(L"window");
  EXPECT_EQ(contents(path("else.design")), (Images{{"in", "inside"}, {"new", "added"}, {"out", "outside"}}));
  // The folder of the context had to last until the part had taken its files from it. With the
  // lock released, nothing needs it any more.
  EXPECT_FALSE(std::filesystem::exists(path("_XRef_/1")));
}

// A crash of the machine can leave a copy with the right size and time but the wrong bytes.
TEST_P(SharedCopiesTest, ACopyWithADamagedBlobIsMadeAgainForTheNextOpen) {
  // The first pass damages the note inside the copy, the second the entry that leads to the
  // external file. Each pass ends with a whole copy, so the second starts from a good one.
  for (const auto& [blob, ending] : {std::pair("in", ".note"), std::pair("out", ".lnk")}) {
    const std::wstring copy = m_pMgr->openForReference(path("part.design"), m_status, nullptr)->absolutePath();
    m_pMgr->impl()->closeAll();
    const Zip::Reader reader(ToHString(copy));
    const auto entry =
        std::ranges::find_if(reader.entries(), [ending](const auto& one) { return one.name.ends_with(ending); });
    std::fstream file(ToHString(copy), std::ios::in | std::ios::out | std::ios::binary);
    // In a ZIP file an entry starts with a header of 30 bytes and its name, then comes the data.
    // An entry at 100 with a name of 9 characters has its data at 139, provided that it has no
    // extra field.
    const auto head = static_cast<std::streamoff>(entry->offset + 30 + entry->name.size());
    // As many zeros as there were packed bytes keep the size of the file. The flush is needed
    // before the time is set, because a later write would change the time again.
    file.seekp(head) << std::string(entry->packed, '\0') << std::flush;
    std::filesystem::last_write_time(copy, std::filesystem::last_write_time(path("part.design")));
    Images damaged = m_stored;
    damaged[blob] = "?";
    // The first open takes the copy for a current one and shows a question mark for the damaged
    // blob. Having met the damage, it must see to it that the second open gets a new copy.
    for (const Images& expected : {damaged, m_stored}) {
      EXPECT_EQ(contents(loaded(m_pMgr->openForReference(path("part.design"), m_status, nullptr))), expected);
      m_pMgr->impl()->closeAll();
    }
  }
}

// Removes the notes of what the library has made. Copies of an earlier release have none, nor have those of another
// process where files have no room for notes.
void forgetNotes(const std::filesystem::path& folder) {
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    std::string names(4096, '\0');
    // listxattr returns -1 on failure, also if the names need more than 4096 bytes; the entry then
    // counts as one without notes.
    names.resize(static_cast<std::size_t>(std::max<ssize_t>(0, ::listxattr(entry.path().c_str(), names.data(), 4096))));
    std::istringstream list(names);
    // The names come one after the other, each ended by a zero byte, so that byte separates them
    // here.
    for (std::string name; std::getline(list, name, '\0');)
      if (MadeFiles::isNote(name)) ::removexattr(entry.path().c_str(), name.c_str());
  }
}

TEST_P(SharedCopiesTest, FormerVersionsOfACopyGoAlsoWithoutNotes) {
  const std::filesystem::path kept = path("_XRef_/part.design.Files");
  // A pass copies the present version and then saves the next one. The pass for third puts a file
  // into the folder of second, the pass for fourth adds none to that of third. At the end second
  // stays for its extra file, fourth is current, and the first version and third are gone.
  for (const char* const text : {"second", "third", "fourth"}) {
    m_pMgr->openForReference(path("part.design"), m_status, nullptr);
    m_pMgr->impl()->closeAll();
    forgetNotes(path("_XRef_"));
    if (text[0] == 't')
      for (const auto& entry : std::filesystem::directory_iterator(kept))
        std::ofstream(entry.path() / "mine") << "mine";
    saveElsewhere(path("part.design"), text);
  }
  EXPECT_EQ(contents(loaded(m_pMgr->openForReference(path("part.design"), m_status, nullptr))).at("out"), "fourth");
  int versions = 0;
  for (const auto& entry : std::filesystem::directory_iterator(kept)) versions += entry.is_directory();
  EXPECT_EQ(versions, 2) << "the present one and one with a file of the user";
}

TEST_P(SharedCopiesTest, ACopyHasItsExternalFilesWhereverItsRenewalIsKilled) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "After a fork the sanitizer's own locks may stay with a thread that is gone.";
#endif
  const std::wstring original = path("part.design"), copy = path("_XRef_/part.design");
  m_pMgr->openForReference(original, m_status, nullptr);
  m_pMgr->impl()->closeAll();
  int end = SIGKILL;
  // Pass n kills the child at its nth call. Once n exceeds the calls that a renewal makes, the
  // child ends normally with 0 and the loop stops, so the renewal has been interrupted at each of
  // them.
  for (int call = 1; end != 0; ++call) {
    SCOPED_TRACE(call);
    saveElsewhere(original, std::to_string(call));
    const pid_t child = ::fork();
    if (child == 0) {
      const FailingCall failing(call, /*kills*/ true);
      boost::system::error_code error;
      // _Exit skips destructors and exit handlers; the child would otherwise delete the folder
      // that the parent still works in.
      std::_Exit(FilesOfCopy::copyDocumentFile(original, copy, original, error) ? 0 : 1);
    }
    ::waitpid(child, &end, 0);
    // A child killed by SIGKILL has exactly that number as its wait status. An exit code of 1
    // gives 256, so a renewal that fails without being killed stops the test.
    ASSERT_TRUE(end == 0 || end == SIGKILL);
    saveElsewhere(original, "next");  // removes the external files of the version that was copied
    const Images found = contents(loaded(m_pMgr->openForReference(copy, m_status, nullptr)));
    // Both notes have to be of one version: inside goes with outside, and a copy renewed in pass 7
    // has 7 in both. Anything else mixes two versions.
    EXPECT_EQ(found.at("out"), found.at("in") == "inside" ? "outside" : found.at("in"));
    m_pMgr->impl()->closeAll();
  }
}

TEST_P(SharedCopiesTest, WhatAKilledProcessHasSavedInAContextIsRescuedWholeWhereverThatIsKilled) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "After a fork the sanitizer's own locks may stay with a thread that is gone.";
#endif
  const std::wstring left = path("_XRef_/1/part.design"), kept = path("part (other version 1).design");
  std::filesystem::create_directory(path("_XRef_"));
  // The map leads from the name in the context's folder to the original, beside which the work is
  // to be kept.
  const auto rescue = [&] { XRefContext::rescueSavedWork(path("_XRef_"), {{L"part.design", path("part.design")}}); };
  int end = SIGKILL;
  for (int call = 1; end != 0; ++call) {
    SCOPED_TRACE(call);
    std::filesystem::create_directory(path("_XRef_/1"));
    std::filesystem::copy_file(path("part.design"), left);
    std::filesystem::copy(path("part.Blobs"), path("_XRef_/1/part.Blobs"));
    // The notes are made before the work is saved, in the order of a real process, which first
    // makes its copy and then saves into it.
    MadeFiles::noteAll(path("_XRef_/1"));
    saveElsewhere(left, std::to_string(call));
    const pid_t child = ::fork();
    if (child == 0) {
      const FailingCall failing(call, /*kills*/ true);
      rescue();
      std::_Exit(0);
    }
    ::waitpid(child, &end, 0);
    ASSERT_TRUE(end == 0 || end == SIGKILL);
    const auto expectWhole = [&] {
      EXPECT_EQ(contents(kept), (Images{{"in", std::to_string(call)}, {"out", std::to_string(call)}}));
    };
    // A killed rescue may have kept nothing yet, but a file with the final name must already be
    // complete with its external note.
    if (std::filesystem::exists(kept)) expectWhole();
    // The second rescue runs undisturbed and has to finish from whatever state the first one left,
    // also if that had finished.
    rescue();
    expectWhole();
    EXPECT_FALSE(std::filesystem::exists(left));
    // The external files of this copy go with the next context that has this folder.
    std::filesystem::remove_all(path("_XRef_/1"));
    // Without this the next pass would find the name with the number 1 taken, and the kept path
    // would show the work of an earlier pass.
    for (const auto& entry : std::filesystem::directory_iterator(m_folder.path()))
      if (entry.path().string().find("other version") != std::string::npos) std::filesystem::remove_all(entry.path());
  }
}
}
}
