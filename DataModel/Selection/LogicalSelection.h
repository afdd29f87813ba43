#pragma once
// The selection of an object path.
//
// A path holds addresses and keeps nothing alive, so a selection follows the end of each entity on it, whether that
// comes by a deletion, an undo, an abort or a close:
//  1. Before the entity's pre-deletion event its selections are invalidated, and the application's sites hear of it.
//  2. The selections with the entity as their leaf observe it. They are now retired: they leave the registry, and their
//     paths are emptied.
//  3. Just before it is freed all others are retired, so that a new entity at the same address revives none of them.
// An undo makes new objects. The library never revalidates by itself: the application selects anew.
#include "DataModel/Selection/Selection.h"
#include "DataModel/entity/IEntityObserver.h"
#include "Platform/Graph/Geometry.h"
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/ObjectPath.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class ILogicalSelectionSource;
class IPhysicalMaterialProvider;
class IVisualMaterialProvider;
class Measurable;
class OwnedDocuments;
class Ownership;
struct SelectionLink;
class SelectionSessionBase;
class SnapPoint;

class LogicalSelection : public Selection, public INonTxdEntityObserver, public Jf::imp::IJoinface {
public:
  // A selection remembers the hit by which it was selected, and the latest one.
  enum EHitInfoType : std::uint32_t { eSelection = 0, eLatest = 1 };
  using Creator = std::function<StrongRef<LogicalSelection>(ILogicalSelectionSource*, const ObjectPath&, Object*)>;

  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  // Returns the interned selection that the path's source makes, or that the creator makes in its place. Null when the
  // path has no source, when the source makes none, and when the path names an entity that was deleted, though somebody
  // still holds it.
  static StrongRef<LogicalSelection> make(const ObjectPath& path);
  static StrongRef<LogicalSelection> make(const ObjectPath& path, const Creator& creator, Object* context);

  const ObjectPath& logicalPath() const;  // empty while the selection is invalid
  const ObjectPath& possiblyInvalidLogicalPath() const { return m_logicalPath; }  // empty once it is retired
  bool isPopCacheable() const override { return true; }
  bool isPopUseCache() const override { return true; }

  // Validity. While a parallel computation is on, the static functions do nothing. What a handler throws becomes an
  // alert.
  void invalidate();
  // Invalidates all selections that name the object anywhere on their path. Of a group, the members that name the
  // object are invalidated.
  static void invalidate(Object* object, bool dontAllowRevalidate);
  // The selections with exactly this leaf.
  static void invalidate(Object* leaf, unsigned int clientType, std::uint64_t qualifier, bool dontAllowRevalidate);
  // Makes the selection valid again, when its objects have stayed alive. Nothing happens while an entity of the path is
  // deleted and somebody still holds it.
  void revalidate();
  virtual void revalidateOnLeafBecomeValid();
  // Revalidates all selections, except those that name an entity of another thread. Until the end of the call, no
  // thread can take a document that the others name.
  static void revalidateAll();
  // Retires all selections that hold the object's address, also during a parallel computation. Entities call this
  // before they are freed, and so should the application's own objects that lie on paths.
  static void retireAll(const Object* object);

  // Hits. When a hit was never set, its point and its transform are nominal ones, which the source provides.
  void hitInfo(const TqGePoint3d& localPoint, const TqGeMatrix3d& localToWorld, EHitInfoType type);
  void nominalHitInfo(const TqGePoint3d& localPoint, const TqGeMatrix3d& localToWorld, EHitInfoType type);
  bool hasHitInfo(EHitInfoType type) const { return m_pHits && hit(type).isSet; }
  bool isHitInfoNominal(EHitInfoType type) const { return m_pHits && hit(type).isNominal; }
  virtual const TqGePoint3d& localHitPoint(EHitInfoType type) const;
  const TqGeMatrix3d& localToWorldTransform(EHitInfoType type) const;
  void populateNominalHitInfoIfNeeded(EHitInfoType type) const;
  void makeHitInfoNominal(EHitInfoType type);
  TqGePoint3d nominalLocalHitPoint() const;  // stores nothing
  // Takes over the other selection's hit of that type. This selection must have no such hit, or only a nominal one.
  void acceptHitInfo(const StrongRef<LogicalSelection>& other, EHitInfoType type);
  void promoteLatestHitInfoToSelection();
  std::wstring hitInfoString(bool world, EHitInfoType type) const;
  std::wstring hitInfosString(bool world) const;

