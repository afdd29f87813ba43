// Cases that random histories don't reach: observers, named values, open change scopes, previews, the length of the
// stream.
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/SuppressTransactions.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/NamedValues.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/FailingAllocation.h"

#include <stdexcept>
#include <thread>

namespace Qv::EntityTests {
namespace {
class ChangeListener : public INonTxdEntityObserver {
public:
  std::vector<int> transacts;
  DataChange::EChangeType lastKinds;

protected:
  void onObservedEntityPostChange(StrongRef<Entity>, DataChange::ETransact transact,
                                  const DataChange::EChangeType& kinds, DataChange*) override {
    transacts.push_back(static_cast<int>(transact));
    lastKinds = kinds;
  }
};

class UndoTest : public DocumentsTest {
protected:
  UndoTest() { segment->addRoot(node, "node"); }
  void transact(const std::function<void()>& change) {
    mgr->start(L"", L"", Change::eIdentified, L"", L"");
    change();
    mgr->commit(false);
  }
  void undo() { mgr->undo(nullptr); }
  void redo() { mgr->redo(nullptr); }

  Asset* const asset = createAsset(createDocument(), L"asset");
  Segment* const segment = asset->segment(SegmentType::eDesign);
  TransactionMgr* const mgr = asset->transactionMgr();
  StrongRef<Node> node = Node::make(segment, L"node");
};
}

TEST_F(UndoTest, SubscriptionsOfEntitiesAreUndoneAndOthersStay) {
  segment->addRoot(Watcher::make(segment), "watcher");
  const auto watcher = [&] { return StrongRef<Watcher>(segment->rootEntity("watcher")); };
  ChangeListener listener;
  transact([&] { node->subscribe(watcher().target()); });
  node->subscribe(&listener);
  undo();
  EXPECT_FALSE(watcher()->isObserving(node.target()));
  EXPECT_TRUE(node->hasEntityObserver(&listener));
  redo();
  EXPECT_TRUE(node->hasEntityObserver(watcher().target()));

  transact([&] { segment->removeRoot("watcher"); });  // the watcher dies, and its subscription with it
  std::vector<IEntityObserver*> observers;
  node->entityObservers(observers);
  EXPECT_EQ(observers, std::vector<IEntityObserver*>{&listener});
  undo();
  node->entityObservers(observers);
  EXPECT_EQ(observers, (std::vector<IEntityObserver*>{watcher().target(), &listener}));
  const int heardOfUndo = watcher()->heard;
  node->number(1);
  EXPECT_EQ(watcher()->heard, heardOfUndo + 1);
  segment->removeRoot("watcher");
}

TEST_F(UndoTest, AStateMayReferIntoAnAssetThatIsDeletedNow) {
  Asset* const other = createAsset(asset->document(), L"other");
  asset->addAssetRef(other, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  const StrongRef<Node> target = Node::make(other->segment(SegmentType::eDesign));
  node->child(target);
  transact([&] { node->child(nullptr); });
  Status status;
  other->markForDelete(status);
  undo();
  EXPECT_EQ(node->child(), target);
  node->child(nullptr);
}

// Subscriptions of observers in another asset or document are recorded one by one, in the states of the observers.
TEST_F(UndoTest, CrowdsOfObserversComeBackInTheirOrder) {
  const Asset* const second = createAsset(asset->document(), L"second");
  const Asset* const other = createAsset(createDocument(), L"other");
  for (Segment* const home : {segment, second->segment(SegmentType::eDesign), other->segment(SegmentType::eDesign)}) {
    std::vector<StrongRef<Watcher>> watchers;
    for (int i = 0; i < 100; ++i) node->subscribe(watchers.emplace_back(Watcher::make(home)).target());
    std::vector<IEntityObserver*> before, after;
    node->entityObservers(before);
    transact([&] { node->number(1); });
    TransactionMgr* const history = home->asset()->transactionMgr();
    history->start(L"Leave");
    for (const int i : {7, 8, 99, 0, 1, 50}) node->unsubscribe(watchers[i].target());
    history->commit();
    history->undo();
    node->entityObservers(after);
    EXPECT_EQ(before, after) << home->asset();
    for (const StrongRef<Watcher>& watcher : watchers) node->unsubscribe(watcher.target());
    // The entity's text must be that of an entity which has never observed anything.
    EXPECT_EQ(watchers[0]->toString().find(L"Subject"), std::wstring::npos);
  }
}

TEST_F(UndoTest, ReceiversThatThrowStopNoReplay) {
  struct Thrower : EntityEventSite {
    void postCreate(EntityEvent*) override { throw std::runtime_error("created"); }
    void preDelete(EntityEvent*) override { throw 1; }
    void preChange(EntityChangeEvent*) override { throw std::runtime_error("changing"); }
  } thrower;
  transact([&] {
    node->number(1);
    segment->addRoot(Node::make(segment), "made");
  });
  const Alerts alerts;
  segment->entityEventSource()->subscribe(&thrower);
  undo();
  EXPECT_EQ(std::pair(node->number(), segment->entities()), std::pair(0ll, 1u));
  redo();
  EXPECT_EQ(std::pair(node->number(), segment->entities()), std::pair(1ll, 2u));
  segment->removeRoot("made");
  EXPECT_EQ(segment->entities(), 1u);
  segment->entityEventSource()->unsubscribe(&thrower);
}

TEST_F(UndoTest, RootsThatThreadsRemoveTogetherComeBack) {
  constexpr int roots = 4000;
  for (int i = 0; i < roots; ++i) segment->addRoot(Node::make(segment), std::to_string(i));
  const auto removeFrom = [&](int first) {
    for (int i = first; i < roots; i += 2) segment->removeRoot(std::to_string(i));
  };
  for (int round = 0; round < 10; ++round) {
    transact([&] {
      std::thread other(removeFrom, 1);
      removeFrom(0);
      other.join();
    });
    undo();
    ASSERT_EQ(segment->rootEntities(), roots + 1u);
  }
}

TEST_F(UndoTest, CirclesThroughNamedValuesAndSegmentsEndWithTheirUndo) {
  Segment* const other = asset->segment(SegmentType::eZOR);
  const std::function<void(const StrongRef<Node>&)> circles[] = {
      [&](const StrongRef<Node>& made) { made->child(made); },
      [&](const StrongRef<Node>& made) { made->addValue("self", new StrongRef<Entity>(made)); },
      [&](const StrongRef<Node>& made) {
        made->child(Node::make(other));
        made->child()->child(made);
      },
  };
  for (const auto& close : circles) {
    transact([&] {
      const StrongRef<Node> made = Node::make(segment);
      segment->addRoot(made, "made");
      close(made);
    });
    const unsigned entities = segment->entities() + other->entities();
    undo();
    EXPECT_EQ(segment->entities() + other->entities(), 1u);
    redo();
    EXPECT_EQ(segment->entities() + other->entities(), entities);
    undo();
  }
}

TEST_F(UndoTest, AReceiverOrHookOfAnEntityCannotCloseItsDocument) {
  struct Closer : EntityEventSite {
    void postCreate(EntityEvent*) override { close("postCreate"); }
    void preDelete(EntityEvent*) override { close("preDelete"); }
    void preChange(EntityChangeEvent*) override { close("preChange"); }
    void postChange(EntityChangeEvent*) override { close("postChange"); }
    void close(const std::string& event) const {
      EXPECT_FALSE(document->close()) << event;
      EXPECT_TRUE(DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) << event;
    }
    Document* document = nullptr;
  } closer;
  closer.document = asset->document();
  std::set<std::string> hooks;
  Hooked::told = [&](const std::string& hook) {
    hooks.insert(hook);
    if (hook != "preSave") closer.close(hook);
  };
  node = {};
  const Alerts alerts;
  segment->entityEventSource()->subscribe(&closer);
  const auto live = [&] {
    Node* const made = [&] {
      const StrongRef<Node> one = Hooked::make(segment);
      segment->addRoot(one, "made");
      return one.target();
    }();
    made->number(1);
    segment->removeRoot("made");
  };
  live();
  transact(live);
  undo();
  transact([&] { segment->addRoot(Hooked::make(segment), "made"); });
  transact([&] { StrongRef<Node>(segment->rootEntity("made"))->number(1); });
  for (int step = 0; step < 2; ++step) undo();
  for (int step = 0; step < 2; ++step) redo();
  for (int step = 0; step < 2; ++step) undo();
  EXPECT_EQ(hooks.size(), 7u);
  Hooked::told = nullptr;
  segment->entityEventSource()->unsubscribe(&closer);
  EXPECT_EQ(segment->entities(), 1u);
}

TEST_F(UndoTest, WhatCannotBeKeptIsNotChangedAndNotRedone) {
  const StrongRef<Hooked> hooked = Hooked::make(segment);
  segment->addRoot(hooked, "hooked");
  hooked->number(1);
  const auto failing = [&](const std::function<void()>& step) {
    Hooked::told = [](const std::string& hook) {
      if (hook == "preSave") throw std::bad_alloc();
    };
    step();
    Hooked::told = nullptr;
  };
  transact([&] {
    node->number(2);
    failing([&] { EXPECT_ANY_THROW(hooked->number(2)); });
  });
  EXPECT_EQ(hooked->number(), 1);
  transact([&] { hooked->number(3); });
  undo();
  EXPECT_EQ(hooked->number(), 1);
  EXPECT_TRUE(mgr->canRedo());
  redo();
  failing([&] { undo(); });
  EXPECT_EQ(hooked->number(), 1);
  EXPECT_FALSE(mgr->canRedo());
  undo();
  EXPECT_EQ(node->number(), 0);
  EXPECT_TRUE(mgr->canRedo());
}

TEST_F(UndoTest, ARedoBringsWhatTheLastUndoFound) {
  transact([&] { node->number(31); });
  undo();
  redo();
  {
    const SuppressTransactions unrecorded(asset->document());
    node->number(50);
  }
  undo();
  redo();
  EXPECT_EQ(node->number(), 50);
}

TEST_F(UndoTest, ADocumentThatClosesLeavesTheOthersTheirGlobalTransaction) {
  Document *const nested = createDocument(), *const later = createDocument();
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  for (Document* const document : {asset->document(), nested, later}) global->addDocument(document);
  global->start(L"", L"");
  node->number(1);
  nested->transactionMgr()->start(L"", L"", Change::eIdentified, L"", L"");
  EXPECT_TRUE(nested->close());
  global->commit(false);
  undo();
  EXPECT_EQ(node->number(), 0);
  EXPECT_TRUE(later->close());
  global->clearDoneChanges();
}

TEST_F(UndoTest, AReceiverMayEndAnotherPartOfAGlobalTransaction) {
  struct Aborter : EntityEventSite {
    void preChange(EntityChangeEvent*) override {
      if (mgr->hasActiveTransaction()) mgr->abort();
    }
    TransactionMgr* mgr = nullptr;
  } aborter;
  Document* const other = createDocument();
  aborter.mgr = other->transactionMgr();
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  for (Document* const document : {asset->document(), other}) global->addDocument(document);
  global->start(L"", L"");
  node->number(1);
  mgr->start(L"");
  node->number(2);
  segment->entityEventSource()->subscribe(&aborter);
  global->abort(false);
  segment->entityEventSource()->unsubscribe(&aborter);
  EXPECT_EQ(node->number(), 0);
  EXPECT_FALSE(mgr->hasActiveTransaction());
}

TEST_F(UndoTest, AConstructorThatThrowsLeavesNothingToUndo) {
  struct Refused : Node {
    explicit Refused(Segment* segment) : Node(segment, L"") { throw std::invalid_argument("No such node"); }
  };
  transact([&] {
    EXPECT_THROW(new Refused(segment), std::invalid_argument);
    node->number(1);
  });
  undo();
  redo();
  EXPECT_EQ(node->number(), 1);
  EXPECT_EQ(segment->entities(), 1u);
}

// First there is no memory for the edit. Later there is some, but not for its abort, which merges what was recorded.
TEST_F(UndoTest, AnEditThatFindsNoMemoryIsTakenBackWhole) {
  for (int number = 1, fails = true; fails; ++number) {
    const Alerts alerts;
    mgr->start(L"");
    Node::make(segment);  // this node ends at once, so there is something to merge
    {
      const FailingAllocation failing(number);
      try {
        std::vector<StrongRef<Node>> made;
        for (int i = 0; i < 10; ++i) made.push_back(Node::make(segment));
        segment->addRoot(made.front(), "made");
        node->number(1);
      } catch (const std::exception&) {}
      fails = failing.hasFailed();
    }
    {
      const FailingAllocation failing(1);
      mgr->abort();
    }
    EXPECT_FALSE(mgr->hasActiveTransaction()) << number;
    EXPECT_EQ(node->number(), 0) << number;
    EXPECT_EQ(segment->entities(), 1u) << number;
  }
}

TEST_F(UndoTest, NamedValuesAreUndone) {
  transact([&] { node->addValue("ages", new std::vector<int>{1, 2}); });
  transact([&] { node->deleteValue("ages"); });
  undo();
  EXPECT_EQ(*node->getValue<std::vector<int>>("ages"), (std::vector<int>{1, 2}));
  undo();
  EXPECT_EQ(node->getValue<std::vector<int>>("ages"), nullptr);
  redo();
  EXPECT_EQ(node->getValue<std::vector<int>>("ages")->size(), 2u);
}

TEST_F(UndoTest, AChangeThatIsToldOnlyAfterwardsIsUndone) {
  transact([&] { node->number(1, DataChange::ePost); });
  undo();
  EXPECT_EQ(node->number(), 0);
}

TEST_F(UndoTest, AnOpenScopeDoesNotHideChangesFromANewTransaction) {
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  {
    const EntityChange outer(node.target());
    node->number(1);
    mgr->start(L"", L"", Change::eIdentified, L"", L"");
    node->number(2);
    mgr->abort(false);
    EXPECT_EQ(node->number(), 1);
  }
  mgr->abort(false);
  EXPECT_EQ(node->number(), 0);
}

TEST_F(UndoTest, AReceiverThatEndsOrStartsTransactionsHidesNoChange) {
  struct Caller : INonTxdEntityObserver {
    std::function<void()> call;
    void onObservedEntityPreChange(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                   DataChange*) override {
      if (call) std::exchange(call, {})();
    }
  } caller;
  node->subscribe(&caller);
  const std::function<void()> calls[] = {
      [&] { mgr->abort(); },
      [&] { mgr->start(L""); },
      [&] {
        mgr->commit();
        mgr->start(L"");
      },
  };
  for (const auto& call : calls) {
    mgr->start(L"");
    mgr->start(L"");
    caller.call = call;
    node->number(1);
    mgr->abort();
    EXPECT_EQ(node->number(), 0);
    while (mgr->hasActiveTransaction()) mgr->abort();
  }
}

TEST_F(UndoTest, AnEntityComesBackWhileItsMembersEnd) {
  struct Undoer : EntityEventSite {
    void preDelete(EntityEvent* event) override {
      if (event->entity()->id() == childId) mgr->abort();
    }
    TransactionMgr* mgr = nullptr;
    uint64 childId = 0;
  } undoer;
  undoer.mgr = mgr;
  node->child(Node::make(segment));
  undoer.childId = node->child()->id();
  node = {};
  const Alerts alerts;  // the child is in use again
  segment->entityEventSource()->subscribe(&undoer);
  mgr->start(L"");
  segment->removeRoot("node");
  segment->entityEventSource()->unsubscribe(&undoer);
  node = segment->rootEntity("node");
  ASSERT_TRUE(node);
  EXPECT_EQ(node->name(), L"node");
  EXPECT_EQ(node->child()->id(), undoer.childId);
  EXPECT_EQ(segment->entities(), 2u);
}

TEST_F(UndoTest, ObserversLearnWhatKindOfChangeTheyHear) {
  ChangeListener listener;
  node->subscribe(&listener);
  transact([&] {
    mgr->start(L"", L"", Change::eIdentified, L"", L"");
    mgr->currentTransaction()->markAsPreview(true);
    node->number(1);
    mgr->abortAndRestart();
    mgr->abort(false);
    node->number(2);
  });
  undo();
  using enum DataChange::ETransact;
  EXPECT_EQ(listener.transacts,
            (std::vector<int>{eTransacted | ePreview, eReplay | ePreview | eAbortForRestart, eTransacted, eReplay}));

  DataChange::EChangeType both = DataChange::eProperties;
  DataChange::set(both, DataChange::eComponentRevisionGUID);
  transact([&] {
    for (const auto& kind : {DataChange::eProperties, DataChange::eComponentRevisionGUID})
      transact([&] { const EntityChange change(node.target(), kind); });
  });
  undo();
  EXPECT_EQ(listener.lastKinds.id(), both.id());
}

TEST_F(UndoTest, WhoComesDuringANotificationMovesNobody) {
  const StrongRef<Watcher> watcher =
      Watcher::make(createAsset(createDocument(), L"other")->segment(SegmentType::eDesign));
  struct Inviter : ChangeListener {
    void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                    const DataChange::EChangeType& kinds, DataChange* details) override {
      ChangeListener::onObservedEntityPostChange(entity, transact, kinds, details);
      const StrongRef<Node> node(entity);
      node->subscribe(&first, 0);
      node->unsubscribe(this);
      TransactionMgr* const history = watcher->asset()->transactionMgr();
      history->start(L"Leave");
      node->unsubscribe(watcher);
      history->abort();
    }
    ChangeListener first;
    Watcher* watcher;
  } inviter;
  inviter.watcher = watcher.target();
  ChangeListener second, last;
  node->subscribe(&inviter);
  node->subscribe(&second);
  node->subscribe(watcher.target());
  node->subscribe(&last);
  node->number(1);
  EXPECT_EQ(inviter.transacts.size(), 1u);
  EXPECT_EQ(last.transacts.size(), 1u);
  EXPECT_EQ(inviter.first.transacts.size(), 0u);
  EXPECT_EQ(watcher->heard, 1);
}

// The history has some megabytes of states. The older ones leave the memory, and an abort cuts into them.
TEST_F(UndoTest, ALongHistoryKeepsEveryState) {
  const auto name = [](int step) { return std::wstring(step == 7 ? 2200000 : 150000 + step, L'A' + step % 26); };
  const auto rename = [&](int first, int end) {
    for (int step = first; step < end; ++step) transact([&] { node->name(name(step)); });
  };
  auto* const stream = static_cast<EntityTxnStream*>(mgr->txnState());
  rename(0, 33);
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  rename(100, 140);
  stream->spool();
  mgr->abort(false);
  rename(33, 50);
  for (int round = 0; round < 2; ++round) {
    for (int step = 49; step > 0; --step) {
      ASSERT_TRUE(node->name() == name(step)) << step;
      undo();
    }
    stream->spool();
    EXPECT_FALSE(stream->hasStatesToSpool());
    for (int step = 0; step < 49; ++step) {
      ASSERT_TRUE(node->name() == name(step)) << step;
      redo();
    }
  }
}

TEST_F(UndoTest, PreviewsLeaveNothingBehind) {
  const auto* const stream = static_cast<EntityTxnStream*>(mgr->txnState());
  transact([&] { node->number(1); });
  const uint64 end = stream->end();
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  for (int i = 0; i < 100; ++i) {
    node->number(i);
    node->child(Node::make(segment));
    mgr->abortAndRestart();
  }
  mgr->abort(false);
  mgr->abort(false);
  EXPECT_EQ(stream->end(), end);
  undo();
  EXPECT_EQ(node->number(), 0);
}
}
