#include "DataModel/Refs/XSegEntityRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Json.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
constexpr const char* stringTable = "QvDataModel";
constexpr uint64 nullId = PassiveRefBase::nullId;

// One error that names the file and the document that refers to it.
void showErrorToUser(const std::wstring& path, const Document* pReferencing, const std::wstring& message,
                     Status& status) {
  const std::wstring file = boost::filesystem::path(path).filename().wstring();
  const std::wstring document = pReferencing ? Strings::sanitizeName(pReferencing->displayName()) : std::wstring();
  const std::wstring pattern =
      StringTable::getLocalizedString(stringTable, "DelayLoadResolutionError",
                                      "Could not resolve the referenced document: %1%. Referencing document: %2%.");
  status.addError(formatText(pattern, file, document) + L"\n" + message);
}
}

XSegEntityRef::XSegEntityRef(Segment* pTargetSegment, uint64 entityId)
    : m_targetSegmentId(pTargetSegment->id()), m_pTargetSegment(pTargetSegment), m_targetEntityId(entityId) {}

XSegEntityRef::XSegEntityRef(Segment* pSource, std::shared_ptr<LinkInfo> pLink, const std::wstring& assetGuid,
                             unsigned int segmentId, uint64 entityId, const std::string& metaTypeId)
    : m_pSourceSegment(pSource),
      m_pLinkInfo(std::move(pLink)),
      m_targetAssetGuid(assetGuid),
      m_targetSegmentId(segmentId),
      m_targetEntityId(entityId),
      m_metaTypeId(metaTypeId) {}

XSegEntityRef::XSegEntityRef(Segment* pSource, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                             const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId,
                             const std::string& metaTypeId)
    : m_pSourceSegment(pSource),
      m_targetDocUuid(documentUuid),
      m_targetDocUrn(documentUrn),
      m_targetAssetGuid(assetGuid),
      m_targetSegmentId(segmentId),
      m_targetEntityId(entityId),
      m_metaTypeId(metaTypeId) {}

// The guid of a target in the same document is made when somebody asks: hardly anybody does, and it is long.
std::wstring XSegEntityRef::targetAssetGuid() const {
  if (!m_targetAssetGuid.empty() || m_bResolved || !SegmentImpl::isLiveSegment(m_pTargetSegment))
    return m_targetAssetGuid;
  const Asset* const pAsset = m_pTargetSegment->asset();
  return pAsset ? fromUuid(pAsset->guid()) : std::wstring();
}

bool XSegEntityRef::isInterDocument() const { return m_pLinkInfo || !m_targetDocUuid.is_nil(); }

bool XSegEntityRef::isTargetLoaded() const {
  if (m_bResolved) return true;
  if (!m_pTargetSegment) return false;
  if (!SegmentImpl::isLiveSegment(m_pTargetSegment)) return true;  // nothing will ever come of it
  return m_pTargetSegment->isBulkLoaded() || !m_pTargetSegment->existsOnDisk();
}

bool XSegEntityRef::isNull() const {
  if (m_bResolved) return false;
  if (m_pTargetSegment) {
    if (!SegmentImpl::isLiveSegment(m_pTargetSegment)) return true;
    return m_pTargetSegment->isBulkLoaded() ? !m_pTargetSegment->impl()->_entity(m_targetEntityId)
                                            : m_targetEntityId == nullId;
  }
  return !isInterDocument() || m_targetEntityId == nullId;
}

uint64 XSegEntityRef::targetEntityId() const {
  if (m_pTarget) return m_pTarget->id();
  return isNull() ? 0 : m_targetEntityId;
}

unsigned int XSegEntityRef::targetSegmentId() const {
  return SegmentImpl::isLiveSegment(m_pTargetSegment) ? m_pTargetSegment->id() : m_targetSegmentId;
}

// While another thread reads the segment, its entities are there but not yet whole.
Entity* XSegEntityRef::resolve() {
  if (m_bResolved) return m_pTarget;
  Segment* const pSegment = targetSegment(true);
  if (!SegmentImpl::isLiveSegment(pSegment) || (!pSegment->isBulkLoaded() && pSegment->existsOnDisk())) return nullptr;
  Entity* const pEntity = pSegment->impl()->_entity(m_targetEntityId);
  if (!pEntity) return nullptr;
  const bool isTargetFitting = !m_acceptsTarget || m_acceptsTarget(pEntity);
  if (AutoSaveGate::isAnythingLent()) return isTargetFitting ? pEntity : nullptr;
  if (QV_CHECK(isTargetFitting))
    setResolvedTarget(pEntity);
  else
    reset(nullptr, nullId);
  return m_pTarget;
}

