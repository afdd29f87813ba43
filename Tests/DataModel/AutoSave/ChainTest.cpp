// Backups of a document together with what lies outside its file: the documents that it references, and its blobs.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include <algorithm>
#include <filesystem>

namespace Qv {
namespace {
template <class Base>
class WithBackups : public Base {
protected:
  WithBackups() { BackupsTest::enableAutoSave(); }
  ~WithBackups() override {
    AutoSaveController::setDisabledInServiceContext(true);
    DocumentMgr::get()->impl()->closeAll();
    controller().removeAllSavedFile();
  }

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  static Document* recover(const AutoSavedFileInfo& record) {
    Status status;
    Document* const document = DocumentMgr::get()->open(record.autoSavedFile(), status, nullptr);
    if (!document) throw std::runtime_error("The copy doesn't open");
    document->asset(0u)->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk()) << status.toString();
    EXPECT_TRUE(controller().autoSavedFileOpened(document, record.autoSavedFile()));
    EXPECT_TRUE(document->path(record.oriSourceFile()));
    return document;
  }
  // Closes all documents as a crash would, and answers the one copy that is offered then.
  static AutoSavedFileInfo crash() {
    controller().remoteTermination(true);
    DocumentMgr::get()->impl()->closeAll();
    controller().remoteTermination(false);
    std::vector<AutoSavedFileInfo> records;
    controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
    EXPECT_EQ(records.size(), 1u);
    return records.at(0);
  }
};

class ChainTest : public WithBackups<LinkedDocumentsTest> {
protected:
  long copies() const { return allCopies() - m_nCopiesOfEarlierTests; }
  static long allCopies() {
    using Files = std::filesystem::recursive_directory_iterator;
    std::error_code noFolderYet;
    return std::count_if(Files(AutoSaveOptionsGroup::get()->crashRecoveryLocation(), noFolderYet), {},
                         [](const std::filesystem::path& file) { return file.extension() == ".backup"; });
  }

  // The top document refers to an entity that the part's file lacks.
  void editBoth() {
    make("parts/part");
    make("top", {"parts/part"});
    m_part = open("parts/part");
    m_top = open("top");
    const StrongRef<Node> added = Node::make(root(m_part)->segment(), L"added");
    root(m_part)->child(added);
    root(m_part)->name(L"changed");
    root(m_top)->child(added);
    for (const Document* const document : {m_part, m_top}) document->asset(0u)->markDirty(/*newRevision*/ true);
  }

  const ReferenceSpecificVersionSwitch m_partsAreEditedInPlace{false};
  const long m_nCopiesOfEarlierTests = allCopies();
  Document* m_part = nullptr;
  Document* m_top = nullptr;
};

TEST_F(ChainTest, ADocumentIsRecoveredWithWhatItReferences) {
  editBoth();
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  EXPECT_FALSE(m_part->needsAutoSave());

  const AutoSavedFileInfo record = crash();
  const AutoSavedFiles dependents = controller().getAutoSavedFiles(record.contextFolderName());
  ASSERT_EQ(dependents.size(), 1u);
  m_part = recover(dependents.begin()->second);
  m_top = recover(record);
  EXPECT_EQ(tree(m_top), "top(changed)");
  EXPECT_TRUE(root(m_part)->child());
  EXPECT_EQ(root(m_top)->child(), root(m_part)->child());

  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));  // into the same places
  EXPECT_EQ(controller().getAutoSavedFiles(record.contextFolderName()).count(dependents.begin()->first), 1u);
  EXPECT_EQ(copies(), 3);
  save(m_top);
  EXPECT_EQ(copies(), 0);
  DocumentMgr::get()->impl()->closeAll();
  EXPECT_EQ(tree(open("top")), "top(changed)");
}

TEST_F(ChainTest, AChangeOfALinkEndsTheLoanButALookDoesNot) {
  editBoth();
  const std::shared_ptr<LinkInfo> link = onlyLink(m_top);
  link->lineageUrn(L"urn");
  const std::pair<std::function<void()>, bool> steps[] = {{[&] { link->lineageId(); }, false},
                                                          {[&] { link->linkedFileModified(); }, false},
                                                          {[&] { link->timeStamp(L"1"); }, true},
                                                          {[&] { link->addAttribute("key", L"value"); }, true},
                                                          {[&] { link->removeAttribute("key"); }, true},
                                                          {[&] { link->linkType(ELinkType::eDerived); }, true},
                                                          {[&] { link->resolvedToPath(L"elsewhere"); }, true}};
  for (const auto& [step, isChange] : steps) {
    AutoSaveGate::lend(m_top, {m_top});
    AutoSaveGate::endReading({});
    step();
    EXPECT_EQ(AutoSaveGate::isAnythingLent(), !isChange);
    AutoSaveGate::takeBack();
  }
}

