/*
 * Implements selections that are named by a path of objects. A source on the path makes a
 * candidate, the constructor links it to each object in the SelectionIndex and subscribes to a
 * leaf entity, and make returns its existing equivalent. Invalidation hides the path but keeps it
 * stored, so that revalidation can bring it back; retiring is final and clears it. Hits are stored
 * per type and filled on demand with a nominal point from the source. Handlers may release or
 * change selections at almost any step, hence the local references and the strict order of the
 * steps.
 */
#include "DataModel/Selection/LogicalSelection.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Selection/GroupSelection.h"
#include "DataModel/Selection/ILogicalSelectionSource.h"
#include "DataModel/Selection/ILogicalSelectionTransform.h"
#include "DataModel/Selection/Impl/SelectionIndex.h"
#include "DataModel/Selection/Impl/SelectionRegistry.h"
#include "DataModel/Selection/Measurable.h"
#include "DataModel/Selection/SelectionSessionBase.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>

namespace Qv {
QV_IMPLEMENT_INTERFACE(LogicalSelection, "Qv::LogicalSelection", Selection, INonTxdEntityObserver)

const char* LogicalSelection::factoryId() const { return vtok::core::Selection::classType(); }

// ---- making ----

ILogicalSelectionSource* LogicalSelection::findLogicalSelectionSource(const ObjectPath& path) {
  ILogicalSelectionSource* nearestToLeaf = nullptr;
  for (const Object* const object : path.stack()) {
    auto* const source = interfaceOf<ILogicalSelectionSource>(object);
    if (!source) continue;
    // With sources A, B and C from the root, where only B and C are final, B is returned at once.
    // If none is final, each overwrites the one before, and C remains.
    if (source->isFinalLogicalSelectionSource()) return source;
    nearestToLeaf = source;
  }
  return nearestToLeaf;
}

StrongRef<LogicalSelection> LogicalSelection::make(const ObjectPath& path) { return make(path, nullptr, nullptr); }

StrongRef<LogicalSelection> LogicalSelection::make(const ObjectPath& path, const Creator& creator, Object* context) {
  ILogicalSelectionSource* const source = findLogicalSelectionSource(path);
  if (!source) return nullptr;
  // A null creator means that the source itself makes the selection.
  const StrongRef<LogicalSelection> candidate =
      creator ? creator(source, path, context) : source->createLogicalSelection(path);
  if (!candidate || candidate->logicalPath().empty() || candidate->namesDeletedEntity()) return nullptr;
  // The source must have cut the path behind itself; a candidate with another leaf is reported and
  // dropped.
  if (!QV_CHECK(interfaceOf<ILogicalSelectionSource>(candidate->logicalPath().leaf()) == source, "false"))
    return nullptr;
  return interfaceOf<LogicalSelection>(candidate->existingEquivalentSelection().target());
}

LogicalSelection::LogicalSelection(const ObjectPath& path, Entity* furtherEntity) : m_logicalPath(path) {
  m_links.reserve(path.size() + (furtherEntity ? 1 : 0));
  for (Object* const object : path.stack()) watch(object);
  watch(furtherEntity);
  // Only a leaf entity is subscribed to. The flag records this, so that the subscription is ended
  // just once.
  if (Entity* const leaf = interfaceOf<Entity>(path.leaf())) {
    leaf->subscribe(this);
    m_bObservingLeaf = true;
  }
  // The index stores the addresses of the links, so this comes last, when the vector no longer
  // grows.
  SelectionIndex::get().add(m_links);
}

void LogicalSelection::watch(Object* object) {
  if (!object) return;
  Entity* const entity = interfaceOf<Entity>(object);
  if (entity && !entity->m_bSelected) entity->m_bSelected = true;
  // Each document is noted once, however many entities of the path belong to it; keepDocuments
  // needs them all.
  if (const TransactionMgr* const history = entity ? entity->transactionMgr() : nullptr)
    if (const auto& document = history->impl()->ownership(); !std::ranges::count(m_documents, document))
      m_documents.push_back(document);
  m_links.push_back({.object = object, .selection = this, .entity = entity});
}

// ---- the end ----

void LogicalSelection::stopWatching() {
  // Needs the stored path to find the leaf. Further calls do nothing, since the flag and the links
  // are cleared by the first.
  if (std::exchange(m_bObservingLeaf, false)) interfaceOf<Entity>(m_logicalPath.leaf())->unsubscribe(this);
  if (!m_links.empty()) SelectionIndex::get().remove(m_links);
}

void LogicalSelection::onPreDelete() {
  // Runs twice when an override calls it, because preDelete calls it again. The pointer is cleared
  // first, so the session is destroyed only once.
  if (SelectionSessionBase* const session = std::exchange(m_pSelectionSession, nullptr)) session->destroy();
  Selection::onPreDelete();
}

// Calls the override, and then this class's own function: the override may throw before it calls that.
void LogicalSelection::preDelete() {
  catchAndAlert([this] { onPreDelete(); });
  LogicalSelection::onPreDelete();
}

// Forgets the path before any destructor runs. A subclass's destructor may release an entity of the path, and that must
// not find the half-destroyed selection.
void LogicalSelection::destroy() {
  preDelete();
  if (!QV_CHECK(unique())) {
    rawDecRef();  // somebody has kept a reference, whose release calls this function again
    return;
  }
  stopWatching();
  delete this;
}

LogicalSelection::~LogicalSelection() {
  // After destroy nothing is left to do here. It matters when a subclass's constructor throws,
  // because then only this destructor removes the links.
  stopWatching();
  IJoinface::onPreDeletion();
}

void LogicalSelection::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact) {
  // The leaf is in the middle of its own notice, so stopWatching must not unsubscribe from it.
  if (entity.target() == m_logicalPath.leaf()) m_bObservingLeaf = false;
  retire();
}

