/*
 * Keeps the tie between a source asset and a target asset: the link name, the use count, and the
 * target's guids as last seen. A live reference gets its target through target(), which registers
 * the dependency and takes the locks; the destructor gives them back. A copy made for saving
 * bypasses both, and carries values and, where needed, a link in the save context's link manager.
 * The link itself is looked up by name at each use, so it may be gone while the reference still
 * exists.
 */
#include "DataModel/Refs/XAssetRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"

namespace Qv {
namespace {
// Tells three cases apart: no value when the asset lacks the property, a nil uuid when the text is
// not a valid one, and otherwise the uuid.
std::optional<boost::uuids::uuid> physicalChangeGuid(const Asset* asset) {
  const std::optional<std::wstring> text = asset->property("physicalChangeGuid");
  if (!text) return std::nullopt;
  return isValidUUID(*text) ? fromString(*text) : boost::uuids::uuid();
}
}

// When the target is in another document, the caller has already made the link and counted a use for this reference.
XAssetRef::XAssetRef(Asset* source, Asset* target, const std::wstring& linkName, LinkMgmtType::ELinkType linkType)
    : m_linkName(linkName),
      m_linkType(linkType),
      m_savedTargetRevisionGuid(target->impl()->currentRevision()),
      m_pSource(source),
      m_targetAssetGuid(target->guid()),
      m_useCount(1),
      m_savedPhysicalChangeGuid(physicalChangeGuid(target).value_or(boost::uuids::uuid())) {
  // Set in the body and not in the initializers, because target() locks and registers only when it
  // sees the pointer change from null.
  this->target(target);
}

// Takes the guids and the count as given instead of reading them from the target, which may be
// null. In that case target() sees no change and returns at once, and the given asset guid stays.
XAssetRef::XAssetRef(Asset* source, Asset* target, const std::wstring& linkName, const boost::uuids::uuid& targetAsset,
                     const boost::uuids::uuid& savedTargetRevision, unsigned useCount, LinkMgmtType::ELinkType linkType,
                     const boost::uuids::uuid& savedPhysicalChange)
    : m_linkName(linkName),
      m_linkType(linkType),
      m_savedTargetRevisionGuid(savedTargetRevision),
      m_pSource(source),
      m_targetAssetGuid(targetAsset),
      m_useCount(useCount),
      m_savedPhysicalChangeGuid(savedPhysicalChange) {
  this->target(target);
}

XAssetRef::XAssetRef(const XAssetRef& original, const std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                     LinkMgmtType::EPathType pathType)
    : m_linkName(linkName),
      m_linkType(linkType),
      m_savedTargetRevisionGuid(original.m_savedTargetRevisionGuid),
      m_pSource(original.m_pSource),
      m_pTarget(original.target()),
      m_targetAssetGuid(original.m_targetAssetGuid),
      m_useCount(1),
      m_savedPhysicalChangeGuid(original.m_savedPhysicalChangeGuid),
      m_bCopyForSave(true) {
  // The target was set directly above, without target(), so the copy has taken no lock and no
  // dependency that it would have to give back.
  SaveContext* const context = m_pSource->impl()->saveContext();
  // When both assets go into the save, the name stays as the caller gave it and no link is made.
  if (!QV_CHECK(context) || (m_pTarget && context->bothAssetsSaved(m_pSource, m_pTarget))) return;
  LinkMgrImpl* const links = LinkMgrImpl::get(context)->impl();
  const Document* const document = m_pTarget ? target()->document() : nullptr;
  const std::shared_ptr<LinkInfo> known = context->isCopyingAssetToDocument() ? links->linkInfo(document) : nullptr;
  const std::shared_ptr<LinkInfo> link = known ? known : original.link();
  const std::shared_ptr<LinkInfo> namesake = link ? links->linkInfo(link->name()) : nullptr;
  // The name alone doesn't identify a link: the saved documents, and the one that the assets are copied into, may use
  // the same name for different links.
  if (link && (!document || (linkName.empty() && (!namesake || namesake->toDocument() == document)))) {
    // Reached when the target's document is unknown, or when no name was asked for and the name is
    // free or leads to the same document. If the original's link is called A, and A already leads
    // to another document here, the next branch picks a new name instead.
    m_linkName = links->copyLink(*link, /*addUse*/ true)->name();
  } else if (document) {
    if (m_linkName.empty()) m_linkName = links->getLinkName(document);
    // A failed link stops an ordinary save by the exception, while an automatic save goes on
    // without the link.
    if (!links->createLink(m_linkName, document, linkType, pathType, /*addUse*/ true, /*persistent*/ true) &&
        !context->isAutoSaving())
      throw Exception(formatText(L"The asset %1% references %2% in the document %3%, which has no file.",
                                 m_pSource->name(), target()->name(), document->displayName()));
  } else {
    // Neither a link nor a loaded target is at hand, so the old name is all that can be kept.
    m_linkName = original.m_linkName;
  }
}

// Undoes what the constructors and target() set up. The order matters: the link gives up its use
// first, since the check for the document chain below asks whether a link of that name is left.
XAssetRef::~XAssetRef() {
  if (m_bCopyForSave) return;
  const Irrevocable irrevocable;
  if (const std::shared_ptr<LinkInfo> own = link(); own && !LinkUtility::isIndirectLink(own))
    own->linkMgr()->removeLink(own->name(), /*removeAll*/ false);
  if (m_pTarget) AssetDependencyMgr::get().removeDependency(m_pSource, m_pTarget);
  // Other references may still use the link. The documents are taken out of the chain only when
  // the lookup no longer finds it.
  if (m_pTarget && !m_linkName.empty() && !link())
    m_pSource->document()->impl()->removeFromRefdRWDocChain(target()->document(), m_pSource->document());
  AssetRefEvent event(this, Event::eAfter);
  // Fires at once, since a queued event would point to a reference that is gone.
  event.immediateFiringOnNonUIThread(true);
  AssetEventSource::get()->fireAssetRefDeleted(&event);
  if (!m_pTarget) return;
  // Read before the lock on the target is released, as the reference no longer holds the target
  // after that.
  Document* const document = target()->document();
  target()->releaseLock(m_lockName);
  if (document != m_pSource->document())
    document->impl()->use().releaseLock(/*closing*/ !m_pSource->document()->impl()->use().spares(document));
}

std::shared_ptr<LinkInfo> XAssetRef::link() const {
  const LinkMgr* const links = m_linkName.empty() ? nullptr : LinkMgr::find(m_pSource->document());
  return links ? links->linkInfo(m_linkName) : nullptr;
}

void XAssetRef::linkName(const std::wstring& name) { m_pSource->impl()->linkName(this, name); }

void XAssetRef::decreaseCount() {
  // The count is unsigned, so going below zero would wrap around to a huge number. At zero it
  // raises an alert and stays.
  if (QV_CHECK(m_useCount > 0)) --m_useCount;
}

// Changes the target and what depends on it. Setting the same target again does nothing, so locks
// are not counted twice. A null target ends the dependency but leaves the asset guid, by which the
// target can be found again.
void XAssetRef::target(Asset* target) {
  Asset* const former = m_pTarget.exchange(target);
  if (target == former) return;
  if (former) AssetDependencyMgr::get().removeDependency(m_pSource, former);
  if (!target) return;
  AssetDependencyMgr::get().addDependency(m_pSource, target);
  m_targetAssetGuid = target->guid();
  // The text is stored because the release must name the same lock, even if the asset or the link
  // is renamed in between.
  m_lockName = L"XAssetRef from " + m_pSource->name() + L" " + m_linkName;
  target->addLock(m_lockName);
  if (target->document() == m_pSource->document()) return;
  target->document()->impl()->use().addLock();
  // The reference has its own lock by now, so the document stays locked while the holds for the
  // source's document end.
  target->document()->impl()->use().endHoldsOn(m_pSource->document());
  const std::shared_ptr<LinkInfo> own = link();
  if (!own) return;
  // The link follows the asset that was really bound, and the reference takes over the link's
  // type.
  own->pointAt(target->document());
  own->setLinkedAssetGUID(m_targetAssetGuid);
  m_linkType = own->linkType();
}

// False while another thread may be changing the target. The check is then left to the next open.
bool XAssetRef::isTargetReadable() const { return m_pTarget && !Occupation::isWithOtherThread(target()->document()); }

void XAssetRef::updateSavedTargetRevisionGuid() {
  // When the target can't be read, the former guid stays, so a change is still noticed later.
  if (isTargetReadable()) m_savedTargetRevisionGuid = target()->impl()->currentRevision();
}

void XAssetRef::updateSavedTargetPhysicalChangeGuid() {
  if (isTargetReadable()) m_savedPhysicalChangeGuid = physicalChangeGuid(m_pTarget).value_or(boost::uuids::uuid());
}

// A target that is not loaded gives false, which means not known to have changed, rather than up
// to date.
bool XAssetRef::needAudit() const {
  const Asset* const target = this->target();
  return target && target->impl()->currentRevision() != m_savedTargetRevisionGuid;
}

// False without a target, and no value when the target lacks the property. Otherwise it tells
// whether the guid differs from the saved one.
std::optional<bool> XAssetRef::needAuditPhysicalChangeGuid() const {
  if (!m_pTarget) return false;
  const auto guid = physicalChangeGuid(m_pTarget);
  return guid ? std::optional(*guid != m_savedPhysicalChangeGuid) : std::nullopt;
}

// Empty without a link, and also when the loaded target's document has no path yet. An empty path
// from the link itself raises an alert, unless the link is known as missing.
std::wstring XAssetRef::targetDocumentPath() const {
  const std::shared_ptr<LinkInfo> own = link();
  if (!own || (m_pTarget && target()->document()->path().empty())) return {};
  const std::wstring path = own->resolvedToPath();
  QV_CHECK(!path.empty() || MissingXRefUtil::isMissingXRefLink(own),
           "!targetDocPath.empty() || MissingXRefUtil::isMissingXRefLink(pLinkInfo)");
  return path;
}

std::wstring XAssetRef::toString() const {
  const std::wstring text = L"XAssetRef: [Source Asset: " + m_pSource->toString() + L"], [Refd Asset: " +
                            (m_pTarget ? target()->toString() : L"Not loaded") + L"]";
  if (m_linkName.empty()) return text + L", [Intra document reference]";
  const std::shared_ptr<LinkInfo> own = link();
  return text + L", [Link Info: " + (own ? own->toString() : L"Not Found for Link Name: " + m_linkName) + L"]";
}
}