void XSegEntityRef::setResolvedTarget(Entity* pTarget) {
  reset(nullptr, 0);
  m_pTarget = pTarget;
  m_bResolved = true;
}

void XSegEntityRef::reset(Segment* pTargetSegment, uint64 entityId) {
  m_pTarget = nullptr;
  m_pTargetSegment = pTargetSegment;
  m_targetEntityId = entityId;
  m_pLinkInfo.reset();
  m_targetDocUuid = {};
  m_targetDocUrn.clear();
  m_targetAssetGuid.clear();
  m_metaTypeId.clear();
  m_targetSegmentId = 0;
  m_bResolved = false;
}

// ---- comparisons: targets in memory by their address, others by their description ----

bool XSegEntityRef::operator==(const XSegEntityRef& other) const {
  QV_CHECK(isTargetLoaded() == other.isTargetLoaded());
  if (isTargetLoaded())
    return const_cast<XSegEntityRef*>(this)->resolve() == const_cast<XSegEntityRef&>(other).resolve();
  if (m_pLinkInfo && other.m_pLinkInfo
          ? m_pLinkInfo != other.m_pLinkInfo
          : m_targetDocUuid != other.m_targetDocUuid || m_targetDocUrn != other.m_targetDocUrn)
    return false;
  return m_targetEntityId == other.m_targetEntityId && m_targetSegmentId == other.m_targetSegmentId &&
         targetAssetGuid() == other.targetAssetGuid() && m_metaTypeId == other.m_metaTypeId;
}

bool XSegEntityRef::operator==(const Entity* pEntity) const {
  if (isTargetLoaded()) return const_cast<XSegEntityRef*>(this)->resolve() == pEntity;
  const Segment* const pSegment = pEntity ? pEntity->segment() : nullptr;
  const Asset* const pAsset = pSegment ? pSegment->asset() : nullptr;
  return pAsset && pEntity->id() == m_targetEntityId && pSegment->id() == m_targetSegmentId &&
         pEntity->metaType()->identifier()->name() == m_metaTypeId && fromUuid(pAsset->guid()) == targetAssetGuid();
}

int XSegEntityRef::_order(const XSegEntityRef& lhs, const XSegEntityRef& rhs) {
  QV_CHECK(lhs.isTargetLoaded() == rhs.isTargetLoaded());
  if (lhs.isTargetLoaded()) {
    const Entity* const pLeft = const_cast<XSegEntityRef&>(lhs).resolve();
    const Entity* const pRight = const_cast<XSegEntityRef&>(rhs).resolve();
    return compareForOrder(pLeft, pRight);
  }
  if (lhs.m_pLinkInfo && rhs.m_pLinkInfo) {
    if (const int order = compareForOrder(lhs.m_pLinkInfo.get(), rhs.m_pLinkInfo.get())) return order;
  } else {
    if (const int order = compareForOrder(lhs.m_targetDocUuid, rhs.m_targetDocUuid)) return order;
    if (const int order = compareForOrder(lhs.m_targetDocUrn, rhs.m_targetDocUrn)) return order;
  }
  if (const int order = compareForOrder(lhs.m_targetEntityId, rhs.m_targetEntityId)) return order;
  if (const int order = compareForOrder(lhs.m_targetSegmentId, rhs.m_targetSegmentId)) return order;
  if (const int order = compareForOrder(lhs.targetAssetGuid(), rhs.targetAssetGuid())) return order;
  QV_CHECK(lhs.m_metaTypeId == rhs.m_metaTypeId);
  return compareForOrder(lhs.m_metaTypeId, rhs.m_metaTypeId);
}

int XSegEntityRef::_order(const XSegEntityRef& lhs, const PassiveRefBase& rhs) {
  if (const int order = compareForOrder(lhs.m_targetDocUuid, rhs.getTargetDocUuid())) return order;
  if (const int order = compareForOrder(lhs.m_targetDocUrn, rhs.getTargetDocUrn())) return order;
  if (const int order = compareForOrder(lhs.m_targetEntityId, rhs.getEntityId())) return order;
  if (const int order = compareForOrder(lhs.m_targetSegmentId, rhs.getTargetSegmentId())) return order;
  if (const int order = compareForOrder(lhs.targetAssetGuid(), rhs.getTargetAssetGuidStr())) return order;
  return compareForOrder(lhs.m_metaTypeId, rhs.getMetaIdStr());
}

