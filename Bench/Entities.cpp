// Entities of a document through its history: make, change, undo, redo, delete.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include <fstream>

namespace Qv::Bench {
namespace {
// Takes the second number of statm, the resident pages, and counts a page as 4096 bytes: 1000
// pages give 4.096. If the file can't be read, the result is 0.
double megabytes() {
  unsigned long all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * 4096 / 1e6;
}
}

QV_BENCH(entities, 200000) {
  const SampleSegment finder;
  Segment* const pSegment = finder.primarySegment();
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const pMgr = finder.asset()->transactionMgr();
  // Start and commit are part of the measured time. The work becomes one transaction, so that a
  // single undo or redo in there() covers the whole step.
  const auto transaction = [&](auto&& work) {
    return seconds([&] {
      pMgr->start(L"", L"", Change::eIdentified, L"", L"");
      work();
      pMgr->commit(false);
    });
  };
  // The redo leaves the segment as the step left it, so the next step starts from that state.
  const auto there = [&](const std::string& step) {
    report(step + "Undo", seconds([&] { pMgr->undo(nullptr); }));
    report(step + "Redo", seconds([&] { pMgr->redo(nullptr); }));
  };

  const double before = megabytes();
  report("create", transaction([&] { SampleEntity::makeMany(pSegment, n, 16); }));
  there("create");
  std::vector<StrongRef<Entity>> parts;
  pSegment->entities(parts);
  report("modify", transaction([&] {
           for (const StrongRef<Entity>& part : parts) static_cast<SampleEntity*>(part.target())->number(2);
         }));
  there("modify");
  // These strong references would otherwise keep the entities alive through the delete step.
  parts.clear();
  report("delete", transaction([&] {
           // The ids are copied first, since removeRoot changes the set of roots that a direct
           // walk would be going through.
           std::vector<std::string> names;
           pSegment->rootEntityIds(names);
           for (const std::string& name : names) pSegment->removeRoot(name);
         }));
  there("delete");
  report("megabytes", megabytes() - before);
}
}