  // Information about the selected object, from the application's subclasses. When a function returns false, the output
  // stays as it was.
  std::wstring typeName() const { return onTypeName(); }
  std::wstring userName() const { return onUserName(); }
  std::wstring userNamePlural() const { return onUserNamePlural(); }
  virtual void getResilientSelections(std::vector<StrongRef<Selection>>& /*selections*/) {}
  virtual IPhysicalMaterialProvider* physicalMaterialProvider() { return nullptr; }
  virtual IVisualMaterialProvider* visualMaterialProvider() { return nullptr; }
  virtual bool isSnappable() const { return true; }
  std::unique_ptr<const Measurable> measurable() const;  // null when the selection cannot be measured
  bool calculateBounds(BBox& bounds) const { return onCalculateBounds(bounds); }
  bool providesPoint(TqGePoint3d& point) const { return onProvidesPoint(point); }
  bool providesPlane(TqGePlane& plane) const { return onProvidesPlane(plane); }
  bool providesLine(TqGeLine3d& line) const { return onProvidesLine(line); }
  bool providesNormal(TqGeVector3d& normal) const { return onProvidesNormal(normal); }
  bool providesSnapPoints(std::vector<SnapPoint>& points) const { return onProvidesSnapPoints(points); }
  bool providesTransformForTriad(TqGeMatrix3d& transform) const { return onProvidesTransformForTriad(transform); }

  // The selection owns its session. Setting another one hands the former back to the caller.
  SelectionSessionBase* selectionSession() const { return m_pSelectionSession; }
  void selectionSession(SelectionSessionBase* session) { m_pSelectionSession = session; }
  bool reorientTriad() const { return m_bReorientTriad; }
  void setReorientTriad(bool reorient) { m_bReorientTriad = reorient; }

protected:
  // With a further entity, the selection also ends when that ends. This is for subclasses that point to an entity
  // outside the path.
  explicit LogicalSelection(const ObjectPath& path, Entity* furtherEntity = nullptr);
  ~LogicalSelection() override;
  void onPreDelete() override;  // also runs when the selection is retired
  const UniqueString* onSelectionType() const override { return interfaceId(); }
  int onCompare(const StrongRef<Selection>& other) const override;
  StrongRef<Selection> onPop() override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;
  bool compareWithoutCLientTypeAndQualifier(const StrongRef<Selection>& other) const;

  virtual std::wstring onUserName() const { return onTypeName(); }
  virtual std::wstring onTypeName() const;
  virtual std::wstring onUserNamePlural() const;
  virtual Measurable* onMakeMeasurable() const { return nullptr; }  // a new object, which the caller owns
  virtual bool onCalculateBounds(BBox&) const { return false; }
  virtual bool onProvidesPoint(TqGePoint3d&) const { return false; }
  virtual bool onProvidesPlane(TqGePlane&) const { return false; }
  virtual bool onProvidesLine(TqGeLine3d&) const { return false; }
  virtual bool onProvidesNormal(TqGeVector3d&) const { return false; }
  virtual bool onProvidesSnapPoints(std::vector<SnapPoint>&) const { return false; }
  virtual bool onProvidesTransformForTriad(TqGeMatrix3d&) const { return false; }

private:
  friend class SelectionChangeEvent;
  friend class SelectionPopCache;
  friend class SelectionRegistry;
  struct Hit {
    TqGePoint3d localPoint;
    TqGeMatrix3d localToWorld;
    bool isSet = false;
    bool isNominal = false;
  };
  using Maker = std::function<StrongRef<LogicalSelection>(const ObjectPath&)>;

  const char* factoryId() const override;
  void preDelete();
  void destroy() final;
  static ILogicalSelectionSource* findLogicalSelectionSource(const ObjectPath& path);
  static StrongRef<LogicalSelection> makeParent(ObjectPath path, const Maker& maker);
  void watch(Object* object);
  void stopWatching();
  bool namesDeletedEntity() const;
  bool namesEntityIn(const void* container) const;  // a segment, an asset or a document
  // Adds the documents that the selection names; false when another thread has one.
  bool keepDocuments(OwnedDocuments& kept) const;
  void invalidateIrrevocably(bool dontAllowRevalidate);
  void retire();
  Hit& hit(EHitInfoType type) const;
  bool findNominalHit(Hit& found) const;

  ObjectPath m_logicalPath;
  // The selection's entries in the SelectionIndex, one for each object that it names.
  std::vector<SelectionLink> m_links;
  // The documents of the selected entities. A worker that owns one of them may end its entities at any moment.
  std::vector<std::shared_ptr<Ownership>> m_documents;
  mutable std::unique_ptr<std::array<Hit, 2>> m_pHits;  // made at their first use
  SelectionSessionBase* m_pSelectionSession = nullptr;
  bool m_bParentPathValid = true;
  bool m_bDontAllowRevalidate = false;
  bool m_bObservingLeaf = false;
  bool m_bReorientTriad = false;
};
}
