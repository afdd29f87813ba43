/*
 * Prepares a new document with a transacting asset, fills the members that the steps need, and
 * runs the test body while the finder holds the document open.
 */
#include "DataModel/Utility/TestSupport/TransactedSegmentTest.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
void TransactedSegmentTest::runInFixture() {
  // With entity transactions turned off, the test body does not run at all.
  if (!TransactionOptionGroup::get()->entityTxnEnable()) return;
  const SilentAssetScope silent;
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  asset = finder.asset();
  if (!asset->isTransacting()) asset->startTransacting();
  segment = finder.primarySegment();
  transactionMgr = asset->transactionMgr();
  runInSegment();
}
}
