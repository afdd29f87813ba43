// Edits of files that need not be open, exported archives, and the document's own data.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/DocumentDataRoot.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Request/OpenDocumentRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/ExportedDistributedDesignFile.h"
#include "DataModel/Utility/FileUtilities.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/FailingCall.h"

#include <thread>

namespace Qv {
namespace {
// Checks operations on files that work without an open document: edits of stored links and
// properties, copies of files and folders, and archives that are unpacked when opened. The archive
// tests pack files with makeArchive(), open the result by a request and look at the folder "x_1"
// beside it, which goes or stays depending on what was written. filesOutsideUnpacked() is compared
// before and after to show that nothing else has changed. The last test covers the root entity of
// a document's own data.
class ClosedFilesTest : public BlobsTest {
protected:
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;

  Document* createAt(const std::string& name) const {
    Document* const document = createDocument();
    document->path(path(name));
    save(document);
    return document;
  }

  // Makes "a.design" with the auxiliary links "one" and "two".
  Document* createWithLinks() const {
    createAt("part.design")->close();
    Document* const document = createAt("a.design");
    for (const wchar_t* name : {L"one", L"two"})
      LinkMgr::get(document)->createLink(name, path("part.design"), ELinkType::eAuxiliary, EPathType::eAbsolute, false,
                                         true);
    document->markDirty(/*newVersion*/ true);
    save(document);
    return document;
  }

  // Reads the links from the file and not from an open document. Each gives its name, a colon, its
  // version URN and its attribute "k", so a new file reads "one: two: " and one with "k" set to
  // "x" on the first link reads "one:x two: ".
  std::wstring storedLinks() const {
    std::vector<std::shared_ptr<LinkInfo>> links;
    EXPECT_TRUE(LinkMgr::readLinksFromDisk(path("a.design"), links));
    std::wstring text;
    for (const auto& link : links) text += link->name() + L":" + link->versionUrn() + link->attributeValue("k") + L" ";
    return text;
  }

  // Writes "x.o3z" with the manifest and the given files, whose names are relative to the test
  // folder. A name such as "sub/part.design" is put into a folder "sub" of the package. The files
  // must have been saved before, since they are copied from disk.
  std::wstring makeArchive(const std::string& manifest, const std::vector<std::string>& files) const {
    Status status;
    const auto package = ZipPackage::create(path("x.o3z"), status);
    package->getRoot()->createPartFromJSONNode(L"Manifest.json", JSONNode(manifest));
    for (const std::string& file : files) {
      ZipFolder* place = package->getRoot();
      const std::filesystem::path inside(file);
      if (inside.has_parent_path()) place = place->createFolder(inside.parent_path().wstring());
      place->createPartFromFile(path(file), inside.filename().wstring());
    }
    EXPECT_TRUE(package->save(status));
    return path("x.o3z");
  }

  // Makes an archive of "top.design", which references "part.design".
  std::wstring makeArchiveOfAssembly(const std::string& subfolder = {}) const {
    // The part stays open while the top gets its reference. Everything is closed before packing,
    // by closing document 0 until none is left, so that a later opening starts from the archive.
    const std::string assembly = subfolder + "top.design", part = subfolder + "part.design";
    Document* const top = createAt(assembly);
    top->asset(0u)->addAssetRef(createAt(part)->asset(0u), ELinkType::eRequired, EPathType::eRelative);
    top->asset(0u)->markDirty(/*newRevision*/ true);
    save(top);
    while (DocumentMgr::get()->documents() != 0) DocumentMgr::get()->document(0u)->close();
    return makeArchive(R"({"root":")" + assembly + R"("})", {assembly, part});
  }

  // The status stays in here; a caller sees a failure only as a null document.
  static Document* openByRequest(const std::wstring& file) {
    Status status;
    OpenDocumentRequest request(file, /*withUI*/ false);
    request.execute(status);
    return request.document();
  }

