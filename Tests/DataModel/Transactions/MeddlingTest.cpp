// Histories of several documents. Their hooks and receivers do things at random that they shouldn't do. Whatever comes
// of it, all that is left of a history can be undone and redone as a whole.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <iostream>
#include <random>

namespace Qv {
namespace {
using EntityTests::Node;

// run() plays one history: it fills up to three documents, makes 60 random steps with meddling
// switched on, ends what is still open and then compares two rounds of undoing and redoing. The
// random numbers come from one generator, also those drawn inside hooks, so a seed settles the
// choices made here.
class MeddlingTest : public DocumentsTest {
protected:
  void run(unsigned seed);

  std::string m_log;  // the steps; those that were made from inside another step are indented

private:
  // Each hook of a transactor, and each receiver, may do anything.
  struct Hooks : ITransactor {
    Hooks(TransactionMgr* mgr, MeddlingTest& test) : ITransactor(mgr, nullptr), test(test) {}
    const std::string& identifier() const override {
      static const std::string id = "Meddling";
      return id;
    }
    void preStart() override { test.meddle(); }
    void postStart() override { test.meddle(); }
    void preCommit() override { test.meddle(); }
    void postCommit() override { test.meddle(); }
    void preAbort() override { test.meddle(); }
    void abort() override { test.meddle(); }
    void postAbort() override { test.meddle(); }
    void preAbortUnidentifiedChanges() override { test.meddle(); }
    void postAbortUnidentifiedChanges() override { test.meddle(); }
    void preUndo() override { test.meddle(); }
    void undo() override { test.meddle(); }
    void postUndo() override { test.meddle(); }
    void preRedo() override { test.meddle(); }
    void redo() override { test.meddle(); }
    void postRedo() override { test.meddle(); }
    MeddlingTest& test;
  };
  // Subscribed for exactly as long as it lives. In run() its scope ends before the replays, so
  // these events no longer reach the test then.
  struct Receiver : AssetEventSite, DocumentEventSite {
    explicit Receiver(MeddlingTest& test) : test(test) {
      AssetEventSource::get()->subscribe(this);
      DocumentEventSource::get()->subscribe(this);
    }
    ~Receiver() override {
      DocumentEventSource::get()->unsubscribe(this);
      AssetEventSource::get()->unsubscribe(this);
    }
    void assetCreated(AssetEvent*) override { test.meddle(); }
    void assetDeleting(AssetEvent*) override { test.meddle(); }
    void assetHalfOpened(AssetEvent*) override { test.meddle(); }
    void assetActivated(AssetEvent*) override { test.meddle(); }
    void assetClosing(AssetEvent*) override { test.meddle(); }
    void preDocumentUndoTrimmed(DocumentEvent*) override { test.meddle(); }
    MeddlingTest& test;
  };

  std::size_t next(std::size_t below) { return m_random() % below; }
  Asset* anyAsset(Document* document) {
    // Null if the document has no assets. The steps in act() that need an asset check for that.
    return document->assets() == 0 ? nullptr : document->asset(static_cast<unsigned>(next(document->assets())));
  }
  void add();
  void meddle();
  void act();
  void edit(Asset* asset);
  static std::wstring dump();
  static void endAll();
  static void replayAll(bool undoing);

