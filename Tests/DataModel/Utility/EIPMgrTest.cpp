/*
 * Drives the manager of edit-in-place sessions through nested edits, refusals, undo, and documents
 * that close at awkward moments. The fixture's edit() starts an edit, and an EditRecorder
 * subscribed to both event sources turns each callback into one character, so a test can compare a
 * whole sequence of events with a short string. The manager is a process-wide singleton, so what
 * one test leaves in it is still there for the next. Several tests close documents from inside a
 * callback, and there the order of events shows how far the manager got.
 */
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/AutoSave/EIPAssociativeOption.h"
#include "DataModel/MemberSet/Samples/MockEntity.h"
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/EIPMgr.h"
#include "DataModel/Utility/EIPSessionEventSource.h"
#include "DataModel/Utility/EIPUIBlocker.h"
#include "Tests/DataModel/Documents.h"

#include <algorithm>
#include <functional>

namespace Qv {
namespace {
// Writes "(" before and "+" after an activation, "-" before and ")" after a deactivation, and "~"
// for a change of associativity. One complete edit therefore reads "(+-)", and a missing "+" or
// ")" means that the operation stopped halfway.
class EditRecorder : public AssetEventSite, public EIPSessionEventSite {
public:
  EditRecorder() {
    AssetEventSource::get()->subscribe(this);
    EIPSessionEventSource::get()->subscribe(this);
  }
  // The sources were given this object's address, so it has to leave both before it dies.
  ~EditRecorder() override {
    AssetEventSource::get()->unsubscribe(this);
    EIPSessionEventSource::get()->unsubscribe(this);
  }
  // Empties the record as well, so the next check sees only what happened since this one.
  std::string take() { return std::exchange(m_text, {}); }
  // The hooks run in the middle of an operation of the manager, after the character is recorded.
  // They start as lambdas that do nothing because calling an empty std::function throws.
  std::function<void()> beforeActivation = [] {};
  std::function<void()> beforeDeactivation = [] {};

private:
  void preEditingAssetActivated(EditingAssetEvent*) override {
    m_text += "(";
    beforeActivation();
  }
  void editingAssetActivated(EditingAssetEvent*) override { m_text += "+"; }
  void preEditingAssetDeactivated(EditingAssetEvent*) override {
    m_text += "-";
    beforeDeactivation();
  }
  void editingAssetDeactivated(EditingAssetEvent*) override { m_text += ")"; }
  void onEIPSessionAssociativityChange(EIPSessionEvent*) override { m_text += "~"; }
  std::string m_text;
};

// Registers itself as the current option through s_this for as long as it lives, so a test only
// has to declare one on its stack.
class AssociativeOption final : public EIPAssociativeOption {
public:
  AssociativeOption() { s_this = this; }
  ~AssociativeOption() { s_this = nullptr; }
  // A plain number that is cast to the enumeration on each query, so a test can change the answer
  // between two calls.
  unsigned requirement = 0;

private:
  void onAssociativeEIP(bool) override {}
  bool onAssociativeEIP() override { return true; }
  EIPAssociativeRequirement onHasAssociativeModeRequirement(const Asset*, const Asset*) override {
    // Enters the manager again while it is asking the option, so the manager must tolerate a
    // nested call at this point.
    EIPMgr::get().addO3zImportFilePath(L"the option may call back");
    return EIPAssociativeRequirement(requirement);
  }
};

class EIPMgrTest : public DocumentsTest {
protected:
  // Edits the first asset of part, with the first asset of context as the only context asset and
  // an empty component path.
  void edit(Document* context, Document* part, const std::wstring& key = {}) {
    manager.activateEditingAsset(context, part->asset(0u), {context->asset(0u)}, key, {});
  }
  EIPMgr& manager = EIPMgr::get();
  // Being a member of the derived fixture, it subscribes after the DocumentsTest base is
  // constructed and unsubscribes before that base is destroyed.
  EditRecorder events;
};
}

TEST_F(EIPMgrTest, EditsNest) {
  Document *const top = createDocument(), *const middle = createDocument(), *const part = createDocument();
  EXPECT_EQ(manager.environmentKey(top), L"");
  EXPECT_TRUE(manager.activeEIPComponentObjectPath(top).empty());
  edit(top, middle, L"outer");
  edit(top, part, L"inner");
  // Editing the asset that is already being edited raises one alert and changes nothing: the key
  // stays "inner", and a single deactivation leads back to "outer".
  Alerts alerts;
  edit(top, part, L"again");
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(manager.editingAsset(top), part->asset(0u));
  EXPECT_EQ(manager.environmentKey(top), L"inner");
  EXPECT_EQ(manager.orderedContextAssets(middle->asset(0u)), std::vector{top->asset(0u)});

  manager.deactivateEditingAsset(top);
  EXPECT_EQ(manager.environmentKey(top), L"outer");
  // An asset that is no longer edited has no entry, and the query throws instead of returning an
  // empty list.
  EXPECT_THROW(manager.orderedContextAssets(part->asset(0u)), std::out_of_range);
  manager.deactivateEditingAsset(top);
  EXPECT_FALSE(manager.isEditInPlaceSessionActive(top));
  manager.deactivateEditingAsset(top);
  // Three pairs of each kind for three calls of each kind: the refused third edit is still
  // announced, and so is the third deactivation, which finds no session.
  EXPECT_EQ(events.take(), "(+(+(+-)-)-)");
}

TEST_F(EIPMgrTest, ARequestForTheEditedAssetSmudgesItsContext) {
  AssetType designType(L"Assembly", "OrvidaAssetType", "VelkornAsset", "TestAddIn", "DesignDocType", {}, false, nullptr,
                       false);
  Document *const top = createDocument(), *const middle = createDocument(), *const part = createDocument();
  Asset* const design = Asset::create(top, L"Assembly", &designType);
  // Creating the documents and the asset may leave change marks. They are cleared so that the
  // marks checked at the end come from the request alone.
  top->clearChange(false);
  design->clearChange();
  edit(top, middle);
  edit(top, part);
  EXPECT_EQ(manager.contextAsset(middle->asset(0u)), nullptr);

  // The request belongs to part's asset but also writes to top, the context. That is the case in
  // which top must not become dirty merely because it was touched during an edit in place.
  const RequestPtr request = GenericRequest::make(part->asset(0u), [&](Status&) {
    for (const Document* const document : {part, top}) {
      Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
      segment->addRoot(MockEntity::make(segment), "edit");
    }
  });
  EXPECT_TRUE(request->isEIPRequest());
  {
    // The outer processor covers the design asset while the inner one executes the request. The
    // block ends both before the marks are checked.
    const TransactedRequestProcessor inContext(design, "Edit");
    EXPECT_TRUE(TransactedRequestProcessor(part->asset(0u), "Edit").execute(request.get()));
  }
  EXPECT_TRUE(part->isDirty(false) && design->isSmudge() && !top->isDirty(false));
  // The design asset was made from designType, a local of this test, so top is closed while
  // designType still exists.
  top->close();
}

TEST_F(EIPMgrTest, TheOptionRulesOverTheEditsOwnAssociativity) {
  AssociativeOption option;
  Document* const top = createDocument();
  edit(top, createDocument());
  manager.associativeEIPEdit(top, true);
  manager.associativeEIPEdit(top, false);
  // Two settings give a single "~", so a call is not always announced.
  EXPECT_EQ(events.take(), "(+~");
  EXPECT_FALSE(manager.associativeEIPEdit(top));
  manager.enableAssociativeRequirementSnapshot(true);
  // With the snapshot on, the answer obtained for requirement 1 is kept, and changing the option
  // to 2 has no effect yet.
  option.requirement = 1;
  EXPECT_TRUE(manager.associativeEIPEdit(top));
  option.requirement = 2;
  EXPECT_TRUE(manager.associativeEIPEdit(top));
  manager.enableAssociativeRequirementSnapshot(false);
  // Without the snapshot the option is asked afresh, and its 2 yields false although the edit
  // itself has just been set to true.
  manager.associativeEIPEdit(top, true);
  EXPECT_FALSE(manager.associativeEIPEdit(top));
}

TEST_F(EIPMgrTest, DocumentsCloseInAnyOrderDuringNestedEdits) {
  for (const bool locking : {false, true}) {
    // next_permutation visits all six orders only when it starts from the sorted one. With and
    // without locks that makes twelve rounds.
    std::array order{0, 1, 2};
    do {
      const std::array documents{createDocument(), createDocument(), createDocument()};
      const std::array assets{documents[0]->asset(0u), documents[1]->asset(0u), documents[2]->asset(0u)};
      // Document 0 edits 1 and then 2, and document 1 edits 2 as well, so document 1 is both a
      // context and an edited part.
      for (const auto& [context, part] : {std::pair{0, 1}, {0, 2}, {1, 2}}) {
        if (locking) manager.addEIPLock(documents[context], documents[part]);
        edit(documents[context], documents[part]);
      }
      // Gives the manager two more references to documents, which the closings must clear, too.
      manager.updateActiveDocumentDesignAsset(documents[1]);
      manager.docsHasUnsavedCtxChanges(documents[2]);
      // Drops the events of the setup, so that the check at the end of the round covers the
      // closings alone. They must announce nothing.
      events.take();
      Alerts refusalsOfLockedDocuments;
      for (const int next : order) {
        // Closing one document can take a locked one with it, so a later document in the order may
        // be gone already.
        if (DocumentMgr::get()->isValid(documents[next], false)) documents[next]->close();
        // After each closing, a closed document has neither a session nor an edited asset, and an
        // open one never names an edited asset whose document is gone.
        for (int i = 0; i < 3; ++i) {
          if (!DocumentMgr::get()->isValid(documents[i], false)) {
            EXPECT_FALSE(manager.isEditInPlaceSessionActive(documents[i]) || manager.isEditingAsset(assets[i]));
          } else if (const Asset* const edited = manager.editingAsset(documents[i])) {
            EXPECT_TRUE(DocumentMgr::get()->isValid(edited->document(), false));
          }
        }
      }
      EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
      EXPECT_EQ(manager.designAssetInActiveDocument(), nullptr);
      EXPECT_FALSE(manager.hasUnsavedCtxChanges(documents[2]));
      EXPECT_EQ(events.take(), "");
    } while (std::next_permutation(order.begin(), order.end()));
  }
}

TEST_F(EIPMgrTest, AnAssetThatClosesAloneIsForgotten) {
  Document *const top = createDocument(), *const part = createDocument();
  Asset *const inner = createAsset(part, L"inner"), *const context = createAsset(top, L"context");
  manager.activateEditingAsset(top, part->asset(0u), {context, top->asset(0u)}, L"", {});
  manager.activateEditingAsset(top, inner, {}, L"", {});
  // Closing inner ends its edit and uncovers that of part's first asset. Closing context only
  // shortens the context list of that edit, from two assets to one.
  ASSERT_TRUE(inner->close() && context->close());
  EXPECT_EQ(manager.editingAsset(top), part->asset(0u));
  EXPECT_EQ(manager.orderedContextAssets(part->asset(0u)), std::vector{top->asset(0u)});
}

TEST_F(EIPMgrTest, ThePathOfTheComponentFollowsTheHistory) {
  Document *const top = createDocument(), *const part = createDocument();
  Segment* const segment = top->asset(0u)->segment(SegmentType::eDesign);
  TransactionMgr* const history = top->transactionMgr();
  history->start(L"Insert");
  segment->addRoot(MockEntity::make(segment), "instance");
  history->commit();
  Object plain;
  // Looks the entity up on each call, so after the redo it gives the path through the new entity,
  // not the old address.
  const auto path = [&] {
    ObjectPath path;
    path.push(segment->rootEntity("instance").target());
    path.push(&plain);
    path.leafQualifier(7);
    return path;
  };
  manager.activateEditingAsset(top, part->asset(0u), {}, L"", path());
  EXPECT_EQ(manager.activeEIPComponentObjectPath(top), path());
  history->undo();
  EXPECT_TRUE(manager.activeEIPComponentObjectPath(top).empty());
  // Another entity takes the memory of the former one. So the redo makes the entity at a new address.
  const StrongRef<MockEntity> other = MockEntity::make(part->asset(0u)->segment(SegmentType::eDesign));
  history->redo();
  EXPECT_EQ(manager.activeEIPComponentObjectPath(top), path());
}

TEST_F(EIPMgrTest, AReceiverMayCloseTheEditedDocument) {
  Document *const top = createDocument(), *const middle = createDocument(), *const part = createDocument();
  edit(top, middle);
  edit(top, part);
  // Runs after the deactivation has begun. The manager must end one edit, not two, so middle is
  // the edited asset afterwards.
  events.beforeDeactivation = [&] { part->close(); };
  manager.deactivateEditingAsset(top);
  EXPECT_EQ(manager.editingAsset(top), middle->asset(0u));
}

TEST_F(EIPMgrTest, AReceiverMayCloseTheContext) {
  Document *const other = createDocument(), *const part = createDocument(), *top = createDocument();
  edit(other, part);
  events.take();
  // Both hooks capture top by reference and close whatever document it points to when they run.
  events.beforeActivation = events.beforeDeactivation = [&] { top->close(); };
  edit(top, part);
  // The first top was closed during its own activation, so no "+" followed. The hook for the
  // deactivation now closes this new document, which is why no ")" follows either.
  top = createDocument();
  manager.deactivateEditingAsset(top);
  EXPECT_EQ(events.take(), "(-");
}

TEST_F(EIPMgrTest, AnAssetStaysEditedUntilItsLastEditEnds) {
  Document *const first = createDocument(), *const part = createDocument();
  edit(first, part);
  for (const bool closing : {false, true}) {
    Document* const second = createDocument();
    edit(second, part);
    // With two edits of the same asset, the context of the latest one counts.
    EXPECT_EQ(manager.orderedContextAssets(part->asset(0u)), std::vector{second->asset(0u)});
    if (closing)
      second->close();
    else
      manager.deactivateEditingAsset(second);
    // Ending the second edit, by deactivation or by closing its document, must leave the entry
    // that the first edit still needs.
    ASSERT_TRUE(manager.isEditingAsset(part->asset(0u)));
    EXPECT_NO_THROW(manager.orderedContextAssets(part->asset(0u)));
  }
  manager.deactivateEditingAsset(first);
  EXPECT_FALSE(manager.isEditingAsset(part->asset(0u)));
}

TEST_F(EIPMgrTest, KeepsWhatTheApplicationParks) {
  // The path is added twice and so has to be removed twice: it is still known after the first
  // removal and forgotten after the second.
  for (int i = 0; i < 2; ++i) manager.addO3zImportFilePath(L"a.o3z");
  for (const bool left : {true, false}) {
    manager.removeO3zImportFilePath(L"a.o3z");
    EXPECT_EQ(manager.isO3zImportFilePath(L"a.o3z"), left);
  }

  Document *const top = createDocument(), *const part = createDocument();
  DocumentEvent event(top, Event::eNone);
  manager.docsHasUnsavedCtxChanges(top);
  EXPECT_TRUE(manager.hasUnsavedCtxChanges(top));
  DocumentEventSource::get()->fireDocumentSaved(&event);
  EXPECT_FALSE(manager.hasUnsavedCtxChanges(top));
  DocumentEventSource::get()->fireDocumentPostActivate(&event);
  EXPECT_EQ(manager.designAssetInActiveDocument(), top->asset(0u));
  manager.addEIPLock(top, part);
  // The events are fired by hand, so top itself stays open. The announcement alone closes the part
  // that is locked to it.
  DocumentEventSource::get()->fireDocumentPreClose(&event);
  EXPECT_FALSE(DocumentMgr::get()->isValid(part, false));

  {
    const EIPUIBlocker blocker(top);
    EXPECT_TRUE(EIPUIBlocker::blocking(top));
  }
  EXPECT_FALSE(EIPUIBlocker::blocking(top));
}
}
