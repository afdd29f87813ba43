#pragma once
// Sample entity whose members went up to its base class, came down from it, and moved into a value by migrators.
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/Samples/PersonM.h"
#include "DataModel/Migration/Samples/StudentInfoM.h"
#include "DataModel/Migration/SegmentMigrator.h"

namespace Qv {
struct StudentMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  DateM birthDay;
  RaiseM lastPromoted;
  RaisesM pastPromoted;
  unsigned char id = 0;
};

class StudentM : public PersonM {
public:
  StudentM(Segment* segment, uint64 id);
  static StrongRefCreator<StudentM> make(Segment* segment, const std::wstring& name, char grade, short classes,
                                         int noOfCourses, long long noOfStudent, unsigned char rank,
                                         unsigned short noOfLab, unsigned noOfRoom, unsigned long long noOfBuilding,
                                         float scores, double allowance);
  const StudentInfoM& studentInfo() const { return m_studentInfo; }
  void studentInfo(const StudentInfoM& studentInfo);
  // The index is 0 or 1: there are two parents.
  unsigned short parentAges(unsigned index) const { return m_parentAges[index]; }
  void parentAges(unsigned short age, unsigned index);
  const std::vector<unsigned>& parentsPhoneNos(unsigned index) const { return m_parentsPhoneNos[index]; }
  void parentsPhoneNos(const std::vector<unsigned>& numbers, unsigned index);

protected:
  StudentM(Segment* segment, const std::wstring& name);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(StudentM)
  QV_MIGRATION_HELPER(StudentMMigrationHelper)

private:
  friend class StudentMAssetMigrator;
  friend class StudentMSegmentMigrator;
  EMigrationStatus postMigrate(std::uint32_t storedVersion);

  char m_grade = 0;
  short m_classes = 0;
  int m_noOfCourses = 0;
  long long m_noOfStudent = 0;
  unsigned char m_rank = 0;
  unsigned short m_noOfLab = 0;
  unsigned m_noOfRoom = 0;
  unsigned long long m_noOfBuilding = 0;
  float m_scores = 0;
  double m_allowance = 0;
  StudentInfoM m_studentInfo;
  unsigned short m_parentAges[2] = {};
  std::vector<unsigned> m_parentsPhoneNos[2];
};
using StudentMMetaType = ConcreteEntityMetaType<StudentM>;

// Moves the promotions of versions 0 to 2 into the student's value.
class StudentMAssetMigrator : public AssetMigrator {
public:
  StudentMAssetMigrator() : AssetMigrator("StudentMAssetMigrator") {}
  void migrate() override;
};

// Moves the id of version 4 into the student's value, too.
class StudentMSegmentMigrator : public SegmentMigrator {
public:
  StudentMSegmentMigrator() : SegmentMigrator("StudentMSegmentMigrator") {}
  void migrate() override;
};
}
