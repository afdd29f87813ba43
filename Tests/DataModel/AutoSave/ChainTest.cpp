// Backups of a document together with the changed documents that it references.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

namespace Qv {
namespace {
class ChainTest : public LinkedDocumentsTest {
protected:
  ChainTest() { AutoSaveController::setDisabledInServiceContext(false); }
  ~ChainTest() override {
    AutoSaveController::setDisabledInServiceContext(true);
    DocumentMgr::get()->impl()->closeAll();
    controller().removeAllSavedFile();
  }

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  long copies() const { return allCopies() - m_nCopiesOfEarlierTests; }
  static long allCopies() {
    using Files = std::filesystem::recursive_directory_iterator;
    std::error_code noFolderYet;
    return std::count_if(Files(AutoSaveOptionsGroup::get()->crashRecoveryLocation(), noFolderYet), {},
                         [](const std::filesystem::path& file) { return file.extension() == ".backup"; });
  }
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
  controller().remoteTermination(true);
  DocumentMgr::get()->impl()->closeAll();
  controller().remoteTermination(false);

  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  ASSERT_EQ(records.size(), 1u);
  const AutoSavedFiles dependents = controller().getAutoSavedFiles(records[0].contextFolderName());
  ASSERT_EQ(dependents.size(), 1u);
  m_part = recover(dependents.begin()->second);
  m_top = recover(records[0]);
  EXPECT_EQ(tree(m_top), "top(changed)");
  EXPECT_TRUE(root(m_part)->child());
  EXPECT_EQ(root(m_top)->child(), root(m_part)->child());

  ASSERT_TRUE(controller().forceCrashRecoveryBackup(m_top));  // into the same places
  EXPECT_EQ(controller().getAutoSavedFiles(records[0].contextFolderName()).count(dependents.begin()->first), 1u);
  EXPECT_EQ(copies(), 3);
  save(m_top);
  EXPECT_EQ(copies(), 0);
  DocumentMgr::get()->impl()->closeAll();
  EXPECT_EQ(tree(open("top")), "top(changed)");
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
}
}
