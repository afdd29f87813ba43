#pragma once
// The smallest complete entity class, for code that needs an entity without data.
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class MockEntity : public Entity {
public:
  static StrongRefCreator<MockEntity> make(Segment* segment);
  explicit MockEntity(const DummyInternalClass& prototype) : Entity(prototype) {}
  ~MockEntity() override = default;
  MemberSet* memberSet() const;
  std::wstring onToString() override { return L"MockEntity"; }

protected:
  MockEntity(Segment* segment, uint64 id);
  QV_ENTITY_CLASS(MockEntity)

private:
  explicit MockEntity(Segment* segment);
};
using MockEntityMetaType = ConcreteEntityMetaType<MockEntity>;
}
