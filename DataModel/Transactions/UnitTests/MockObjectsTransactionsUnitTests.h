#pragma once
// Built-in test: an undo and a redo keep a change that was made after the commit.
#include "DataModel/Utility/TransactedSegmentTest.h"

namespace Qv {
class TestMockObjectsTransactionMgrUnitTest : public TransactedSegmentTest {
public:
  TestMockObjectsTransactionMgrUnitTest();

private:
  void runInSegment() override;
};
}
