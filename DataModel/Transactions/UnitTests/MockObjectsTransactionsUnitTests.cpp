#include "DataModel/Transactions/UnitTests/MockObjectsTransactionsUnitTests.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Samples/MockComponent.h"

namespace Qv {
void TestMockObjectsTransactionMgrUnitTest::run() {
  start(L"T0");
  StrongRef<MockComponent> rMockComponent = MockComponent::make(pSegment);
  pSegment->addRoot(rMockComponent, "mockComponent");
  commit();
  rMockComponent->visible(false);
  rMockComponent = nullptr;

  undo();
  redo();
  rMockComponent = pSegment->rootEntity("mockComponent");
  QV_ASSERT_OF(rMockComponent, rMockComponent->visible() == false);
}
}
