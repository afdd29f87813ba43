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
  Segment* const segment = finder.primarySegment();
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const manager = finder.asset()->transactionMgr();
  const auto transaction = [&](const std::string& step, auto&& work) {
    report(step, seconds([&] {
             manager->start(L"", L"", Change::eIdentified, L"", L"");
             work();
             manager->commit(/*handOverChildren*/ false);
           }));
  };

  transaction("create", [&] { SampleEntity::makeMany(segment, n, 16); });
  {
    std::vector<StrongRef<Entity>> parts;
    segment->entities(parts);
    transaction("modify", [&] {
      for (const StrongRef<Entity>& part : parts) static_cast<SampleEntity*>(part.target())->number(2);
    });
  }
  report("undo", seconds([&] { manager->undo(nullptr); }));
  report("redo", seconds([&] { manager->redo(nullptr); }));
  transaction("delete", [&] {
    std::vector<std::string> names;
    segment->rootEntityIds(names);
    for (const std::string& name : names) segment->removeRoot(name);
  });
  report("peakMB", peakMegabytes());
}
