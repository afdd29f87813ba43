#pragma once
// The frame of built-in tests that undo and redo changes in the design segment of a new document.
#include "DataModel/Utility/TestSupport/TransactionSteps.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class Asset;
class Segment;

class TransactedSegmentTest : public UnitTest, protected TransactionSteps {
public:
  using UnitTest::UnitTest;
  void runInFixture() override;

protected:
  virtual void runInSegment() { run(); }

  Segment* segment = nullptr;
  Asset* asset = nullptr;
};
}
