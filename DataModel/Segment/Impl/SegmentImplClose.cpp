// The end of a segment: it releases what it keeps alive. Entities that still live then have leaked.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Refs/LockedStrongRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/Visitor/XDocRefsVisitor.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/OwnerCircles.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>
#include <set>

namespace Qv {
namespace {
void logReffingAssets(const Segment* segment) {
  const AssetDependencyMgr::Assets assets = AssetDependencyMgr::get().reffingAssets(segment->asset(), /*all*/ true);
  std::wstring text = formatText(L"There are %1% assets directly/indirectly referencing my Asset\r\n", assets.size());
  for (const Asset* const asset : assets)
    text += formatText(L"Reffing Segment Info: %1%, Asset Name: %2%, Type: %3%, Doc: %4%\r\n", segment->toString(),
                       asset->name(), asset->assetTypeName(), asset->document()->displayName());
  AppLogMgr::appLog(AppLogMgr::eTrace, text);
}

void logReferrers(Segment* segment, const std::vector<StrongRef<Entity>>& leaking) {
  if (segment->asset()) logReffingAssets(segment);
  const std::set<StrongRef<Entity>> targets(leaking.begin(), leaking.end());
  XSegRefsVisitorContext context(segment, targets);
  // Passive references keep nothing alive, and find nothing in a closing segment.
  context.interestedInPassiveRefs(false);
  XDocRefsVisitor visitor(context, /*observers*/ false, /*perTarget*/ false);
  visitor.calculate();
  std::wstring report;
  visitor.entitiesReferencingGivenContext(report);
  AppLogMgr::appLog(AppLogMgr::eFailure,
                    report.empty()
                        ? L"Could not find any referencing entities in other Segments. These leaking entities "
                          L"may be held hostage by some UI-based non-Entities."
                        : L"Info on entities referencing the leaking entities: " + report);
}

void trackLeak(const Asset* asset, const Entity* entity) {
  Analytics::Report report(L"Asset Close with entity leak");
  report.category = L"DataModel";
  report.setOption(0, asset->assetTypeName(), L"Leaking Asset Type");
  report.setOption(1, asset->assetSubType() ? asset->assetSubType()->name() : L"", L"Leaking Asset Sub-Type");
  report.setOption(2, ToIString(entity->metaType()->name()), L"Leaking Entity");
  Analytics::trackEvent(report);
}
}

void SegmentImpl::holdEntity(const StrongRef<Entity>& entity) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  m_heldEntities.push_back(entity);
}

// An entity looks into its segment when it dies. So these entities must die after the lock is released, and when all
// containers are whole again.
void SegmentImpl::dropEntities() {
  clearSegmentMigrators();
  clearMigrationHelpers();
  std::vector<StrongRef<Entity>> held;
  {
    const ScopedLock guard(m_lock, ScopedLock::eWriter);
    held.swap(m_heldEntities);
  }
  const auto takeRoot = [this] {
    const ScopedLock guard(m_lock, ScopedLock::eWriter);
    return m_roots.empty() ? StrongRef<Entity>() : eraseRoot(m_roots.begin());
  };
  while (const StrongRef<Entity> root = takeRoot()) {}
}

void SegmentImpl::releaseEntities() {
  if (m_pAsset) AutoSaveGate::pass(nullptr);
  dropEntities();
  m_bMetaLoaded = m_bBulkLoaded = m_bBulkLoading = false;
}

// Also ends entities that own each other in a circle, which would outlive their roots. A damaged file can hold some,
// and no application could end them.
void SegmentImpl::releaseEntities(const std::vector<Segment*>& segments) {
  for (const Segment* const segment : segments) segment->impl()->releaseEntities();
  std::vector<Entity*> left;
  for (const Segment* const segment : segments)
    if (segment->impl()->entities() != 0)
      segment->impl()->m_entities.forEach([&](Entity* entity) { left.push_back(entity); });
  if (!left.empty() && breakOwnerCircles(left)) QV_ALERT("Entities that owned each other in a circle were let go");
}