  // Maps each path to its bytes, and folders to an empty text, so that even a new empty folder
  // makes a difference. Paths with "/x_" are left out: that covers the unpacked folders "x_1" and
  // "x_2", but not the archive "x.o3z" itself.
  std::map<std::string, std::string> filesOutsideUnpacked() const {
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(m_folder.path()))
      if (entry.path().string().find("/x_") == std::string::npos)
        files[entry.path()] = entry.is_directory() ? "" : readFile(entry.path().wstring());
    return files;
  }
};
}

TEST_F(ClosedFilesTest, EachEditChangesTheFileOnceOrNotAtAll) {
  DocumentMgr* const mgr = DocumentMgr::get();
  const std::wstring file = path("a.design"), part = path("part.design");
  // Each edit stands beside the text that storedLinks() must give afterwards, starting from "one:
  // two: ".
  const std::pair<std::function<bool()>, const wchar_t*> edits[] = {
      {[&] { return mgr->updateLinkInfoOnDisk(file, L"one", file, part, part, L"u?version=2", L"l", L"Part"); },
       L"one:u?version=2 two: "},
      {[&] { return mgr->updateUriForLinkInfoOndisk(file, L"two", L"u?version=3"); }, L"one: two:u?version=3 "},
      {[&] { return mgr->updateDocManifestLinkInfo(path("none"), file, L"", L"two", L"u?version=4"); },
       L"one: two:u?version=4 "},
      {[&] {
         return mgr->updateAttributeForLinkInfoOnDisk(file, L"one", {{"k", L"x"}}, false);
       },
       L"one:x two: "},
      {[&] {
         return mgr->bulkUpdateLinkInfoOnDisk({{file, {{L"", L"two", file, part, part, L"u?version=5", L"", L""}}}});
       },
       L"one: two:u?version=5 "},
      {[&] { return mgr->removeLinkInfoOnDisk(file, L"one"); }, L"two: "},
      {[&] {
         return mgr->updateLinkInfoOnDisk(file, {L"one", L"two"}, {}, true, "{}");
       },
       L""},
      {[&] { return mgr->updateLineageSnapshotOnDisk(file, L"other"); }, L"one: two: "}};
  for (const auto& [edit, expected] : edits) {
    SCOPED_TRACE(ToHString(expected));
    // Writes the file anew, so that no edit builds on the one before.
    createWithLinks()->close();
    const std::string before = readFile(file);
    {
      Alerts alerts;
      // The first attempt fails inside the edit. It must return false and leave every byte as it
      // was; the second runs after this object has gone and must succeed.
      const FailingCall failing(2);
      EXPECT_FALSE(edit());
    }
    EXPECT_TRUE(readFile(file) == before);
    EXPECT_TRUE(edit());
    // Needed for the lineage edit, whose expected links are the same as at the start; only this
    // shows that it wrote something.
    EXPECT_TRUE(readFile(file) != before);
    EXPECT_EQ(storedLinks(), expected);
    EXPECT_TRUE(open(file)->close());
  }
  // Edits with nothing to change must not write the file at all. Updating an unknown link still
  // counts as success, whereas removing one does not.
  const auto time = std::filesystem::last_write_time(file);
  EXPECT_TRUE(mgr->updateUriForLinkInfoOndisk(file, L"unknown", L"u?version=1"));
  EXPECT_FALSE(mgr->removeLinkInfoOnDisk(file, L"unknown"));
  EXPECT_FALSE(mgr->removeLinkInfoOnDisk(path("none"), L"one"));
  EXPECT_EQ(std::filesystem::last_write_time(file), time);

  // The set form reports the link that isn't there by an alert but still writes the properties and
  // returns true. The form for a single link returns false.
  const std::unordered_set<UpdateLinkInfo> update{{L"one", file, part, part, L"", L"", L""}};
  Alerts alerts;
  // This file has no links, so only its properties change.
  EXPECT_TRUE(mgr->updateLinkInfoOnDisk(part, {}, update, true, R"({"a":1})"));
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_FALSE(mgr->updateLinkInfoOnDisk(part, L"one", file, part, part, L"", L"", L""));
  Status status;
  EXPECT_EQ(Utility::readPropertiesStream(part, status), R"({"a":1})");
  // Clears the alerts so far, so that the last check sees only the one from
  // writePropertiesStream(), which expects a status without errors.
  alerts.take();
  status.addError(L"of another call");
  Utility::writePropertiesStream(part, "{}", status);
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"status.isOk()"});
}