  std::mt19937 m_random;
  // The global transaction made last. It stays here after its end, so later steps may try to
  // commit, abort, undo or redo it again.
  StrongRef<GlobalTransaction> m_global;
  // How many calls of act() are running inside one another.
  unsigned m_depth = 0;
  bool m_meddles = false;
  int m_value = 0;
};

void MeddlingTest::add() {
  Document* const document = createDocument();
  // Not deleted here: the transactor is left to the manager that it is made for.
  new Hooks(document->transactionMgr(), *this);
  edit(document->asset(0u));
}

void MeddlingTest::meddle() {
  // At most three calls of act() are nested: one at depth 3 gets no further step from its hooks.
  // Outside the meddling phase this returns before it draws a number, so hooks that run then don't
  // shift the random sequence.
  if (!m_meddles || m_depth > 2 || next(6) != 0) return;
  if (next(4) == 0) throw std::runtime_error("meddling");
  act();
}

void MeddlingTest::edit(Asset* asset) {
  Segment* const segment = asset->segment(SegmentType::eDesign);
  // The three names are those that dump() looks for.
  const std::string name(1, static_cast<char>('a' + next(3)));
  const StrongRef<Node> node = segment->rootEntity(name);
  // A missing root is added. One that exists is removed in 1 of 5 cases, gets or loses a child in
  // 4 of 15, and gets a new number in the other 8 of 15. As m_value only grows during a run, a
  // value isn't used twice and an edit that wasn't taken back shows in the dump.
  if (!node)
    segment->addRoot(Node::make(segment, std::to_wstring(++m_value)), name);
  else if (next(5) == 0)
    segment->removeRoot(name);
  else if (next(3) == 0)
    node->child(node->child() ? StrongRef<Node>() : StrongRef<Node>(Node::make(segment, std::to_wstring(++m_value))));
  else
    node->number(++m_value);
}

void MeddlingTest::act() {
  struct Depth {
    // The increment yields the parameter itself, so the member refers to m_depth. The destructor
    // counts down again even if a hook throws out of the step; otherwise the depth would stay too
    // high and meddling would soon stop.
    explicit Depth(unsigned& depth) : depth(++depth) {}
    ~Depth() { --depth; }
    unsigned& depth;
  } const depth(m_depth);
  // Needs at least one open document, or next() would divide by zero. That is why the closing step
  // below leaves the last one open.
  const unsigned number = static_cast<unsigned>(next(DocumentMgr::get()->documents()));
  Document* const document = DocumentMgr::get()->document(number);
  TransactionMgr* const mgr = document->transactionMgr();
  Asset* const asset = anyAsset(document);
  // Notes the step, if it can be made now.
  const auto can = [&](const char* step, bool condition = true) {
    // Written before the step is made, so that steps made by its hooks follow it in the log, two
    // spaces further in for each depth.
    if (condition) m_log += formatText("\n%1%%2% %3%", std::string(2 * m_depth, ' '), step, number);
    return condition;
  };
  Status status;
  switch (next(23)) {
    case 0:
    case 1:
    case 2:
      if (can("start")) mgr->start(L"");
      return;
    case 3:
    case 4:
    case 5:
      if (can("commit", mgr->hasActiveTransaction())) mgr->commit(next(3) == 0);
      return;
    case 6:
      if (can("abort", mgr->hasActiveTransaction())) mgr->abort(next(5) == 0);
      return;
    case 7:
    case 8:
      if (can("undo", mgr->canUndo())) mgr->undo();
      return;
    case 9:
      if (can("redo", mgr->canRedo())) mgr->redo();
      return;
    case 10:
      if (can("trim", next(5) == 0)) mgr->trimUndo();
      return;
    case 11:
      // The answer doesn't matter here, the call is just for the log.
      can("start of a global transaction");
      m_global = GlobalTransaction::make(L"", L"", Change::eIdentified);
      for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
        if (next(3)) m_global->addDocument(DocumentMgr::get()->document(i));
      // The temporary reference keeps the transaction alive during the start: a hook may run this
      // very case again and put another one into m_global. The two cases below hold a local
      // reference for the same reason.
      return StrongRef<GlobalTransaction>(m_global)->start(L"", L"");
    case 12:
    case 13:
      if (const StrongRef<GlobalTransaction> global = m_global;
          can("end of the global transaction", global.isNotNull()))
        next(4) ? global->commit(false) : global->abort(false);
      return;
    case 14:
      if (const StrongRef<GlobalTransaction> global = m_global;
          can("undo or redo of the global transaction", global.isNotNull()))
        next(2) ? global->undo() : global->redo();
      return;
    case 15:
      if (can("new asset")) createAsset(document, document->uniqueAssetName(L"N"));
      return;
    case 16:
      if (can("delete an asset", asset)) asset->markForDelete(status);
      return;
    case 17:
      // The test for null comes first, as the others use the asset. The active asset and those
      // whose names start with "Design" stay open.
      if (can("close an asset",
              asset && asset != document->activeAsset() && !asset->name().starts_with(L"Design") && next(4) == 0))
        asset->close();
      return;
    case 18:
      if (can("activate an asset", asset)) document->activeAsset(asset);
      return;
    case 19:
      if (can("properties")) document->setPropertiesData(JSONNode("{\"p\":\"" + std::to_string(++m_value) + "\"}"));
      return;
    case 20:
      if (can("tasks")) Application::get()->tasks().executeAll();
      return;
    case 21:
      if (can("close", DocumentMgr::get()->documents() > 1 && next(5) == 0)) document->close();
      return;
    default:
      if (can("edit", asset)) edit(asset);
  }
}

// Writes all documents as text, so that two states can be compared and a difference can be read.
// The active asset is marked with a star. A root named 4 with number 9 and a child named 7 gives
// "4=9>7 ".
std::wstring MeddlingTest::dump() {
  std::wstring text;
  for (unsigned d = 0; d < DocumentMgr::get()->documents(); ++d) {
    const Document* const document = DocumentMgr::get()->document(d);
    text += L"\n" + document->getPropertiesData()["p"].asIString() + L": ";
    for (unsigned i = 0; i < document->allAssets(); ++i) {
      const Asset* const asset = document->allAsset(i);
      text += (asset == document->activeAsset() ? L"*" : L"") + asset->name() + L"(";
      for (const char* const name : {"a", "b", "c"})
        if (const StrongRef<Node> node = asset->segment(SegmentType::eDesign)->rootEntity(name)) {
          text += node->name() + L"=" + std::to_wstring(node->number());
          if (node->child()) text += L">" + node->child()->name();
          text += L" ";
        }
      text += L")";
    }
  }
  return text;
}

// Commits from the innermost transaction outwards until none is open. Meddling must be off by now,
// as a hook could otherwise start new transactions or throw out of the loop.
void MeddlingTest::endAll() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    while (DocumentMgr::get()->document(i)->transactionMgr()->hasActiveTransaction())
      DocumentMgr::get()->document(i)->transactionMgr()->commit();
}

void MeddlingTest::replayAll(bool undoing) {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    TransactionMgr* const mgr = DocumentMgr::get()->document(i)->transactionMgr();
    int steps = 0;
    while (undoing ? mgr->canUndo() : mgr->canRedo()) {
      undoing ? mgr->undo() : mgr->redo();
      // Stops a replay that makes no headway: the 1000th step in one document fails. The assertion
      // leaves just this function, and the caller goes on.
      ASSERT_LT(++steps, 1000);
    }
  }
}

