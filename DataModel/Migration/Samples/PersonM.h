#pragma once
// Sample entity, the base class of the versioned ones. It got the birthday from a derived class, and gave the members
// about the parents to a derived class.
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
  PersonM(Segment* segment, uint64 id);  // makes an empty person, as a load does; a test may delete it at once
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

// A PersonM that can be made by itself. It takes the stored PersonM members of a class that no longer derives from
// PersonM.
class PersonMConcrete : public PersonM {
public:
  PersonMConcrete(Segment* segment, uint64 id) : PersonM(segment, id) {}
};
}
