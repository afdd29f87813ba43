/*
 * Implements a small value that adds a number of classes to PersonInfo and describes itself
 * through one shared meta type. The constructor passes the finished object to that meta type, and
 * queryMTInterface() compares against its address.
 */
#include "DataModel/MemberSet/Samples/StudentInfo.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
StudentInfoValueMetaType* StudentInfo::s_metaType() {
  static StudentInfoValueMetaType type("814EA7FA-516C-43F0-8B65-5999ED54AFFF", 0, "StudentInfo", {},
                                       PersonInfo::s_metaType()->identifier());
  // The same address each time, which the pointer comparison in queryMTInterface() relies on.
  return &type;
}

StudentInfo::StudentInfo(short classes, unsigned short age) : PersonInfo(age), m_classes(classes) {
  s_metaType()->initializeValue(this);
}

void StudentInfo::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("classes", &m_classes); }

void* StudentInfo::queryMTInterface(const ValueMetaType* metaType) {
  // An unknown type is left to the base class to answer.
  return metaType == s_metaType() ? this : PersonInfo::queryMTInterface(metaType);
}

std::wstring StudentInfo::toString() const { return formatText(L"classes: %1%", m_classes); }
}