void MeddlingTest::run(unsigned seed) {
  m_random.seed(seed);
  m_value = 0;
  // Must be off before documents are added, since a hook that throws here would end the test
  // instead of one step.
  m_meddles = false;
  m_log = "seed " + std::to_string(seed);
  while (DocumentMgr::get()->documents() < 3) add();
  {
    Alerts alerts;
    const Receiver receiver(*this);
    m_meddles = true;
    // A step that throws, whether by meddling or by refusing, still counts as one of the 60, and
    // the next one goes on from whatever state it left. A document that was closed is replaced
    // before the next step.
    for (int i = 0; i < 60; ++i) try {
        if (DocumentMgr::get()->documents() < 3) add();
        act();
      } catch (const std::exception&) {}
    // From here on the hooks do nothing, so that ending the transactions and running the tasks
    // left over can't add random steps.
    m_meddles = false;
    endAll();
    Application::get()->tasks().executeAll();
  }
  // Released before the replays and before the documents close, so that the test doesn't keep the
  // transaction beyond them.
  m_global = {};
  // The last replay drops what was made after the one before.
  for (const bool undoing : {true, false, true}) replayAll(undoing);
  // Everything is undone at this point. The state here and the one with everything redone are the
  // two ends of the history, and a second round must reach both again.
  const std::wstring before = dump();
  replayAll(/*undoing*/ false);
  const std::wstring after = dump();
  replayAll(/*undoing*/ true);
  EXPECT_EQ(ToHString(dump()), ToHString(before));
  replayAll(/*undoing*/ false);
  EXPECT_EQ(ToHString(dump()), ToHString(after));
  while (DocumentMgr::get()->documents() != 0) ASSERT_TRUE(DocumentMgr::get()->document(0u)->close());
}
}

TEST_F(MeddlingTest, WhatIsLeftOfAHistoryIsWhole) {
  // Stops at the first seed that fails, so the log printed is the one of that seed.
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(100) && !HasFailure(); ++seed) {
    run(seed);
    if (HasFailure()) std::cout << m_log << std::endl;
  }
}
}
