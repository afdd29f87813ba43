/*
 * Chooses the segment for a test and remembers it in a static pointer, so that later finders can
 * go on with it. The constructor makes a new one, reuses the remembered one or searches; the
 * destructor leaves it to the next finder or closes its document. The static members have no lock,
 * so finders belong on one thread.
 */
#include "DataModel/Utility/TestSupport/SegmentFinder.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TextCommandUtility.h"

namespace Qv {
Segment* SegmentFinder::c_pLastPrimarySegment = nullptr;
Asset* SegmentFinder::c_pExistingAsset = nullptr;

void SegmentFinder::useExistingAsset(Asset* asset) {
  // Forgetting the last segment makes the next reusing finder search, and the search tries this
  // asset first.
  c_pExistingAsset = asset;
  c_pLastPrimarySegment = nullptr;
}

SegmentFinder::SegmentFinder(const SegmentFinderData& data) : m_data(data) {
  if (data.makeNew)
    c_pLastPrimarySegment = makeSegment();
  else if (!c_pLastPrimarySegment || !c_pLastPrimarySegment->impl())  // its document may have been closed
    c_pLastPrimarySegment = findSegment();
  m_pSegment = c_pLastPrimarySegment;
}

SegmentFinder::~SegmentFinder() {
  // If another finder has run meanwhile, this puts back the segment of the one that ends now.
  c_pLastPrimarySegment = m_data.closeAtEnd ? nullptr : m_pSegment;
  if (m_data.closeAtEnd && m_pSegment && m_pSegment->impl()) document()->close();
}

Segment* SegmentFinder::makeSegment() {
  Document* const document = DocumentMgr::get()->create();
  const SilentAssetScope silent;
  Asset* const asset = Asset::create(document, L"VelkornAssetTesting", AssetType::unitTestAssetType());
  if (!asset) return nullptr;
  if (!asset->isDirty(/*askAdapter*/ false)) asset->markDirty(/*newRevision*/ true);
  return Segment::create(asset, SegmentType::eDesign, false);
}

Segment* SegmentFinder::findSegment() {
  // An asset that is no longer valid is passed over, and the latest document is searched instead.
  if (AssetUtil::isValidAsset(c_pExistingAsset, /*inUseOnly*/ true))
    return c_pExistingAsset->segment(SegmentType::eDesign);
  const Document* const document = Utility::getLatestDocument();
  if (!document) return nullptr;
  const Asset* asset = document->activeAsset();
  // Without an active asset the last one counts: of three assets, that with index 2.
  if (!asset && document->assets()) asset = document->asset(document->assets() - 1);
  return asset ? asset->segment(SegmentType::eDesign) : nullptr;
}

Asset* SegmentFinder::asset() const { return m_pSegment ? m_pSegment->asset() : nullptr; }
Document* SegmentFinder::document() const { return m_pSegment ? m_pSegment->document() : nullptr; }
}
