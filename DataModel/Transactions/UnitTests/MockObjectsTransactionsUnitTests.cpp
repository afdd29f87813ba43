/*
 * Adds a component, hides it after the commit and checks that it is still hidden after an undo and
 * a redo.
 */
#include "DataModel/Transactions/UnitTests/MockObjectsTransactionsUnitTests.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Samples/MockComponent.h"

namespace Qv {
void TestMockObjectsTransactionMgrUnitTest::run() {
  start(L"T0");
  StrongRef<MockComponent> mockComponent = MockComponent::make(segment);
  segment->addRoot(mockComponent, "mockComponent");
  commit();
  mockComponent->visible(false);
  // The check below has to find the component through the segment.
  mockComponent = nullptr;

  undo();
  redo();
  mockComponent = segment->rootEntity("mockComponent");
  QV_ASSERT_OF(mockComponent, mockComponent->visible() == false);
}
}
