// Tests of documents that only an undo needs (Document/Impl/DocumentUse.h): when unsaved changes stay, and when they
// are given up for ever.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

namespace Qv {
namespace {
using Examples::Component;

// Builds small assemblies from files and checks what becomes of a part once its component is
// deleted but an undo could still need it. Most tests start from holderOf, which leaves an
// assembly in just that state, and then edit, close, save or undo. Whether a part shows its edit
// or the contents of its file is told by the name of its root, which edit() changes. Each test
// leaves its documents to the destructor or closes them itself between rounds.
class DocumentHoldsTest : public LinkedDocumentsTest {
protected:
  // Runs before m_inPlace and the base class are destroyed, so the documents close under the mode
  // they were used in.
  ~DocumentHoldsTest() override { DocumentMgr::get()->impl()->closeAll(); }

  static void edit(const Document* document, const std::wstring& name) {
    // Changes the part outside any transaction of its own, so only a save or the loss of the
    // document settles what becomes of it.
    root(document)->name(name);
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  // Makes an assembly that has used the part. The part was edited there, and an undo in the assembly may need it again.
  Document* holderOf(const std::string& name, const std::wstring& edited, const std::string& holder = "top") const {
    make(holder);
    Document* const top = open(holder);
    Segment* const design = root(top)->segment();
    Status status;
    Document* const part = DocumentMgr::get()->openForReference(path(name), status, nullptr);
    // Insert and delete are two transactions, so that a single undo afterwards brings the
    // component back.
    top->transactionMgr()->start(L"Insert");
    design->addRoot(Component::make(design, root(part)), "component");
    top->transactionMgr()->commit();
    // Done while the component is still there. An empty name leaves the part unchanged.
    if (!edited.empty()) edit(part, edited);
    top->transactionMgr()->start(L"Delete");
    design->removeRoot("component");
    top->transactionMgr()->commit();
    return top;
  }

  static Document* partShownBy(const Document* top) {
    const StrongRef<Component> component = root(top)->segment()->rootEntity("component");
    // The exception fails the test with a message instead of a crash on the missing part.
    if (!component->part()) throw std::runtime_error("no part");
    return component->part()->segment()->document();
  }

private:
  // Applies to the whole fixture; tests that loop over both modes place a switch of their own
  // inside the loop.
  const ReferenceSpecificVersionSwitch m_inPlace{false};
};

TEST_F(DocumentHoldsTest, ChangesThatNobodyHasGivenUpStay) {
  for (const char* const name : {"part", "new", "other"}) make(name);
  Document* const top = holderOf("part", L"edited");
  // Replaces the file of the part on disk, so the name "edited" can now come only from the
  // document in memory.
  std::filesystem::rename(file("new"), file("part"));
  Status status;
  // Saving another document to this path must fail, as it would collide with the edited part that
  // top may need again.
  open("other")->saveAs(path("part"), status);
  EXPECT_TRUE(status.isError());
  const Document* const part = open("part");
  EXPECT_EQ(root(part)->name(), L"edited");
  top->close();
  ASSERT_TRUE(DocumentMgr::get()->isValid(part, /*acceptOpening*/ false));  // the user has opened the part since
  EXPECT_EQ(root(part)->name(), L"edited");
}

TEST_F(DocumentHoldsTest, AnAssemblyOpensWithoutWhatWasGivenUpBelowIt) {
  make("part");
  make("sub", {"part"});
  // Now sub is held only for an undo, and part lies below it.
  holderOf("sub", L"");
  Document* const part = open("part");
  edit(part, L"given up");
  // The user closes the part without saving, which gives up the edit although sub is still in
  // memory.
  EXPECT_TRUE(part->close());
  EXPECT_EQ(tree(open("sub")), "sub(part)");
}

TEST_F(DocumentHoldsTest, AContextShowsWhatIsEditedThereAlsoWithoutItsComponent) {
  for (const char* const name : {"part", "top"}) make(name);
  Document* const top = open("top");
  Segment* const design = root(top)->segment();
  Status status;
  Document* const part = DocumentMgr::get()->openForReferenceXA(path("part"), top, status, nullptr);
  design->addRoot(Component::make(design, root(part)), "component");
  top->transactionMgr()->start(L"Delete");
  design->removeRoot("component");
  top->transactionMgr()->commit();
  // The edit comes after the component was removed, so only the context given at opening, top,
  // still ties the part to the assembly.
  edit(part, L"edited");
  Alerts alerts;
  EXPECT_FALSE(part->close());  // a close would give up the edit
  EXPECT_TRUE(part->isDirty(/*askAdapters*/ false));
}

TEST_F(DocumentHoldsTest, AnApplicationCanCloseDocumentsUntilNoneAnswersTrue) {
  const DocumentMgr* const mgr = DocumentMgr::get();
  for (const bool isInWindow : {true, false})
    for (const bool isTerminating : {true, false}) {
      make("part");
      if (isInWindow) open("part");
      holderOf("part", L"edited");
      // Puts a second holder over the first, so three documents are in play: part, top and above.
      holderOf("top", L"", "above");
      AutoSaveController::get()->remoteTermination(isTerminating);
      unsigned closed = 0;
      // After a close the same index is tried again, because the list may have moved up; a refused
      // close moves on to the next. The limit of 9 ends the loop even if a close kept answering
      // true without an effect.
      for (unsigned i = 0; i < mgr->documents() && closed < 9;) mgr->document(i)->close() ? ++closed : ++i;
      AutoSaveController::get()->remoteTermination(false);
      EXPECT_EQ(openFiles(), "") << isInWindow << isTerminating;
      // The close of the part is counted when the application has opened the part, or when its changes are given up.
      EXPECT_EQ(closed, isInWindow || !isTerminating ? 3u : 2u);
      // Each round starts with no documents open.
      mgr->impl()->closeAll();
    }
}

TEST_F(DocumentHoldsTest, AnUndoShowsNoEditOfAnotherAssembly) {
  for (const bool copies : {true, false}) {
    const ReferenceSpecificVersionSwitch mode(copies);
    make("part");
    make("other", {"part"});
    const Document* top = holderOf("part", L"");
    Document* const other = open("other");
    EXPECT_FALSE(DocumentMgr::get()->canBePromotedForWrite(partOf(other)));
    Status status;
    // The part is edited in the context of other, and closing other without a save gives that edit
    // up. The undo in top must then show the name from the file.
    edit(DocumentMgr::get()->openForReferenceXA(path("part"), other, status, nullptr), L"given up");
    other->close();
    top->transactionMgr()->undo();
    EXPECT_EQ(root(partShownBy(top))->name(), L"part");
    save(open("top"));
    DocumentMgr::get()->impl()->closeAll();
    // After a save and a fresh start the reference must still lead to the file of the part itself,
    // in both modes.
    EXPECT_EQ(partShownBy(open("top"))->originalPath(), path("part"));
    DocumentMgr::get()->impl()->closeAll();
  }
}

TEST_F(DocumentHoldsTest, AnAssemblyIsSavedWithoutThePartsOfADeletedAsset) {
  for (const char* const name : {"part", "top"}) make(name);
  const Document* const part = open("part");
  Document* const top = open("top");
  Asset* const second = createAsset(top, L"Second");
  Segment* const design = second->segment(SegmentType::eDesign);
  design->addRoot(Component::make(design, root(part)), "component");
  top->transactionMgr()->start(L"Delete");
  Status status;
  second->markForDelete(status);
  top->transactionMgr()->commit();
  edit(part, L"edited");
  // The file cannot be written now, so the save of top works only if it leaves the part alone. The
  // part belongs to a deleted asset and has to stay dirty.
  std::filesystem::permissions(file("part"), std::filesystem::perms::owner_read);
  save(top);
  EXPECT_TRUE(part->isDirty(/*askAdapters*/ false));
  std::filesystem::permissions(file("part"), std::filesystem::perms::owner_all);
  // The asset is back and with it the component, so the same save now has to write the part as
  // well.
  top->transactionMgr()->undo();
  save(top);
  EXPECT_FALSE(part->isDirty(/*askAdapters*/ false));
}

TEST_F(DocumentHoldsTest, AnUndoBringsBackAComponentWhosePartIsAway) {
  make("part");
  Document* const top = holderOf("part", L"");
  // The undo and the save that follow have to manage without the file. The component must keep its
  // reference, so that the part is found once the file is back.
  std::filesystem::rename(file("part"), file("away"));
  top->transactionMgr()->undo();
  save(top);
  top->close();
  std::filesystem::rename(file("away"), file("part"));
  EXPECT_EQ(root(partShownBy(open("top")))->name(), L"part");
}

TEST_F(DocumentHoldsTest, AnUndoWaitsForAPartThatUsesItsFormerAssembly) {
  for (const bool copies : {true, false}) {
    const ReferenceSpecificVersionSwitch mode(copies);
    make("part");
    Document* const top = holderOf("part", L"");
    Document* const part = open("part");
    Segment* const design = root(part)->segment();
    // The part now uses top, so an undo in top that showed the part at once would close a circle.
    design->addRoot(Component::make(design, root(top)), "component");
    top->transactionMgr()->undo();
    for (Document* const document : {top, part}) save(document);
    DocumentMgr::get()->impl()->closeAll();
    // The component that was added to the part has to survive the undo and both saves.
    EXPECT_EQ(root(partShownBy(open("part")))->name(), L"top");
    DocumentMgr::get()->impl()->closeAll();
  }
}

// Many components share a reference, and the threads of a save look for its part at the same time.
TEST_F(DocumentHoldsTest, AnUndoBringsBackComponentsThatASaveWasTheFirstToLookAt) {
  std::vector<std::string> parts;
  for (int i = 0; i < 50; ++i) make(parts.emplace_back("part" + std::to_string(i)));
  make("top");
  Document* top = open("top");
  Segment* design = root(top)->segment();
  // The 5000 components share 50 parts, 100 each: numbers 0, 50, 100 and so on refer to part0.
  for (int i = 0; i < 5000; ++i)
    design->addRoot(Component::make(design, root(open(parts[i % 50])), ELinkType::eDerived), std::to_string(i));
  save(top);
  // Everything is closed so that the components come from the file again and have not yet looked
  // for their parts.
  DocumentMgr::get()->impl()->closeAll();
  top = open("top");
  design = root(top)->segment();
  // Opens the parts but touches no component, which leaves the first look to the save.
  for (const std::string& part : parts) root(open(part));
  save(top);
  // One lock for each part, however many of its 100 components or of the threads asked for it.
  for (const std::string& part : parts) EXPECT_EQ(open(part)->lockCount(), 1u);
  top->transactionMgr()->start(L"Delete");
  for (int i = 0; i < 5000; ++i) design->removeRoot(std::to_string(i));
  top->transactionMgr()->commit();
  top->transactionMgr()->undo();
  EXPECT_TRUE(StrongRef<Component>(design->rootEntity("0"))->part());
}

TEST_F(DocumentHoldsTest, AnEditOfWhatAnUndoBringsBackIsToldAndCanBeSavedElsewhere) {
  make("part");
  Document* const top = holderOf("part", L"given up");
  // Opening and closing the part gives up its edit, so the undo has to bring the component back
  // without it.
  open("part")->close();
  top->transactionMgr()->undo();
  Document* const part = partShownBy(top);
  edit(part, L"edited");
  edit(top, L"top");
  Status status;
  // Called directly, since a warning is expected: the edit of the part is not stored by this save,
  // and the user has to be told.
  top->save(status);
  EXPECT_TRUE(status.isWarning());
  // Cleared so that the final isOk() is not spoiled by the warning.
  status.clear();
  part->saveAs(path("rescued"), status);
  // A second edit shows that after the move to a new path an ordinary save works again.
  edit(part, L"edited again");
  EXPECT_TRUE(part->save(status) && status.isOk()) << ToHString(status.toString());
}
}
}
