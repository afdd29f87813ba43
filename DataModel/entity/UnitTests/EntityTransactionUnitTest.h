#pragma once
// Built-in tests: entities, their roots and their values come back with undo, redo and abort.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/TransactedSegmentTest.h"

namespace Qv {
class SimplePerson;

class EntityTransactionUnitTest : public TransactedSegmentTest {
protected:
  explicit EntityTransactionUnitTest(const char* name);

  // Person n has the name "Person<n>", and its root as well.
  StrongRef<SimplePerson> makePerson(int n, const std::string& ssn, bool isMale, unsigned short age);
  StrongRef<SimplePerson> makeRootPerson(int n, const std::string& ssn, bool isMale, unsigned short age);
  StrongRef<SimplePerson> rootPerson(int n) const;
  void addRoot(int n, const StrongRef<SimplePerson>& person);
  void removeRoot(int n);
  SegmentSnapshot snapshot() const { return {pSegment, SegmentSnapshot::eAll}; }
  SegmentSnapshot textSnapshot() const { return {pSegment, SegmentSnapshot::eTraversal}; }
  // The last transaction, against the state before it.
  void undoAndRedo(const std::string& name, const SegmentSnapshot& start);
};

class EntityTransactionMgrUnitTest : public EntityTransactionUnitTest {
protected:
  using EntityTransactionUnitTest::EntityTransactionUnitTest;
  void runInSegment() override;
  virtual void runOnManager() = 0;
};

#define QV_ENTITY_TRANSACTION_TEST(name, Base, body) \
  class Test##name : public Base {                   \
  public:                                            \
    Test##name() : Base(#name) {}                    \
                                                     \
  private:                                           \
    void body() override;                            \
  };
QV_ENTITY_TRANSACTION_TEST(CompressEntityBulletinsBasicUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(CompressEntityBulletinsComplexUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(EntityTransactionLoadNoTargetRefUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(EntityTransactionMergeBulletinUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(EntityTransactionNameValueMapUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(EntityTransactionRootEntityUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(EntityTransactionnonRootEntityUnitTest, EntityTransactionUnitTest, runInSegment)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest0, EntityTransactionMgrUnitTest, runOnManager)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest1, EntityTransactionMgrUnitTest, runOnManager)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest2, EntityTransactionMgrUnitTest, runOnManager)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest3, EntityTransactionMgrUnitTest, runOnManager)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest4, EntityTransactionMgrUnitTest, runOnManager)
QV_ENTITY_TRANSACTION_TEST(entityTransactionMgrUnitTest5, EntityTransactionMgrUnitTest, runOnManager)
#undef QV_ENTITY_TRANSACTION_TEST
}
