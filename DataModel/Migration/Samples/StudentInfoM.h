#pragma once
// Sample value derived from another one. A count became a text, and members came from the entity that holds it.
#include "DataModel/Migration/Samples/PersonInfoM.h"
#include "DataModel/Migration/Samples/RaisesM.h"

#include <utility>

namespace Qv {
struct StudentInfoMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  short classes = 0;
};

class StudentInfoM : public PersonInfoM {
public:
  explicit StudentInfoM(std::string classes = {}, short age = 0);
  void* queryMTInterface(const ValueMetaType* metaType) override;

  std::string classes() const { return m_classes; }
  void classes(std::string classes) { m_classes = std::move(classes); }
  const RaiseM& lastPromoted() const { return m_lastPromoted; }
  void lastPromoted(const RaiseM& raise) { m_lastPromoted = raise; }
  const RaisesM& pastPromoted() const { return m_pastPromoted; }
  void pastPromoted(const RaisesM& raises) { m_pastPromoted = raises; }
  unsigned char id() const { return m_id; }  // stored from version 3 on; the present version is 2
  void id(unsigned char id) { m_id = id; }
  std::wstring toString() const;
  static ConcreteValueMetaType<StudentInfoM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);
  EMigrationStatus postMigrate(std::uint32_t storedVersion, const VisitorContext& context);
  QV_MIGRATION_HELPER(StudentInfoMMigrationHelper)

private:
  std::string m_classes;
  RaiseM m_lastPromoted;
  RaisesM m_pastPromoted;
  unsigned char m_id = 0;
};
using StudentInfoMValueMetaType = ConcreteValueMetaType<StudentInfoM>;
}