// Ends the selection for good. It then holds no address any more, whatever the handlers do or throw.
void LogicalSelection::retire() {
  if (isRetired()) return;
  // A handler may release the last other reference while the steps below still use the object.
  const StrongRef<LogicalSelection> self(this);
  invalidateIrrevocably(/*dontAllowRevalidate*/ true);
  preDelete();
  markRetired();
  // Must come before the path is cleared, because it reads the leaf from it.
  stopWatching();
  m_logicalPath.clear();
}

void LogicalSelection::retireAll(const Object* object) {
  // A handler may make further selections of the object.
  for (;;) {
    // The list holds references of its own, so the ring may change while the selections retire.
    // Each one leaves the index, and the loop ends when no handler has added another.
    const auto selections = SelectionIndex::get().selectionsOf(object);
    if (selections.empty()) return;
    for (const StrongRef<LogicalSelection>& selection : selections) selection->retire();
  }
}

// ---- path, order and parent ----

const ObjectPath& LogicalSelection::logicalPath() const {
  static const auto& emptyPath = *new ObjectPath;
  // An invalid selection shows an empty path, so code that must still identify it reads
  // m_logicalPath instead.
  return _isValid() ? m_logicalPath : emptyPath;
}

// Compares the stored paths, so that an invalid selection keeps its place in the registry.
int LogicalSelection::onCompare(const StrongRef<Selection>& other) const {
  const auto* const that = interfaceOf<LogicalSelection>(other.target());
  if (!QV_CHECK(that, "false")) return 0;
  if (m_logicalPath < that->m_logicalPath) return -1;
  return m_logicalPath == that->m_logicalPath ? 0 : 1;
}

bool LogicalSelection::compareWithoutCLientTypeAndQualifier(const StrongRef<Selection>& other) const {
  const auto* const that = interfaceOf<LogicalSelection>(other.target());
  // A retired selection has lost its path and matches only itself. A selection of another class
  // gives null here and so never matches.
  if (!that || isRetired()) return that == this;
  return m_logicalPath.compareOnlyStack(that->m_logicalPath);
}

StrongRef<Selection> LogicalSelection::onPop() {
  // An invalid selection can still be popped as long as its parent path is intact, for example
  // when only its unqualified leaf was invalidated.
  if (!_isValid() && !m_bParentPathValid) return nullptr;
  return makeParent(m_logicalPath, [](const ObjectPath& path) { return make(path); });
}

StrongRef<LogicalSelection> LogicalSelection::makeParent(ObjectPath path, const Maker& maker) {
  // The parent of a qualified part is the whole leaf object. So a qualified A/B/C tries A/B/C
  // without the qualifier, then A/B, then A, while an unqualified one starts with A/B.
  if (path.isQualifiedAndPoppable()) {
    path.leafClientType(0);
    path.leafQualifier(0);
  } else {
    path.pop();
  }
  for (; !path.empty(); path.pop())
    if (StrongRef<LogicalSelection> parent = maker(path)) return parent;
  return nullptr;
}

// ---- validity ----

void LogicalSelection::invalidate() {
  if (!_isValid()) return;
  const StrongRef<LogicalSelection> self(this);
  // The session is told while the selection is still valid and logicalPath() still returns the
  // path. If it throws, the invalidation goes on.
  if (m_pSelectionSession) catchAndAlert([this] { m_pSelectionSession->preInvalidate(); });
  clearAlternateSelections();
  markValid(false);
}