TEST_F(ChainTest, ADependentsCopyGoesWithItsSaveOrWithTheFolder) {
  editBoth();
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  const std::wstring context = controller().getAutoSavedFiles({}).begin()->second.contextFolderName();
  save(m_part);
  EXPECT_TRUE(controller().getAutoSavedFiles(context).empty());
  EXPECT_EQ(copies(), 1);

  m_part->markDirty(/*newVersion*/ true);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
  m_part->addLock(L"test");  // or it closes with the top document
  m_top->close();
  EXPECT_EQ(copies(), 0);
  ASSERT_TRUE(DocumentMgr::get()->isValid(m_part, /*acceptOpening*/ false));
  EXPECT_TRUE(m_part->needsAutoSave());
  m_part->releaseLock(L"test");
}

TEST_F(ChainTest, ADependentWithACopyOfItsOwnKeepsThatPlace) {
  editBoth();
  for (Document* const document : {m_top, m_part, m_top}) {
    m_part->markDirty(/*newVersion*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  }
  EXPECT_EQ(controller().getAutoSavedFiles({}).size(), 2u);
  EXPECT_EQ(copies(), 2);
}

TEST_F(ChainTest, ARecoveredAssemblyFindsItsPartsAndStillMovesWithThem) {
  make("old/parts/bolt");
  make("old/parts/sub", {"old/parts/bolt"});
  make("old/top", {"old/parts/sub"});
  m_top = open("old/top");
  root(m_top)->name(L"changed");
  for (int crashes = 0; crashes < 2; ++crashes) {
    m_top->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));
    m_top = recover(crash());
    EXPECT_EQ(tree(m_top), "changed(sub(bolt))");
  }
  save(m_top);
  DocumentMgr::get()->impl()->closeAll();
  std::filesystem::rename(folder() / "old", folder() / "new");
  EXPECT_EQ(tree(open("new/top")), "changed(sub(bolt))");
}

using BlobRecoveryTest = WithBackups<BlobsTest>;

TEST_F(BlobRecoveryTest, ImagesAndExternalFilesGetIntoTheSavedFile) {
  for (const int crashes : {1, 2})
    for (const bool looks : {false, true}) {
      const std::string name = std::to_string(crashes) + (looks ? "looks" : "");
      SCOPED_TRACE(name);
      Document* document = createDocument();
      document->path(path(name + ".design"));
      const auto addBlobs = [&](Asset* asset, const std::string& text) {
        setImage(asset, text + "Image", writeFile(text + ".png", text));
        addNote(asset, text + "Inside", text, /*external*/ false);
        addNote(asset, text + "Outside", text, /*external*/ true);
        asset->markDirty(/*newRevision*/ true);
      };
      addBlobs(document->asset(0u), "saved");
      addBlobs(createAsset(document, L"B"), "unchanged");
      save(document);
      addBlobs(document->asset(0u), "new");
      Images expected;
      for (const std::string kind : {"Image", "Inside", "Outside"})
        expected.insert({{"saved" + kind, "saved"}, {"B/unchanged" + kind, "unchanged"}, {"new" + kind, "new"}});

      for (int i = 0; i < crashes; ++i) {
        for (int backups = 0; backups < 2; ++backups) ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
        const AutoSavedFileInfo record = crash();
        std::filesystem::remove(path("new.png"));
        document = recover(record);
        if (looks) {
          Status status;
          document->asset(1u)->fullyInitializeIfNeeded(status);
          EXPECT_EQ(contents(document), expected);
        }
      }
      for (int backups = 0; backups < 4; ++backups) ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
      const auto blobs = std::filesystem::path(controller().getAutoSavedFile(document)).replace_extension(".Blobs");
      // Three external files each for the document, the copy and the copy before it.
      EXPECT_LE(std::distance(std::filesystem::directory_iterator(blobs), {}), 9);
      save(document);
      document->close();
      EXPECT_EQ(contents(path(name + ".design")), expected);
    }
}
}
}
