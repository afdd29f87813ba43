// What only an undo needs (DocumentImplHolds.cpp): whose unsaved changes stay, and whose are never shown again.
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/Component.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

namespace Qv {
namespace {
using AssemblyTests::Component;

class DocumentHoldsTest : public LinkedDocumentsTest {
protected:
  ~DocumentHoldsTest() override { DocumentMgr::get()->impl()->closeAll(); }

  static void edit(const Document* document, const std::wstring& name) {
    root(document)->name(name);
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  // An assembly that has used the part, which was edited there, and whose undo may need it again.
  Document* holderOf(const std::string& name, const std::wstring& edited) const {
    make("top");
    Document* const top = open("top");
    Segment* const design = root(top)->segment();
    Status status;
    Document* const part = DocumentMgr::get()->openForReference(path(name), status, nullptr);
    top->transactionMgr()->start(L"Insert");
    design->addRoot(Component::make(design, root(part)), "component");
    top->transactionMgr()->commit();
    if (!edited.empty()) edit(part, edited);
    top->transactionMgr()->start(L"Delete");
    design->removeRoot("component");
    top->transactionMgr()->commit();
    return top;
  }

private:
  const ReferenceSpecificVersionSwitch m_inPlace{false};
};

TEST_F(DocumentHoldsTest, ChangesThatNobodyHasGivenUpStay) {
  for (const char* const name : {"part", "new", "other"}) make(name);
  Document* const top = holderOf("part", L"edited");
  std::filesystem::rename(file("new"), file("part"));
  Status status;
  open("other")->saveAs(path("part"), status);
  EXPECT_TRUE(status.isError());
  const Document* const part = open("part");
  EXPECT_EQ(root(part)->name(), L"edited");
  top->close();
  ASSERT_TRUE(DocumentMgr::get()->isValid(part, /*acceptOpening*/ false));  // The user has opened it since.
  EXPECT_EQ(root(part)->name(), L"edited");
}

TEST_F(DocumentHoldsTest, AnAssemblyOpensWithoutWhatWasGivenUpBelowIt) {
  make("part");
  make("sub", {"part"});
  holderOf("sub", L"");
  Document* const part = open("part");
  edit(part, L"given up");
  EXPECT_TRUE(part->close());
  EXPECT_EQ(tree(open("sub")), "sub(part)");
}

TEST_F(DocumentHoldsTest, AnEditOfWhatAnUndoBringsBackIsToldAndCanBeSavedElsewhere) {
  make("part");
  Document* const top = holderOf("part", L"given up");
  open("part")->close();
  top->transactionMgr()->undo();
  const StrongRef<Component> component = root(top)->segment()->rootEntity("component");
  Document* const part = component->part()->segment()->document();
  edit(part, L"edited");
  edit(top, L"top");
  Status status;
  top->save(status);
  EXPECT_TRUE(status.isWarning());
  status.clear();
  part->saveAs(path("rescued"), status);
  edit(part, L"edited again");
  EXPECT_TRUE(part->save(status) && status.isOk()) << ToHString(status.toString());
}
}
}
