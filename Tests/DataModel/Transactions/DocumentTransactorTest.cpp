// What a transaction restores of a document beside its entities, and the helpers for edits of one asset.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "Platform/Base/Application.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>

namespace Qv {
namespace {
class DocumentTransactorTest : public DocumentsTest {
protected:
  void start() { mgr->start(L"Edit", L"", Change::eIdentified, L"", L""); }
  // Shows the names of the assets, the active one in brackets, then the properties and the change state.
  std::wstring state() const {
    std::wstring text;
    for (unsigned i = 0; i < document->assets(); ++i) {
      const Asset* const asset = document->asset(i);
      text += asset == document->activeAsset() ? L"[" + asset->name() + L"] " : asset->name() + L" ";
    }
    return text + document->getPropertiesData()["p"].asIString() + (document->isDirty(false) ? L" dirty" : L" clean");
  }
  // Changes the properties, the list of assets, the active asset and the dirty mark in one go. B
  // becomes active before the first asset is marked for delete, so the active asset isn't the one
  // that goes. The caller must have started a transaction if this is to be taken back as one step.
  void edit() {
    const JSONNode properties("{\"p\":\"new\"}");
    document->setPropertiesData(properties);
    document->activeAsset(createAsset(document, L"B"));
    Status status;
    first->markForDelete(status);
    document->markDirty(false);
  }

