#pragma once
// Built-in tests: named values of every kind, in memory, through files and through an abort.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class EntityNameValueMapUnitTest : public UnitTest {
protected:
  explicit EntityNameValueMapUnitTest(const char* name);
  void saveAndLoad(bool binary);
};

#define QV_NAME_VALUE_MAP_TEST(name)                     \
  class Test##name : public EntityNameValueMapUnitTest { \
  public:                                                \
    Test##name() : EntityNameValueMapUnitTest(#name) {}  \
    void run() override;                                 \
  };
QV_NAME_VALUE_MAP_TEST(EntityNameValueMapAbortUnitTest)
QV_NAME_VALUE_MAP_TEST(EntityNameValueMapUnitTestInBinary)
QV_NAME_VALUE_MAP_TEST(EntityNameValueMapUnitTestInXml)
QV_NAME_VALUE_MAP_TEST(EntityNameValueMapValueMetaTypeUnitTest)
QV_NAME_VALUE_MAP_TEST(EntityNameValueMapVectorUnitTest)
#undef QV_NAME_VALUE_MAP_TEST
}