bool SegmentImpl::close() {
  if (!Occupation::permits(Occupation::eCloseSegment, m_pInterface)) return false;
  if (m_pAsset) {
    AutoSaveGate::pass(nullptr);
    beforeChange();
    const auto directReffingAssets = AssetDependencyMgr::get().reffingAssets(m_pAsset, /*all*/ false);
    QV_CHECK(directReffingAssets.empty());
  }
  return discard();
}

bool SegmentImpl::discard() {
  if (!m_bClosing) unregister();
  if (m_bStandalone) releaseEntities();
  // Entities whose last lock a worker has released wait for this thread to delete them, so they don't count as leaked.
  const auto isLeaking = [this] {
    if (m_entities.size() != 0) LockedStrongRefBase::releaseLeftEntities(m_pAsset);
    return m_entities.size() != 0;
  };
  if (isLeaking()) {
    reportLeaks();
    // The last of them may have ended since, when a worker has unlocked it.
    if (isLeaking() && !GeneralOptionGroup::crashOrvidaWhenEntityLeaksFound()) return false;
  }
  if (m_pAsset) m_pAsset->impl()->_remove(m_pInterface);
  Segment* const interface = m_pInterface;
  delete this;
  interface->m_pImpl.store(nullptr, std::memory_order_release);
  return true;
}

SegmentImpl::~SegmentImpl() {
  releaseEntities();
  if (entities() == 0) return;
  std::vector<Entity*> leaked;
  m_entities.forEach([&](Entity* entity) { leaked.push_back(entity); });
  for (Entity* const entity : leaked) entity->nullSegment();
}

void SegmentImpl::reportLeaks() const {
  // A worker may unlock an entity meanwhile. Without these references, the next short one would be its last.
  std::vector<StrongRef<Entity>> entities;
  this->entities(entities);
  std::map<std::string, int> counts;
  for (const StrongRef<Entity>& current : entities) ++counts[current->metaType()->name()];
  std::vector<std::pair<std::string, int>> largest(counts.begin(), counts.end());
  std::stable_sort(largest.begin(), largest.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
  if (largest.size() > 5) largest.resize(5);

  const Document* const document = m_pAsset ? m_pAsset->document() : nullptr;
  std::wstring message =
      formatText(std::wstring(L"%1% %2% leaking in Segment %3%, Asset %4%, Document %5%:"), entities.size(),
                 entities.size() == 1 ? L"entity" : L"entities", m_userName,
                 m_pAsset ? m_pAsset->name() : std::wstring(), document ? document->displayName() : std::wstring());
  for (const auto& [name, count] : largest) message += formatText(std::wstring(L"\r\n%1% x %2%"), count, name);
  message += L"\r\nMore info on the leaking entities is dumped to the App log file";
  QV_ALERT(message);
  // LogReferrers looks into other documents, which only the UI thread may do.
  if (OS::platformIsUIThread()) logReferrers(m_pInterface, entities);

  // Lists only entities that no other leaked entity owns, since the rest would go with their owners. A long list helps
  // nobody, so it is cut.
  if (entities.size() > 1000) entities.resize(1000);
  std::set<const Entity*> owned;
  for (const StrongRef<Entity>& current : entities) {
    if (owned.count(current.target())) continue;
    ReachableEntitiesVisitor visitor(m_pInterface, {current});
    visitor.calculateResults(/*withLeaked*/ false);
    for (const StrongRef<Entity>& reached : visitor.reachableEntities())
      if (reached != current) owned.insert(reached.target());
  }
  std::wstring line;
  for (const StrongRef<Entity>& entity : entities) {
    if (owned.count(entity.target())) continue;
    line += L"[" + entity->toString() + formatText(L". Ref count: %1%] ", entity->refCount() - 1);
    if (m_pAsset && !Test::TestMgr::testing()) trackLeak(m_pAsset, entity.target());
  }
  AppLogMgr::appLog(AppLogMgr::eFailure, L"Actual leaking entities: " + line);
}
}
