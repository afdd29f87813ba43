#pragma once
// Built-in test: an undo and a redo keep a change that was made after the commit.
#include "DataModel/Utility/TestSupport/TransactedSegmentTest.h"

namespace Qv {
QV_UNIT_TEST(MockObjectsTransactionMgrUnitTest, TransactedSegmentTest);
}
