// The time that transactions take, apart from entities: their bulletins do nothing.
#include "Bench/Bench.h"
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/TransactionMgr.h"

using namespace Qv;

namespace {
// The hooks are empty, so the figures show the manager's own work.
class Transactor : public ITransactor {
public:
  explicit Transactor(TransactionMgr* mgr) : ITransactor(mgr, nullptr) {}
  const std::string& identifier() const override { return m_identifier; }
  void preStart() override {}
  void postStart() override {}
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override {}
  void postAbort() override {}
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override {}
  void postUndo() override {}
  void preRedo() override {}
  void postRedo() override {}

private:
  const std::string m_identifier = "Bench";
};

// The base class is given the transactor's address in place of a segment. It serves as a mere
// value: the hooks below don't touch it, and code that followed it as a Segment would read the
// wrong object.
class Creation : public Bulletin {
public:
  Creation(ITransactor* transactor, uint64 id)
      : Bulletin(transactor, eCreate, Change::eIdentified, reinterpret_cast<Segment*>(transactor), id) {}

private:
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
  // Answers false for each other bulletin, so none passes for the same change as this one.
  bool onIsSameTypeChange(Bulletin*) const override { return false; }
  std::wstring onToString() const override { return {}; }
  bool onHandleAssetDelete(Asset*) override { return true; }
};
}

QV_BENCH(transactions, 200000) {
  using namespace Qv::Bench;
  TransactionMgr* const mgr = TransactionMgr::make(nullptr);
  mgr->startTransacting();
  auto* const transactor = new Transactor(mgr);
  // Counts on through all the steps, so no two bulletins share an identifier.
  uint64 id = 0;
  const auto start = [&] { mgr->start(L"Edit", L"", Change::eIdentified, L"", L""); };
  const auto edits = [&](unsigned count) {
    for (unsigned i = 0; i < count; ++i) {
      start();
      // The pointer isn't kept. The bench relies on the Bulletin constructor to enter the object
      // into the transaction that start() has opened.
      new Creation(transactor, ++id);
      mgr->commit(false);
    }
  };

  // An untimed round first, so that the cost of the very first transactions stays out of "small".
  edits(1000);
  report("small", medianSeconds(5, [&] { edits(1000); }));

  // This one transaction stays open over the next report and takes in n bulletins. "commit",
  // "undo" and "redo" then each handle that same transaction, so their order can't change: redo()
  // needs the undo before it.
  start();
  report("record", seconds([&] {
           for (unsigned i = 0; i < n; ++i) new Creation(transactor, ++id);
         }));
  report("commit", seconds([&] { mgr->commit(false); }));
  report("undo", seconds([&] { mgr->undo(nullptr); }));
  report("redo", seconds([&] { mgr->redo(nullptr); }));

  // A thousand small transactions must cost the same, however long the history is.
  edits(n);
  // The same work as "small", now behind n more transactions, 200000 by default. Compare the two
  // figures.
  report("smallAfterMany", medianSeconds(5, [&] { edits(1000); }));
  mgr->destroy();
}
