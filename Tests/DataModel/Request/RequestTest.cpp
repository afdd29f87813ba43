/*
 * Runs change requests on a real document and checks what they leave behind: the shape tree, the
 * undo history, the change marks of assets and the events sent. A request goes either straight to
 * RequestProcessor inside a transaction that process() commits, or through a
 * TransactedRequestProcessor, which gathers several requests in one transaction and settles it
 * when its scope ends. Most expectations compare the state before and after, since a failed edit
 * has to take back all that the transaction recorded. Event sites and the failure armed by the
 * Request.Error command are global, so they must be unsubscribed or used up within the test.
 */
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Request/ChangeBehavior.h"
#include "DataModel/Request/IPasteRequest.h"
#include "DataModel/Request/OpenDocumentRequest.h"
#include "DataModel/Request/Request.h"
#include "DataModel/Request/RequestEvent.h"
#include "DataModel/Request/RequestProcessor.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Utility/ConfigControllers.h"
#include "DataModel/Utility/IConfigRulesUtil.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Objects/InterfaceOf.h"
#include "Tests/DataModel/Selection/ShapesTest.h"
#include "Tests/DataModel/Transactions/Cells.h"

#include <thread>

namespace Qv::Shapes {
namespace {
// A request whose stages call replaceable functions, so that a test can make a single stage warn,
// throw, queue or close something.
struct ScriptedRequest : Request {
  using Step = std::function<void(Status&)>;
  explicit ScriptedRequest(Asset* asset) : Request(asset) {}
  void onPreExecute(Status& status) override { pre(status); }
  void onExecute(Status& status) override { body(status); }
  void onPostExecute(Status& status) override { post(status); }
  bool onValidateInput(Status& status) override { return validate(status); }
  // The members are initialized in this order, so body and post copy the empty step from pre. They
  // are copies: replacing pre later leaves the others alone.
  Step pre = [](Status&) {}, body = pre, post = pre;
  std::function<bool(Status&)> validate = [](Status&) { return true; };
};

// The tests begin with a document that holds the saved shape "old".
class RequestTest : public ShapesTest {
protected:
  // The member shape is initialized before this body runs, so the save already includes "old" and
  // the test starts without unsaved changes.
  RequestTest() { save(); }
  // The step keeps the bare pointer, so the name has to outlive the request. String literals do.
  GenericRequest::Body renameTo(const wchar_t* name) {
    return [this, name](Status&) { shape->rename(name); };
  }
  // Also checks that the session transaction is the current one, so a transaction left open shows
  // up here.
  std::string history() const {
    const Transaction* const session = asset->transactionMgr()->sessionTransaction();
    EXPECT_EQ(asset->transactionMgr()->currentTransaction(), session);
    return formatText("%1% done, %2% undone", session->doneChanges().size(), session->undoneChanges().size());
  }
  // Commits unless the status holds an error, so warnings don't stop it. Without the commit the
  // Transactor takes the recorded edit back at the end of its scope.
  std::string process(Request* request, bool preview = false) {
    TransactionUtil::Transactor transaction(asset, "Edit");
    Status status;
    RequestProcessor::processChangeRequest(request, preview, status);
    if (!status.isError()) transaction.commit();
    return ToHString(status.toString());
  }
  Shape* const shape = add(nullptr, L"old");
};

TEST_F(RequestTest, AFailureAtAnyCheckLeavesNoTrace) {
  // Leaves one undone change behind. A failed request must not clear it, which the redo at the end
  // proves.
  add(nullptr, L"undone");
  undo();
  save();
  const std::string before = history();
  // Twelve runs: six checks, each failing once by status and once by exception. The numbers go in
  // pairs, start and end, through preExecute, execute and postExecute.
  for (const bool throws : {false, true})
    for (int check = 1; check <= 6; ++check) {
      const std::wstring line = formatText(L"Request.Error %1% %2%", throws ? L"/Exception" : L"", check);
      SCOPED_TRACE(ToHString(line));
      ASSERT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(line).code, 0);
      const RequestPtr request(RenameRequest::make(asset, {shape->path()}, {L"new"}));
      {
        TransactedRequestProcessor processor(asset, "Rename");
        Status status;
        EXPECT_FALSE(processor.execute(request.get(), status));
        EXPECT_EQ(status.toString(), throws ? L"Exception thrown to test behavior" : L"Bad status to test behavior");
        // Check 4 is the end of execute, so from there on the rename has happened. It stays
        // visible until the processor's scope ends.
        EXPECT_EQ(tree(), check < 4 ? "old" : "new");
        // After one failure the processor refuses further requests, otherwise a later one would
        // build on a half-finished edit. The body must not be reached.
        EXPECT_FALSE(processor.execute(GenericRequest::make(asset, [](Status&) { FAIL(); }).get()));
      }
      EXPECT_EQ(request->exceptionThrown(), throws);
      // Once execute has been entered, postExecute is called as well, even if execute fails at its
      // very start (check 3).
      EXPECT_EQ(request->postExecuteCalled(), check > 2);
      EXPECT_EQ(tree(), "old");
      EXPECT_EQ(history(), before);
      EXPECT_FALSE(asset->isDirty(false));
    }
  redo();
  EXPECT_EQ(tree(), "old undone");
}

TEST_F(RequestTest, TheCommandSaysWhereItWillFail) {
  const auto answer = [](const wchar_t* line) { return TextCommandMgr::get()->executeCommandWithoutOutput(line); };
  EXPECT_EQ(answer(L"Request.Error /Exception 1").message,
            L"An exception will be thrown at the start of preExecute in request 1 to run");
  // Six checks make up one request, so 10 is check 4 of the second: 10 - 6 = 4, the end of
  // execute.
  EXPECT_EQ(answer(L"Request.Error 10").message,
            L"A bad Status will be returned  at the end of Execute in request 2 to run");
  // Lines without a positive number are refused and leave the failure armed by "10" in place.
  for (const wchar_t* const line : {L"Request.Error", L"Request.Error 0", L"Request.Error -5", L"Request.Error x"})
    EXPECT_EQ(answer(line).code, 1);
  // The count goes on across separate edits. The first request uses up checks 1 to 6 and passes,
  // and the second fails after its rename, which is taken back.
  EXPECT_TRUE(edit(renameTo(L"first")));
  EXPECT_FALSE(edit(renameTo(L"second")));
  EXPECT_EQ(tree(), "first");
}

TEST_F(RequestTest, WhatIsMarked) {
  using enum EChangeType;
  // This asset holds a shape that the request changes, but the request doesn't name it. It gets a
  // smudge where the named asset gets the behaviour's own mark.
  Asset* const unnamed = createAsset(document, L"Unnamed");
  Shape* const other =
      Shape::add(unnamed->segment(SegmentType::eDesign), nullptr, L"other", Shape::eGroup, {0, 0, 0, 0});
  // before is the mark the named asset starts with and entry the behaviour in force when the
  // request is made. The last two columns are the marks expected afterwards. A mark may rise but
  // not fall: eDirty with an eClean behaviour stays eDirty.
  const struct {
    const char* name;
    EChangeType before, entry;
    bool changes, preview, isTransacting;
    EChangeType after, unnamed;
  } cases[] = {{"an edit", eClean, eDirty, true, false, true, eDirty, eSmudge},
               {"a smudge", eClean, eSmudge, true, false, true, eSmudge, eSmudge},
               {"no change", eSmudge, eDirty, false, false, true, eSmudge, eClean},
               {"a preview", eClean, eDirty, true, true, true, eClean, eClean},
               {"unsaved work stays dirty", eDirty, eClean, true, false, true, eDirty, eClean},
               {"nothing is recorded", eClean, eDirty, true, false, false, eDirty, eSmudge}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Transacting isn't started again, so this case has to remain the last in the table.
    if (!c.isTransacting) asset->stopTransacting();
    asset->clearChange();
    unnamed->clearChange();
    asset->markChange(c.before, /*newRevision*/ false);
    const CurrentChangeBehavior behavior(c.entry);
    const RequestPtr request = GenericRequest::make(asset, [&](Status&) {
      // From the second case on the shapes already bear this name. Setting it again still counts
      // as a change.
      for (Shape* const changed : {shape, other})
        if (c.changes) changed->rename(L"new");
    });
    // A null asset among the request's assets has to be tolerated.
    request->addAsset(nullptr);
    EXPECT_EQ(process(request.get(), c.preview), "");
    EXPECT_EQ(asset->changeType(), c.after);
    EXPECT_EQ(unnamed->changeType(), c.unnamed);
  }
}

TEST_F(RequestTest, WhatNoTransactionRecordsIsMarked) {
  Asset* const other = createAsset(document, L"Other");
  // The type is static so that it outlives the document whose segments refer to it. With
  // transacting off, shapes added to such a segment leave no trace in a transaction.
  static SegmentType unrecorded("Unrecorded", "TestAddIn", /*transacting*/ false);
  Segment* const views = Segment::create(asset, &unrecorded);
  const auto subType = std::make_shared<AssetSubType>(assetType(), L"Sheet", "Sheet", "TestAddIn");
  const GenericRequest::Body changes[] = {
      [&](Status&) { asset->property("material", L"steel"); }, [&](Status& status) { asset->rename(status, L"Bolt"); },
      [&](Status&) {
        asset->addAssetRef(other, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
      },
      [&](Status&) { asset->assetSubType(subType); },
      [&](Status&) {
        Shape::add(views, nullptr, L"view", Shape::eGroup, {0, 0, 0, 0});
      }};
  for (const GenericRequest::Body& change : changes) {
    // Clears the mark of the previous change, so each round shows that its own change is enough to
    // set it.
    save();
    EXPECT_TRUE(edit(change));
    // The loop variable is a reference into the array, so the difference of the addresses is the
    // index of the failing change. A copy would break this.
    EXPECT_EQ(asset->changeType(), EChangeType::eDirty) << &change - changes;
  }

  // The named asset may have its mark already.
  Segment* const viewsOfOther = Segment::create(other, &unrecorded);
  save();
  // This edit marks the named asset. The next one then has nothing to add to that mark, but must
  // still notice the change in the other asset.
  EXPECT_TRUE(edit(renameTo(L"new")));
  EXPECT_TRUE(edit([&](Status&) { Shape::add(viewsOfOther, nullptr, L"view", Shape::eGroup, {0, 0, 0, 0}); }));
  EXPECT_EQ(other->changeType(), EChangeType::eSmudge);

  // What a failed run has set stays. So its repetition changes nothing.
  save();
  bool fails = true;
  const RequestPtr request = GenericRequest::make(asset, [&](Status& status) {
    asset->property("material", L"wood");
    if (fails) status.addError(L"Failed");
  });
  EXPECT_EQ(process(request.get()), "Failed");
  // The second run finds "wood" already set and changes nothing. The asset must be marked all the
  // same, as that value hasn't been saved.
  fails = false;
  EXPECT_EQ(process(request.get()), "");
  EXPECT_EQ(asset->changeType(), EChangeType::eDirty);

  // An undo takes back the edit before, and the property stays. It needs a backup of its own.
  save();
  edit(renameTo(L"newer"));
  BackupMarks& marks = document->impl()->backupMarks();
  // Settles the backup for the rename before, so that a need for auto-save afterwards can come
  // only from the property.
  marks.finishBackup(marks.beginBackup());
  edit([&](Status&) { asset->property("material", L"glass"); });
  EXPECT_TRUE(document->needsAutoSave());
  // The undo reaches past the property to the rename to "newer". The document must stay dirty, or
  // the unsaved "glass" would be lost.
  undo();
  EXPECT_TRUE(document->isDirty(/*askAdapters*/ false));
  saveAndReopen();
  EXPECT_EQ(document->asset(0u)->property("material"), L"glass");
}

TEST_F(RequestTest, AFollowUpMayRunTheRequestAgain) {
  const RequestPtr request = GenericRequest::make(asset, [](Status&) {});
  // The follow-up processes the request that queued it. Were it still queued at that moment, the
  // inner run would start it again without end.
  request->queueRequest(new GenericRequest(asset, [&](Status& status) {
    RequestProcessor::processChangeRequest(request.get(), /*preview*/ false, status);
  }));
  EXPECT_EQ(process(request.get()), "");
  EXPECT_FALSE(document->isDirty(/*askAdapters*/ false));
}

// A save that has to load a damaged asset fails.
TEST_F(RequestTest, ASaveAfterARedoLoadsNoOtherAsset) {
  createAsset(document, L"Other")->markDirty(/*newRevision*/ true);
  save();
  ASSERT_TRUE(document->close());
  Status status;
  document = DocumentMgr::get()->open(filePath(), status, nullptr);
  // The edit goes to the second asset, so the first has no reason to be loaded.
  asset = document->asset(1u);
  EXPECT_TRUE(edit([&](Status&) {
    Shape::add(asset->segment(SegmentType::eDesign), nullptr, L"new", Shape::eGroup, {0, 0, 0, 0});
  }));
  undo();
  redo();
  EXPECT_TRUE(document->isDirty(/*askAdapters*/ false));
  save();
  // Neither the undo and redo nor the save may have loaded the first asset.
  EXPECT_FALSE(document->asset(0u)->segmentsLoaded());
}

TEST_F(RequestTest, EachSaveHoldsTheChangesOfAssetsWithoutAnEntry) {
  // Saves as soon as the document has turned dirty, which falls in the middle of processing a
  // request. The save must already hold the changes behind that mark.
  struct SaverOfDirtyDocuments : DocumentEventSite {
    SaverOfDirtyDocuments() { DocumentEventSource::get()->subscribe(this); }
    ~SaverOfDirtyDocuments() override { DocumentEventSource::get()->unsubscribe(this); }
    void onDocumentChange(DocumentChangeEvent* event) override {
      if (event->timing() != Event::eAfter || event->afterChange() != EChangeType::eDirty) return;
      Status status;
      EXPECT_TRUE(event->document()->save(status, nullptr));
    }
  };
  // The request names only asset, so the changed shape lies in an asset that has no entry of its
  // own in the request.
  Segment* const unnamed = createAsset(document, L"Unnamed")->segment(SegmentType::eDesign);
  Shape* const other = Shape::add(unnamed, nullptr, L"other", Shape::eGroup, {0, 0, 0, 0});
  TransactionUtil::Transactor transaction(asset, "Edits");
  for (const wchar_t* const name : {L"first", L"second"}) {
    // Each name goes through a preview, a failure and a success, all inside one open transaction.
    enum { ePreview, eFailure, eSuccess } run{};
    const RequestPtr request = GenericRequest::make(asset, [&](Status& status) {
      // Renames only when needed, so a run that finds the name in place makes no change of its
      // own.
      if (other->renameText() != name) other->rename(name);
      if (run == eFailure) status.addError(L"Failed");
    });
    const SaverOfDirtyDocuments saver;
    for (const auto next : {ePreview, eFailure, eSuccess}) {
      run = next;
      // A fresh status for each run, so that the error of the failed run doesn't carry over into
      // the successful one.
      Status status;
      RequestProcessor::processChangeRequest(request.get(), /*preview*/ run == ePreview, status);
    }
  }
  transaction.commit();
  saveAndReopen();
  Status status;
  document->asset(1u)->fullyInitializeIfNeeded(status);
  // tree() reads the segment member, which therefore has to point into the reopened document.
  segment = document->asset(1u)->segment(SegmentType::eDesign);
  EXPECT_EQ(tree(), "second");
}

TEST_F(RequestTest, HandlersMayRefuseAllButSmudges) {
  // Answers the two questions asked before an edit: whether a read-only document may be edited,
  // and whether an asset may become dirty. While the first is being asked, the document in
  // question must refuse to close, but another asset may go.
  struct Handler : IDocMgmtHandler {
    EDocMgmtOpCode onEditingReadOnlyDocuments(const Documents& documents, const std::wstring&) override {
      const Alerts alerts;
      EXPECT_FALSE((*documents.begin())->close());
      EXPECT_TRUE(!closing || closing->close());
      return editing;
    }
    EDocMgmtOpCode onAssetDirtyFirstTime(Asset*) override { return eCancel; }
    EDocMgmtOpCode editing = eCancel;
    Asset* closing = nullptr;
  } handler;
  // The file is made read-only on disk, and the document has to look again to learn of it.
  std::filesystem::permissions(filePath(), std::filesystem::perms::owner_read);
  document->updateReadOnlyFlag();
  const RequestPtr request = GenericRequest::make(asset, renameTo(L"new"));
  EXPECT_EQ(process(request.get()), "Document edit was canceled ...");
  // Now the document question passes and the asset question refuses, hence the different message.
  // In both cases no step of the request has run.
  handler.editing = IDocMgmtHandler::eProceed;
  EXPECT_EQ(process(request.get()), "Asset cannot be edited");
  EXPECT_FALSE(request->preExecuteCalled());
  // A preview leaves no asset dirty, so the refusal for assets doesn't apply to it.
  EXPECT_EQ(process(request.get(), /*preview*/ true), "");
  handler.editing = IDocMgmtHandler::eCancel;
  // Withdraws the permission given above, so that the smudging request meets a read-only document
  // with a handler that would cancel. It passes nevertheless.
  document->allowEditsToReadOnly(false);
  request->smudges(true);
  EXPECT_EQ(process(request.get()), "");
  handler.editing = IDocMgmtHandler::eProceed;
  Asset* const parent = createAsset(document, L"parent");
  document->allowEditsToReadOnly(false);
  // The parent is closed while the handler is being asked. The creation has to notice this and
  // return null.
  handler.closing = parent;
  EXPECT_FALSE(Asset::createHidden(document, parent, L"child", assetType(), nullptr));
}

TEST_F(RequestTest, FollowUpsRunOnceAfterASuccess) {
  std::string log;
  const auto logging = [&](const char* name, bool fails) {
    return new GenericRequest(asset, [&log, name, fails](Status& status) {
      log += name;
      if (fails) status.addError(L"Failed");
    });
  };
  auto* const request = new ScriptedRequest(asset);
  const RequestPtr owner(request);
  request->queueRequest(logging("early ", false));
  // Queues two follow-ups on each run. Those of the failed first run must be dropped, or the log
  // would name them twice, while "early", queued before any run, is kept.
  request->body = [&](Status&) {
    request->queueRequest(logging("failing ", true));
    request->queueRequest(logging("last", false));
  };
  // Even an exception that is no std::exception becomes an error status here, and no follow-up
  // runs after it.
  request->post = [](Status&) { throw 1; };
  EXPECT_EQ(process(request), "Internal error");
  EXPECT_EQ(request->toString(), L"Preview: 0, hasExecutedAtLeastOnce: 1, Success: 0");
  request->post = [&](Status&) { log += "post "; };
  // The failing follow-up decides the status, but the one queued after it still runs.
  EXPECT_EQ(process(request), "Failed");
  EXPECT_EQ(log, "post early failing last");
  EXPECT_TRUE(request->queuedRequests().empty());
}

TEST_F(RequestTest, OnlyWholeEditsAreCommitted) {
  const auto warn = [](Status& status) { status.addWarning(L"Careful"); };
  const struct {
    const char* name;
    std::function<void(ScriptedRequest&)> arrange;
    const wchar_t* status;
    const char* tree;
  } cases[] = {
      {"a warning of the edit", [&](ScriptedRequest& r) { r.post = warn; }, L"", "second"},
      {"a warning before it", [&](ScriptedRequest& r) { r.pre = warn; }, L"", "first"},
      {"bad input", [&](ScriptedRequest& r) { r.validate = [&](Status& status) { return warn(status), false; }; },
       L"Careful\r\nSome input argument is invalid.", "old"},
      {"an exception that the caller catches",
       [](ScriptedRequest& r) { r.validate = [](Status&) -> bool { throw 1; }; }, L"", "old"},
      {"no asset", [&](ScriptedRequest& r) { r.removeAsset(asset); }, L"Invalid request", "old"},
      {"the asset is lost", [&](ScriptedRequest& r) { r.pre = [&](Status&) { r.removeAsset(asset); }; },
       L"Invalid request", "old"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    edit(renameTo(L"old"));
    auto* const request = new ScriptedRequest(asset);
    const RequestPtr owner(request);
    request->body = renameTo(L"second");
    c.arrange(*request);
    Status status;
    {
      TransactedRequestProcessor processor(asset, "Edit");
      processor.execute(GenericRequest::make(asset, renameTo(L"first")).get());
      // The exception is caught inside the processor's scope, so its destructor runs without any
      // unwinding. It must still know that the edit failed and abort.
      try {
        processor.execute(request, status);
      } catch (int) {}
    }
    EXPECT_EQ(status.toString(), c.status);
    EXPECT_EQ(tree(), c.tree);
  }

  const std::string before = history();
  try {
    TransactedRequestProcessor processor(asset, "Edit");
    processor.execute(GenericRequest::make(asset, renameTo(L"half")).get());
    // The copy refuses a null request and is destroyed at once. That must not end the transaction
    // shared with the original, so "half" is still there.
    EXPECT_FALSE(TransactedRequestProcessor(processor).execute(nullptr));
    EXPECT_EQ(tree(), "half");
    // Now the original goes out of scope by unwinding, which has to abort although its own request
    // succeeded.
    throw 1;
  } catch (int) {}
  EXPECT_EQ(tree(), "old");
  EXPECT_EQ(history(), before);

  // The first edit of an opened document, whose assets aren't loaded yet.
  createAsset(document, L"Other");
  save();
  // The asset is looked up when the step runs, because the document is reopened for each round.
  // The request for asset 1 fails only after it has added its shape.
  const auto addHalf = [&](unsigned index) {
    return GenericRequest::make(document->asset(index), [this, index](Status& failure) {
      Shape::add(document->asset(index)->segment(SegmentType::eDesign), nullptr, L"half", Shape::eGroup, {0, 0, 0, 0});
      if (index == 1) failure.addError(L"Failed");
    });
  };
  // Unshared, the second request fails and the processor takes back both assets. Shared, both
  // requests succeed, and it is the abort of the surrounding global transaction that takes the
  // edit back.
  for (const bool isShared : {false, true}) {
    ASSERT_TRUE(document->close());
    Status status;
    document = DocumentMgr::get()->open(filePath(), status, nullptr);
    const StrongRef<GlobalTransaction> shared = GlobalTransaction::make(L"", L"", Change::eIdentified);
    if (isShared) shared->addDocument(document);
    shared->start(L"", L"");
    {
      TransactedRequestProcessor processor(document->asset(0u), "Edit");
      EXPECT_TRUE(processor.execute(addHalf(0).get()));
      // The result equals isShared, because only the unshared round uses the failing asset 1.
      EXPECT_EQ(processor.execute(addHalf(isShared ? 0 : 1).get()), isShared);
    }
    shared->abort(/*handOverChildren*/ false);
    for (const auto& [index, stored] : {std::pair(0u, "old"), std::pair(1u, "")}) {
      segment = document->asset(index)->segment(SegmentType::eDesign);
      EXPECT_EQ(tree(), stored);
    }
  }
}

TEST_F(RequestTest, ViolatedConfigurationRulesTakeTheEditBack) {
  // Reports a violation after the edit has run. Revision ids must be disabled while it is being
  // handled and enabled again afterwards.
  struct Rules : IConfigRulesUtil {
    bool hasViolatedRulesAspects() const override { return true; }
    bool handleViolatedRulesAspects(Status& status) override {
      EXPECT_TRUE(ConfigRevIdController::disableRevId());
      status.addError(L"Against the rules");
      return true;
    }
  } rules;
  const RequestPtr request = GenericRequest::make(asset, renameTo(L"new"));
  request->configurationModifyRequest(false);
  Status status;
  EXPECT_FALSE(TransactedRequestProcessor(asset, "Edit").execute(request.get(), status));
  EXPECT_TRUE(status.reported());
  EXPECT_EQ(tree(), "old");
  EXPECT_FALSE(asset->isDirty(false) || ConfigRevIdController::disableRevId());
}

TEST_F(RequestTest, ClosedAssetsArePassedOver) {
  Document* const other = createDocument();
  Asset* const closing = other->activeAsset();
  // Closes the document of the second asset during the edit. The request still succeeds and marks
  // the asset that is left.
  const RequestPtr request = GenericRequest::make(asset, [&](Status&) {
    shape->rename(L"new");
    EXPECT_TRUE(other->close());
  });
  request->addAsset(closing);
  // Made while its asset is open and used after that asset has gone.
  TransactedRequestProcessor outliving(closing, "Edit");
  EXPECT_TRUE(run(request));
  EXPECT_TRUE(asset->isDirty(false));
  // Only the closed asset remains in the request, so there is nothing left to edit and it is
  // refused.
  request->removeAsset(asset);
  EXPECT_FALSE(outliving.execute(request.get()));
}

TEST_F(RequestTest, ANewAssetIsNotTakenForAClosedOne) {
  std::vector<RequestPtr> stale;
  for (int i = 0; i < 20; ++i) {
    Document* const closing = createDocument();  // sooner or later its asset gets the address of an earlier one
    // A request that knew its asset by address alone would take the new asset for its own and run
    // on it.
    for (const RequestPtr& request : stale) EXPECT_EQ(process(request.get()), "Invalid request");
    stale.push_back(GenericRequest::make(closing->activeAsset(), renameTo(L"new")));
    ASSERT_TRUE(closing->close());
  }
}

TEST_F(RequestTest, ARequestMayCloseItsOwnDocument) {
  // The edit counts as successful although its document is gone when the processor finishes. The
  // fixture's asset and shape must not be used after this.
  EXPECT_TRUE(edit([&](Status&) {
    shape->rename(L"new");
    EXPECT_TRUE(document->close());
  }));
}

TEST_F(RequestTest, NoStepMeetsAnAssetThatHasClosed) {
  struct Site : RequestEventSite {
    // A listener gets no chance to close the document between the steps: the close is refused
    // while the event is being sent.
    void onPreExecute(RequestEvent* event) override {
      const Alerts alerts;
      EXPECT_FALSE(event->request()->asset()->document()->close());
    }
  } site;
  RequestEventSource::get()->subscribe(&site);
  EXPECT_TRUE(edit(renameTo(L"new")));
  RequestEventSource::get()->unsubscribe(&site);
  auto* const request = new ScriptedRequest(asset);
  const RequestPtr owner(request);
  // The request's own step, unlike a listener, may close the document. The steps after it must
  // then be skipped, as they would work on a closed asset.
  request->pre = [&](Status&) { EXPECT_TRUE(document->close()); };
  request->body = request->post = [](Status&) { FAIL(); };
  EXPECT_EQ(process(request), "Invalid request");
}

// A request that fails there would stay half done.
TEST_F(RequestTest, NoneRunsInAHookOfATransaction) {
  // Tries to run a request from within both commit hooks. Each attempt must be refused with a
  // message before the body is reached.
  struct Hook : SilentTransactor {
    using SilentTransactor::SilentTransactor;
    void preCommit() override { call(); }
    void postCommit() override { call(); }
    std::function<void()> call;
  };
  int calls = 0;
  (new Hook(asset->transactionMgr()))->call = [&] {
    ++calls;
    Status status;
    EXPECT_FALSE(TransactedRequestProcessor(asset, "Hook")
                     .execute(GenericRequest::make(asset, [](Status&) { FAIL(); }).get(), status));
    EXPECT_NE(status.toString().find(L"while a transaction starts or ends"), std::wstring::npos);
  };
  EXPECT_TRUE(edit(renameTo(L"new")));
  // One edit commits once, which calls each of the two hooks once.
  EXPECT_EQ(calls, 2);
}

TEST_F(RequestTest, SitesHearOfTheStepsOfLivingRequests) {
  struct Site : RequestEventSite {
    // Writes "late" if the request has already executed when the event arrives, which shows
    // whether the event was sent at once or held back.
    void onPreExecute(RequestEvent* event) override { log += event->request()->executeCalled() ? "late " : "pre "; }
    void onPostExecute(RequestEvent*) override { log += "post "; }
    void onCancel(RequestEvent* event) override { log += event->request()->wasCancelled() ? "cancel " : ""; }
    std::string log;
  } site;
  RequestEventSource::get()->subscribe(&site);
  const RequestPtr request = GenericRequest::make(asset, renameTo(L"new"));
  run(request);
  request->cancel();
  EXPECT_EQ(std::exchange(site.log, {}), "pre post cancel ");

  request->queueRequest(new GenericRequest(asset, renameTo(L"follow-up")));
  std::thread([&] {
    // Hands the transaction manager to this thread for the duration of the run.
    const TransactionUtil::TxnMgrThreadScope owner(asset->transactionMgr());
    run(request);
  }).join();
  // Events from another thread are held back until fireEvents(). By then the follow-up no longer
  // exists, so one pair is heard and not two.
  EXPECT_EQ(site.log, "");
  DelayedEventMgr::get()->fireEvents();
  EXPECT_EQ(site.log, "late post ");
  RequestEventSource::get()->unsubscribe(&site);
}

TEST_F(RequestTest, AScopeCannotMakeABehaviourDirty) {
  // Reads the mark that a request takes over from the behaviour in force at its creation.
  const auto typeOfNewRequest = [&] { return GenericRequest::make(asset, renameTo(L""))->changeType(0); };
  const CurrentChangeBehavior outer(EChangeType::eClean);
  {
    const CurrentChangeBehavior inner;
    const ScopedChangeBehavior scope(EChangeType::eDirty);
    // The scope asks for eDirty, but within a current behaviour it reaches no further than
    // eSmudge. When both inner objects end, the outer eClean applies again.
    EXPECT_EQ(typeOfNewRequest(), EChangeType::eSmudge);
  }
  EXPECT_EQ(typeOfNewRequest(), EChangeType::eClean);
}

TEST_F(RequestTest, RenamingPassesOverWhatCannotBeRenamed) {
  Shape* const fixed = add(nullptr, L"Fixed");
  // Two paths with a single name: the counts don't match, so nothing is renamed, though the
  // request succeeds.
  EXPECT_TRUE(run(RequestPtr(RenameRequest::make(asset, {shape->path(), fixed->path()}, {L"one"}))));
  EXPECT_EQ(tree(), "old Fixed");
  // Names go by position, also past skipped targets. The null and the fixed shape use up "a" and
  // "b", so the last shape gets "c".
  const std::vector<DataModel::IRenameTarget*> targets{nullptr, fixed, shape};
  EXPECT_TRUE(run(RequestPtr(RenameRequest::make(asset, targets, {L"a", L"b", L"c"}))));
  saveAndReopen();
  EXPECT_EQ(tree(), "c Fixed");
}

TEST_F(RequestTest, ARenameFollowsItsEntityThroughDeletionAndUndo) {
  const RequestPtr request(RenameRequest::make(asset, {shape->path()}, {L"new"}));
  remove(shape);
  add(nullptr, L"successor");  // this shape may get the same address
  EXPECT_TRUE(run(request));
  EXPECT_EQ(tree(), "successor");
  // Two undos take back the adding of the successor and the removal. The run in between found no
  // target and added no step of its own to the history.
  undo();
  undo();
  EXPECT_TRUE(run(request));
  EXPECT_EQ(tree(), "new");
}

TEST_F(RequestTest, APasteWalksItsPaths) {
  struct Paste : IPasteRequest {
    Paste(Asset* asset, const ObjectPath& path) : IPasteRequest(asset, {path, path}, {}, false, false) {}
    void onPrePastePaths() override { log += "["; }
    void onPrePastePath(const ObjectPath&) override { log += "("; }
    void onPastePath(const ObjectPath& path) override { log += std::to_string(path.size()); }
    void onPostPastePath(const ObjectPath&) override { log += ")"; }
    void onPostPastePaths() override { log += "]"; }
    std::string log;
  };
  const RequestPtr request(new Paste(asset, shape->path()));
  EXPECT_TRUE(run(request));
  // The same path is passed twice and walked twice. Each has one element, hence a 1 within each
  // pair of brackets.
  EXPECT_EQ(static_cast<Paste*>(interfaceOf<IPasteRequest>(request.get()))->log, "[(1)(1)]");
}

TEST_F(RequestTest, ATransactionEndsThoughItsAssetGoesInsideIt) {
  enum EEnd { eAbort, eCommit, eProcessor };
  for (const bool closes : {false, true})
    for (const EEnd end : {eAbort, eCommit, eProcessor}) {
      SCOPED_TRACE(testing::Message() << "closes " << closes << ", end " << end);
      // Gives each round its own name: closes and eProcessor make 1 * 10 + 2 = 12. A repeated name
      // could hide a change in the tree.
      const std::wstring name = std::to_wstring(closes * 10 + end);
      Asset* const other = createAsset(document, L"Other" + name);
      // The edit goes to the fixture's segment, while the asset that the transaction was started
      // on is closed or marked for deletion. The transaction must still find its way to an end.
      const auto editAndDropAsset = [&] {
        Shape::add(segment, nullptr, name, Shape::eGroup, {0, 0, 0, 0});
        Status status;
        if (closes)
          EXPECT_TRUE(other->close());
        else
          other->markForDelete(status);
        EXPECT_TRUE(status.isOk());
      };
      const std::string before = tree();
      if (end == eProcessor) {
        // No request goes through this processor. Having met no failure, it commits at the end of
        // its scope, so the edit stays.
        const TransactedRequestProcessor processor(other, "Edit");
        editAndDropAsset();
      } else {
        TransactionUtil::Transactor transactor(other, "Edit");
        editAndDropAsset();
        if (end == eCommit) transactor.commit();
      }
      // Stops the test here, because a transaction left open would swallow the edits of the
      // following rounds.
      ASSERT_FALSE(document->transactionMgr()->hasActiveTransaction());
      EXPECT_EQ(tree() == before, end == eAbort);
    }
}

TEST_F(RequestTest, AnOpenedDocumentIsAnnounced) {
  struct Site : DocumentEventSite {
    void documentFullyOpened(DocumentEvent* event) override { opened.push_back(event->document()); }
    std::vector<Document*> opened;
  } site;
  ASSERT_TRUE(document->close());
  DocumentEventSource::get()->subscribe(&site);
  // The first path doesn't exist. Its failed open must yield a null document and send no event, so
  // exactly one announcement is expected below.
  OpenDocumentRequest missing(filePath() + L".not", /*withUI*/ true), request(filePath(), /*withUI*/ true);
  Status failure, status;
  {
    const Alerts ofTheFailedOpen;
    missing.execute(failure);
  }
  request.execute(status);
  // The site is a local object, so it has to leave the event source before it is destroyed.
  DocumentEventSource::get()->unsubscribe(&site);
  EXPECT_EQ(failure.getLastTopLevelStatusCode().message(), L"document open failed");
  EXPECT_TRUE(!missing.document() && request.document() && status.isOk());
  EXPECT_EQ(site.opened, std::vector<Document*>{request.document()});
}
}
}
