#include "DataModel/Utility/TestSupport/TransactedSegmentTest.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
void TransactedSegmentTest::runInFixture() {
  if (!TransactionOptionGroup::get()->entityTxnEnable()) return;
  const SilentAssetScope silent;
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  pAsset = finder.asset();
  if (!pAsset->isTransacting()) pAsset->startTransacting();
  pSegment = finder.primarySegment();
  pTransMgr = pAsset->transactionMgr();
  runInSegment();
}
}
