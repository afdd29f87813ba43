/*
 * Drives a document through edits, saves, closes and reopens, and compares what its images, notes
 * and blob folders hold afterwards. The fixture makes one document at a.design in a temporary
 * folder. Tests change its assets in transactions and then look from two sides: at the part names
 * in the saved package, and at the bytes that contents() reads through the entities. Tests that
 * load or sweep folders directly use a small serializer which copies a plain file into and out of
 * a folder's archive. Since reopen() replaces the document, pointers into the old one end there.
 */
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobMgr.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Blob/Blobs.h"

#include <fstream>

namespace Qv {
namespace {
namespace fs = std::filesystem;

class BlobTest : public BlobsTest {
protected:
  BlobTest() { m_pDocument->path(path("a.design")); }
  Asset* asset() const { return m_pDocument->asset(0u); }
  void reopen(bool initialize = true) {
    ASSERT_TRUE(m_pDocument->close());
    m_pDocument = open(path("a.design"), initialize);
  }
  // Marks the first asset dirty so that the save has something to write even after a reopen or an
  // undo. Another asset that has to be written must be marked by the test itself.
  void saveAnyway() {
    asset()->markDirty(/*newRevision*/ true);
    save(m_pDocument);
  }

  // Initialized before the constructor's body runs, so the body can already give it a path.
  Document* m_pDocument = createDocument();
};

struct SheetBlob : Blob {
  SheetBlob(Asset* asset, BlobFolder* folder) : Blob(asset, folder) {}
};

struct SheetSerializer : BlobSerializer {
  SheetSerializer(std::wstring path) : BlobSerializer(UniqueString::find("sheet", true), true), file(std::move(path)) {
    // A second identifier for the same serializer. The test looks it up after the serializer's
    // scope has ended and expects nullptr.
    shareWithBlobIdentifier(UniqueString::find("leaf", true));
  }
  Blob* doLoad(Asset* asset, BlobFolder* folder, Status&) const override {
    // Throws instead of using the status, because the test checks that loadData() turns an
    // exception into the status text.
    if (!folder->extractZipArchiveToFile(file)) throw std::runtime_error("no sheet");
    return new SheetBlob(asset, folder);
  }
  void doSave(Blob* blob, Status&) const override { blob->blobFolder()->createZipArchiveFromFile(file); }
  // A save reads this file and a load writes it, so a test can delete it in between to prove that
  // the load brought it back.
  const std::wstring file;
};
}

TEST_F(BlobTest, ImagesOfAllSizesComeBackAndAreWrittenOutOnlyWhenAskedFor) {
  PathInfo::root(m_folder.path().string());  // no other process writes images to this folder
  const Images images{{"small.JPEG", "abc"},
                      {"noise.png", randomBytes(2'500'000, 1)},
                      {"plain.tiff", std::string(3'000'000, 'x') + "end"},
                      {"medium", std::string(100'000, 'y')}};
  for (const auto& [name, bytes] : images) setImage(asset(), name, writeFile(name, bytes));
  save(m_pDocument);
  // The four images have 3 + 2,500,000 + 3,000,003 + 100,000 bytes, about 5.6 MB. The random one
  // hardly shrinks and the runs of one letter shrink to almost nothing, so the limit holds only if
  // the package compresses them.
  EXPECT_LT(fs::file_size(path("a.design")), 2'700'000u);
  // With the originals gone, the bytes can come only from the package.
  for (const auto& [name, bytes] : images) fs::remove(path(name));
  reopen();
  saveAnyway();
  // The extension in the package is a normalized one: small.JPEG counts as .jpg and plain.tiff as
  // .tif. The image "medium" has no extension and is the second .jpg.
  for (const auto& [extension, count] : {std::pair(".jpg", 2u), {".png", 1u}, {".tif", 1u}})
    EXPECT_EQ(partsOf(path("a.design"), extension).size(), count);

  // Touches two of the four images, one through its members and one through its file name. The
  // directory may then hold the 100,000 bytes of "medium" but not the 2,500,000 of the untouched
  // noise.png.
  JSONGetMembersVisitor(image(asset(), "medium").target()).getMembers();
  const fs::path file = image(asset(), "small.JPEG")->fileName();
  std::set<std::uintmax_t> sizes;
  // A file can vanish between the listing and the call. With an error code file_size() then
  // returns the largest value, which matches neither size below, instead of throwing.
  std::error_code gone;
  for (const fs::directory_entry& other : fs::directory_iterator(file.parent_path()))
    sizes.insert(fs::file_size(other, gone));
  EXPECT_TRUE(sizes.contains(100'000));
  EXPECT_FALSE(sizes.contains(2'500'000));
  // Has to come after the size checks, because contents() asks each image for its file. EXPECT_EQ
  // would print megabytes on a failure.
  EXPECT_TRUE(contents(m_pDocument) == images);
  m_pDocument->close();
  EXPECT_FALSE(fs::exists(file));
  // The root is a static setting that outlives the fixture, so later tests would still see this
  // folder.
  PathInfo::root({});
}

TEST_F(BlobTest, ARewrittenFileIsStoredAgainHoweverSoon) {
  setImage(asset(), "i", writeFile("i.png", "one"));
  save(m_pDocument);
  // "one" and "two" have three bytes each and the old time is put back, so neither size nor time
  // reveals the change.
  const auto time = fs::last_write_time(path("i.png"));
  writeFile("i.png", "two");
  fs::last_write_time(path("i.png"), time);
  saveAnyway();
  reopen();
  const std::wstring file = image(asset(), "i")->fileName();
  EXPECT_EQ(readFile(file), "two");
  const auto writtenOut = fs::last_write_time(file);  // the time of the image, not of the writing
  // The same again for the file that the reopened document names: still three bytes, still the old
  // time, and the next save must pick up the new content.
  std::ofstream(fs::path(file)) << "six";
  fs::last_write_time(file, writtenOut);
  saveAnyway();
  reopen();
  EXPECT_EQ(contents(m_pDocument), (Images{{"i", "six"}}));
}

TEST_F(BlobTest, AnUndoShowsTheStoredBytesNotWhatTheOldFileHoldsNow) {
  setImage(asset(), "i", writeFile("i.png", "one"));
  save(m_pDocument);
  setImage(asset(), "i", writeFile("i.png", "two"));
  save(m_pDocument);
  // One .png part is left and i.png now holds "two", so the undo has to find "one" in neither of
  // these places.
  EXPECT_EQ(partsOf(path("a.design"), ".png").size(), 1u);
  m_pDocument->transactionMgr()->undo(nullptr);
  EXPECT_EQ(contents(m_pDocument), (Images{{"i", "one"}}));
}

TEST_F(BlobTest, WhatCannotBeStoredIsAWarningThatNamesTheFile) {
  setImage(asset(), "missing", path("missing.png"));
  setImage(asset(), "other", writeFile("other.bmp", "abc"));
  Alerts alerts;
  Status status;
  // Calls the document directly, since the helper save() fails on a warning.
  EXPECT_TRUE(m_pDocument->save(status, nullptr));
  EXPECT_TRUE(status.isWarning());
  for (const wchar_t* name : {L"missing.png", L"other.bmp"})
    EXPECT_NE(status.toString().find(name), std::wstring::npos);
  // The entity still refers to this path, so the file is stored by the next save without another
  // setImage().
  writeFile("missing.png", "late");
  // Removes the image that would warn again, and marks the asset dirty for the save below.
  setImage(asset(), "other", {});
  save(m_pDocument);
  EXPECT_EQ(partsOf(path("a.design"), ".png").size(), 1u);
}

TEST_F(BlobTest, ASaveKeepsTheBlobsOfSegmentsThatAreNotLoaded) {
  setImage(asset(), "i", writeFile("i.png", "one"));
  save(m_pDocument);
  reopen(/*initialize*/ false);
  Status status;
  // The status comes in with an old error, and the call must still hand it back as ok.
  status.addError(L"of another call");
  m_pDocument->loadAllBlobFoldersAndParts(status);
  EXPECT_TRUE(status.isOk());
  for (const bool isAsLatest : {false, true}) {
    FlagsManager::get()->setFeatureValue("openAsLatestEnabled", isAsLatest);
    // The note is added anew in each round, because the round with the flag off expects the call
    // to drop it and the round with the flag on expects it to stay.
    status.add(StatusCode::makeNote(L"", "openForReferenceXAWithoutRG"));
    m_pDocument->loadAllBlobFoldersAndParts(status);
    EXPECT_EQ(status.matchingNote("openForReferenceXAWithoutRG").first, isAsLatest);
  }
  // The flags belong to a process-wide manager, so the value would carry over into later tests.
  FlagsManager::get()->resetFeatureValue("openAsLatestEnabled");
  EXPECT_EQ(asset()->impl()->blobFolders(), 1u);
  // Requests just this segment and not the design segment, where the image is a root. The save
  // then meets an asset that is only partly loaded and must not take the image's blob for unused.
  AssetDataLoader({{asset(), {asset()->segment(SegmentType::eZOR)->segmentType()}}}).load(status);
  saveAnyway();
  asset()->fullyInitializeIfNeeded(status);
  EXPECT_EQ(asset()->impl()->blobs(), 1u);
  reopen();
  EXPECT_EQ(contents(m_pDocument), (Images{{"i", "one"}}));
}

TEST_F(BlobTest, APastedImageHasAFileAndAPartOfItsOwn) {
  setImage(asset(), "stored", writeFile("s.png", "stored"));
  save(m_pDocument);
  reopen();
  // This image has never been saved, so the copy covers both a source in the package and one that
  // is still a file on disk.
  setImage(asset(), "new", writeFile("n.png", "new"));
  CloningContext context;
  ASSERT_TRUE(CloneManager::get()->copy({image(asset(), "stored"), image(asset(), "new")}, context));
  {
    TransactionUtil::Transactor transaction(asset(), "");
    CloneManager::EntityMap clones;
    ASSERT_TRUE(CloneManager::get()->paste({{design(asset()), design(asset())}}, clones, context));
    // The map leads from each source to its clone. The clones become roots because contents()
    // looks only at roots.
    for (const std::string name : {"stored", "new"})
      design(asset())->addRoot(clones.at(image(asset(), name)), name + "2");
    transaction.commit();
  }
  CloneManager::get()->clear();
  // Changes just the clone's file. If both images shared a file or a part, "stored" would also
  // read "stored!" after the reopen.
  std::ofstream(fs::path(image(asset(), "stored2")->fileName()), std::ios::app) << "!";
  saveAnyway();
  reopen();
  EXPECT_EQ(contents(m_pDocument),
            (Images{{"stored", "stored"}, {"stored2", "stored!"}, {"new", "new"}, {"new2", "new"}}));
}

// A package with a folder without a manifest would be damaged.
TEST_F(BlobTest, AnAssetThatOneStepHasMadeAndDeletedLeavesNothingInTheFile) {
  TransactionMgr* const history = m_pDocument->transactionMgr();
  save(m_pDocument);
  // The outer transaction spans the creation, the image, the note and the deletion, so the undo
  // and redo below replay them as one step, with no state in which the asset remains.
  history->start(L"Insert and delete");
  Asset* const gone = createAsset(m_pDocument, L"Gone");
  setImage(gone, "i", writeFile("i.png", "image"));
  addNote(gone, "n", "note", /*external*/ false);
  Status status;
  gone->markForDelete(status);
  history->commit();
  saveAnyway();
  history->undo();
  history->redo();
  saveAnyway();
  EXPECT_TRUE(partsOf(path("a.design"), "Gone").empty());
}

TEST_F(BlobTest, ATriggerKeepsItsPartAndGetsItBackAfterAnUndo) {
  addNote(asset(), "in", "inside", /*external*/ false);
  addNote(asset(), "out", "outside", /*external*/ true);
  save(m_pDocument);
  // The notes have no pending text in this second save. Their parts survive because each note
  // marks its blob as used.
  saveAnyway();
  // One part is the text of "in", the other the record that points to the external file of "out".
  EXPECT_EQ(partsOf(path("a.design"), "Notes.BlobParts/").size(), 2u);
  // An empty path removes the root whatever its kind, so this works for notes too. Each call is
  // its own transaction, hence the two undos below.
  for (const char* name : {"in", "out"}) setImage(asset(), name, {});
  save(m_pDocument);
  EXPECT_TRUE(partsOf(path("a.design"), "Notes").empty());
  EXPECT_FALSE(fs::exists(path("a.Blobs")));
  for (int i = 0; i < 2; ++i) m_pDocument->transactionMgr()->undo(nullptr);
  saveAnyway();
  reopen();
  EXPECT_EQ(contents(m_pDocument), (Images{{"in", "inside"}, {"out", "outside"}}));
}

TEST_F(BlobTest, ExternalFilesStayInTheirFolderAndGoWithTheirAsset) {
  // The name contains path separators and parent steps, yet the external file must lie directly in
  // a.Blobs.
  Asset* const other = createAsset(m_pDocument, L"../../B");
  addNote(other, "n", "text", /*external*/ true);
  save(m_pDocument);
  const fs::path file = StrongRef<Note>(design(other)->rootEntity("n"))->part()->externalFilePath();
  EXPECT_EQ(file.parent_path(), path("a.Blobs"));
  Status status;
  other->erase(status);
  // The package on disk still refers to the file, so it has to stay until a save has written a
  // package without the asset.
  EXPECT_TRUE(fs::exists(file));
  saveAnyway();
  EXPECT_FALSE(fs::exists(file));
}

TEST_F(BlobTest, ARecordReachesOnlyFilesInAFolderOfBlobs) {
  const TemporaryFolder elsewhere;
  std::ofstream(elsewhere.path() / "secret") << "secret";
  writeFile("secret", "secret");
  fs::create_directory(path("x.Blobs"));
  writeFile("x.Blobs/good", "good");
  fs::create_symlink(elsewhere.path() / "secret", path("x.Blobs/link"));
  fs::create_directory_symlink(elsewhere.path(), path("y.Blobs"));
  auto* const folder = BlobPartFolder::from(asset()->blobFolder(L"F", false, true));
  // The first line of a record names the file. The second case shows that a leading blank, a
  // backslash and a trailing carriage return are tolerated. The "?" cases leave a .Blobs folder by
  // a plain path, a parent step, a linked file, a linked folder or an absolute path, and nothing
  // is extracted.
  const std::pair<std::string, const char*> cases[] = {{"x.Blobs/good", "good"},
                                                       {" x.Blobs\\good\r", "good"},
                                                       {"secret", "?"},
                                                       {"x.Blobs/../secret", "?"},
                                                       {"x.Blobs/link", "?"},
                                                       {"y.Blobs/secret", "?"},
                                                       {(elsewhere.path() / "secret").string(), "?"}};
  for (const auto& [place, expected] : cases) {
    ZipPart* const record =
        folder->zipFolder()->createPartFromFile(writeFile("record", place + "\nsource\n"), L"p.lnk");
    BlobPart* const part = BlobPart::make(folder, record);
    part->extractZipPartToFile(path("out"));
    EXPECT_EQ(readFile(path("out")), expected) << place;
    // Whatever the record says, the part's own external path stays in this document's folder.
    EXPECT_EQ(fs::path(part->externalFilePath()).parent_path(), path("a.Blobs"));
    // Without this, a refused case would read the bytes that an earlier one left. The part goes as
    // well, since the next round uses the name p.lnk again.
    fs::remove(path("out"));
    part->destroy();
  }
}

TEST_F(BlobTest, PartsAreFoundInAnyCaseAndNeverShareAName) {
  auto* const folder = BlobPartFolder::from(asset()->blobFolder(L"Scans", false, true));
  EXPECT_EQ(asset()->blobFolder(L"SCANS", false, false), folder);
  BlobPart* const photo = folder->makeBlobPart(L"A/Photo.PNG", /*owner*/ false);
  BlobPart* const plain = folder->makeBlobPart(L"a", L"jpg", /*external*/ true, /*owner*/ false, /*exactName*/ true);
  EXPECT_EQ(photo->identifier(), ".png");
  EXPECT_TRUE(plain->isExternal());
  EXPECT_EQ(folder->mapBlobParts().begin()->second, photo);
  EXPECT_EQ(folder->blobPart(L"photo.png"), photo);
  // The folder in a path counts only if both sides have one: "photo.png" finds A/Photo.PNG and
  // "Folder/A.jpg" finds a.jpg, but B/ does not match A/.
  EXPECT_EQ(folder->blobPart(L"B/Photo.PNG"), nullptr);
  EXPECT_EQ(folder->blobPart(L"Folder/A.jpg"), plain);
  Alerts alerts;
  // Creation is stricter than lookup: the bare name is taken in another case, so the different
  // folder doesn't help and an alert is raised.
  EXPECT_EQ(folder->makeBlobPart(L"B/photo.png", /*owner*/ false), nullptr);
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"_blobPartByPath(uniquePath) == NULL"});
}

TEST_F(BlobTest, ABlobFolderIsLoadedByTheSerializerOfItsNameAndSweptWhenUnused) {
  {
    const SheetSerializer serializer(writeFile("sheet", "cells"));
    auto* const folder = static_cast<BlobFolder*>(asset()->blobFolder(L"Sheet", true, true));
    Status status;
    {
      Alerts alerts;
      folder->loadData(status);
      EXPECT_EQ(status.toString(), L"no sheet");
    }
    status.clear();
    (new SheetBlob(asset(), folder))->save(status);
    // The blob attached itself to the folder when it was constructed, so blob({}) finds it.
    // Erasing it forces the next loadData() to go through doLoad().
    folder->blob({})->erase();
    fs::remove(path("sheet"));
    folder->loadData(status);
    EXPECT_EQ(readFile(path("sheet")), "cells");
    EXPECT_TRUE(status.isOk() && folder->blob({})->loaded());
    EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(L"BlobMgt.List", true).message,
              L"Blobs\r\n===============\r\nBlob Path: , SerializerIdentifier: sheet, ExistsOnDisk: 1\r\n");
    // No entity marks this blob or its folder as used, so the save sweeps both.
    saveAnyway();
    EXPECT_EQ(asset()->impl()->blobs() + asset()->impl()->blobFolders(), 0u);
    EXPECT_TRUE(partsOf(path("a.design"), "Sheet").empty());
  }
  Alerts alerts;
  EXPECT_EQ(BlobMgr::get()->blobSerializer("leaf"), nullptr);
}

TEST_F(BlobTest, TheFileOfABlobFolderComesBackWithTheEntitiesOfItsAsset) {
  Asset* const other = createAsset(m_pDocument, L"Other");
  TransactionMgr* const history = m_pDocument->transactionMgr();
  const auto folderOf = [](const Asset* asset, bool create) {
    return static_cast<BlobFolder*>(asset->blobFolder(L"Sheet", /*isBlobFolder*/ true, create));
  };
  for (const Asset* const one : {asset(), other})
    EXPECT_TRUE(folderOf(one, /*create*/ true)->createZipArchiveFromFile(writeFile("sheet", "cells")));
  // Saves so that both folders are swept, runs the step, and is true if the step brought back the
  // first asset's folder with its bytes. The other asset is the control: no step touches it, so
  // its folder must stay away.
  const auto isBackAfter = [&](const std::function<void()>& step) {
    other->markDirty(/*newRevision*/ true);
    saveAnyway();  // the save removes both folders, since nothing marks them as used
    EXPECT_FALSE(folderOf(asset(), /*create*/ false) || folderOf(other, /*create*/ false));
    fs::remove(path("sheet"));
    step();
    const BlobFolder* const folder = folderOf(asset(), /*create*/ false);
    return folder && folder->extractZipArchiveToFile(path("sheet")) && readFile(path("sheet")) == "cells" &&
           !folderOf(other, /*create*/ false);
  };
  addNote(asset(), "note", "text", /*external*/ false);
  EXPECT_TRUE(isBackAfter([&] { history->undo(); }));
  EXPECT_TRUE(isBackAfter([&] {
    // The empty new folder must not win over the stored archive that the redo brings back.
    folderOf(asset(), /*create*/ true);  // a new folder, which no save has stored
    history->redo();
  }));
  // The helper saves while this transaction is open, so the abort must restore a folder that was
  // swept in the middle of it.
  history->start(L"Delete");
  design(asset())->removeRoot("note");
  EXPECT_TRUE(isBackAfter([&] { history->abort(); }));
}
}
