#pragma once
// Built-in tests: named values of every kind, in memory, through files and through an abort.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class EntityNameValueMapUnitTest : public UnitTest {
protected:
  using UnitTest::UnitTest;
  void saveAndLoad(bool binary);
};

QV_UNIT_TEST(EntityNameValueMapAbortUnitTest, EntityNameValueMapUnitTest);
QV_UNIT_TEST(EntityNameValueMapUnitTestInBinary, EntityNameValueMapUnitTest);
QV_UNIT_TEST(EntityNameValueMapUnitTestInXml, EntityNameValueMapUnitTest);
QV_UNIT_TEST(EntityNameValueMapValueMetaTypeUnitTest, EntityNameValueMapUnitTest);
QV_UNIT_TEST(EntityNameValueMapVectorUnitTest, EntityNameValueMapUnitTest);
}
