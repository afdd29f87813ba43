#pragma once
// The frame of built-in tests that undo and redo changes in the design segment of a new document.
#include "DataModel/Transactions/UnitTests/TransactionSteps.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class Asset;
class Segment;

class TransactedSegmentTest : public UnitTest, protected TransactionSteps {
public:
  TransactedSegmentTest(const char* name, const char* sourcePath);
  void run() override;

protected:
  virtual void runInSegment() = 0;

  Segment* pSegment = nullptr;
  Asset* pAsset = nullptr;
};
}
