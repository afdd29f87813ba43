/*
 * Prepares a transacting asset in a new document and then runs the derived test on it; without
 * entity transactions the run ends at once.
 */
#include "DataModel/Utility/TransactedSegmentTest.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Samples/SilentAssetScope.h"
#include "DataModel/Utility/SegmentFinder.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
TransactedSegmentTest::TransactedSegmentTest(const char* name, const char* sourcePath)
    : UnitTest(L"VelkornCore | Acceptance | DataModel", name, sourcePath, 0, "", {}) {}

void TransactedSegmentTest::run() {
  if (!TransactionOptionGroup::get()->entityTxnEnable()) return;
  const SilentAssetScope silent;
  // Must live until runInSegment returns, as the asset and segment come from it.
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  pAsset = finder.asset();
  if (!pAsset->isTransacting()) pAsset->startTransacting();
  pSegment = finder.primarySegment();
  pTransMgr = pAsset->transactionMgr();
  runInSegment();
}
}