TEST_F(ClosedFilesTest, AnOpenDocumentGoesOnWithItsEditedFile) {
  Document* const document = createWithLinks();
  setImage(document->asset(0u), "i", writeFile("i.png", "image"));
  save(document);
  // With its source gone, the image can only come from what the document has saved.
  std::filesystem::remove(path("i.png"));
  // Counted after the removal, so that any file added or lost by the later save shows up.
  const long files = m_folder.files();
  Status status;
  Utility::writePropertiesStream(document->path(), R"({"a":1})", status);
  EXPECT_EQ(Utility::readPropertiesStream(document->path(), status), R"({"a":1})");
  document->markDirty(/*newVersion*/ true);
  save(document);  // the save must know that this program has changed the file
  EXPECT_EQ(m_folder.files(), files);
  EXPECT_EQ(contents(document), (Images{{"i", "image"}}));
}

// The first link is turned into one to a copied target: it now has "new?version=1" and remembers
// "old?version=7" as the URN before the copy. The second, still auxiliary, has that old URN.
// Opening the document must match the two and move the second link to "new?version=1".
TEST_F(ClosedFilesTest, AuxiliaryLinksOfACopyFollowTheCopiedTarget) {
  createWithLinks()->close();
  ClosedFileEditor editor(path("a.design"));
  const auto& links = editor.manifest()->m_links;
  links[0].link->linkType(ELinkType::eDerived);
  links[0].link->versionUrn(L"new?version=1");
  links[0].link->addAttribute(LinkInfo::TargetVersionUrnBeforeCopy, L"old?version=7");
  links[1].link->versionUrn(L"old?version=7");
  editor.manifest()->m_lineageSnapshot = L"NA_EXPORT";
  // The manifest was changed in place through its links, so the editor has to be told before
  // commit().
  editor.manifestChanged();
  ASSERT_TRUE(editor.commit());
  EXPECT_EQ(LinkMgr::get(open(path("a.design")))->linkInfo(L"two")->versionUrn(), L"new?version=1");
  // The new URN must be in the file too, although the document was opened and not saved here.
  EXPECT_EQ(storedLinks(), L"one:new?version=1 two:new?version=1 ");
}

TEST_F(ClosedFilesTest, AFolderIsNeverCopiedOverOrIntoItself) {
  std::filesystem::create_directories(path("a/b"));
  std::filesystem::create_directories(path("c/old"));
  writeFile("a/b/file", "bytes");
  // A link to itself, which can't be resolved to any folder.
  std::filesystem::create_symlink("loop", path("loop"));
  // In order: a folder onto itself, onto its parent, into its own subfolder, a file in place of a
  // folder, and a target that can't be resolved.
  for (const auto& [from, to] :
       {std::pair("a", "a/"), {"a/b", "a"}, {"a", "a/b/new"}, {"a/b/file", "c"}, {"a", "loop"}})
    EXPECT_FALSE(Utility::copyDirectoryRecursively(path(from), path(to))) << from << " to " << to;
  // A copy replaces the target folder instead of merging into it, so "old" is gone afterwards.
  EXPECT_TRUE(Utility::copyDirectoryRecursively(path("a"), path("c")));
  EXPECT_FALSE(std::filesystem::exists(path("c/old")));
  // Without overwriting, an existing target counts as success and keeps its bytes.
  EXPECT_TRUE(Utility::copyFile(writeFile("other", "other"), path("c/b/file"), /*overwrite*/ false));
  EXPECT_EQ(readFile(path("c/b/file")), "bytes");
  EXPECT_TRUE(Utility::copyFile(path("other"), path("c/b/file"), /*overwrite*/ true));
  EXPECT_EQ(readFile(path("c/b/file")), "other");
}