  // The two members below are initialized from this one, so it has to stay the first of the three.
  Document* const document = createDocument();
  Asset* const first = document->asset(0);
  TransactionMgr* const mgr = document->transactionMgr();
};
}

TEST_F(DocumentTransactorTest, TakesAssetsAndDataBackAndForth) {
  createAsset(document, L"C");
  // Makes the state before the transaction end in "clean", so an undo has to take back the dirty
  // mark too.
  document->clearChange(false);
  const std::wstring before = state();
  start();
  edit();
  mgr->commit(false);
  // Made outside any transaction, so this asset goes and comes with the transaction before it.
  createAsset(document, L"D");
  const std::wstring after = state();
  EXPECT_EQ(after, L"C [B] D new dirty");
  // The second round shows that a replay leaves the history fit for another one.
  for (int i = 0; i < 2; ++i) {
    mgr->undo(nullptr);
    EXPECT_EQ(state(), before);
    mgr->redo(nullptr);
    EXPECT_EQ(state(), after);
  }
  // The fixture is then torn down with a step that is still undone.
  mgr->undo(nullptr);
}

// A save would skip a document that is clean.
TEST_F(DocumentTransactorTest, WhatIsMarkedAfterATransactionStaysMarked) {
  document->clearChange(false);
  start();
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  mgr->commit(false);
  // This mark is set after the commit, outside the transaction. The undo takes the properties back
  // to a time when the document was clean, but it may not clear the mark.
  first->markDirty(/*newRevision*/ true);
  for (int i = 0; i < 2; ++i) {
    mgr->undo(nullptr);
    EXPECT_TRUE(document->isDirty(false));
    mgr->redo(nullptr);
    EXPECT_TRUE(document->isDirty(false));
  }
  const TemporaryFolder folder;
  const std::wstring file = (folder.path() / "bolt").wstring();
  std::ofstream(folder.path() / "bolt") << "any";
  // No undo takes these changes back.
  Asset* const other = createAsset(document, L"B");
  Status status;
  // The order matters, since all entries work on the same document. The first one gives the name
  // "New" that each later check expects. The link "part" is created, updated, renamed to "bolt"
  // and then removed under that name. The reference to the other asset is added before it is
  // removed. The last entry does nothing and serves as the counter-check.
  const std::function<void()> lasting[] = {
      [&] { first->rename(status, L"New"); },
      [&] { mgr->trimUndo(); },
      [&] { createAsset(document, L"Erased")->erase(status); },
      [&] { first->property("material", L"steel"); },
      [&] {
        first->properties({{"material", L"brass"}});
      },
      [&] { first->addAssetRef(other, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute); },
      [&] { first->removeAssetRef(other); },
      [&] {
        LinkMgr::get(document)->createLink(L"part", L"urn:fs.file:vf.Bolt?version=5", L"",
                                           LinkMgmtType::ELinkType::eRequired, /*addUse*/ false, /*persistent*/ true);
      },
      [&] {
        EXPECT_TRUE(LinkMgr::get(document)->updateLink(L"part", file, LinkMgmtType::ELinkType::eRequired,
                                                       LinkMgmtType::EPathType::eAbsolute));
      },
      [&] { LinkMgr::get(document)->updateLinkName(LinkMgr::get(document)->linkInfo(L"part"), L"bolt"); },
      [&] { EXPECT_TRUE(LinkMgr::get(document)->removeLink(L"bolt", /*removeAll*/ true)); },
      [] {},
  };
  for (const auto& change : lasting) {
    document->clearChange(false);
    start();
    // This mark alone is taken back by the undo, as the empty last entry shows with "clean". If
    // the document is dirty after any other entry, that comes from the entry itself.
    first->markDirty(/*newRevision*/ true);
    change();
    mgr->commit(false);
    mgr->undo(nullptr);
    // The loop variable is a reference into the array, so its address gives the position of the
    // entry. The failure message below uses the same trick to print the index.
    const bool isLast = &change == std::end(lasting) - 1;
    EXPECT_EQ(state(), isLast ? L"[New] B new clean" : L"[New] B new dirty") << &change - lasting;
  }
  // The transaction that set "brass" was undone like the others, yet the value is still there.
  // That is why such a change has to leave the document dirty.
  EXPECT_EQ(first->property("material"), L"brass");
}

// A save writes only marked assets.
TEST_F(DocumentTransactorTest, AReplayMarksEachAssetThatItChanges) {
  using EntityTests::Watcher;
  Asset* const other = createAsset(document, L"B");
  const auto add = [](Asset* asset) {
    Segment* const segment = asset->segment(SegmentType::eDesign);
    const StrongRef<Watcher> node = Watcher::make(segment);
    segment->addRoot(node, "node");
    return node;
  };
  const StrongRef<Watcher> subject = add(first), observer = add(other);
  // Tells whether a replay marks the second asset. The mark is cleared first, so one left by an
  // earlier edit can't count.
  const auto marks = [&](const std::function<void()>& replay) {
    other->clearChange();
    replay();
    return other->changeType() != EChangeType::eClean;
  };
  const auto undo = [&] { mgr->undo(); };
  const auto redo = [&] { mgr->redo(); };
  start();
  subject->subscribe(observer.target());  // the subscription is saved with the observer
  mgr->commit();
  EXPECT_TRUE(marks(undo));
  EXPECT_TRUE(marks(redo));
  start();
  subject->number(1);
  mgr->commit();
  // The number belongs to the subject in the first asset. The observer only listens to it, and
  // nothing of the observer is taken back, so its asset must stay unmarked.
  EXPECT_FALSE(marks(undo));
  observer->number(2);  // changed outside any transaction, so the next redo drops it
  // The edit above marked the asset as well, but marks() clears that. What is seen here comes from
  // the redo, which sets the observer's number from 2 back to 0.
  EXPECT_TRUE(marks(redo));
  EXPECT_EQ(observer->number(), 0);
}

TEST_F(DocumentTransactorTest, DocumentsThatRecordNothingTakeNoPart) {
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  global->addDocument(document);
  global->addDocument(DocumentMgr::get()->create());  // a document without an asset records no transactions
  {
    Alerts alerts;
    // The one alert is for the document that can't record. The start goes on for the other one, as
    // the abort below proves by taking its properties back.
    global->start(L"", L"");
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  global->abort(false);
  EXPECT_EQ(document->getPropertiesData()["p"].asIString(), L"");
}

TEST_F(DocumentTransactorTest, AHookThatRefusesInOneDocumentRefusesInAll) {
  struct Refuser : SilentTransactor {
    using SilentTransactor::SilentTransactor;
    void preStart() override { refuse("start"); }
    void preCommit() override { refuse("commit"); }
    // Throws only in the step that the test has named. While the name is empty, both hooks let
    // everything pass.
    void refuse(const char* step) const {
      if (refused == step) throw std::runtime_error(step);
    }
    std::string refused;
  };
  Document* const documents[] = {document, createDocument()};
  // Each document refuses once, so the refusal comes both from the first and from the last one
  // added to the global transaction.
  for (Document* const refusing : documents) {
    auto* const refuser = new Refuser(refusing->transactionMgr());
    const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
    for (Document* const one : documents) global->addDocument(one);
    refuser->refused = "start";
    EXPECT_THROW(global->start(L"", L""), std::runtime_error);
    // A document that had started before the other one refused must have been taken back as well.
    for (Document* const one : documents) EXPECT_FALSE(one->transactionMgr()->hasActiveTransaction());
    refuser->refused = "commit";
    global->start(L"", L"");
    EXPECT_THROW(global->commit(false), std::runtime_error);
    // A refused commit ends nothing. Both transactions stay open, so the same global transaction
    // can be committed below once the refuser gives way.
    for (Document* const one : documents) EXPECT_TRUE(one->transactionMgr()->hasActiveTransaction());
    // The refuser of the first round is still attached in the second one, so it must be silent by
    // then.
    refuser->refused.clear();
    document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
    EXPECT_TRUE(mgr->isChanged());
    global->commit(false);
    // Only the first document was changed, but the undo is asked of the second one. The step is
    // shared, so it must take the properties back in the first.
    documents[1]->transactionMgr()->undo();
    EXPECT_EQ(document->getPropertiesData()["p"].asIString(), L"");
  }
}

TEST_F(DocumentTransactorTest, NoReceiverCanStopTheEndOfAHistory) {
  struct Thrower : DocumentEventSite {
    void preDocumentUndoTrimmed(DocumentEvent*) override { throw std::runtime_error("not now"); }
  } thrower;
  DocumentEventSource::get()->subscribe(&thrower);
  Alerts alerts;
  // The exception of the receiver has to end up as one alert and may not leave this call.
  document->stopTransacting();
  EXPECT_EQ(alerts.take().size(), 1u);
  // The receiver lives on the stack, so the source must forget it before the test returns.
  DocumentEventSource::get()->unsubscribe(&thrower);
}

TEST_F(DocumentTransactorTest, AbortBringsAssetsBackAndDropsNewOnes) {
  document->clearChange(false);
  const std::wstring before = state();
  // Compares the two states without their last word, "dirty" or "clean". The names, the active
  // asset and the properties must match, while the change state is left open.
  const auto hasCome = [&] { return state().substr(0, state().rfind(L' ')) == before.substr(0, before.rfind(L' ')); };
  start();
  edit();
  const Asset* const created = document->activeAsset();
  mgr->abort(false);
  EXPECT_TRUE(hasCome());
  EXPECT_FALSE(created->isMarkedForDelete());  // receivers hear of its end later
  start();                                     // no later step may treat the asset as one of the document's
  // This step is committed after the abort but before the aborted asset meets its end. Its undo
  // and redo below must bring back neither that asset nor any other part of the aborted edit.
  document->markDirty(false);
  mgr->commit();
  Application::get()->tasks().executeAll();
  EXPECT_TRUE(created->isMarkedForDelete());
  mgr->undo();
  EXPECT_TRUE(hasCome());
  mgr->redo();
  EXPECT_TRUE(hasCome());
}

TEST_F(DocumentTransactorTest, CommitsOnlyWhatHasChanged) {
  TransactionUtil::startTransaction(first, "nothing");
  // Nothing was changed since the start, so the answer is false. The next transaction can start
  // only if this one doesn't stay open.
  EXPECT_FALSE(TransactionUtil::commitTransaction(first));
  TransactionUtil::startTransaction(first, "properties");
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  EXPECT_TRUE(TransactionUtil::commitTransaction(first));
  EXPECT_EQ(document->getPropertiesData()["p"].asIString(), L"new");
  {
    const Alerts alerts;
    // No transaction is open any more, so there is nothing that this call could commit.
    EXPECT_FALSE(TransactionUtil::commitTransaction(first));
  }
  { TransactionUtil::Transactor aborted(first, "scope"); }
  EXPECT_FALSE(mgr->hasActiveTransaction());
  {
    TransactionUtil::Transactor outer(first, "outer");
    TransactionUtil::Transactor inner(first, "inner");
    // Both scopes are still open here. They end in reverse order at the brace, and afterwards no
    // transaction may be left.
    EXPECT_EQ(mgr->currentTransaction()->type(), Change::eUnidentified);
  }
  EXPECT_FALSE(mgr->hasActiveTransaction());

  struct Starter : SilentTransactor {
    using SilentTransactor::SilentTransactor;
    // Runs in the middle of an abort, where a new transaction must be refused. The preview mark
    // set below identifies the transaction that is being aborted: had another one been started,
    // the current one would lack the mark.
    void preAbort() override {
      const Alerts alerts;
      TransactionUtil::startTransaction(mgr()->document()->asset(0u), "refused");
      EXPECT_TRUE(mgr()->currentTransaction()->isPreview());
    }
  };
  new Starter(mgr);
  start();
  mgr->currentTransaction()->markAsPreview(true);
  mgr->abort();
}

TEST_F(DocumentTransactorTest, AScopeEndsItsOwnTransactionAndNoOther) {
  // Counts the open transactions above the session, which has no parent. With the session alone
  // the result is 0.
  const auto depth = [&] {
    int open = 0;
    for (const Transaction* t = mgr->currentTransaction(); t->parent(); t = t->parent()) ++open;
    return open;
  };
  const std::pair<const char*, std::function<void()>> bodies[] = {
      {"leaves a nested one open", [&] { start(); }},
      {"ends the scope's one", [&] { mgr->abort(); }},
      {"restarts it", [&] { mgr->abortAndRestart(); }},
  };
  start();
  // Each body runs inside a scope within one outer transaction, so the depth is 2 when it begins.
  // A nested start makes it 3, and the scope must end two. An abort makes it 1, and the scope must
  // end none, or it would hit the outer one. A restart leaves 2 with a new transaction, which the
  // scope must end. Every case has to come back to 1.
  for (const auto& [name, body] : bodies)
    for (const bool commits : {false, true}) {
      {
        TransactionUtil::Transactor scope(first, "scope");
        body();
        if (commits) scope.commit();
      }
      ASSERT_EQ(depth(), 1) << name << ", commits " << commits;
    }

  std::vector<Document*> successors;  // one of these may get the address of the closed document
  {
    Document* const closing = createDocument();
    // The document closes while this scope is still alive. Its destructor runs after the loop
    // below, when a new document may sit at the old address, and must leave the transaction of
    // that document alone.
    const TransactionUtil::Transactor scope(closing->asset(0u), "scope");
    ASSERT_TRUE(closing->close());
    // Twenty documents make it likelier that one of them reuses the address.
    for (int i = 0; i < 20; ++i) successors.emplace_back(createDocument())->transactionMgr()->start(L"Other");
  }
  for (const Document* const other : successors) EXPECT_TRUE(other->transactionMgr()->hasActiveTransaction());
}

TEST_F(DocumentTransactorTest, AnAssetThatClosesInsideATransactionTakesOnlyItsOwnChangesAlong) {
  using EntityTests::Node;
  Segment* const segment = first->segment(SegmentType::eDesign);
  const StrongRef<Node> kept = Node::make(segment, L"first");
  segment->addRoot(kept, "kept");
  for (const bool commits : {false, true}) {
    // Keeps the names of the assets in the two rounds apart.
    const std::wstring suffix = std::to_wstring(commits);
    start();
    Asset* const closing = createAsset(document, L"Closing" + suffix);
    Segment* const doomed = closing->segment(SegmentType::eDesign);
    doomed->addRoot(Node::make(doomed), "node");
    kept->name(L"second");
    mgr->commit();

    start();
    kept->name(L"third");
    doomed->removeRoot("node");
    // The asset closes in the second step, while the first step still holds the changes that were
    // made to it.
    ASSERT_TRUE(closing->close());
    // This may get the address of the closed segment.
    Segment* const next = createAsset(document, L"Next" + suffix)->segment(SegmentType::eDesign);
    next->addRoot(Node::make(next), "node");
    if (commits) {
      mgr->commit();
      mgr->undo();
    } else {
      mgr->abort();
      // An aborted asset meets its end only in a later task, so the tasks have to run before the
      // checks.
      Application::get()->tasks().executeAll();
    }
    // Both ways out of the second step lead here: the name goes from "third" back to "second",
    // though changes of the closed asset were recorded in the same step.
    EXPECT_EQ(kept->name(), L"second");
    EXPECT_EQ(document->assets(), 1u);
    mgr->undo();
    EXPECT_EQ(kept->name(), L"first");
    mgr->redo();
    // The redo brings back the name but not the closed asset, so the first asset stays the only
    // one.
    EXPECT_EQ(document->assets(), 1u);
    // Takes the name back to "first", where the next round has to begin.
    mgr->undo();
  }
}

TEST_F(DocumentTransactorTest, AnUndoFindsWhatADeletedAssetHolds) {
  using EntityTests::Node;
  Asset* const other = createAsset(document, L"B");
  Segment *const here = first->segment(SegmentType::eDesign), *const there = other->segment(SegmentType::eDesign);
  const StrongRef<Node> node = Node::make(here);
  here->addRoot(node, "node");
  there->addRoot(Node::make(there, L"target"), "target");
  first->addAssetRef(other, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  // The reference leads from one asset into another, and it is the other one that gets deleted
  // below.
  node->child(StrongRef<Node>(there->rootEntity("target")));
  start();
  Status status;
  other->markForDelete(status);
  mgr->commit();
  start();
  // This step is undone first, while the asset with the target is still away. The node must keep
  // its reference through that, so that it finds the target again once the second undo has brought
  // the asset back.
  node->number(1);
  mgr->commit();
  mgr->undo();
  mgr->undo();
  ASSERT_TRUE(node->child());
  EXPECT_EQ(node->child()->name(), L"target");
}

TEST_F(DocumentTransactorTest, TheDocumentKeepsItsOwnEntityWhenItsAssetGoes) {
  const auto isIntact = [&] {
    const auto entity = document->impl()->docTransactorEntity();
    return entity && !entity->isScheduledForDeletion() && entity->xrefMissing();
  };
  // The flag is part of what isIntact() checks, so an entity that survives without its data fails
  // too.
  document->impl()->docTransactorEntity()->xrefMissing(true);
  int count = 0;
  for (const bool closes : {false, true})
    for (const bool commits : {false, true}) {
      SCOPED_TRACE(testing::Message() << "closes " << closes << ", commits " << commits);
      document->activeAsset(createAsset(document, std::to_wstring(++count)));
      start();
      // Asked anew in each round, since the entity needn't belong to the asset that was just made.
      Asset* const holder = document->impl()->docTransactorEntity()->asset();
      Status status;
      if (closes)
        ASSERT_TRUE(holder->close());
      else
        holder->markForDelete(status);
      if (commits) {
        mgr->commit();
        mgr->undo();
      } else {
        mgr->abort();
      }
      ASSERT_TRUE(isIntact());
    }
}

// Bulletins and packets of an application have destructors and hooks. These run in the middle of an operation of the
// history.
TEST_F(DocumentTransactorTest, NothingHappensToAHistoryThatForgets) {
  // Calls a function when it is destroyed or when an asset that concerns it is deleted. Thus a
  // test can run code at the moment when the history drops a bulletin.
  struct Last : Bulletin {
    Last(ITransactor* transactor, std::function<void()> call)
        : Bulletin(transactor, eModify, Change::eIdentified), end(std::move(call)) {}
    ~Last() override { end(); }
    void onPreStart(Transaction*) override {}
    void onPostStart(Transaction*) override {}
    void onPreCommit(Transaction*) override {}
    void onPostCommit(Transaction*) override {}
    void onPreAbort(Transaction*) override {}
    void onPostAbort(Transaction*) override {}
    void onPreUndo(Transaction*) override {}
    void onPostUndo(Transaction*) override {}
    void onPreRedo(Transaction*) override {}
    void onPostRedo(Transaction*) override {}
    void onPreNotifyChange(bool) override {}
    void onPostNotifyChange(bool) override {}
    bool onIsSameTypeChange(Bulletin*) const override { return false; }
    std::wstring onToString() const override { return {}; }
    bool onHandleAssetDelete(Asset*) override { return end(), true; }
    const std::function<void()> end;
  };
  document->activeAsset(createAsset(document, L"Kept"));
  auto* const transactor = new SilentTransactor(mgr);
  int calls = 0;
  const auto meddle = [&] {
    Alerts alerts;
    Status erasing, saving;
    ++calls;
    // The chain stops at the first call that returns true, and then the check fails. If it passes,
    // all three calls were made and refused.
    EXPECT_FALSE(document->close() || document->stopTransacting() || document->save(saving));
    mgr->trimUndo();
    mgr->trimRedo();
    mgr->undo();
    mgr->start(L"");
    first->erase(erasing);
    EXPECT_TRUE(erasing.isError() && saving.isError());
    // Eight calls are refused in all. Saving and erasing report through their status, which leaves
    // six for the alerts.
    EXPECT_EQ(alerts.take().size(), 6u);
  };
  const std::pair<const char*, std::function<void()>> ends[] = {
      {"abort", [&] { mgr->abort(); }},
      {"trim", [&] { mgr->commit(), mgr->trimUndo(); }},
      {"a commit that forgets the redo", [&] { mgr->commit(), mgr->undo(), start(), mgr->commit(); }},
      {"the end of an asset", [&] {
         Status status;
         mgr->commit();
         createAsset(document, L"Erased")->erase(status);
         EXPECT_TRUE(status.isOk());
         mgr->trimUndo();
       }}};
  // Each end makes the history drop the bulletin in another way. The third one undoes the step and
  // then commits a new one, so that what could be redone is lost.
  for (const auto& [name, end] : ends) {
    SCOPED_TRACE(name);
    calls = 0;
    start();
    new Last(transactor, meddle);
    end();
    // Without this, an end that leaves the bulletin alive would pass, since the checks inside
    // meddle would not run.
    EXPECT_GT(calls, 0);
  }
}

TEST_F(DocumentTransactorTest, AnAbortTakesBackWhatAClosingAssetHasRecorded) {
  struct Aborter : AssetEventSite {
    Aborter() { AssetEventSource::get()->subscribe(this); }
    ~Aborter() override { AssetEventSource::get()->unsubscribe(this); }
    // Aborts while close() is still at work, so the added root is taken back from an asset that is
    // about to go. The close must still succeed.
    void assetClosing(AssetEvent* event) override { event->asset()->transactionMgr()->abort(); }
  };
  Asset* const closing = createAsset(document, L"B");
  Segment* const segment = closing->segment(SegmentType::eDesign);
  start();
  segment->addRoot(EntityTests::Node::make(segment), "node");
  // Subscribed only for this one close. The destructor unsubscribes at the end of the test body,
  // before the fixture closes its document.
  const Aborter aborter;
  EXPECT_TRUE(closing->close());
  EXPECT_FALSE(mgr->hasActiveTransaction());
}

TEST_F(DocumentTransactorTest, NoAssetClosesDuringAReplayButAnotherDocumentDoes) {
  struct Closer : SilentTransactor {
    using SilentTransactor::SilentTransactor;
    // Called in the middle of the undo below. The asset belongs to the document that is being
    // replayed, so it may not close. The neighbour has a history of its own and may.
    void undo() override {
      EXPECT_FALSE(doomed->close());
      neighbour->asset(0u)->segment(SegmentType::eDesign)->removeRoot("removed");
      EXPECT_TRUE(neighbour->close());
    }
    Asset* doomed = nullptr;
    Document* neighbour = createDocument();
  };
  auto* const closer = new Closer(mgr);
  Segment* segment = closer->neighbour->asset(0u)->segment(SegmentType::eDesign);
  // One root is removed just before the neighbour closes and the other is still in place, so the
  // close meets both kinds.
  for (const char* const name : {"removed", "kept"}) segment->addRoot(EntityTests::Node::make(segment), name);
  closer->doomed = createAsset(document, L"B");
  segment = closer->doomed->segment(SegmentType::eDesign);
  start();
  segment->addRoot(EntityTests::Node::make(segment), "node");
  mgr->commit();
  Alerts alerts;
  mgr->undo();
  EXPECT_EQ(alerts.take().size(), 1u);
}

TEST_F(DocumentTransactorTest, RecordsAgainAfterTransactingWasStopped) {
  document->stopTransacting();
  document->stopTransacting();  // the second call does nothing more: the first one leaves the transactor entity
  int told = 0;
  g_onAddInHook = [&](const std::string& hook) {
    // The count goes up only for this hook, because the name is compared first. Only the first
    // call gets through to make an asset and throw, so a repeated call can't do so again.
    if (hook != "onPostStartTransacting" || ++told > 1) return;
    createAsset(document, L"made by a hook");
    throw std::runtime_error("a hook");
  };
  Alerts alerts;
  EXPECT_TRUE(document->startTransacting());
  // The function refers to locals of this test, so it has to be dropped before they go.
  g_onAddInHook = {};
  EXPECT_EQ(alerts.take().size(), 1u);
  // The exception of the hook became an alert, and the document must still have the transactor
  // that records its changes.
  EXPECT_TRUE(document->transactionMgr()->findTransactor(DMDocumentTransactor::staticIdentifier(), nullptr));
}

TEST_F(DocumentTransactorTest, ACallerCanMakeASecondManager) {
  TransactionMgr* const second = TransactionMgr::make(document);
  second->startTransacting();
  Cells cells(second, /*asEntities*/ false);
  second->start(L"Edit", L"", Change::eIdentified, L"", L"");
  cells.set(1, 1);
  second->commit();
  // The two managers keep separate histories, though they belong to the same document.
  EXPECT_TRUE(second->canUndo() && !mgr->canUndo());
  second->undo();
  EXPECT_TRUE(cells.state().empty());
  // Has to happen while the cells still exist, because the destructor of a bulletin reaches into
  // them.
  second->destroy();
}
}
