/*
 * Checks that looking at a target too early alerts when a segment is loaded on one thread, and not
 * when multithreaded loading is on. An Impatient entity is saved with its segment, and each
 * reopening runs its hooks, which dereference a target with validation. The id of the target is
 * static, so that the hooks can still reach it after the load has rebuilt the entity.
 */
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

namespace Qv::Shapes {
// An entity whose hooks look at another entity of its segment. That is too early while the segment is read, and in time
// afterwards.
class Impatient : public Entity {
  QV_ENTITY_CLASS(Impatient)

public:
  explicit Impatient(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Impatient(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  static inline uint64 targetId = 0;

protected:
  std::wstring onToString() override { return {}; }

private:
  struct Hooks : DataModelCallback {
    Hooks() { performPostSegmentLoad(); }
    void onPreLoad(Entity* entity, std::uint32_t, const IReadStreamBase*, Context) override { look(entity); }
    void onPostSegmentLoad(Entity* entity) override { look(entity); }
    static void look(const Entity* entity) {
      EXPECT_TRUE(PassiveRef<Entity>(entity->segment(), targetId).getTargetAndValidateDereference());
      EXPECT_TRUE(entity->segment()->entity(targetId).get(/*validate*/ true));
      EXPECT_TRUE(StrongRef<Entity>(entity).get(/*validate*/ true));
    }
  };
};
QV_IMPLEMENT_ENTITY_CLASS(Impatient, Entity, "", "Shapes.Impatient", 0)

void Impatient::initializeMemberSet(std::uint32_t, MemberSet*) {
  static Hooks hooks;
  s_metaType()->dataModelCallback(&hooks);
}

namespace {
using ValidateDereferenceTest = ShapesTest;

TEST_F(ValidateDereferenceTest, ALoadOnOneThreadAlertsAtTargetsThatAreNotLoaded) {
  Impatient::targetId = add(nullptr, L"target")->id();
  edit([&](Status&) { segment->addRoot(created(new Impatient(segment)), "impatient"); });
  for (const bool isMultiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(isMultiThreaded);
    Alerts alerts;
    saveAndReopen();
    // Two alerts: onPreLoad looks at the target through a PassiveRef and through the segment. The
    // third look is at the entity itself, and the looks after the load are in time.
    EXPECT_EQ(alerts.take().size(), isMultiThreaded ? 0u : 2u);
  }
}
}
}