// Two threads copy different files to the same free name without overwriting. The later one must
// keep the file of the first and still return true, so both read the same bytes: if "source1"
// arrives first, both see "source1". A target that was replaced, or visible before it was
// complete, could make the two differ.
TEST_F(ClosedFilesTest, OfTwoCopiesToAFreeNameOneStays) {
  for (int round = 0; round < 50; ++round) {
    const std::wstring target = path("copy" + std::to_string(round));
    std::string seen[2];
    const auto copy = [&](int own) {
      EXPECT_TRUE(Utility::copyFile(path("source" + std::to_string(own)), target, /*overwrite*/ false));
      // Read right after the thread's own copy, not after both are done, when the two would agree
      // anyway. Each thread writes only its own element, and they are compared after join().
      seen[own] = readFile(target);
    };
    for (const char* const name : {"source0", "source1"}) writeFile(name, name);
    std::thread other(copy, 1);
    copy(0);
    other.join();
    ASSERT_EQ(seen[0], seen[1]) << round;
  }
}

TEST_F(ClosedFilesTest, AnArchiveOpensWithinItsFolderWhichGoesUnlessItWasSaved) {
  Document* const top = createAt("top.design");
  for (const char* name : {"inside.design", "outside.design"})
    top->asset(0u)->addAssetRef(createAt(name)->asset(0u), ELinkType::eRequired, EPathType::eAbsolute);
  top->asset(0u)->markDirty(/*newRevision*/ true);
  save(top);
  while (DocumentMgr::get()->documents() != 0) DocumentMgr::get()->document(0u)->close();
  // Only one of the two referenced files is packed. The opened top therefore has one link, and two
  // documents are open: the top and "inside.design".
  const std::wstring archive = makeArchive(R"({"root":"top.design"})", {"top.design", "inside.design"});
  const auto before = filesOutsideUnpacked();
  // The first round saves nothing, so its folder goes and the second round gets "x_1" again.
  for (const bool saves : {false, true}) {
    Document* const document = openByRequest(archive);
    ASSERT_TRUE(document);
    EXPECT_EQ(document->path(), path("x_1/top.design"));
    EXPECT_EQ(LinkMgr::get(document)->numLinks(), 1u);
    EXPECT_EQ(DocumentMgr::get()->documents(), 2u);
    // Marked in both rounds, to show that a change without a save doesn't keep the folder.
    document->markDirty(/*newVersion*/ true);
    if (saves) save(document);
    EXPECT_TRUE(document->close());
    EXPECT_EQ(std::filesystem::exists(path("x_1")), saves);
  }
  EXPECT_EQ(filesOutsideUnpacked(), before);
  // "x_1" stayed after the save, so the next unpacking takes "x_2". The referenced file is put
  // under "_XRef_" there.
  EXPECT_EQ(ExportedDistributedDesignFile(archive).getRootAssemblyPath(), path("x_2/top.design"));
  EXPECT_TRUE(std::filesystem::exists(path("x_2/_XRef_/inside.design")));
}

