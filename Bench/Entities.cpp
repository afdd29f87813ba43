// Entities of a document through its history: make, change, undo, redo, delete.
#include "Bench/Bench.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/SegmentFinder.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Objects/AddIn.h"
#include <fstream>

namespace Qv::Bench {
namespace {
class Part : public Entity {
  QV_ENTITY_CLASS(Part)

public:
  static StrongRefCreator<Part> make(Segment* pSegment, const StrongRef<Part>& next) {
    Part* const pPart = new Part(pSegment, next);
    pPart->postCreation(DataChange::eTransacted);
    return StrongRefCreator<Part>(pPart);
  }
  Part(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }
  void number(int number) {
    const EntityChange change(this);
    m_number = number;
  }

protected:
  Part(Segment* pSegment, const StrongRef<Part>& next) : Entity(pSegment), m_next(next) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }

private:
  std::wstring m_name = L"Part";
  int m_number = 1;
  double m_size = 2.5;
  StrongRef<Part> m_next;
};
QV_IMPLEMENT_ENTITY_CLASS(Part, Entity, "", "Bench.Part", 0)

void Part::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("name", &m_name);
  pSet->addNewMember("number", &m_number);
  pSet->addNewMember("size", &m_size);
  pSet->addNewMember("next", &m_next);
}

double megabytes() {
  unsigned long all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * 4096 / 1e6;
}
}

QV_BENCH(entities, 200000) {
  static AddIn server{{.identifier = "VeBase", .docTypeId = "VelkornDocument", .assetTypeId = "VelkornAsset",
                       .assetTypeAddinId = "VeBase", .defaultDocType = "VelkornDocument", .docTypeExt = L".vkn",
                       .assetTypeName = L"VelkornAsset"}};
  AddInMgr::get()->setDefaultServerAddIns(&server, nullptr);
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const pSegment = finder.primarySegment();
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const pMgr = finder.asset()->transactionMgr();
  const auto transaction = [&](auto&& work) {
    return seconds([&] {
      pMgr->start(L"", L"", Change::eIdentified, L"", L"");
      work();
      pMgr->commit(false);
    });
  };
  const auto there = [&](const std::string& step) {
    report(step + "Undo", seconds([&] { pMgr->undo(nullptr); }));
    report(step + "Redo", seconds([&] { pMgr->redo(nullptr); }));
  };

  // Sixteen in a chain, so that nothing depends on the depth of the stack.
  const double before = megabytes();
  report("create", transaction([&] {
           StrongRef<Part> chain;
           for (unsigned int i = 0; i < n; ++i) {
             chain = Part::make(pSegment, i % 16 ? chain : StrongRef<Part>());
             if (i % 16 == 15 || i + 1 == n) pSegment->addRoot(chain, std::to_string(i));
           }
         }));
  there("create");
  std::vector<StrongRef<Entity>> parts;
  pSegment->entities(parts);
  report("modify", transaction([&] {
           for (const StrongRef<Entity>& part : parts) static_cast<Part*>(part.target())->number(2);
         }));
  there("modify");
  parts.clear();
  report("delete", transaction([&] {
           std::vector<std::string> names;
           pSegment->rootEntityIds(names);
           for (const std::string& name : names) pSegment->removeRoot(name);
         }));
  there("delete");
  report("megabytes", megabytes() - before);
}
}
