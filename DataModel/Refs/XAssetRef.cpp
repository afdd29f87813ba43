#include "DataModel/Refs/XAssetRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
namespace {
std::optional<boost::uuids::uuid> physicalChangeGuid(const Asset* asset) {
  const std::optional<std::wstring> text = asset->property("physicalChangeGuid");
  return text ? std::optional(fromString(*text)) : std::nullopt;
}
}

// A target in another document is reached through a link, which only documents with links have.
XAssetRef::XAssetRef(Asset* source, Asset* target, const std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                     LinkMgmtType::EPathType)
    : m_linkName(linkName),
      m_linkType(linkType),
      m_savedTargetRevisionGuid(target->revisionGuid()),
      m_pSource(source),
      m_targetAssetGuid(target->guid()),
      m_useCount(1),
      m_savedPhysicalChangeGuid(physicalChangeGuid(target).value_or(boost::uuids::uuid())) {
  this->target(target);
}

XAssetRef::XAssetRef(Asset* source, Asset* target, const std::shared_ptr<LinkInfo>& link,
                     const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                     unsigned useCount, LinkMgmtType::ELinkType linkType, const boost::uuids::uuid& savedPhysicalChange)
    : m_linkName(link ? link->name() : std::wstring()),
      m_linkType(link ? link->linkType() : linkType),
      m_savedTargetRevisionGuid(savedTargetRevision),
      m_pSource(source),
      m_targetAssetGuid(targetAsset),
      m_useCount(useCount),
      m_savedPhysicalChangeGuid(savedPhysicalChange) {
  this->target(target);
}

XAssetRef::~XAssetRef() {
  if (m_pSource->impl()->saveContext()) return;
  if (m_pTarget) AssetDependencyMgr::get().removeDependency(m_pSource, m_pTarget);
  AssetRefEvent event(this, Event::eAfter);
  event.immediateFiringOnNonUIThread(true);  // a queued copy would name this record
  AssetEventSource::get()->fireAssetRefDeleted(&event);
  if (!m_pTarget) return;
  Document* const document = m_pTarget->document();
  m_pTarget->releaseLock(m_lockName);
  if (document != m_pSource->document()) document->releaseLock(m_lockName);
}

void XAssetRef::decreaseCount() {
  if (QV_CHECK(m_useCount > 0)) --m_useCount;
}

void XAssetRef::target(Asset* target) {
  if (target == m_pTarget) return;
  if (m_pTarget) AssetDependencyMgr::get().removeDependency(m_pSource, m_pTarget);
  m_pTarget = target;
  if (!target) return;
  AssetDependencyMgr::get().addDependency(m_pSource, target);
  m_targetAssetGuid = target->guid();
  m_lockName = L"XAssetRef from " + m_pSource->name() + L" " + m_linkName;
  target->addLock(m_lockName);
  if (target->document() != m_pSource->document()) target->document()->addLock(m_lockName);
}

void XAssetRef::updateSavedTargetRevisionGuid() {
  if (m_pTarget) m_savedTargetRevisionGuid = m_pTarget->revisionGuid();
}

void XAssetRef::updateSavedTargetPhysicalChangeGuid() {
  if (m_pTarget) m_savedPhysicalChangeGuid = physicalChangeGuid(m_pTarget).value_or(boost::uuids::uuid());
}

bool XAssetRef::needAudit() const { return m_pTarget && m_pTarget->revisionGuid() != m_savedTargetRevisionGuid; }

std::optional<bool> XAssetRef::needAuditPhysicalChangeGuid() const {
  if (!m_pTarget) return false;
  const auto guid = physicalChangeGuid(m_pTarget);
  return guid ? std::optional(*guid != m_savedPhysicalChangeGuid) : std::nullopt;
}
}