// ---- finding and loading the target ----

namespace {
bool isThere(const std::wstring& path) {
  boost::system::error_code error;
  return !path.empty() && boost::filesystem::exists(path, error) && !error;
}

// Of the documents with the uuid, those opened for reference: the one of this version, or made from it.
Document* findReferenced(const Segment& source, const boost::uuids::uuid& uuid, const std::wstring& urn) {
  for (Document* const pDocument : DocumentMgr::get()->documents(uuid)) {
    if (!pDocument || !pDocument->openedForReference()) continue;
    if (pDocument->url() == urn) {
      if (AssetDependencyMgr::get().isInConeOfReference(source.document(), pDocument)) return pDocument;
    } else {
      const JSONNode& properties = pDocument->getPropertiesData();
      if (properties.exists("OldVersionUri") && ToIString(properties["OldVersionUri"].asHString()) == urn)
        return pDocument;
    }
  }
  return nullptr;
}
}

Segment* XSegEntityRef::targetSegment(bool find) {
  if (m_pTargetSegment || !find || m_bResolved) return m_pTargetSegment;
  const Document* pDocument = nullptr;
  if (m_pLinkInfo)
    pDocument =
        isThere(m_pLinkInfo->resolvedToPath()) ? DocumentMgr::get()->document(m_pLinkInfo->resolvedToPath()) : nullptr;
  else if (QV_CHECK(!m_targetDocUuid.is_nil()) && SegmentImpl::isLiveSegment(m_pSourceSegment))
    pDocument = findReferenced(*m_pSourceSegment, m_targetDocUuid, m_targetDocUrn);
  if (!pDocument) return nullptr;
  QV_CHECK(!m_targetAssetGuid.empty());
  const Asset* const pAsset = pDocument->asset(fromString(m_targetAssetGuid));
  Segment* const segment = pAsset ? pAsset->segmentWithId(m_targetSegmentId) : nullptr;
  if (!AutoSaveGate::isAnythingLent()) m_pTargetSegment = segment;
  return segment;
}

bool XSegEntityRef::isUptoDate() {
  if (isInterDocument()) return false;
  const Segment* const pTarget = m_pSourceSegment ? targetSegment(true) : nullptr;
  const XAssetRef* const pAssetRef = pTarget ? m_pSourceSegment->asset()->xAssetRef(pTarget->asset()) : nullptr;
  return !pAssetRef || pAssetRef->toBeSavedTargetRevisionGuid() == pTarget->asset()->revisionGuid();
}

void XSegEntityRef::loadTarget(Status& status) {
  if (isTargetLoaded()) return;
  std::wstring path;
  const Document* pReferencing = nullptr;
  const auto report = [&](const char* key, const char* text) {
    showErrorToUser(path, pReferencing,
                    StringTable::getLocalizedString(stringTable, std::string(key), std::string(text)), status);
  };

  if (!targetSegment(true) && m_pLinkInfo) {
    pReferencing = m_pSourceSegment ? m_pSourceSegment->document() : nullptr;
    path = m_pLinkInfo->resolvedToPath();
    if (!isThere(path)) {
      path = m_pLinkInfo->toPath();
      return report("DelayLoadTargetError_NoFileOnDisk", "Could not find the referenced document");
    }
    const Document* const pDocument = DocumentMgr::get()->document(path);  // others can't be opened for reference yet
    if (!pDocument) return report("DelayLoadTargetError_CouldNotOpen", "Could not open the referenced document");
    if (!pDocument->asset(fromString(m_targetAssetGuid)))
      return report("DelayLoadTargetError_NoRefdAsset",
                    "Could not find the necessary asset in the referenced document");
    if (!targetSegment(true))
      return report("DelayLoadTargetError_NoRefdSeg",
                    "Could not find the necessary segment in the referenced document");
  }
  Asset* const pAsset = m_pTargetSegment ? m_pTargetSegment->asset() : nullptr;
  if (!pAsset) return report("DelayLoadTargetError_CouldNotOpen2", "Could not open the referenced document");
  path = pAsset->document()->path();
  pAsset->fullyInitializeIfNeeded(status);
  if (status.isError())
    return report("DelayLoadTargetError_CouldNotLoadAsset", "Could not load the asset in the referenced document");
  const std::string metaTypeId = m_metaTypeId;
  const Entity* const pTarget = resolve();
  QV_CHECK(!pTarget || metaTypeId.empty() || pTarget->metaType()->name() == metaTypeId ||
           pTarget->metaType()->identifier()->name() == metaTypeId);
}
}
