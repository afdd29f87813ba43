#include "DataModel/Migration/Samples/SimpleStudentM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(SimpleStudentM, PersonM, "ADDINID", "64261DA6-5D63-407F-A43A-3A0D7DC9DBE2", 1)

StrongRefCreator<SimpleStudentM> SimpleStudentM::make(Segment* segment, const std::wstring& name, char grade,
                                                      short classes, float scores) {
  return created(new SimpleStudentM(segment, name, grade, classes, scores));
}

SimpleStudentM::SimpleStudentM(Segment* segment, const std::wstring& name, char grade, short classes, float scores)
    : PersonM(segment, name), m_grade(grade), m_classes(classes), m_scores(scores) {
  initializeMemberSetIfNeeded();
}

SimpleStudentM::SimpleStudentM(Segment* segment, uint64 id) : PersonM(segment, id) { initializeMemberSetIfNeeded(); }

void SimpleStudentM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("grade", &m_grade);
  set->addNewMember("classes", &m_classes);
  if (version >= 1) set->addNewMember("scores", &m_scores);
}

std::wstring SimpleStudentM::onToString() {
  return formatText(L"Student grade: %1% class: %2% scores: %3% (Base %4%)", m_grade, m_classes, m_scores,
                    PersonM::onToString());
}
}
