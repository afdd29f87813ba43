/*
 * Builds a new document with three segments and fills them with employees whose references cross
 * from one segment to another. The document and segments come first, since the entities are made
 * inside them, and the managers become roots so that they can be found by name. Any check that
 * fails before that point ends the construction early.
 */
#include "DataModel/Refs/UnitTests/EmployeesInSegments.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
EmployeesInSegments::EmployeesInSegments() {
  AssetType* const assetType = AssetType::unitTestAssetType();
  SegmentType* const segmentType = SegmentTypeMgr::get()->segmentType(assetType, SegmentType::eDesign);
  if (!QV_ASSERT(assetType) || !QV_ASSERT(segmentType)) return;
  Status status;
  document = DocumentMgr::get()->create(assetType, status, L"");
  if (!QV_ASSERT(document) || !QV_ASSERT(status.isOk()) || !QV_ASSERT(document.target()->assets() == 1)) return;
  Asset* const asset = document.target()->asset(0u);
  seg0 = Segment::create(asset, segmentType, false);
  seg1 = Segment::create(asset, segmentType, false);
  Segment* const seg2 = Segment::create(asset, segmentType, true);
  if (!QV_ASSERT(seg0 && seg1 && seg2)) return;
  QV_ASSERT(asset->segments() == 3);

  const auto makeManager = [&](const std::string& name) {
    const StrongRef<Manager> manager =
        Manager::make(seg0, ToIString(name), name + "_ssn", true, 40, Date(1, 2, 2010), 15000, L"Engineering", nullptr);
    seg0->addRoot(manager, name);
    return manager;
  };
  anna = makeManager("Anna");
  harry = Worker::make(seg0, L"Harry", "Harry_ssn", true, 35, Date(25, 1, 2011), 0.8f, L"SoftwareEngineer", anna);
  mark = Worker::make(seg0, L"Mark", "Mark_ssn", true, 30, Date(27, 1, 2011), 0.7f, L"SoftwareEngineer", anna);
  QV_ASSERT(harry->managedBy() == anna);
  QV_ASSERT(mark->managedBy() == anna);

  const StrongRef<EmployeeNode> node = EmployeeNode::make(seg1, harry);
  seg1->addRoot(node, "HarryNode");
  // A target given by segment and id makes the reference pending even though the node is in
  // memory. The checks use isXSeg because it doesn't resolve: a call of get or isNull would make
  // the reference direct, and the sample would lose its pending case.
  StrongRef<EmployeeNode> byId;
  byId.setTarget(seg1, node->id());
  QV_ASSERT(byId.isXSeg());
  harry->graphicsNode(byId);
  const StrongRef<EmployeeNode> copy = harry->graphicsNode();
  QV_ASSERT(copy.isXSeg());

  // This manager is in seg0 and his worker in seg2, so their relation crosses segments too.
  const StrongRef<Manager> mgrWithTransientWorker = makeManager(otherManagerRoot);
  const StrongRef<Worker> transientWorker =
      Worker::make(seg2, L"TransientWorker", "TransientWorker_ssn", true, 35, Date(25, 1, 2011), 0.8f,
                   L"SoftwareEngineer", mgrWithTransientWorker);
  QV_ASSERT(transientWorker->managedBy() == mgrWithTransientWorker);
}
}
