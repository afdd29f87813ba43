// Entities of a document through its history: make, change, undo, redo, delete.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Streams/Json.h"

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
  report("peakMemory", peakMegabytes(), "MB");
}

// Makes one entity and undoes that, first in an assembly with many components, then in a document with many assets.
QV_BENCH(undo, 20000) {
  using namespace Qv;
  using namespace Qv::Bench;
  const SampleSegment finder;
  Document* const document = finder.asset()->document();
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const manager = finder.asset()->transactionMgr();
  std::string components;
  for (unsigned int i = 0; i < n; ++i)
    components +=
        (i == 0 ? "\"component" : ",\"component") + std::to_string(i) + R"(":{"versionURN":"urn:part?version=1"})";
  document->setComponentReferenceData(JSONNode('{' + components + '}'));
  const auto edit = [&](const char* step) {
    report(step, medianSeconds(15, [&] {
             manager->start(L"");
             SampleEntity::makeMany(finder.primarySegment(), 1, 16);
             manager->commit();
             manager->undo();
             manager->redo();
             manager->undo();
           }));
  };
  edit("components");
  const unsigned int assets = n / 5;
  report("makeAssets", seconds([&] {
           for (unsigned int i = 0; i < assets; ++i) {
             manager->start(L"");
             Asset::create(document, L"Asset" + std::to_wstring(i), finder.asset()->assetType());
             manager->commit();
           }
         }));
  edit("assets");
  report("undoAssets", seconds([&] {
           for (unsigned int i = 0; i < assets; ++i) manager->undo();
         }));
}
