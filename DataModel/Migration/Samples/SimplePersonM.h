#pragma once
// Sample entity that derived from PersonM in version 0, and now has a name of its own.
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/Samples/PersonM.h"

namespace Qv {
// Holds a PersonM, which takes the members that were stored for this former base class.
struct SimplePersonMMigrationHelper : MigrationHelper {
  explicit SimplePersonMMigrationHelper(Segment* segment);
  void* queryMTInterface(const MetaType* metaType) override { return person->queryMTInterface(metaType); }
  const StrongRef<PersonMConcrete> person;
};

class SimplePersonM : public Entity {
public:
  SimplePersonM(Segment* segment, uint64 id);
  // The last three parameters are not stored.
  static StrongRefCreator<SimplePersonM> make(Segment* segment, const std::wstring& name, const std::string& ssn = {},
                                              bool male = false, unsigned short age = 0);
  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name);

protected:
  SimplePersonM(Segment* segment, const std::wstring& name);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(SimplePersonM)
  QV_MIGRATION_HELPER(SimplePersonMMigrationHelper)

private:
  EMigrationStatus postMigrate(std::uint32_t storedVersion);

  std::wstring m_name;
};
using SimplePersonMMetaType = ConcreteEntityMetaType<SimplePersonM>;

// Takes the name over from the former base class.
class SimplePersonMAssetMigrator : public AssetMigrator {
public:
  SimplePersonMAssetMigrator() : AssetMigrator("SimplePersonMAssetMigrator") {}
  void migrate() override;
};
}