// Sets the flag first, so that no handler of the event can revalidate the selection.
void LogicalSelection::invalidateIrrevocably(bool dontAllowRevalidate) {
  // The ban is only ever set here: a later call with false doesn't lift it.
  if (dontAllowRevalidate) m_bDontAllowRevalidate = true;
  const Irrevocable scope;
  catchAndAlert([this] { invalidate(); });
}

void LogicalSelection::invalidate(Object* object, bool dontAllowRevalidate) {
  if (ParallelComputingOpScopedLock::isOn()) return;
  for (const StrongRef<LogicalSelection>& selection : SelectionIndex::get().selectionsOf(object)) {
    // Group selections are left alone, although the index finds them too.
    if (interfaceOf<GroupSelection>(selection.target())) continue;
    const ObjectPath& path = selection->m_logicalPath;
    // For the path A/B, invalidating B leaves the parent A usable, but invalidating A does not. If
    // B is qualified, its parent is B itself, so invalidating B spoils that as well.
    if (path.isQualified() || path.leaf() != object) selection->m_bParentPathValid = false;
    selection->invalidateIrrevocably(dontAllowRevalidate);
  }
}

void LogicalSelection::invalidate(Object* leaf, unsigned int clientType, std::uint64_t qualifier,
                                  bool dontAllowRevalidate) {
  if (ParallelComputingOpScopedLock::isOn()) return;
  for (const StrongRef<LogicalSelection>& selection : SelectionIndex::get().selectionsOf(leaf)) {
    // This path is empty for an invalid selection, so one that is already invalid isn't matched by
    // its leaf. The parent flag stays untouched.
    const ObjectPath& path = selection->logicalPath();
    if (path.leaf() == leaf && path.leafClientType() == clientType && path.leafQualifier() == qualifier)
      selection->invalidateIrrevocably(dontAllowRevalidate);
  }
}

bool LogicalSelection::namesDeletedEntity() const {
  return std::ranges::any_of(m_links, [](const SelectionLink& link) {
    // An entity without a segment counts as deleted. The links also cover the further entity,
    // which is not on the path.
    return link.entity && (link.entity->isScheduledForDeletion() || !link.entity->segment());
  });
}

bool LogicalSelection::namesEntityIn(const void* container) const {
  return std::ranges::any_of(m_links, [container](const SelectionLink& link) {
    return link.entity && SegmentImpl::isOrLiesIn(link.entity->segment(), container);
  });
}

bool LogicalSelection::keepDocuments(OwnedDocuments& kept) const {
  // Stops at the first document that can't be kept; those added before it stay in the set. A
  // selection without documents passes.
  return std::ranges::all_of(m_documents, [&](const auto& document) { return kept.add(document); });
}

void LogicalSelection::revalidate() {
  if (_isValid() || !QV_CHECK(!m_bDontAllowRevalidate) || namesDeletedEntity()) return;
  const StrongRef<LogicalSelection> self(this);
  // Valid first, so that the session sees the path again when it is called.
  markValid(true);
  if (m_pSelectionSession) m_pSelectionSession->postRevalidate();
}

void LogicalSelection::revalidateOnLeafBecomeValid() {
  // Tests the ban silently, whereas revalidate() raises an alert for it.
  if (_isValid() || m_bDontAllowRevalidate || namesDeletedEntity()) return;
  m_bParentPathValid = true;
  revalidate();
}

void LogicalSelection::revalidateAll() {
  if (ParallelComputingOpScopedLock::isOn()) return;
  OwnedDocuments kept;  // until the end, no worker can take the documents of the selections
  std::vector<StrongRef<Selection>> all;
  SelectionRegistry::get().collect(all, kept);
  // Exceptions are caught for each selection, so one failing handler doesn't keep the others
  // invalid.
  for (const StrongRef<Selection>& selection : all)
    if (auto* const logical = interfaceOf<LogicalSelection>(selection.target()))
      catchAndAlert([logical] { logical->LogicalSelection::revalidateOnLeafBecomeValid(); });
}

// ---- hits ----

LogicalSelection::Hit& LogicalSelection::hit(EHitInfoType type) const {
  // Both slots are made at the first access, even from a const method. They are indexed by the
  // type, and at() throws for an index above 1.
  if (!m_pHits) m_pHits = std::make_unique<std::array<Hit, 2>>();
  return m_pHits->at(type);
}

void LogicalSelection::hitInfo(const TqGePoint3d& localPoint, const TqGeMatrix3d& localToWorld, EHitInfoType type) {
  hit(type) = {localPoint, localToWorld, /*isSet*/ true, /*isNominal*/ false};
}

void LogicalSelection::nominalHitInfo(const TqGePoint3d& localPoint, const TqGeMatrix3d& localToWorld,
                                      EHitInfoType type) {
  hit(type) = {localPoint, localToWorld, /*isSet*/ true, /*isNominal*/ true};
}