// While the archive is open, its part is opened by itself, or another program works in the folder.
TEST_F(ClosedFilesTest, TheFolderOfAnArchiveStaysWhenAnythingWasSavedThere) {
  const std::wstring archive = makeArchiveOfAssembly();
  // "stays" tells whether the folder must outlive the closing of the document: reading a part
  // doesn't keep it, but writing there by any route does, and so does closing during a
  // termination.
  const struct {
    const char* what;
    std::function<void()> work;
    bool stays;
  } cases[]{{"a part is read", [&] { open(path("x_1/part.design"))->close(); }, false},
            {"a part is saved",
             [&] {
               Document* const part = open(path("x_1/part.design"));
               part->markDirty(/*newVersion*/ true);
               save(part);
               part->close();
             },
             true},
            {"the properties of a part are written",
             [&] {
               Status status;
               Utility::writePropertiesStream(path("x_1/part.design"), "{}", status);
             },
             true},
            {"a new document", [&] { createAt("x_1/new.design")->close(); }, true},
            {"a file of the user", [&] { writeFile("x_1/notes", "mine"); }, true},
            {"a termination", [&] { AutoSaveController::get()->remoteTermination(true); }, true}};
  for (const auto& [what, work, stays] : cases) {
    Document* const document = openByRequest(archive);
    ASSERT_TRUE(document);
    work();
    EXPECT_TRUE(document->close());
    // Undoes the last case, so that the openings after the loop run normally.
    AutoSaveController::get()->remoteTermination(false);
    EXPECT_EQ(std::filesystem::exists(path("x_1/part.design")), stays) << what;
    // Removes what a case has left, so that the next archive is unpacked to "x_1" again.
    std::filesystem::remove_all(path("x_1"));
  }
  // With the root in a subfolder, the whole unpacked folder must go and not just "sub".
  EXPECT_TRUE(openByRequest(makeArchiveOfAssembly("sub/"))->close());
  EXPECT_FALSE(std::filesystem::exists(path("x_1")));

  // The folder is shared by the documents opened from it and goes with the last of them, not with
  // the one that the request opened.
  Document* const document = openByRequest(makeArchiveOfAssembly());
  Document* const part = open(path("x_1/part.design"));
  EXPECT_TRUE(document->close());
  EXPECT_TRUE(std::filesystem::exists(path("x_1/top.design"))) << "The part is still open.";
  EXPECT_TRUE(part->close());
  EXPECT_FALSE(std::filesystem::exists(path("x_1")));
}

TEST_F(ClosedFilesTest, AHostileArchiveTouchesNothingOutsideItsFolder) {
  createAt("a.design")->close();
  // These roots lead upwards, name the folder itself, are empty or start at the top of the file
  // system. Seen from "x_1", "../a.design" is the file made above, so following it would find a
  // real document; each must be refused and the folder removed.
  for (const std::string root : {"../a.design", "sub/../../a.design", "..", ".", "", "/../a.design"}) {
    const std::wstring archive = makeArchive(R"({"root":")" + root + R"("})", {});
    const auto before = filesOutsideUnpacked();
    EXPECT_EQ(openByRequest(archive), nullptr) << root;
    EXPECT_FALSE(std::filesystem::exists(path("x_1"))) << root;
    // Used directly, the class must give an empty path as well. It may leave its folder, which is
    // why the round ends with a removal.
    ExportedDistributedDesignFile current(archive);
    EXPECT_EQ(current.getRootAssemblyPath(), L"") << root;
    EXPECT_TRUE(open(path("a.design"))->close());
    EXPECT_EQ(filesOutsideUnpacked(), before) << root;
    std::filesystem::remove_all(path("x_1"));
  }
  // An archive that doesn't exist gives null in the same way.
  EXPECT_EQ(openByRequest(path("nowhere/x.o3z")), nullptr);
}

