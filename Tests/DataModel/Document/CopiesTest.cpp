// Save as, copies on disk, backups, and copies of assets into a document.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/ImageBlob.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Writing/ComputeCacheSaveContext.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/FailingCall.h"

#include <boost/algorithm/string/replace.hpp>
#include <fstream>
#include <signal.h>
#include <sys/wait.h>
#include <thread>

namespace Qv {
namespace {
namespace fs = std::filesystem;
using EntityTests::Node;

// Fixture for the tests below. A test usually makes documents with createSaved, writes them by one
// route, then reopens the result and compares its images with a map such as m_saved. The files lie
// in the folder of the base class, so two names in path() clash only within a test.
class CopiesTest : public BlobsTest {
protected:
  // Some tests end while the option still asks for XML, and a failed ASSERT can leave a test at
  // any point. Resetting it here lets the next test start with the binary format.
  ~CopiesTest() override { PersistenceOptionGroup::binaryPersistence(true); }

  // Makes and saves a document, with an image in each of two assets.
  Document* createSaved(const std::string& name = "a.design") {
    // A new document already has one asset, which the tests reach as asset(0u). The asset B made
    // below becomes asset(1u), and many tests rely on these indices.
    Document* const document = createDocument();
    setImage(document->asset(0u), "i", writeFile("i.png", "first"));
    // The arguments of randomBytes must stay the same as in m_saved, or comparisons with that map
    // fail.
    setImage(createAsset(document, L"B"), "j", writeFile("j.png", randomBytes(50'000, 1)));
    document->path(path(name));
    save(document);
    return document;
  }
  // The pointer that is passed in must not be used after this call, so callers go on with the
  // result. With initialize false the assets stay unloaded, which lets a test check that writing
  // copes with assets it has to take from the old file.
  Document* reopened(Document* document, bool initialize) {
    // The path has to be read before close() ends the document.
    const std::wstring file = document->path();
    EXPECT_TRUE(document->close());
    return open(file, initialize);
  }

  // The root "from" of the source points at the root "to" of the target.
  static void connect(Asset* source, Asset* target) {
    // A failing ASSERT leaves only connect, not the calling test, which then goes on without the
    // roots.
    ASSERT_TRUE(source->addAssetRef(target, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative));
    // The root "to" is made once and then shared, so several sources can point at one target.
    // Where it exists already, the target isn't marked as changed. Otherwise the target is dirty
    // afterwards, and a test that needs its file to hold the root must save that document too.
    if (!design(target)->rootEntity("to")) {
      design(target)->addRoot(Node::make(design(target)), "to");
      target->markDirty(/*newRevision*/ true);
    }
    // The reference takes two steps: the asset reference above, which links the documents or
    // assets, and this entity, whose child is the root of the target. pointedAt() finds it again
    // by the name "from", so a source should be connected once at a time.
    const StrongRef<Node> from = Node::make(design(source));
    from->child(StrongRef<Node>(design(target)->rootEntity("to")));
    design(source)->addRoot(from, "from");
    source->markDirty(/*newRevision*/ true);
  }
  // Needs a source that connect() has given its root "from" and that is loaded. The result is null
  // when the reference is there but leads to no entity, which is how tests recognise a target that
  // is gone.
  static const Asset* pointedAt(const Asset* source) {
    const Entity* const target = StrongRef<Node>(design(source)->rootEntity("from"))->child().target();
    return target ? target->asset() : nullptr;
  }

  // The list must not be empty, since the type of the new document comes from the document of the
  // first asset. The status is returned instead of checked because several callers expect an
  // error.
  static Status write(const std::vector<Asset*>& assets, const std::wstring& file, bool drop = false,
                      bool omit = false) {
    Status status;
    DocumentMgr::get()->writeToDiskAsANewDocument(assets, assets.front()->document()->documentType(), file, status,
                                                  /*includeHidden*/ false, drop, omit);
    return status;
  }
  // Returns the copies in the order of the assets passed in, so tests compare copies[0] with
  // assets[0]. The list is empty after a failure. A generator lets a test fix the identifiers of
  // the copies.
  static std::vector<Asset*> copy(const std::vector<Asset*>& assets, Document* target, Status& status,
                                  AssetUuidGenerator* generator = nullptr) {
    return DocumentMgr::get()->copyAssetsToDocument(assets, target, status, /*includeHidden*/ false, false, false,
                                                    generator);
  }
  // Backs the document up. Returns a copy of the backup, since the backup itself is deleted when the document closes.
  std::wstring backup(Document* document, bool force = true) const {
    // The two ways differ in what they take: tests use force to get a complete new backup now, and
    // the sweep to see what a regular round makes of unchanged assets.
    const fs::path copy = force ? Backups::force(document) : Backups::sweep(document);
    const fs::path kept = m_folder.path() / "backups";
    fs::create_directory(kept);
    // A backup can have a folder beside it with the same stem and the extension .Blobs, for files
    // kept outside the document. Both are copied under their own names, so the copied file finds
    // its folder. Without external files there is no such folder, hence the check below.
    for (const fs::path& part : {copy, fs::path(copy).replace_extension(".Blobs")}) {
      // An earlier copy of the same name has to go first: fs::copy reports an error for a file
      // that exists, and old external files would mix with the new ones. So a path returned
      // earlier may hold a newer backup after another call.
      fs::remove_all(kept / part.filename());
      if (fs::exists(part)) fs::copy(part, kept / part.filename(), fs::copy_options::recursive);
    }
    return (kept / copy.filename()).wstring();
  }
  // Returns the exit code of the command, which the tests expect to be 0 for success and 1 for
  // failure.
  static int run(const std::wstring& line) {
    return TextCommandMgr::get()->executeCommandWithoutOutput(line, true).code;
  }

  const Backups m_backups;
  Status m_status;
  // What a document from createSaved holds. Images of the first asset are listed by name alone,
  // those of another asset behind its name, as in "B/j".
  const Images m_saved{{"i", "first"}, {"B/j", randomBytes(50'000, 1)}};
};

// Prints the text of the status when the check fails. The argument stands in the expansion twice,
// and the second one is evaluated only on failure.
#define EXPECT_OK(status) EXPECT_TRUE((status).isOk()) << ToHString((status).toString())
}

// First a copy is written from a changed document, then both ways are refused for a file that is
// in use, then the document really moves. The order matters, since the last step gives the
// document a new path and identifier.
TEST_F(CopiesTest, ASaveAsMovesTheDocumentAndACopyLeavesItAlone) {
  Document* const document = createSaved();
  const Document* const other = createSaved("other.design");
  const boost::uuids::uuid identifier = document->identifier();
  // This change is not saved before the copy is made. The copy must contain it, while a.design
  // must not, as the comparison with m_saved shows further down.
  setImage(document->asset(0u), "new", writeFile("new.png", "new"));
  Status status;
  document->saveCopyAs(path("deep/copy.design"), status, false, false);
  EXPECT_OK(status);
  // The document must still count as changed, and the new image must have no part in the
  // document's own package: writing the copy may not pass for saving the original.
  EXPECT_TRUE(document->isDirty(false) && image(document->asset(0u), "new")->partName().empty());
  // The target is refused here because other.design is open. In
  // AFailureAtAnyCallLeavesBothOldFilesAndIsReported the file to replace is closed first, and the
  // same calls succeed.
  for (const bool isCopy : {true, false}) {
    Status refused;
    isCopy ? document->saveCopyAs(other->path(), refused, false, false) : document->saveAs(other->path(), refused);
    EXPECT_TRUE(refused.isError());
    EXPECT_EQ(document->identifier(), identifier);
  }
  document->saveAs(path("b.design"), status);
  EXPECT_OK(status);
  // Looking the document up by its new identifier must give this document alone, so the manager's
  // lookup has to follow the change of identity.
  EXPECT_EQ(DocumentMgr::get()->documents(document->identifier()), std::vector{document});
  EXPECT_TRUE(document->identifier() != identifier && document->isOnDisk() && !document->isDirty(false));
  EXPECT_TRUE(contents(path("deep/copy.design")) == contents(document));
  EXPECT_TRUE(contents(path("a.design")) == m_saved);
  // The same file is opened twice, once for editing and once for references. Both have one
  // identifier, which is why a reference from one to the other is refused.
  const Document *const opened = open(path("deep/copy.design")), *const referenced =
                                                                     DocumentMgr::get()->openForReference(
                                                                         opened->path(), status, nullptr);
  // This would be a reference to itself.
  EXPECT_FALSE(opened->asset(0u)->addAssetRef(referenced->asset(0u), LinkMgmtType::ELinkType::eRequired,
                                              LinkMgmtType::EPathType::eRelative));
  EXPECT_EQ(opened->identifier(), referenced->identifier());
  // Collects one identifier here and one from each of the two rounds below. The expected 3 means
  // that opening the copy again yields a new identifier each time. If the second round got the
  // document of the first, the set would have 2.
  std::set<boost::uuids::uuid> designs{opened->identifier()};  // many designs may begin as this copy
  // This also ends the documents behind opened and referenced, so neither may be used below.
  DocumentMgr::get()->impl()->closeAll();
  for (const char* const name : {"c.design", "d.design"}) {
    Document* const design = open(path("deep/copy.design"));
    designs.insert(design->identifier());
    // Gives the design a path of its own, so it no longer stands for the copy when the next round
    // opens that file.
    EXPECT_TRUE(design->path(path(name)));
  }
  EXPECT_EQ(designs.size(), 3u);
}

// An original, its copy for references and a copy that a user has made all have the same identity.
TEST_F(CopiesTest, ACopiedAssetRefersToTheSameAssetAsItsSource) {
  Document* const library = createDocument();
  Asset* const screw = library->asset(0u);
  // Connecting Hinge to the screw here also gives the screw its root "to", which is saved with the
  // library and found again when the user connects to the part.
  connect(createAsset(library, L"Hinge"), screw);
  library->saveAs(path("library.design"), m_status);
  library->close();
  // A plain copy of the file keeps the identifier, so library.design and other.design can be told
  // apart only by their paths.
  fs::copy_file(path("library.design"), path("other.design"));
  Document* const user = createDocument();
  Asset* const part = DocumentMgr::get()->openForReference(path("library.design"), m_status, {})->asset(0u);
  // connect() looks for the root "to" in the target, so the part has to be loaded first. As the
  // root was saved with the library, the part stays unchanged.
  part->fullyInitializeIfNeeded(m_status);
  connect(user->asset(0u), part);
  user->saveAs(path("user.design"), m_status);
  user->close();

  for (const char* const name : {"library.design", "other.design"}) {
    SCOPED_TRACE(name);
    // The target already links to library.design. When the source is other.design, that link has
    // the right identity but the wrong file, and the copy of Hinge must not settle for it.
    Document *const target = open(path("user.design")), *const source = open(path(name));
    const std::vector<Asset*> copies = copy({source->asset(L"Hinge")}, target, m_status);
    ASSERT_EQ(copies.size(), 1u) << ToHString(m_status.toString());
    // The screw itself isn't copied, so the reference must lead to the screw in the very document
    // the asset came from.
    EXPECT_EQ(pointedAt(copies[0]), source->asset(0u));
    DocumentMgr::get()->impl()->closeAll();
  }

  // The same holds when the target itself is such a copy, and when it comes from the source's file and gives its links
  // the same names.
  fs::copy_file(path("user.design"), path("second.design"));
  for (const char* const name : {"other.design", "second.design"}) {
    SCOPED_TRACE(name);
    Document* const source = open(path("user.design"));
    // Guards the next line, which goes through this pointer.
    ASSERT_TRUE(pointedAt(source->asset(0u)));
    // The library that the source uses moves to another file before the target opens. So the path
    // and the names of links known to the target no longer tell which document the source means.
    pointedAt(source->asset(0u))->document()->saveAs(path(std::string("moved ") + name), m_status);
    Document* const target = open(path(name));
    const std::vector<Asset*> copies = copy({source->asset(0u)}, target, m_status);
    ASSERT_EQ(copies.size(), 1u) << ToHString(m_status.toString());
    EXPECT_EQ(pointedAt(copies[0]), pointedAt(source->asset(0u)));
    DocumentMgr::get()->impl()->closeAll();
  }
}

// The document may even reference a copy of itself that a user has made, and that still has the deleted asset.
TEST_F(CopiesTest, AReferenceToADeletedAssetLeadsIntoNoOtherFile) {
  // Runs once for each format. The second round writes over the files of the first, which is why
  // the copy below needs overwrite_existing.
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    Document* document = createDocument();
    // Two references are set up to assets named Used with a common origin: User points at the one
    // in this document, and asset 0 at the one in the copied file. Only the first is deleted.
    connect(createAsset(document, L"User"), createAsset(document, L"Used"));
    document->saveAs(path("a.design"), m_status);
    fs::copy_file(path("a.design"), path("copy.design"), fs::copy_options::overwrite_existing);
    connect(document->asset(0u), open(path("copy.design"))->asset(L"Used"));
    document->asset(L"Used")->markForDelete(m_status);
    save(document);
    document = reopened(document, /*initialize*/ true);
    EXPECT_OK(m_status);
    // The reference into the copy must survive, and the one to the deleted asset must become null.
    // Falling back on an asset with the same identity in copy.design would make the second check
    // fail.
    EXPECT_EQ(pointedAt(document->asset(0u))->document()->originalPath(), path("copy.design"));
    EXPECT_EQ(pointedAt(document->asset(L"User")), nullptr);
    DocumentMgr::get()->impl()->closeAll();
  }
}

TEST_F(CopiesTest, AFailureAtAnyCallLeavesBothOldFilesAndIsReported) {
  for (const bool isCopy : {true, false}) {
    // Makes the first call fail, then the second, and so on. The loop ends when a run has fewer
    // calls than the number chosen, so that nothing failed. This last round also tests the
    // undisturbed case.
    for (int call = 1, failed = true; failed; ++call) {
      SCOPED_TRACE(std::to_string(call) + (isCopy ? " of a copy" : " of a save as"));
      // Written anew in each round, since a successful round replaces it. It is closed because a
      // file that is open can't be the target.
      createSaved("b.design")->close();
      Document* const document = createSaved();
      // A note outside the package brings the handling of external files into the test, beside
      // that of the package.
      addNote(document->asset(0u), "outside", "text", /*external*/ true);
      document->asset(0u)->markDirty(/*newRevision*/ true);
      save(document);
      const std::string oldA = readFile(path("a.design")), oldB = readFile(path("b.design"));
      // Changes the document after its bytes were read, so old and new contents differ. The
      // expected images come from memory and include the change.
      setImage(document->asset(0u), "i", writeFile("new.png", randomBytes(60'000, 2)));
      const Images expected = contents(document);
      Alerts alerts;
      Status status;
      {
        const FailingCall failing(call);
        isCopy ? document->saveCopyAs(path("b.design"), status, false, false)
               : document->saveAs(path("b.design"), status);
        failed = failing.hasFailed();
      }
      EXPECT_TRUE(readFile(path("a.design")) == oldA);
      // Compares two truth values and so checks both directions: an error must leave the old
      // bytes, and a success must have replaced them.
      EXPECT_EQ(readFile(path("b.design")) == oldB, status.isError());
      // The path is a.design after a copy or a failure, and b.design after a successful save as.
      // Saving there afterwards shows that the document is still usable and knows where it
      // belongs.
      const std::wstring own = document->path();
      save(document);
      ASSERT_TRUE(document->close());
      EXPECT_TRUE(contents(own) == expected);
      if (!status.isError()) {
        EXPECT_TRUE(contents(path("b.design")) == expected);
      }
    }
  }
}

// Some programs write into a file instead of replacing it, such as "cp" and programs that synchronise folders. Then the
// document goes on reading that file, which has other bytes.
TEST_F(CopiesTest, WhatMemoryHoldsIsSavedWhenOthersWriteIntoTheFile) {
  // The last name of each enumeration is the number of values before it. The loop below uses these
  // to run through all combinations.
  enum EWay { eSave, eSaveAs, eCopy, eBackup, eWays };
  enum EFate { eTailCut, eCut, eOtherDocument, eNoise, eNoiseAndGone, eFates };
  // This image is never read before the file is overwritten, unlike "i", so its bytes can come
  // only from the package.
  const std::string unseen = randomBytes(40'000, 4);
  // Builds all five versions and picks one by index, so the order of the vector must match that of
  // EFate. The noise is four times as long as the document, so positions the document remembers
  // still exist but hold wrong bytes.
  const auto overwrite = [this](const std::string& own, int fate) {
    const std::string other = readFile(path("other.design")), noise = randomBytes(4 * own.size(), 3);
    writeFile("a.design",
              std::vector{own.substr(0, own.size() - 50), own.substr(0, 50), other, noise, noise.substr(99)}[fate]);
    // The file is first overwritten and only then removed, so a document that holds it open reads
    // noise and has no file at its path either.
    if (fate == eNoiseAndGone) fs::remove(path("a.design"));
  };
  // Gives 2 * 4 * 5 = 40 rounds. For example, i = 27 has way 27 % 4 = 3, a backup. Then 27 / 4 = 6
  // gives fate 6 % 5 = 1, the file cut to 50 bytes, and XML, since 6 is not below 5.
  for (int i = 0; i < 2 * eWays * eFates; ++i) {
    const int way = i % eWays, fate = i / eWays % eFates;
    // A zip archive has its directory at the end, so cutting 50 bytes there leaves the data of the
    // parts in place. The open document knows their positions already and loses nothing. The other
    // fates destroy the data.
    const bool binary = i / eWays < eFates, isLost = fate != eTailCut;
    SCOPED_TRACE(std::to_string(way) + " after " + std::to_string(fate) + (binary ? "" : " of XML"));
    PersistenceOptionGroup::binaryPersistence(binary);
    // Files of an earlier round must go, above all "a (other version 1).design", whose number
    // would otherwise depend on the rounds before.
    for (const fs::directory_entry& file : fs::directory_iterator(m_folder.path())) fs::remove_all(file);
    createSaved("other.design")->close();
    Document* document = createSaved();
    addNote(document->asset(0u), "n", "outside", /*external*/ true);
    setImage(document->asset(0u), "unseen", writeFile("u.png", unseen));
    save(document);
    // Reopened without loading, so that only asset 0, loaded below, is in memory. Asset B stays in
    // the file and is lost with it.
    document = reopened(document, /*initialize*/ false);
    Asset* const asset = document->asset(0u);
    Status status;
    asset->fullyInitializeIfNeeded(status);
    // Reading this image before the overwrite is what sets it apart from "unseen": its bytes are
    // then at hand and must reach the new file in all cases.
    EXPECT_EQ(readFile(image(asset, "i")->fileName()), "first");
    const std::string own = readFile(path("a.design"));
    overwrite(own, fate);
    // Read after the overwrite, to check later that saving doesn't destroy what the other program
    // wrote.
    const std::string theirs = readFile(path("a.design"));
    setImage(asset, "new", writeFile("new.png", "new"));

    Alerts alerts;
    std::wstring written = path(way == eSave ? "a.design" : "b.design");
    if (way == eSave) document->save(status, nullptr);
    if (way == eSaveAs) document->saveAs(written, status);
    if (way == eCopy) document->saveCopyAs(written, status, false, false);
    if (way == eBackup) written = backup(document);
    EXPECT_FALSE(status.isError()) << ToHString(status.toString());
    // The texts for the lost asset and the lost image must appear exactly when something is lost.
    // A backup is left out, because backup() doesn't pass this status on.
    for (const wchar_t* const lost : {L"asset B", L"Image."})
      EXPECT_EQ(status.toString().find(lost) != std::wstring::npos, isLost && way != eBackup) << status.toString();
    // A save moves the foreign file aside under a new name instead of replacing it, and the other
    // ways leave it in its place. After a save there is nothing to keep if the file was removed.
    if (way != eSave || fate != eNoiseAndGone) {
      EXPECT_TRUE(readFile(path(way == eSave ? "a (other version 1).design" : "a.design")) == theirs);
    }
    // Takes back the image added after the overwrite. The file compared at the end was written
    // earlier and still has it, and the undo history must outlast all ways of writing.
    document->transactionMgr()->undo();
    EXPECT_FALSE(image(asset, "new"));
    // When somebody puts the old bytes back, the open document can read everything again.
    if (way != eSave && fate != eNoiseAndGone) {
      writeFile("a.design", own);
      Status loading;
      document->asset(L"B")->fullyInitializeIfNeeded(loading);
      EXPECT_TRUE(loading.isOk() && contents(document).at("B/j") == m_saved.at("B/j"));
    }
    EXPECT_TRUE(document->close());
    // A lost image is still listed, with "?" for its bytes, as its asset is loaded. The image of
    // asset B is missing altogether if lost, since the whole asset couldn't be carried over.
    Images expected{{"i", "first"}, {"n", "outside"}, {"new", "new"}, {"unseen", isLost ? "?" : unseen}};
    if (!isLost) expected.insert(*m_saved.find("B/j"));
    EXPECT_TRUE(contents(written) == expected);
  }
}

TEST_F(CopiesTest, AnAssetThatOthersHaveWrittenOverComesFromTheLastBackup) {
  createSaved()->close();
  Document* const document = open(path("a.design"), /*initialize*/ false);
  // Loads the first asset only, so the bytes of B come from a.design in the first backup. Once
  // that file is emptied, the earlier backup is the one place that still has them.
  document->asset(0u)->fullyInitializeIfNeeded(m_status);
  backup(document);
  writeFile("a.design", "");
  Alerts alerts;
  // Both kinds of backup must keep B. The second round builds on the backup of the first, so B has
  // to be passed on from one to the next.
  for (const bool force : {false, true}) EXPECT_EQ(contents(backup(document, force)).count("B/j"), 1u) << force;
}

TEST_F(CopiesTest, AKilledSaveAsOrCopyLeavesWholeFiles) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "The thread sanitizer can't follow a fork beside threads.";
#endif
  // Both files start with the same images, and the child writes these again. So whenever it is
  // killed, a whole file equals m_saved, whether it is the old or the new one.
  createSaved("b.design")->close();
  createSaved()->close();
  // Runs in the child process and never returns, so the child can't go on with the test itself.
  // Odd rounds use save as, even rounds a copy.
  const auto writeUntilKilled = [&](int round) {
    // After a fork the child has only the thread that called it. Work given to other threads would
    // wait forever.
    MultiThreadOptionGroup::multiThread(false);
    for (;;) {
      Status status;
      Document* const document = open(path("a.design"));
      round % 2 ? document->saveAs(path("b.design"), status)
                : document->saveCopyAs(path("b.design"), status, false, false);
      document->close();
    }
  };
  for (int round = 0; round < 8; ++round) {
    const pid_t child = ::fork();
    if (child == 0) writeUntilKilled(round);
    // The delay grows from 20 ms in round 0 to 31.9 ms in round 7, so that the signal meets the
    // child at different points of its work.
    std::this_thread::sleep_for(std::chrono::microseconds(20'000 + 1'700 * round));
    ::kill(child, SIGKILL);
    int end = 0;
    ::waitpid(child, &end, 0);
    // A child that crashed or ended by itself fails here, which would otherwise look like a
    // successful round.
    EXPECT_TRUE(WIFSIGNALED(end) && WTERMSIG(end) == SIGKILL) << round;
    for (const char* name : {"a.design", "b.design"}) EXPECT_TRUE(contents(path(name)) == m_saved) << round;
  }
}

TEST_F(CopiesTest, ASaveAsRescuesAFileWithADamagedAsset) {
  createSaved()->close();
  Status status;
  {
    // Damages asset B in the file by replacing its bulk streams. The scope closes the package
    // before the document opens the same file.
    const auto package = ZipPackage::open(path("a.design"), status);
    ZipFolder* const folder = package->getRoot()->getFolder(L"B");
    for (unsigned i = 0; i < folder->folders(); ++i)
      if (folder->folder(i)->getPart(L"BulkStream.dat"))
        folder->folder(i)->createPart(L"BulkStream.dat", 0, 0)->write(7);
    package->save(status);
  }
  Document* document = open(path("a.design"), /*initialize*/ false);
  Alerts alerts;
  PersistenceOptionGroup::binaryPersistence(false);
  document->saveAs(path("b.design"), status);
  // A warning is expected, not an error: the file is written, and the user learns that something
  // in it is damaged.
  EXPECT_TRUE(status.isWarning()) << ToHString(status.toString());
  document = reopened(document, /*initialize*/ false);
  // The option asks for XML by now, yet the result is expected to stay binary, with as many parts
  // for B as the source has. The damaged asset travels along instead of being dropped.
  EXPECT_TRUE(document->isBinary());
  EXPECT_EQ(partsOf(path("b.design"), "B/").size(), partsOf(path("a.design"), "B/").size());
}

TEST_F(CopiesTest, AssetsThatAreNotLoadedTravelWithTheirChanges) {
  for (const bool binary : {true, false}) {
    PersistenceOptionGroup::binaryPersistence(binary);
    // The changes below are made to assets whose segments aren't loaded. Writers therefore have to
    // join the new name and property with contents from the old file.
    Document* const document = reopened(createSaved(), /*initialize*/ false);
    Status status;
    document->asset(1u)->rename(status, L"C");
    document->asset(0u)->property("key", L"value");
    document->asset(0u)->markDirty(/*newRevision*/ true);
    // Moved to a name of its own beside the other files, so the loop below can open both results
    // in the same way.
    fs::copy_file(backup(document), path("backup.design"), fs::copy_options::overwrite_existing);
    // Neither the changes nor the backup may load the asset, or the rest of the test would no
    // longer cover the unloaded case.
    EXPECT_FALSE(document->asset(0u)->segmentsLoaded());
    document->saveCopyAs(path("copy.design"), status, false, false);
    EXPECT_OK(status);
    for (const std::string name : {"backup.design", "copy.design"}) {
      Document* const written = open(path(name));
      ASSERT_TRUE(written);
      EXPECT_TRUE(contents(written) == (Images{{"i", "first"}, {"C/j", m_saved.at("B/j")}}));
      EXPECT_EQ(written->asset(0u)->property("key"), L"value");
      // In the XML round the backup keeps the format of the document, while the copy is binary.
      EXPECT_EQ(written->isBinary(), binary || name == "copy.design");
      // Looks for the manifest of the format that the file does not use. Finding one would mean
      // that a part of the old format was left behind.
      EXPECT_TRUE(partsOf(path(name), written->isBinary() ? "Manifest.xml" : "Manifest.dat").empty());
      // A backup stands for its document and keeps the identifier, whereas a copy gets a new one.
      EXPECT_EQ(written->identifier() == document->identifier(), name == "backup.design");
      written->close();
    }
    document->close();
  }
}

TEST_F(CopiesTest, ACopyNumbersSegmentFoldersAsItsReadersWill) {
  Document* const document = createSaved();
  Asset* const asset = document->asset(0u);
  // Two segments share the name "Extra", so their folders need numbers to differ. Only the third
  // segment gets a root, which shows later whether the right one was found.
  Segment* const second = Segment::create(asset, "Extra", design(asset)->segmentType());
  Segment* const third = Segment::create(asset, "Extra", design(asset)->segmentType());
  third->addRoot(Node::make(third), "last");
  asset->markDirty(/*newRevision*/ true);
  save(document);
  const std::wstring name = third->uniqueName();
  // Closing the second segment leaves a gap in the numbers. A reader counts the segments it finds,
  // so the writers must number the remaining one without the gap.
  second->close();
  asset->markDirty(/*newRevision*/ true);
  EXPECT_OK(write({asset}, path("copy.design")));
  fs::copy_file(backup(document), path("backup.design"));
  // The new numbers belong to the written files. In the open document the segment must keep the
  // name it had.
  EXPECT_EQ(third->uniqueName(), name);
  for (const char* file : {"copy.design", "backup.design"})
    EXPECT_TRUE(open(path(file))->asset(0u)->segment("Extra")->rootEntity("last")) << file;
}

TEST_F(CopiesTest, AReferenceThatLeavesTheCopyGetsALinkOrIsDropped) {
  Document* document = createDocument();
  // B is written alone below, so its reference to asset 0 leaves the copy and would need a link
  // back to this document.
  connect(createAsset(document, L"B"), document->asset(0u));
  EXPECT_TRUE(write({document->asset(1u)}, path("copy.design")).isError());  // the link would lead to no file
  document->path(path("a.design"));
  EXPECT_TRUE(write({document->asset(1u)}, path("copy.design")).isError());  // the file is not there yet
  save(document);
  // Tries neither flag, then each by itself. Without a flag the copy links to a.design, and with
  // either one it has no link and the reference leads nowhere.
  for (const auto& [drop, omit] : {std::pair(false, false), {true, false}, {false, true}}) {
    document = reopened(document, /*initialize*/ false);
    EXPECT_OK(write({document->asset(1u)}, path("copy.design"), drop, omit));
    Document* const copied = open(path("copy.design"));
    ASSERT_TRUE(copied);
    // The asset that was active in the source isn't in the copy, so B has to take that role.
    EXPECT_EQ(copied->activeAsset(), copied->asset(L"B"));
    EXPECT_EQ(LinkMgr::get(copied)->hasLinks(), !drop && !omit);
    EXPECT_EQ(pointedAt(copied->asset(0u)) != nullptr, !drop && !omit);
    copied->close();
  }
  // Assets of two documents, with names that differ only in case, are refused as one new document.
  EXPECT_TRUE(write({document->asset(1u), createAsset(createDocument(), L"b")}, path("copy.design")).isError());
}

TEST_F(CopiesTest, ACopyInAnotherFolderFindsWhatItsDocumentReferences) {
  Document* const part = createSaved("part.design");
  Document* document = createSaved();
  connect(document->asset(0u), part->asset(0u));
  save(document);
  ASSERT_TRUE(document->close());
  // The link has to be adapted to the other folder whether or not the assets are loaded, so both
  // cases run.
  for (const bool initialize : {true, false}) {
    document = open(path("a.design"), initialize);
    Status status;
    document->saveCopyAs(path("deep/copy.design"), status, false, false);
    // Copied beside the backup itself, because the backup is deleted when the document closes and
    // a relative link depends on the folder it is read from.
    const std::wstring backup = Backups::force(document),
                       backupCopy = backup + L".design";  // relative links lead to their files only from here
    fs::copy_file(backup, backupCopy, fs::copy_options::overwrite_existing);
    const std::wstring files[] = {path("deep/copy.design"), backupCopy};
    document->close();
    for (const std::wstring& file : files) {
      Document* const written = open(file);
      ASSERT_TRUE(written && pointedAt(written->asset(0u)));
      EXPECT_EQ(pointedAt(written->asset(0u))->document()->originalPath(), path("part.design"));
      written->close();
    }
  }
}

TEST_F(CopiesTest, ExternalFilesFollowEveryWayOfWriting) {
  Document* document = createDocument();
  // The note lies in a file beside the document. Each way of writing below has to take that file
  // along, or the new document would depend on the folder of the old one.
  addNote(createAsset(document, L"B"), "n", "text", /*external*/ true);
  document->path(path("a.design"));
  save(document);
  const Images expected{{"B/n", "text"}};
  Status status;
  document->saveCopyAs(path("loaded/copy.design"), status, false, false);
  const std::wstring backedUp = backup(document);
  Document* const target = createDocument();
  copy({document->asset(1u)}, target, status);
  document = reopened(document, /*initialize*/ false);
  document->saveCopyAs(path("unloaded/copy.design"), status, false, false);
  // Changes the external file of the first copy. The copy made next has to write a file of its own
  // instead of reusing this one by its name, hence two files afterwards.
  std::ofstream(externalFiles(path("unloaded/copy.design")).at(0)) << "of the copy that is replaced";
  document->saveCopyAs(path("unloaded/copy.design"), status, false, false);
  EXPECT_EQ(externalFiles(path("unloaded/copy.design")).size(), 2u) << "What somebody has written there stays.";
  document->saveAs(path("moved/b.design"), status);
  // Removes the external files of the old place. The moved document and its backups must manage
  // with those in the new one.
  fs::remove_all(path("a.Blobs"));
  document->asset(1u)->markDirty(/*newRevision*/ true);
  // Two backups in a row must not pile up external files: the second is expected to have exactly
  // one.
  backup(document);
  const std::wstring moved = backup(document);
  EXPECT_EQ(externalFiles(moved).size(), 1u);
  target->saveAs(path("target.design"), status);
  EXPECT_OK(status);
  target->close();
  document->close();
  // The text must be the same in all six results, also in the copy that was written twice, whose
  // changed file must not be picked up.
  for (const std::wstring& file : {path("loaded/copy.design"), path("unloaded/copy.design"), path("moved/b.design"),
                                   path("target.design"), backedUp, moved})
    EXPECT_EQ(contents(file), expected) << ToHString(file);
}

TEST_F(CopiesTest, NothingIsWrittenOverAFileThatItReferences) {
  Document* document = createSaved();
  Document *const middle = createSaved("middle.design"), *const part = createSaved("part.design");
  // Builds a chain from a.design over middle.design to part.design, so the loop below tests a
  // direct and an indirect reference.
  connect(middle->asset(0u), part->asset(0u));
  connect(document->asset(0u), middle->asset(0u));
  // connect() has changed the targets as well as the sources, so all three are saved, with the
  // referenced documents first.
  for (Document* const each : {part, middle, document}) save(each);
  while (DocumentMgr::get()->documents() != 0) DocumentMgr::get()->document(0u)->close();
  // Opening the first document alone makes sure that the others are in use just through its
  // references.
  document = open(path("a.design"));
  for (const char* name : {"middle.design", "part.design"}) {
    const std::string before = readFile(path(name));
    Status copying, moving;
    document->saveCopyAs(path(name), copying, false, false);
    document->saveAs(path(name), moving);
    EXPECT_TRUE(copying.isError() && moving.isError()) << name;
    EXPECT_TRUE(readFile(path(name)) == before) << name;
    // The refused save as must not leave the document with the path it was denied.
    EXPECT_EQ(document->path(), path("a.design"));
  }
}

TEST_F(CopiesTest, ReceiversOfACopyMayThrowCloseEraseAndSave) {
  struct Receiver : AssetEventSite {
    Receiver() { AssetEventSource::get()->subscribe(this); }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    void assetSaving(AssetEvent*) override {
      // The action is cleared before it runs. Some actions save or copy and so raise the same
      // event again, which would otherwise repeat them without end. The empty member also proves
      // later that the event came.
      if (const auto once = std::exchange(act, nullptr)) once();
    }
    std::function<void()> act;
  } receiver;
  Document *source = nullptr, *target = nullptr;
  Status inner;
  // The lambdas refer to the variables source and target, not to their values, so they act on the
  // documents of the present round. An exception that got out of the copying would fail the test.
  const std::function<void()> acts[] = {[] { throw std::runtime_error("refused"); },
                                        [&] { source->close(); },
                                        [&] { setImage(source->asset(0u), "late", writeFile("late.png", "late")); },
                                        [&] { source->asset(1u)->erase(inner); },
                                        [&] { source->save(inner, nullptr); },
                                        [&] { source->saveAs(path("inner.design"), inner); },
                                        [&] { source->saveCopyAs(path("inner.design"), inner, false, false); },
                                        [&] { target->saveAs(path("inner.design"), inner); },
                                        [&] { target->close(); }};
  // Gives each of the 9 actions two rounds, first with a copy on disk and then with a copy into
  // the target. For example, i = 5 takes acts[2], the late image, while the asset is copied into
  // the target.
  for (unsigned i = 0; i < 2 * std::size(acts); ++i) {
    SCOPED_TRACE(i);
    source = createSaved();
    target = createSaved("target.design");
    // An unsaved change, so a copy made from the old file instead of from memory would be noticed.
    setImage(source->asset(1u), "j", writeFile("k.png", "changed"));
    Alerts alerts;
    Status status;
    receiver.act = acts[i / 2];
    const std::wstring file = path(std::to_string(i) + ".design");
    if (i % 2 == 0)
      source->saveCopyAs(file, status, false, false);
    else
      copy({source->asset(1u)}, target, status);
    EXPECT_FALSE(receiver.act);
    // A copy may fail after such an action, but one that reports success must hold the change.
    if (i % 2 == 0 && !status.isError()) {
      EXPECT_EQ(contents(file).at("B/j"), "changed");
    }
    for (Document* const document : {source, target}) {
      // An action may have closed the document, so the pointer has to be checked before anything
      // is read through it.
      if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) continue;
      // A document that is still open must be undamaged: what memory shows now has to be in its
      // file after saving. Its path is read anew, as an action may have moved it to inner.design.
      const Images expected = contents(document);
      const std::wstring own = document->path();
      save(document);
      ASSERT_TRUE(document->close());
      EXPECT_TRUE(contents(own) == expected);
    }
  }
}

// A copy that is still being loaded can't be written, since the package doesn't hold it as a complete asset yet.
TEST_F(CopiesTest, ANewCopyIsUsableButNotWrittenInItsOwnEvents) {
  struct Receiver : AssetEventSite {
    Receiver() { AssetEventSource::get()->subscribe(this); }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    void assetHalfOpened(AssetEvent* event) override {
      // The attempt to write comes before the loading, while the new asset is still half open.
      if (isCopying) copyElsewhere(saved);
      if (isCopying) event->asset()->fullyInitializeIfNeeded(loaded);
    }
    void assetFullyInitialized(AssetEvent* event) override {
      if (isCopying) {
        EXPECT_FALSE(event->asset()->document()->save(saved, nullptr));
      }
    }
    std::function<void(Status&)> copyElsewhere;
    // Limits the actions to the copying, since the same events are raised for other assets that
    // open.
    bool isCopying = false;
    Status saved, loaded;
  } receiver;
  Document* const document = createSaved();
  receiver.copyElsewhere = [&](Status& status) { document->saveCopyAs(path("b.design"), status, false, false); };
  // Marks the document as changed, so that a refused save isn't just one that had nothing to
  // write.
  document->markDirty(/*newVersion*/ true);
  receiver.isCopying = true;
  Status status;
  EXPECT_EQ(copy({document->asset(1u)}, document, status).size(), 1u);
  receiver.isCopying = false;
  EXPECT_OK(status);
  EXPECT_OK(receiver.loaded);
  EXPECT_TRUE(receiver.saved.isError());
  EXPECT_FALSE(fs::exists(path("b.design")));
  save(document);
  // The three images are "i", "B/j" and the one in the copy of B, which can be saved once the
  // copying is over.
  EXPECT_EQ(contents(document).size(), 3u);
}

// The receiver makes a preview, for example, under a name of its own each time.
TEST_F(CopiesTest, WhatAReceiverMakesForAnAssetIsInTheCopyOnce) {
  struct Receiver : AssetEventSite, BlobSerializer {
    Receiver() : BlobSerializer(UniqueString::find("view", true), /*shouldAutoload*/ false) {
      AssetEventSource::get()->subscribe(this);
    }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    void doSave(Blob*, Status&) const override {}
    // Makes new contents while the asset is being written, in both kinds of folder: a whole
    // archive under View and an image under Views. The optional action runs last, when both exist.
    void assetSaving(AssetEvent* event) override {
      Asset* const asset = event->asset();
      auto* const folder = static_cast<BlobFolder*>(asset->blobFolder(L"View", /*isBlobFolder*/ true, true));
      BlobPartFolder* const parts = BlobPartFolder::from(asset->blobFolder(L"Views", /*isBlobFolder*/ false, true));
      folder->markUsed();
      parts->markUsed();
      EXPECT_TRUE(folder->createZipArchiveFromFile(file));
      ImageBlob::make(asset, parts->makeBlobPart(L"View", L"png", /*external*/ false, /*owner*/ false, false), file);
      if (then) then(asset);
    }
    std::wstring file;
    std::function<void(Asset*)> then;
  } receiver;
  const auto show = [&](const char* view) { receiver.file = writeFile("view.png", view); };
  // Reads the views back from the file. For each asset and each of the two folders it joins the
  // contents of the parts and adds a space. Two assets with one view in each folder give "1 1 1 1
  // ", and an old view left beside a new one would give a group such as "12 ".
  const auto views = [this](const std::wstring& file) {
    std::string views;
    Status status;
    const std::unique_ptr<ZipPackage> package = ZipPackage::open(file, status);
    for (unsigned asset = 0; asset < package->getRoot()->folders(); ++asset)
      for (const wchar_t* const name : {L"View.BlobFolder", L"Views.BlobParts"}) {
        const ZipFolder* const folder = package->getRoot()->folder(asset)->getFolder(name);
        for (unsigned i = 0; folder && i < folder->parts(); ++i)
          if (folder->extractPartToFile(path("out"), folder->part(i)->getName())) views += readFile(path("out"));
        views += " ";
      }
    return views;
  };
  const Images saved{{"i", "first"}, {"n", "note"}, *m_saved.find("B/j")};
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    show("1");
    PersistenceOptionGroup::binaryPersistence(isBinary);
    Document* document = createSaved();
    addNote(document->asset(0u), "n", "note", /*external*/ false);
    save(document);
    PersistenceOptionGroup::binaryPersistence(true);  // otherwise there are no backups
    EXPECT_EQ(views(path("a.design")), "1 1 1 1 ");
    show("2");
    document->saveCopyAs(path("copy.design"), m_status, false, false);
    EXPECT_EQ(views(path("copy.design")), "2 2 2 2 ");
    // Three backups follow without a save between them, the first forced and the others by sweep.
    // Each must hold the newest view and no trace of the one before.
    for (const char* const view : {"3", "4", "5"}) {
      show(view);
      const std::wstring copy = backup(document, /*force*/ *view == '3');
      EXPECT_EQ(views(copy), boost::replace_all_copy(std::string("3 3 3 3 "), "3", view));
      EXPECT_EQ(contents(copy), saved);
    }
    document = reopened(document, /*initialize*/ false);
    // With the entities unloaded, an older image in Views can't be recognised as unused and stays.
    show("6");  // nothing tells which parts the entities need
    // The comma expression writes the copy while the list is built, so both files exist before the
    // first round of the loop.
    for (const std::wstring& copy :
         {backup(document), (document->saveCopyAs(path("copy.design"), m_status, false, false), path("copy.design"))}) {
      EXPECT_EQ(views(copy).substr(0, 2), "6 ");
      // Four groups with one view each would take 8 characters. An older view remains in Views of
      // both assets, which adds two, as in "6 61 6 61 ".
      EXPECT_EQ(views(copy).size(), 10u) << views(copy);
      EXPECT_EQ(contents(copy), saved);
    }
    show("7");
    const Images renamed{{"i", "first"}, {"n", "note"}, {"C/j", m_saved.at("B/j")}};
    // Now the receiver loads each asset in the event and renames B. Once loaded, an asset tells
    // which parts it uses, so the older views disappear and one per folder is left.
    receiver.then = [&](Asset* asset) {
      asset->fullyInitializeIfNeeded(m_status);
      if (asset->name() == L"B") asset->rename(m_status, L"C");
    };
    const std::wstring copy = backup(document);
    EXPECT_EQ(views(copy), "7 7 7 7 ");
    // B already has its new name, so for the copy the receiver only loads.
    receiver.then = [&](Asset* asset) { asset->fullyInitializeIfNeeded(m_status); };
    document->saveCopyAs(path("copy.design"), m_status, false, false);
    receiver.then = {};
    EXPECT_EQ(views(path("copy.design")), "7 7 7 7 ");
    for (const std::wstring& file : {copy, path("copy.design")}) EXPECT_EQ(contents(file), renamed);
    EXPECT_EQ(contents(document), renamed);
    document->close();
  }
  EXPECT_OK(m_status);
}

// A segment is read before those behind it. So references to entities of those segments wait until these are read.
TEST_F(CopiesTest, WhatAReceiverLoadsInABackupOwnsItsTargets) {
  struct Receiver : AssetEventSite {
    Receiver() { AssetEventSource::get()->subscribe(this); }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    // Loads the asset in the middle of the backup, when its segments have to be read in their
    // order.
    void assetSaving(AssetEvent* event) override { event->asset()->fullyInitializeIfNeeded(status); }
    Status status;
  } receiver;
  Document* document = createSaved();
  Segment *first = document->asset(0u)->segment(0u), *second = document->asset(0u)->segment(1u);
  second->addRoot(Node::make(second), "to");
  first->addRoot(Node::make(first), "from");
  // The entity in the first segment owns one in the second, which is read later. So this reference
  // has to wait during loading.
  StrongRef<Node>(first->rootEntity("from"))->child(StrongRef<Node>(second->rootEntity("to")));
  document->asset(0u)->markDirty(/*newRevision*/ true);
  save(document);
  document = reopened(document, /*initialize*/ false);
  backup(document);
  EXPECT_OK(receiver.status);
  // Removing the root takes away the other owner. The child survives only if the waiting reference
  // became an owning one when it was resolved.
  document->asset(0u)->segment(1u)->removeRoot("to");
  EXPECT_TRUE(StrongRef<Node>(document->asset(0u)->segment(0u)->rootEntity("from"))->child());
}

TEST_F(CopiesTest, AReceiverOfABackupCanSwapTheNamesOfAssets) {
  struct Receiver : AssetEventSite {
    Receiver() { AssetEventSource::get()->subscribe(this); }
    ~Receiver() override { AssetEventSource::get()->unsubscribe(this); }
    void assetSaving(AssetEvent* event) override {
      event->asset()->blobFolder(L"Images", /*isBlobFolder*/ false, true);
      // Waits for the event of C, the last asset, and changes the names of both then, while the
      // backup is under way.
      if (event->asset()->name() != L"C") return;
      Asset *const b = event->asset()->document()->asset(1u), *const c = event->asset();
      // Two assets can't have one name even for a moment, so the swap goes over the free name D.
      for (const auto& [asset, name] : {std::pair(b, L"D"), {c, L"B"}, {b, L"C"}}) asset->rename(status, name);
    }
    Status status;
  } receiver;
  Document* const document = createSaved();
  setImage(createAsset(document, L"C"), "k", writeFile("k.png", "k"));
  // The images follow their assets: "k" was made in C and is now under B, and "j" the other way
  // round.
  EXPECT_EQ(contents(backup(document)), (Images{{"i", "first"}, {"B/k", "k"}, {"C/j", m_saved.at("B/j")}}));
  EXPECT_OK(receiver.status);
}

TEST_F(CopiesTest, ACopiedImageIsNeverSavedWrongAfterItsSourceWasOverwritten) {
  Document* const source = reopened(createSaved(), /*initialize*/ true);
  Document* const target = createSaved("target.design");
  Status status;
  copy({source->asset(1u)}, target, status);
  source->close();
  // The file keeps its length, so the place where the image lay can still be read but holds other
  // bytes. A copy that trusted the position alone would save noise.
  writeFile("a.design", randomBytes(readFile(path("a.design")).size(), 9));
  Alerts alerts;
  EXPECT_TRUE(target->save(status, nullptr));
  // The save succeeds, yet the status names the part that was lost. The copy is called B_2 because
  // the target has a B of its own.
  EXPECT_NE(status.toString().find(L"B_2/Images.BlobParts/Image."), std::wstring::npos) << status.toString();
  target->close();
  Images expected = m_saved;
  // Only the copied image is lost. Those that the target had before must be untouched.
  expected["B_2/j"] = "?";
  EXPECT_TRUE(contents(path("target.design")) == expected);
}

TEST_F(CopiesTest, ABackupTakesUnmarkedAssetsFromTheLastOne) {
  Document* const document = createSaved();
  setImage(document->asset(1u), "j", writeFile("k.png", "changed"));
  backup(document);
  // With the source file gone, the changed image can't be read from it again for the next backup.
  fs::remove(path("k.png"));
  // Changes the document but not the contents of B, so the sweep has to take the changed image
  // over from the backup before.
  document->activeAsset(document->asset(1u));
  EXPECT_EQ(contents(backup(document, /*force*/ false)), (Images{{"i", "first"}, {"B/j", "changed"}}));
}

TEST_F(CopiesTest, AComputedFileStandsForItsDocument) {
  Document* const document = createSaved();
  document->documentName(L"Named");
  document->setPropertiesData(JSONNode(R"({"a":1})"));
  Status status;
  {
    // Writes the file through a context of its own instead of a save. The result is expected to
    // keep the identity, name, properties and history of the document, all of which a copy starts
    // without.
    ComputeCacheSaveContext context(document, path("computed.design"), /*skipPreviews*/ true);
    DocumentMgr::get()->impl()->saveToDocument(&context, status);
  }
  document->saveCopyAs(path("copy.design"), status, false, false);
  for (const std::string name : {"computed.design", "copy.design"}) {
    const Document* const written = open(path(name));
    const bool isSame = name == "computed.design";
    EXPECT_EQ(written->identifier() == document->identifier(), isSame);
    EXPECT_EQ(written->documentName() == L"Named", isSame);
    EXPECT_EQ(written->getPropertiesData().exists("a"), isSame);
    // The computed file counts as a successor of the version saved last, and the copy does not.
    EXPECT_EQ(written->isDescendedFrom(document->previouslySavedVersions().back()), isSame);
  }
}

TEST_F(CopiesTest, CopiedAssetsGetFreeNamesAndReferenceEachOther) {
  Document* const source = createSaved();
  Asset *const a = source->asset(0u), *const b = source->asset(1u);
  Asset* const hidden = Asset::createHidden(source, a, L"Hidden", assetType(), nullptr);
  connect(b, a);
  save(source);
  Document* target = createSaved("target.design");
  // Occupies the name that the copy of B would get next. It is written in lower case, so the test
  // also shows that names are compared without regard to case.
  createAsset(target, L"b_2")->markDirty(/*newRevision*/ true);
  Status status;
  // In the first call the referenced asset is copied too, and in the second it stays behind. The
  // reference must lead to the copy in one case and to the original in the other.
  const std::vector<Asset*> both = copy({b, a}, target, status), alone = copy({b, hidden}, target, status);
  const std::vector<Asset*> beside = copy({b, hidden}, source, status);
  ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
  // B is taken, and so is B_2 because of b_2. The next number is added to the last name tried,
  // which gives B_2_3. The second copy of B becomes B_2_3_4 in the same way.
  EXPECT_EQ(both[0]->name(), L"B_2_3");
  EXPECT_EQ(pointedAt(both[0]), both[1]);
  EXPECT_EQ(pointedAt(alone[0]), a);
  EXPECT_EQ(pointedAt(beside[0]), a);
  // The parent of the hidden asset isn't in the target, so the copy has to become visible to be
  // reachable. Beside the original it keeps its parent.
  EXPECT_TRUE(alone[1]->isVisible());
  EXPECT_EQ(beside[1]->parentAsset(), a);
  save(target);
  target = reopened(target, /*initialize*/ true);
  EXPECT_EQ(pointedAt(target->asset(L"B_2_3")), target->asset(L"Design_2"));
  EXPECT_EQ(pointedAt(target->asset(L"B_2_3_4"))->document()->originalPath(), path("a.design"));
  EXPECT_TRUE(contents(target).at("B_2_3_4/j") == m_saved.at("B/j"));
}

TEST_F(CopiesTest, AReferenceToWhatIsGoneStopsNoCopy) {
  Document* const source = createSaved();
  Document* const target = createSaved("target.design");
  TransactionMgr* const mgr = source->transactionMgr();
  for (const bool isDeleted : {false, true}) {
    // One transaction holds the new asset and the reference to it, so undo removes both. The
    // second round can then connect the same source again.
    mgr->start(L"Insert");
    Asset* const inserted = createAsset(source, L"Inserted");
    connect(source->asset(0u), inserted);
    mgr->commit();
    Status status;
    isDeleted ? inserted->markForDelete(status) : mgr->undo();
    const std::vector<Asset*> copies = copy({source->asset(0u)}, target, status);
    EXPECT_OK(status);
    ASSERT_EQ(copies.size(), 1u);
    // The copy succeeds and has no reference left, whether the target was undone or deleted.
    EXPECT_EQ(copies[0]->refdAssets(), 0u);
  }
  save(target);
}

// Neither the part that has lost the asset nor a copy without references has an asset to wait for.
TEST_F(CopiesTest, AReferenceToWhatItsPartHasLostIsNotCopiedInto) {
  const ReferenceSpecificVersionSwitch copies(false);
  Document* const part = createSaved("part.design");
  part->addLock(L"window");
  Document* user = createSaved("user.design");
  connect(user->asset(0u), part->asset(1u));
  save(user);
  user->close();
  // The part loses the asset after the user's file was saved, so that file still names an asset
  // that no longer exists.
  part->asset(1u)->markForDelete(m_status);
  part->markDirty(/*newVersion*/ true);
  save(part);
  user = DocumentMgr::get()->open(path("user.design"), m_status);
  user->asset(0u)->fullyInitializeIfNeeded(m_status);
  // The files would reference each other in a circle.
  EXPECT_FALSE(part->asset(0u)->addAssetRef(user->asset(0u), LinkMgmtType::ELinkType::eRequired,
                                            LinkMgmtType::EPathType::eRelative));
  // The part as target would have to reference itself for the lost asset, so the references are
  // kept there to test just this. For the other document they are dropped by the flag.
  for (Document* const target : {part, createSaved("other.design")}) {
    Status status;
    const std::vector<Asset*> copies = DocumentMgr::get()->copyAssetsToDocument(
        {user->asset(0u)}, target, status, /*includeHidden*/ false, /*dropXAssetRefsOutsideSave*/ target != part,
        /*copyBackReferenceLinks*/ false, nullptr);
    EXPECT_OK(status);
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0]->refdAssets(), 0u);
    save(target);
  }
  part->releaseLock(L"window");
}

TEST_F(CopiesTest, AnAssemblyThatOpensKeepsNothingOfAPartThatIsUndoneThere) {
  const ReferenceSpecificVersionSwitch copies(false);
  Document* const part = createSaved("part.design");
  part->addLock(L"window");
  part->transactionMgr()->start(L"Insert");
  Asset* const inserted = createAsset(part, L"Inserted");
  // Adds the root "to" within the transaction. connect() then finds it and changes nothing in the
  // part that undo wouldn't take back.
  design(inserted)->addRoot(Node::make(design(inserted)), "to");
  inserted->markDirty(/*newRevision*/ true);
  part->transactionMgr()->commit();
  Document* user = createSaved("user.design");
  connect(user->asset(0u), inserted);
  save(user);
  user->close();

  part->transactionMgr()->undo();
  user = DocumentMgr::get()->open(path("user.design"), m_status);
  user->asset(0u)->fullyInitializeIfNeeded(m_status);
  // The part is open without the asset, so the reference has no target in this session.
  EXPECT_EQ(pointedAt(user->asset(0u)), nullptr);
  part->releaseLock(L"window");
  // Saves the user while the target is missing. The reference has to stay in the file all the
  // same, as the last check follows it again.
  user->asset(0u)->markDirty(/*newRevision*/ true);
  save(user);
  user->close();
  user = open(path("user.design"));
  // The file of the part still has the asset.
  EXPECT_EQ(pointedAt(user->asset(0u))->document()->path(), path("part.design"));
}

TEST_F(CopiesTest, NoFileNeedsWhatOnlyAnAssetThatIsGoneHasUsed) {
  createSaved("part.design")->close();
  // Covers an undone and a deleted asset in the binary format, and an undone one in XML.
  for (const auto& [isBinary, isDeleted] : {std::pair(true, false), {true, true}, {false, false}}) {
    SCOPED_TRACE(testing::Message() << isBinary << ", " << isDeleted);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    Document* const document = createDocument();
    document->transactionMgr()->start(L"Insert");
    Asset* const gone = createAsset(document, L"Gone");
    connect(document->asset(0u), gone);
    // The link to part.design is needed by Gone alone. Asset 0 references Gone and would need the
    // link only through it.
    connect(gone, open(path("part.design"))->asset(0u));
    document->transactionMgr()->commit();
    Status status;
    isDeleted ? gone->markForDelete(status) : document->transactionMgr()->undo();
    // This copy is made before the document has a file, and a second one after the save, as the
    // links may come from memory or from the file.
    document->saveCopyAs(path("first.design"), status, false, false);
    document->path(path("saved.design"));
    save(document);
    document->saveCopyAs(path("second.design"), status, false, false);
    EXPECT_OK(status);
    document->asset(0u)->markDirty(/*newRevision*/ true);
    // The document is closed within the list, after its backup was made, so its pointer is dead
    // from here on.
    for (const std::wstring& file :
         {path("first.design"), path("second.design"), backup(document), (document->close(), path("saved.design"))}) {
      Document* const written = open(file);
      EXPECT_FALSE(LinkMgr::get(written)->hasLinks()) << ToHString(file);
      written->close();
    }
  }
}

// Two assets use the part, and are deleted in different sessions. Another user of the link may remain.
TEST_F(CopiesTest, ALinkStaysInTheFileAsLongAsThatUsesIt) {
  createSaved("part.design")->close();
  enum EOtherUser { eNobody, eApplication, eEntity };
  for (const bool isBinary : {true, false})
    for (const EOtherUser user : {eNobody, eApplication, eEntity}) {
      // There are 6 rounds: each format with no other user, with a use counted by the application,
      // and with an entity of an asset that remains.
      SCOPED_TRACE(testing::Message() << isBinary << ", " << user);
      PersistenceOptionGroup::binaryPersistence(isBinary);
      Document* document = createDocument();
      Asset* const part = open(path("part.design"))->asset(0u);
      for (const wchar_t* const name : {L"First", L"Second"}) connect(createAsset(document, name), part);
      LinkMgr* const links = LinkMgr::get(document);
      if (user == eApplication)
        links->createLink(links->getLinkName(part->document()), part->document(), LinkMgmtType::ELinkType::eRequired,
                          LinkMgmtType::EPathType::eRelative, /*addUse*/ true, /*persistent*/ true);
      Segment* const own = design(document->asset(0u));
      own->addRoot(Node::make(own), "root");
      // This entity points into the part but belongs to asset 0, which isn't deleted, so the link
      // has to outlive both of the other assets.
      if (user == eEntity)
        own->rootEntity("root")->setValue("to", new PassiveRef<Entity>(design(part)->rootEntity("to").target()));
      document->asset(0u)->markDirty(/*newRevision*/ true);
      document->path(path("user.design"));
      save(document);
      // After the first round Second still needs the link. After the second round only the other
      // user is left, if there is one.
      for (const wchar_t* const name : {L"First", L"Second"}) {
        // A closed XML file doesn't tell which links it uses.
        document = reopened(document, /*initialize*/ !isBinary && user == eNobody);
        Status status;
        document->asset(name)->markForDelete(status);
        document->markDirty(/*newVersion*/ true);
        save(document);
        EXPECT_OK(status);
        // XML keeps the file as it is.
        EXPECT_EQ(LinkMgr::get(document)->updateLinksOnDisk(/*checkDocument*/ true), isBinary);
      }
      document = reopened(document, /*initialize*/ false);
      EXPECT_EQ(LinkMgr::get(document)->hasLinks(), user != eNobody);
      document->close();
    }
}

TEST_F(CopiesTest, AFailedCopyLeavesNothingInTheTarget) {
  Document* const source = createSaved();
  Document* const target = createSaved("target.design");
  connect(source->asset(1u), source->asset(0u));
  // The source now references the target. A copy of B would refer back to asset 0 of the source
  // and so close the circle.
  ASSERT_TRUE(source->asset(0u)->addAssetRef(target->asset(0u), LinkMgmtType::ELinkType::eRequired,
                                             LinkMgmtType::EPathType::eRelative));
  Alerts alerts;
  // The copy fails since the target has the new identifier already, or else since the two documents would reference
  // each other.
  for (const bool takenGuid : {true, false}) {
    Status status;
    AssetUuidGenerator* const generator =
        takenGuid ? AssetUuidGenerator::make({{source->asset(1u), target->asset(0u)->guid()}}) : nullptr;
    EXPECT_TRUE(copy({source->asset(1u)}, target, status, generator).empty() && status.isError());
    // The target had two assets, each with a folder in the package. Equal numbers show that
    // neither memory nor the package keeps a half-made copy, and the last check says the same of
    // links and the changed state.
    EXPECT_EQ(target->allAssets(), 2u);
    EXPECT_EQ(target->impl()->zipPackage()->getRoot()->folders(), 2u);
    EXPECT_FALSE(LinkMgr::get(target)->hasLinks() || target->isDirty(false));
  }
}

TEST_F(CopiesTest, CommandsLoadWhatTheyCopyAndReportFailures) {
  createSaved("target.design")->close();
  createSaved()->close();
  const std::wstring files = L" " + path("a.design") + L" " + path("target.design");
  // Both documents are closed here, so the command has to open and load them itself.
  EXPECT_EQ(run(L"AssetMgt.Copy B" + files), 0);
  EXPECT_EQ(run(L"AssetMgt.Move Design" + files), 1);  // the active asset can't be erased
  EXPECT_EQ(run(L"AssetMgt.Move B" + files), 0);
  EXPECT_EQ(DocumentMgr::get()->document(path("a.design"))->assets(), 1u);
  EXPECT_EQ(run(L"DocumentMgt.SaveCopyAs " + path("copy.design")), 0);
  // Two images were in the target, and the copy and the move of B added one each, which makes 4.
  // The failed move of Design must have added none.
  EXPECT_EQ(contents(path("copy.design")).size(), 4u);
  Alerts alerts;
  // copy.design is a file, so nothing can be created below it, and both commands must report this
  // by their code.
  for (const wchar_t* command : {L"DocumentMgt.SaveCopyAs ", L"DocumentMgt.SaveAs "})
    EXPECT_EQ(run(command + path("copy.design/below.design")), 1);
}

TEST_F(CopiesTest, ACopyTellsThatAPartHasNoFileYet) {
  Document *const part = createSaved("part.design"), *const top = createDocument();
  connect(top->asset(0u), part->asset(0u));
  // Sets a new path without writing anything there, so a link to the part would lead to no file.
  EXPECT_TRUE(part->path(path("moved.design")));
  Status status;
  top->saveCopyAs(path("copy.design"), status, false, false);
  EXPECT_EQ(status.toString(), L"The copy needs " + path("moved.design") + L", which has no file before it is saved.");

  // The part has a file, but its path is relative and doesn't hold in the present folder.
  const fs::path before = fs::current_path();
  // The relative path holds only while this folder is the current one. It is changed back before
  // the copy is made, so the copy has to find the file without it.
  fs::current_path(m_folder.path());
  EXPECT_TRUE(part->path(L"relative.design"));
  save(part);
  fs::current_path(before);
  // Clears the error of the first attempt, which would otherwise fail the last check.
  status.clear();
  top->saveCopyAs(path("copy.design"), status, false, false);
  EXPECT_OK(status);
}
}
