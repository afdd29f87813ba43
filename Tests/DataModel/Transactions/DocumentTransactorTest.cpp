// What a transaction takes back and forth of a document beside its entities, and the helpers for edits of one asset.
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "Platform/Base/Application.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
namespace {
class DocumentTransactorTest : public DocumentsTest {
protected:
  void start() { mgr->start(L"Edit", L"", Change::eIdentified, L"", L""); }
  // Names of the assets, the active one in brackets; properties; change state.
  std::wstring state() const {
    std::wstring text;
    for (unsigned i = 0; i < document->assets(); ++i) {
      const Asset* const asset = document->asset(i);
      text += asset == document->activeAsset() ? L"[" + asset->name() + L"] " : asset->name() + L" ";
    }
    return text + document->getPropertiesData()["p"].asIString() + (document->isDirty(false) ? L" dirty" : L" clean");
  }
  void edit() {
    const JSONNode properties("{\"p\":\"new\"}");
    document->setPropertiesData(properties);
    document->activeAsset(createAsset(document, L"B"));
    Status status;
    first->markForDelete(status);
    document->markDirty(false);
  }

  Document* const document = createDocument();
  Asset* const first = document->asset(0);
  TransactionMgr* const mgr = document->transactionMgr();
};
}

TEST_F(DocumentTransactorTest, TakesAssetsAndDataBackAndForth) {
  createAsset(document, L"C");
  document->clearChange(false);
  const std::wstring before = state();
  start();
  edit();
  const std::wstring after = state();
  EXPECT_EQ(after, L"C [B] new dirty");
  mgr->commit(false);
  for (int i = 0; i < 2; ++i) {
    mgr->undo(nullptr);
    EXPECT_EQ(state(), before);
    mgr->redo(nullptr);
    EXPECT_EQ(state(), after);
  }
  mgr->undo(nullptr);
}

// A save would take a document that is clean for saved.
TEST_F(DocumentTransactorTest, WhatIsMarkedAfterATransactionStaysMarked) {
  document->clearChange(false);
  start();
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  mgr->commit(false);
  first->markDirty(/*newRevision*/ true);
  for (int i = 0; i < 2; ++i) {
    mgr->undo(nullptr);
    EXPECT_TRUE(document->isDirty(false));
    mgr->redo(nullptr);
    EXPECT_TRUE(document->isDirty(false));
  }
}

TEST_F(DocumentTransactorTest, DocumentsThatRecordNothingTakeNoPart) {
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  global->addDocument(document);
  global->addDocument(DocumentMgr::get()->create());  // without an asset nothing has started them
  {
    Alerts alerts;
    global->start(L"", L"");
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  global->abort(false);
  EXPECT_EQ(document->getPropertiesData()["p"].asIString(), L"");
}

TEST_F(DocumentTransactorTest, AbortBringsAssetsBackAndDropsNewOnesLater) {
  document->clearChange(false);
  const std::wstring before = state();
  start();
  edit();
  mgr->abort(false);
  EXPECT_EQ(document->assets(), 2u);
  Application::get()->tasks().executeAll();
  EXPECT_EQ(state().substr(0, state().rfind(L' ')), before.substr(0, before.rfind(L' ')));
}

TEST_F(DocumentTransactorTest, CommitsOnlyWhatHasChanged) {
  TransactionUtil::startTransaction(first, "nothing");
  EXPECT_FALSE(TransactionUtil::commitTransaction(first));
  TransactionUtil::startTransaction(first, "properties");
  document->setPropertiesData(JSONNode("{\"p\":\"new\"}"));
  EXPECT_TRUE(TransactionUtil::commitTransaction(first));
  EXPECT_EQ(document->getPropertiesData()["p"].asIString(), L"new");
  { TransactionUtil::Transactor aborted(first, "scope"); }
  EXPECT_FALSE(mgr->hasActiveTransaction());
  {
    TransactionUtil::Transactor outer(first, "outer");
    TransactionUtil::Transactor inner(first, "inner");
    EXPECT_EQ(mgr->currentTransaction()->type(), Change::eUnidentified);
  }
  EXPECT_FALSE(mgr->hasActiveTransaction());
}

TEST_F(DocumentTransactorTest, RecordsAgainAfterTransactingWasStopped) {
  document->stopTransacting();
  document->stopTransacting();  // the first call leaves the transactor entity
  document->startTransacting();
  EXPECT_TRUE(document->transactionMgr()->findTransactor(DMDocumentTransactor::staticIdentifier(), nullptr));
}
}
