#pragma once
// Built-in tests: entities, their roots and their values come back with undo, redo and abort.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/TestSupport/TransactedSegmentTest.h"

namespace Qv {
class SimplePerson;

class EntityTransactionUnitTest : public TransactedSegmentTest {
protected:
  using TransactedSegmentTest::TransactedSegmentTest;

  // Person n has the name "Person<n>". Its root has the same name.
  StrongRef<SimplePerson> makePerson(int n, const std::string& ssn, bool isMale, unsigned short age);
  StrongRef<SimplePerson> makeRootPerson(int n, const std::string& ssn, bool isMale, unsigned short age);
  StrongRef<SimplePerson> rootPerson(int n) const;
  void addRoot(int n, const StrongRef<SimplePerson>& person);
  void removeRoot(int n);
  SegmentSnapshot snapshot() const { return {segment, SegmentSnapshot::eAll}; }
  SegmentSnapshot textSnapshot() const { return {segment, SegmentSnapshot::eTraversal}; }
  // Undoes and redoes the last transaction, and compares the result with the state before it.
  void undoAndRedo(const std::string& name, const SegmentSnapshot& start);
};

class EntityTransactionMgrUnitTest : public EntityTransactionUnitTest {
protected:
  using EntityTransactionUnitTest::EntityTransactionUnitTest;
  void runInSegment() override;
};

QV_UNIT_TEST(CompressEntityBulletinsBasicUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(CompressEntityBulletinsComplexUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(EntityTransactionLoadNoTargetRefUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(EntityTransactionMergeBulletinUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(EntityTransactionNameValueMapUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(EntityTransactionRootEntityUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(EntityTransactionnonRootEntityUnitTest, EntityTransactionUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest0, EntityTransactionMgrUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest1, EntityTransactionMgrUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest2, EntityTransactionMgrUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest3, EntityTransactionMgrUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest4, EntityTransactionMgrUnitTest);
QV_UNIT_TEST(entityTransactionMgrUnitTest5, EntityTransactionMgrUnitTest);
}
