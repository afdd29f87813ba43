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
  // For new entities. The other constructor takes an existing id and is used for the copies, whose
  // members are filled in by a load.
  explicit Small(Segment* segment) : Entity(segment) {
    initializeMemberSetIfNeeded();
    clearCreating();
  }
  Small(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring name;
  int number = 0;
  double size = 0;
  StrongRef<Small> next;

protected:
  std::wstring onToString() override { return name; }
};
QV_IMPLEMENT_ENTITY_CLASS(Small, Entity, "", "9C0A55C1-7C4B-4B8F-8C3C-6F3D3C1B7E10", 0)

void Small::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &name);
  set->addNewMember("number", &number);
  set->addNewMember("size", &size);
  set->addNewMember("next", &next);
}

// Does what the binary visitors of segments do.
class StreamVisitor : public Visitor {
public:
  // Exactly one of read and write is given, and the null one switches its direction off in
  // onVisit. References aren't followed, because the list already names each entity: following
  // them would visit entities twice and go down a chain of 200000.
  StreamVisitor(Segment* ownSegment, const std::vector<StrongRef<Entity>>& entities, const IBinaryReadStream* read,
                IBinaryWriteStream* write)
      : m_pRead(read), m_pWrite(write) {
    segment(ownSegment);
    followStrongRefs(false);
    readsDirectlyFrom(read);
    writesDirectlyTo(write);
    for (const auto& entity : entities) visitable(Entity::extractIVisitable(entity.target()));
  }
  // No check is needed, as the list has no duplicates and references aren't followed.
  bool needVisitedCheck() const override { return false; }

private:
  // Called on the way in with back false, which loads or saves the entity, and on the way out with
  // back true, which does the work that has to come after it.
  VisitorResult onVisit(Entity* p, bool back) override {
    EntityMetaType* const type = p->metaType();
    if (m_pRead) back ? type->postLoad(p, m_pRead, context()) : type->load(p, m_pRead, context());
    if (m_pWrite) back ? type->postSave(p, m_pWrite, context()) : type->save(p, "256", m_pWrite, context());
    return {};
  }
  // The load and save of the meta type handle the members themselves, so a visit to a single
  // member means that the walk went wrong.
  VisitorResult onVisit(NestedMember*, bool) override { throw std::logic_error("no such member"); }
  VisitorResult onVisit(Member*, bool) override { throw std::logic_error("no such member"); }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  const IBinaryReadStream* m_pRead;
  IBinaryWriteStream* m_pWrite;
};

void unlink(const std::vector<StrongRef<Entity>>& entities) {  // otherwise a chain would be destroyed recursively
  // The list still holds each entity, so a reset here destroys none of them. Both lists must be
  // unlinked before they go out of scope.
  for (const auto& entity : entities) static_cast<Small*>(entity.target())->next.reset();
}
}

QV_BENCH(members, 200000) {
  Segment* const source = Segment::makeTransientStandalone("source");
  Segment* const target = Segment::makeTransientStandalone("target");
  std::vector<StrongRef<Entity>> entities, copies;
  StrongRef<Small> last;
  for (unsigned int i = 0; i < n; ++i) {
    const StrongRefCreator<Small> entity(new Small(source));
    entity->name = L"Member " + std::to_wstring(i);
    entity->number = static_cast<int>(i);
    // Puts the previous entity into next and makes this one the last: entity 2 refers to 1, and
    // entity 0 to nothing.
    entity->next = std::exchange(last, entity);
    entities.push_back(entity);
  }
  // The last entity is the one root, and the chain leads from it to all the others. That is why
  // the visitor has to find exactly n.
  source->addRoot(last, "root");
  Status status;
  const auto package = ZipPackage::create({}, status);
  ZipPart* const part = package->getRoot()->createPart(L"Members", 0, 0x20000);

  Bench::report("reach", Bench::medianSeconds(3, [&] {
                  ReachableEntitiesVisitor visitor(source);
                  visitor.calculateResults(false);
                  if (visitor.reachableEntities().size() != n) throw std::logic_error("entities are missing");
                }));
  Bench::report("write", Bench::medianSeconds(3, [&] {
                  // Each run starts at the beginning of the same part, so the runs write over each
                  // other and the part holds one set of entities for the read.
                  part->seek(0);
                  StreamVisitor(source, entities, nullptr, part).visit();
                }));
  // Makes empty copies with the ids of the originals, in the same order. The stream is read in
  // that order, so the first record must meet the first copy. It is timed once, since another run
  // would append a second set.
  Bench::report("make", Bench::seconds([&] {
                  for (const auto& entity : entities)
                    copies.push_back(StrongRefCreator<Small>(new Small(target, entity->id())));
                }));
  Bench::report("read", Bench::medianSeconds(3, [&] {
                  part->seek(0);
                  StreamVisitor(target, copies, part, nullptr).visit();
                }));
  // For n = 200000, copy 199999 must refer to copy 199998. Equality with the copy shows that the
  // reference was resolved in the target and not to the original. It needs n to be at least 2.
  if (static_cast<Small*>(copies.back().target())->next != copies[n - 2]) throw std::logic_error("wrong reference");
  unlink(entities);
  unlink(copies);
}
