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
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  // The class has no older versions, so these three have no effect, and the helper is always null.
  void createMigrationHelper() {}
  bool deleteMigrationHelper() { return false; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  QV_ENTITY_CLASS(MockEntity)

private:
  explicit MockEntity(Segment* segment);

  MigrationHelper* m_pMigrationHelper = nullptr;
};
using MockEntityMetaType = ConcreteEntityMetaType<MockEntity>;
}
