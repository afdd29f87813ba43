#pragma once
// Sample entity, the root of the versioned ones. Its birthday came from a derived class; its parents' data went there.
#include "DataModel/Migration/Samples/DateM.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <vector>

namespace Qv {
struct PersonMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  unsigned short parentAges[2] = {};
  std::vector<unsigned> parentsPhoneNos[2];
};

class PersonM : public Entity {
public:
  PersonM(Segment* segment, uint64 id);  // as a load makes it; a test may delete it at once
  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name);
  const DateM& birthDay() const { return m_birthDay; }
  void birthDay(const DateM& birthDay);

protected:
  PersonM(Segment* segment, const std::wstring& name);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(PersonM)
  QV_MIGRATION_HELPER(PersonMMigrationHelper)

private:
  EMigrationStatus postMigrate(std::uint32_t storedVersion);

  std::wstring m_name;
  DateM m_birthDay;
};
using PersonMMetaType = ConcreteEntityMetaType<PersonM>;

// A plain PersonM that others can make. It takes the stored PersonM part of a class that has lost this base.
class PersonMConcrete : public PersonM {
public:
  PersonMConcrete(Segment* segment, uint64 id) : PersonM(segment, id) {}
};
}
