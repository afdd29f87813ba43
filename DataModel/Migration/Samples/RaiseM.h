#pragma once
// Sample value with five versions: members were added, one changed its type, and the last step needs a migrator.
#include "DataModel/Migration/Samples/DateM.h"

#include <string>

namespace Qv {
struct RaiseMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  std::string reason;
};

class RaiseM final {
public:
  RaiseM();

  const DateM& date() const { return m_date; }
  void date(const DateM& date) { m_date = date; }
  float newWageRate() const { return m_newWageRate; }
  void newWageRate(float rate) { m_newWageRate = rate; }
  double newWage() const { return m_newWage; }
  void newWage(double wage) { m_newWage = wage; }
  const std::wstring& reason() const { return m_reason; }
  void reason(const std::wstring& reason) { m_reason = reason; }
  std::wstring toString() const;
  void* queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }
  static ConcreteValueMetaType<RaiseM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);
  EMigrationStatus postMigrate(std::uint32_t storedVersion, const VisitorContext& context);
  QV_MIGRATION_HELPER(RaiseMMigrationHelper)

private:
  DateM m_date;
  float m_newWageRate = 0;
  std::wstring m_reason;
  double m_newWage = 0;
};
using RaiseMValueMetaType = ConcreteValueMetaType<RaiseM>;
}
