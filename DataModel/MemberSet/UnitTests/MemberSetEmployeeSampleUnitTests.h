#pragma once
// Built-in tests: members of every kind, found by their ids and read back from files.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
#define QV_MEMBER_SET_TEST(name)                                                                   \
  class Test##name : public UnitTest {                                                             \
  public:                                                                                          \
    Test##name()                                                                                   \
        : UnitTest(L"VelkornCore | Acceptance | DataModel", #name,                                 \
                   "DataModel/MemberSet/UnitTests/MemberSetEmployeeSampleUnitTests", 0, "", {}) {} \
    void run() override;                                                                           \
  };
QV_MEMBER_SET_TEST(derivedValueMetaTypeUnitTest)
QV_MEMBER_SET_TEST(memberSimplePersonUnitTestBinary)
QV_MEMBER_SET_TEST(memberWorkerSampleUnitTest)
QV_MEMBER_SET_TEST(nestedMemberMapUnitTestXML)
QV_MEMBER_SET_TEST(postAssetLoadForValueMetaTypeUnitTest)
#undef QV_MEMBER_SET_TEST
}
