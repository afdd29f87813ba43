// Small entities with a name, a whole number, a size and a reference each, to memory and back on one thread.
#include "Bench/Bench.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "Platform/Streams/ZipPackage.h"

#include <stdexcept>

using namespace Qv;

namespace {
class Small : public Entity {
  QV_ENTITY_CLASS(Small)

public:
  explicit Small(Segment* pSegment) : Entity(pSegment) {
    initializeMemberSetIfNeeded();
    clearCreating();
  }
  Small(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }
  std::wstring name;
  int number = 0;
  double size = 0;
  StrongRef<Small> next;

protected:
  std::wstring onToString() override { return name; }
};
QV_IMPLEMENT_ENTITY_CLASS(Small, Entity, "", "9C0A55C1-7C4B-4B8F-8C3C-6F3D3C1B7E10", 0)

void Small::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("name", &name);
  pSet->addNewMember("number", &number);
  pSet->addNewMember("size", &size);
  pSet->addNewMember("next", &next);
}

// What the binary visitors of segments do.
class StreamVisitor : public Visitor {
public:
  StreamVisitor(Segment* pSegment, const std::vector<StrongRef<Entity>>& entities, const IBinaryReadStream* pRead,
                IBinaryWriteStream* pWrite)
      : m_pRead(pRead), m_pWrite(pWrite) {
    segment(pSegment);
    followStrongRefs(false);
    readsDirectlyFrom(pRead);
    writesDirectlyTo(pWrite);
    for (const auto& entity : entities) visitable(Entity::extractIVisitable(entity.target()));
  }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(Entity* p, bool back) override {
    EntityMetaType* const pType = p->metaType();
    if (m_pRead) back ? pType->postLoad(p, m_pRead, context()) : pType->load(p, m_pRead, context());
    if (m_pWrite) back ? pType->postSave(p, m_pWrite, context()) : pType->save(p, "256", m_pWrite, context());
    return {};
  }
  VisitorResult onVisit(NestedMember*, bool) override { throw std::logic_error("no such member"); }
  VisitorResult onVisit(Member*, bool) override { throw std::logic_error("no such member"); }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  const IBinaryReadStream* m_pRead;
  IBinaryWriteStream* m_pWrite;
};

void unlink(const std::vector<StrongRef<Entity>>& entities) {  // a chain would be destroyed recursively
  for (const auto& entity : entities) static_cast<Small*>(entity.target())->next.reset();
}
}

QV_BENCH(members, 200000) {
  Segment* const pSource = Segment::makeTransientStandalone("source");
  Segment* const pTarget = Segment::makeTransientStandalone("target");
  std::vector<StrongRef<Entity>> entities, copies;
  StrongRef<Small> last;
  for (unsigned int i = 0; i < n; ++i) {
    const StrongRefCreator<Small> entity(new Small(pSource));
    entity->name = L"Member " + std::to_wstring(i);
    entity->number = static_cast<int>(i);
    entity->next = std::exchange(last, entity);
    entities.push_back(entity);
  }
  pSource->addRoot(last, "root");
  Status status;
  const auto package = ZipPackage::create({}, status);
  ZipPart* const pPart = package->getRoot()->createPart(L"Members", 0, 0x20000);

  Bench::report("reach", Bench::best(3, [&] {
                  ReachableEntitiesVisitor visitor(pSource);
                  visitor.calculateResults(false);
                  if (visitor.reachableEntities().size() != n) throw std::logic_error("entities are missing");
                }));
  Bench::report("write", Bench::best(3, [&] {
                  pPart->seek(0);
                  StreamVisitor(pSource, entities, nullptr, pPart).visit();
                }));
  Bench::report("make", Bench::seconds([&] {
                  for (const auto& entity : entities)
                    copies.push_back(StrongRefCreator<Small>(new Small(pTarget, entity->id())));
                }));
  Bench::report("read", Bench::best(3, [&] {
                  pPart->seek(0);
                  StreamVisitor(pTarget, copies, pPart, nullptr).visit();
                }));
  if (static_cast<Small*>(copies.back().target())->next != copies[n - 2]) throw std::logic_error("wrong reference");
  unlink(entities);
  unlink(copies);
}
