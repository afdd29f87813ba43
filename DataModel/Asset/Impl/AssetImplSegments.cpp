// The segments of an asset. Each segment adds itself when it is made and removes itself when it closes.
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlMetaStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <map>

namespace Qv {
namespace {
template <class Fits>
Segment* findSegment(const std::vector<Segment*>& segments, Fits fits) {
  const auto found = std::find_if(segments.begin(), segments.end(), fits);
  return found == segments.end() ? nullptr : *found;
}
}

void AssetImpl::_add(Segment* segment) { m_segments.push_back(segment); }

void AssetImpl::_remove(Segment* segment) { QV_CHECK(std::erase(m_segments, segment) != 0); }

bool AssetImpl::contains(const Segment* segment) const {
  return std::find(m_segments.begin(), m_segments.end(), segment) != m_segments.end();
}

Segment* AssetImpl::segment(unsigned index) const {
  return QV_CHECK(index < m_segments.size(), "nIndex < m_segments.size()") ? m_segments[index] : nullptr;
}

Segment* AssetImpl::segment(const std::string& name) const {
  return findSegment(m_segments, [&](const Segment* segment) { return segment->userName() == name; });
}

Segment* AssetImpl::segment(const SegmentType* type) const {
  return findSegment(m_segments, [&](const Segment* segment) { return segment->segmentType() == type; });
}

Segment* AssetImpl::segment(SegmentType::EVelkornType type) const {
  return findSegment(m_segments, [&](const Segment* segment) { return segment->segmentType()->velkornType() == type; });
}

Segment* AssetImpl::segmentWithId(unsigned id) const {
  return findSegment(m_segments, [&](const Segment* segment) { return segment->id() == id; });
}

std::vector<Segment*> AssetImpl::segmentsInOrder() const {
  std::vector<Segment*> segments;
  for (const SegmentType::EVelkornType type : m_pAssetType->segmentTypesInOrder())
    if (Segment* const segment = this->segment(type)) segments.push_back(segment);
  return segments;
}

void AssetImpl::initDefaultSegments() {
  const SegmentTypeMgr* const types = SegmentTypeMgr::get();
  const auto create = [&](SegmentType::EVelkornType kind, SegmentType* type) {
    if (type && !segment(kind)) Segment::create(m_pAsset, type);
  };
  for (const auto kind : {SegmentType::eDesign, SegmentType::eZOR, SegmentType::eBrowser})
    create(kind, types->segmentType(m_pAssetType, kind));
  create(SegmentType::eTransient, types->getTransientSegmentType());
  create(SegmentType::eTransientTransacted, types->getTransientTransactedSegmentType());
}

unsigned AssetImpl::nextAvailableSegmentId(bool increment) {
  ScopedLock lock(lockWord(), increment ? ScopedLock::eWriter : ScopedLock::eReader);
  return increment ? m_nextAvailableSegmentId++ : m_nextAvailableSegmentId;
}

bool AssetImpl::lacksSegments() const {
  return !m_bSegmentsLoaded ||
         std::any_of(m_segments.begin(), m_segments.end(), [](const Segment* s) { return !s->isBulkLoaded(); });
}

bool AssetImpl::hasUnreadXml() const {
  const ZipFolder* const stored = lacksSegments() ? packageAssetFolder() : nullptr;
  for (unsigned i = 0; stored && i < stored->folders(); ++i)
    if (stored->folder(i)->getPart(XmlMetaStream::metaStreamPartName())) return true;
  return false;
}

// The folder of a segment in the package. When the asset is copied, the copy's folders get the numbers that a reader of
// the copy will expect. The segments here keep their names.
ZipFolder* AssetImpl::segmentFolder(const Segment* segment) {
  ZipFolder* const parent = assetFolder(/*create*/ true);
  if (!QV_CHECK(parent, "assetFolder")) return nullptr;
  if (!saveContext()) return parent->createFolder(segment->uniqueName());
  const auto number = std::count_if(
      m_segments.begin(), std::find(m_segments.begin(), m_segments.end(), segment), [&](const Segment* other) {
        return other->userName() == segment->userName() && SegmentSaver::isPersisted(other);
      });
  return parent->createFolder(ToIString(segment->userName()) + std::to_wstring(number + 1));
}

// Readers number segments of the same name in the order of the manifest. When a segment has been closed, its folder is
// deleted, and the folders of the segments after it are renamed.
void AssetImpl::renumberSegmentFolders() {
  ZipFolder* const assetFolder = this->assetFolder(/*create*/ true);
  std::map<std::wstring, ZipFolder*> stored;
  for (unsigned i = 0; assetFolder && i < assetFolder->folders(); ++i)
    if (ZipFolder* const folder = assetFolder->folder(i);
        folder->getPart(SegmentBinaryMetaStreamer::metaStreamPartName()) ||
        folder->getPart(XmlMetaStream::metaStreamPartName()))
      stored.emplace(folder->getName(), folder);
  std::map<std::string, unsigned> numbers;
  std::map<ZipFolder*, std::wstring> names;
  for (Segment* const segment : m_segments) {
    if (!SegmentSaver::isPersisted(segment)) continue;
    const std::wstring name = ToIString(segment->userName()) + std::to_wstring(++numbers[segment->userName()]);
    const auto own = segment->existsOnDisk() ? stored.find(segment->uniqueName()) : stored.end();
    if (own != stored.end()) names.emplace(own->second, name);
    if (!m_pSaveContext) segment->impl()->uniqueName(name);
  }
  std::erase_if(stored, [&](const auto& one) {
    const auto name = names.find(one.second);
    return name != names.end() && name->second == one.first;
  });
  for (const auto& [oldName, folder] : stored) assetFolder->removeFolder(folder, /*deleteIt*/ names.count(folder) == 0);
  for (const auto& [oldName, folder] : stored) {
    const auto name = names.find(folder);
    if (name == names.end()) continue;
    folder->setName(name->second);
    QV_CHECK(assetFolder->addFolder(folder));
  }
}
}
