// Documents in files: one with many entities, and many small ones.
#include "Bench/Bench.h"
#include "Bench/SampleDocuments.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Host/Types.h"

#include <filesystem>

namespace Qv::Bench::SampleDocuments {
// One document from its first entity to its next opening, in a process that has done nothing else.
QV_BENCH(life, 200000) {
  Host::registerTypes();
  const Folder folder;
  Document* const document = create(0, folder.file(0));
  Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
  TransactionMgr* const mgr = document->transactionMgr();
  const auto transaction = [&](const std::string& step, auto&& work) {
    report(step, seconds([&] {
             mgr->start(L"", L"", Change::eIdentified, L"", L"");
             work();
             mgr->commit(/*handOverChildren*/ false);
           }));
  };
  transaction("create", [&] { SampleEntity::makeMany(segment, n, 16); });
  report("createdMemory", peakMegabytes(), "MB");
  transaction("modify", [&] {
    for (unsigned int id = 0; id < n; ++id) {
      const PassiveRef<SampleEntity> entity(segment, id);
      entity->number(entity->number() + 1);
    }
  });
  report("undo", seconds([&] { mgr->undo(nullptr); }));
  report("redo", seconds([&] { mgr->redo(nullptr); }));
  report("redoneMemory", peakMegabytes(), "MB");
  report("save", seconds([&] { save(document); }));
  report("savedMemory", peakMegabytes(), "MB");
  closeAll();
  report("open", seconds([&] { open(folder.file(0), n); }));
  report("peakMemory", peakMegabytes(), "MB");
  closeAll();
}

QV_BENCH(documents, 200000) {
  Host::registerTypes();
  const Folder folder;
  const std::wstring path = folder.file(0);
  Document* const document = create(n, path);
  report("save", seconds([&] { save(document); }));
  closeAll();
  report("open", seconds([&] { open(path, n); }));
  report("close", seconds(closeAll));
  report("peakMemory", peakMegabytes(), "MB");
  report("fileSize", static_cast<double>(std::filesystem::file_size(path)) / 1e6, "MB");

  const unsigned int many = 4000;
  report("manyMake", seconds([&] {
           for (unsigned int i = 0; i < many; ++i) create(10, folder.file(i));
         }));
  report("manySave", seconds([&] {
           for (unsigned int i = 0; i < many; ++i) save(DocumentMgr::get()->document(i));
         }));
  report("manyAssets", seconds([&] {
           Document* const document = DocumentMgr::get()->document(0u);
           const Asset* const first = document->activeAsset();
           for (unsigned int i = 0; i < many; ++i)
             Asset::create(document, document->uniqueAssetName(first->name()), first->assetType(), nullptr,
                           first->assetSubType());
         }));
  closeAll();
  report("manyOpen", seconds([&] {
           for (unsigned int i = 0; i < many; ++i) open(folder.file(i), 10);
         }));
  report("manyClose", seconds(closeAll));
}
}
