#include "DataModel/Migration/Samples/StudentInfoM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
StudentInfoMValueMetaType* StudentInfoM::s_metaType() {
  static StudentInfoMValueMetaType type("E18A6B6E-F706-4087-8042-1DEB8CFDB761", 2, "StudentInfoM", {},
                                        PersonInfoM::s_metaType()->identifier());
  return &type;
}

StudentInfoM::StudentInfoM(std::string classes, short age) : PersonInfoM(age), m_classes(std::move(classes)) {
  s_metaType()->initializeMemberSetIfNeeded(this);
}

void StudentInfoM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  if (version >= 2) {
    set->addNewMember("lastPromoted", &m_lastPromoted);
    set->addNewMember("pastPromoted", &m_pastPromoted);
  }
  if (version == 0) migrationHelper().addNewMember(set, "classes", &StudentInfoMMigrationHelper::classes);
  if (version >= 1) set->addNewMember("classes", &m_classes);
  if (version >= 3) set->addNewMember("id", &m_id);
}

EMigrationStatus StudentInfoM::postMigrate(std::uint32_t storedVersion, const VisitorContext&) {
  if (storedVersion == 0) m_classes = std::to_string(migrationHelper()->classes);
  return EMigrationStatus::eComplete;
}

void* StudentInfoM::queryMTInterface(const ValueMetaType* metaType) {
  return metaType == s_metaType() ? this : PersonInfoM::queryMTInterface(metaType);
}

std::wstring StudentInfoM::toString() const { return formatText(L"classes: %1%", m_classes); }
}