bool LogicalSelection::findNominalHit(Hit& found) const {
  // An invalid selection has an empty path and thus no source, so the search fails with an alert.
  const ILogicalSelectionSource* const source = findLogicalSelectionSource(logicalPath());
  if (!QV_CHECK(source, "pSelectionSource")) return false;
  TqGeMatrix3d world;
  ILogicalSelectionTransform::getTransform(logicalPath(), world);
  return QV_CHECK(source->provideNominalHitInfo(this, world, found.localPoint, found.localToWorld), "bFound");
}

void LogicalSelection::populateNominalHitInfoIfNeeded(EHitInfoType type) const {
  if (hasHitInfo(type)) return;
  // Filled in a local copy, so a failed search leaves the slot unset and the next call tries
  // again.
  Hit nominal{{}, {}, /*isSet*/ true, /*isNominal*/ true};
  if (findNominalHit(nominal)) hit(type) = nominal;
}

void LogicalSelection::makeHitInfoNominal(EHitInfoType type) {
  // Without this, the next call would see a hit and return early. If no nominal hit is found, the
  // slot stays unset.
  hit(type).isSet = false;
  populateNominalHitInfoIfNeeded(type);
}

TqGePoint3d LogicalSelection::nominalLocalHitPoint() const {
  Hit nominal;
  // The result is not stored, and a failure is ignored: the caller then gets the point as it
  // stands in the local hit.
  findNominalHit(nominal);
  return nominal.localPoint;
}

const TqGePoint3d& LogicalSelection::localHitPoint(EHitInfoType type) const {
  // The returned reference points into the slot, so a later change of the hit shows through it.
  populateNominalHitInfoIfNeeded(type);
  return hit(type).localPoint;
}

const TqGeMatrix3d& LogicalSelection::localToWorldTransform(EHitInfoType type) const {
  populateNominalHitInfoIfNeeded(type);
  return hit(type).localToWorld;
}

void LogicalSelection::acceptHitInfo(const StrongRef<LogicalSelection>& other, EHitInfoType type) {
  // Overwriting a picked hit is reported, but the copy below still takes place.
  QV_CHECK(!hasHitInfo(type) || isHitInfoNominal(type), "!hasHitInfo(hitInfoType) || isHitInfoNominal(hitInfoType)");
  if (!QV_CHECK(other && other->hasHitInfo(type), "rOther->hasHitInfo(hitInfoType)")) return;
  // The copy counts as picked, even if the other selection's hit was nominal.
  hitInfo(other->hit(type).localPoint, other->hit(type).localToWorld, type);
}

void LogicalSelection::promoteLatestHitInfoToSelection() {
  // The nominal flag is copied as well. Without a latest hit, the selection's own hit is kept.
  if (hasHitInfo(eLatest)) hit(eSelection) = hit(eLatest);
}

std::wstring LogicalSelection::hitInfoString(bool world, EHitInfoType type) const {
  const std::wstring text =
      formatText(L"%1% HitInfo, HasHitInfo: %2%, NominalHitInfo: %3% ", type == eSelection ? L"Selection" : L"Latest",
                 hasHitInfo(type), isHitInfoNominal(type));
  // Returning here keeps localHitPoint from filling in a nominal hit, so asking for the text
  // changes nothing.
  if (!hasHitInfo(type)) return text;
  const TqGePoint3d& point = localHitPoint(type);
  const TqGeMatrix3d& localToWorld = hit(type).localToWorld;
  if (world)
    return text +
           formatText(L", WorldHitPoint %1%", Utility::debugString(Utility::transformToWorld(point, localToWorld)));
  return text + formatText(L", LocalHitPoint %1%", Utility::debugString(point)) +
         formatText(L", LocalToWorldTransform %1%", Utility::debugString(localToWorld));
}

std::wstring LogicalSelection::hitInfosString(bool world) const {
  return hitInfoString(world, eSelection) + hitInfoString(world, eLatest);
}

// ---- the selected thing ----

std::wstring LogicalSelection::onTypeName() const {
  return StringTable::getLocalizedString("QvDataModel", "UnknownSelectionId", "Unknown Selection");
}

std::wstring LogicalSelection::onUserNamePlural() const {
  return StringTable::getLocalizedString("QvDataModel", "UnknownSelectionsId", "Unknown Selections");
}

std::unique_ptr<const Measurable> LogicalSelection::measurable() const {
  // The caller owns the result, so the hook must return null or an object that nobody else
  // deletes.
  return std::unique_ptr<const Measurable>(onMakeMeasurable());
}
}
