#pragma once
// Sample entity whose version 0 is refused: its registration disallows that migration.
#include "DataModel/Migration/Samples/PersonM.h"

namespace Qv {
class SimpleStudentM : public PersonM {
public:
  SimpleStudentM(Segment* segment, uint64 id);
  static StrongRefCreator<SimpleStudentM> make(Segment* segment, const std::wstring& name, char grade, short classes,
                                               float scores);

protected:
  SimpleStudentM(Segment* segment, const std::wstring& name, char grade, short classes, float scores);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(SimpleStudentM)

private:
  char m_grade = 0;
  short m_classes = 0;
  float m_scores = 0;
};
using SimpleStudentMMetaType = ConcreteEntityMetaType<SimpleStudentM>;
}
