// Entities of a document through its history: make, change, undo, redo, delete.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/TransactionMgr.h"

QV_BENCH(edit, 200000) {
  using namespace Qv;
  using namespace Qv::Bench;
  const SampleSegment finder;
  Segment* const pSegment = finder.primarySegment();
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const pMgr = finder.asset()->transactionMgr();
  const auto transaction = [&](const std::string& step, auto&& work) {
    report(step, seconds([&] {
             pMgr->start(L"", L"", Change::eIdentified, L"", L"");
             work();
             pMgr->commit(/*handOverChildren*/ false);
           }));
  };

  transaction("create", [&] { SampleEntity::makeMany(pSegment, n, 16); });
  {
    std::vector<StrongRef<Entity>> parts;
    pSegment->entities(parts);
    transaction("modify", [&] {
      for (const StrongRef<Entity>& part : parts) static_cast<SampleEntity*>(part.target())->number(2);
    });
  }
  report("undo", seconds([&] { pMgr->undo(nullptr); }));
  report("redo", seconds([&] { pMgr->redo(nullptr); }));
  transaction("delete", [&] {
    std::vector<std::string> names;
    pSegment->rootEntityIds(names);
    for (const std::string& name : names) pSegment->removeRoot(name);
  });
  report("peakMB", peakMegabytes());
}