// The redirection sends link "one" to "../part.design", which from the unpacked folder is the
// existing file beside the archive. The link's stored absolute path leads to that file too. It
// must still count as not resolvable, because it lies outside the archive's folder.
TEST_F(ClosedFilesTest, RedirectionsDoNotLeadOutOfAnArchive) {
  createWithLinks()->close();
  const std::string text = R"({"references":[{"from":"a","relativePath":"../part.design","type":"XREF",)"
                           R"("properties":[{"velkornRole":{"value":"one"}}]}]})";
  Status status;
  const auto package = ZipPackage::open(path("a.design"), status);
  ZipPart* const part = package->getRoot()->createPart(L"RedirectionsStream.dat", 0, 0);
  // The stream starts with the length of the text, followed by its bytes.
  part->write(static_cast<unsigned>(text.size()));
  part->write(text.data(), static_cast<unsigned>(text.size()));
  ASSERT_TRUE(package->save(status));
  const std::wstring archive = makeArchive(R"({"root":"a.design"})", {"a.design"});
  std::filesystem::remove_all(path("_XRef_"));
  const auto before = filesOutsideUnpacked();
  Document* const document = openByRequest(archive);
  ASSERT_TRUE(document);
  std::wstring found;
  EXPECT_FALSE(LinkResolverMgr::get()->canBeResolved(LinkMgr::get(document)->linkInfo(L"one"), found));
  EXPECT_TRUE(document->close());
  EXPECT_TRUE(filesOutsideUnpacked() == before);
}

TEST_F(ClosedFilesTest, TheFolderOfAnArchiveStaysWhenAWrittenFileReferencesIt) {
  const std::wstring archive = makeArchiveOfAssembly();
  // Leaves the unpacked part as the only one that a written file can refer to.
  std::filesystem::remove(path("part.design"));
  // Each way is also the name of the file written. "dropped" writes a copy without the outside
  // references, so the folder can go; "copy" keeps them, and "assets" carries them into another
  // document, so in both cases the part must stay.
  for (const std::string way : {"dropped", "copy", "assets"}) {
    Document* const document = openByRequest(archive);
    ASSERT_TRUE(document);
    // Taken from the document, since the name changes: "dropped" frees "x_1" for "copy", which
    // keeps it, so "assets" gets "x_2".
    const std::filesystem::path folder = std::filesystem::path(document->path()).parent_path();
    Status status;
    if (way == "assets") {
      document->asset(0u)->fullyInitializeIfNeeded(status);
      Document* const target = createAt(way);
      DocumentMgr::get()->copyAssetsToDocument({document->asset(0u)}, target, status, false, false, false, nullptr);
      save(target);
      EXPECT_TRUE(target->close());
    } else {
      document->saveCopyAs(path(way), status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ way == "dropped");
    }
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    EXPECT_TRUE(document->close());
    EXPECT_EQ(std::filesystem::exists(folder), way != "dropped") << way;
  }
}

// Asking for the root again, before or after reopening, must find the first one. find() makes
// nothing, so a new document has none until findOrCreate() is called.
TEST_F(ClosedFilesTest, TheRootOfDocumentDataIsMadeOnceAlsoInAnAssetThatIsNotLoaded) {
  Document* document = createDocument();
  EXPECT_FALSE(DocumentDataRoot::find(document));
  DocumentType* const type = document->documentType();
  // Decides which segment holds the data: that of the first asset for a document without a lineage
  // URL, otherwise none.
  type->setDocDataSegmentProvider(
      [](const Document* of) { return of->lineageUrl().empty() ? design(of->asset(0u)) : nullptr; });
  DocumentDataRoot::findOrCreate(document)->addDataEntity("name", ImageSerializer::make(design(document->asset(0u))));
  // The identifier of the first entity. The second addition under the same name must not displace
  // it, and it must be the same after reopening.
  const uint64 id = DocumentDataRoot::find(document)->getDataEntity("name")->id();
  DocumentDataRoot::findOrCreate(document)->addDataEntity("name", ImageSerializer::make(design(document->asset(0u))));
  document->path(path("a.design"));
  save(document);
  document->close();
  // The asset isn't initialized here, so findOrCreate() has to find the stored root in it and not
  // make a second one.
  document = open(path("a.design"), /*initialize*/ false);
  EXPECT_EQ(DocumentDataRoot::findOrCreate(document)->getDataEntity("name")->id(), id);
  // The provider belongs to the type, which outlives the document, and would otherwise still apply
  // to later tests.
  type->setDocDataSegmentProvider({});
}
}
