#pragma once
// Copy and paste of entities.
//
// A copy writes the given entities, and all entities that they own in the same segments, into one CloningStream for
// each segment. A paste first makes the clones of all streams, then reads their members, and then runs the hooks of
// their classes. CloneRefMetaPersister.h tells where the references of clones lead.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/Refs/PassiveRef.h"

#include <map>
#include <memory>
#include <set>
#include <vector>

namespace Qv {
class CloningContext;
class CloningStream;

// Each thread has its own manager, for documents that the thread owns. Call clear(), then setCutOff() and
// replaceReference() as needed, then copy(), and then paste() as often as you like.
// An undo forgets the copy. So does the end of an asset from which the entities were copied. If users may undo between
// a copy and its paste, paste each copy into a document of your own at once, and copy from there before each paste.
class CloneManager : public AssetEventSite {
public:
  using SegmentMap = std::map<Segment*, Segment*>;  // maps each source segment to its target
  // Maps each entity to the entity that replaces it.
  using EntityMap = std::map<PassiveRef<Entity>, StrongRef<Entity>>;

  static CloneManager* get();
  // Deletes the managers of all threads except the UI thread. None of them may be in use.
  static void clearTempCloneManagers();
  static void clearOfThread();  // clears the calling thread's manager, if it has one
  // Uses up the id that the next new entity of the segment would have got, and returns it.
  static uint64 incrementHighestTargetEntityId(Segment* target);
  // Makes the calling thread's manager forget an asset that closes. This also works for assets that fire no events.
  static void forgetAsset(const Asset* asset);

  // A cut-off entity is cloned without its members, and the entities that it owns are not copied through it.
  void setCutOff(const PassiveRef<Entity>& entity);
  bool isCutOff(const StrongRef<Entity>& entity) const;
  const std::vector<PassiveRef<Entity>>& cutOffs() const { return m_cutOffs; }

  // Clones refer to the replacement instead of the entity, and the entity isn't copied. The replacement may be null or
  // the entity itself. With a context, a related entity is replaced, too: if the context relates exactly one entity to
  // `entity`, it is replaced by the entity that is related to `replacement`.
  void replaceReference(const PassiveRef<Entity>& entity, const StrongRef<Entity>& replacement,
                        CloningContext* context = nullptr);
  bool replacingEntity(const PassiveRef<Entity>& entity, StrongRef<Entity>& replacement) const;
  const EntityMap& replacedReferencesMap() const { return m_replacedReferencesMap; }

  // Makes a new copy, which replaces the previous one. Later changes to the entities, and their deletion, don't affect
  // the copy. False when the copy could not be written. Then there is no copy at all, and the log tells the reason.
  bool copy(const std::vector<PassiveRef<Entity>>& entities, CloningContext& context);
  // Clones the copied entities of each source segment into its target, and adds the clones to `clones`. Call it inside
  // a transaction. A clone without another owner is destroyed with that map. No event announces the clones, so the
  // caller has to inform its views.
  // After a failure the map is unchanged and the log tells the reason. Abort the transaction then. Hooks can't copy or
  // paste, nor close the target's asset or document.
  // A clone keeps its strong references into other assets. So make the target's asset reference these assets at once,
  // unless the class does so in onPostClonePaste. Otherwise a save fails, and a close reports a leak.
  // If the target lies in another document than the source, references to closed documents, such as a missing part,
  // become null without a warning. Load their targets before the copy, or refuse it.
  bool paste(const SegmentMap& segments, EntityMap& clones, CloningContext& context);
  // Forgets the copy, the cut-offs and the replacements. Also resets cloneAsMetaType of the entities that were passed
  // to copy(). If you have set it for entities that these own, reset it there yourself. Otherwise all their later
  // clones get that class.
  void clear();

  // For hooks during a paste. Null at other times, and for entities that are not part of the paste.
  StrongRef<Entity> clonedEntity(const PassiveRef<Entity>& original) const;
  PassiveRef<Entity> originalEntity(const PassiveRef<Entity>& clone) const;

  // Null when no entity of the segment is copied.
  CloningStream* cloningStreamForSourceSegment(const Segment* segment) const;
  const std::vector<PassiveRef<Entity>>& entitiesToBeCloned() const { return m_entitiesToBeCloned; }
  // The segments of the last paste, including the related segments.
  const SegmentMap& segmentMap() const { return m_segmentMap; }

  // The application can keep here how it wants to link documents to which pasted references lead. The library doesn't
  // use it.
  LinkMgmtType::ELinkType documentLinkType() const { return m_documentLinkType; }
  void documentLinkType(LinkMgmtType::ELinkType type) { m_documentLinkType = type; }
  LinkMgmtType::EPathType documentPathType() const { return m_documentPathType; }
  void documentPathType(LinkMgmtType::EPathType type) { m_documentPathType = type; }

private:
  // The pointers are shared with a running copy or paste, because its hooks may clear the manager.
  using Streams = std::vector<std::shared_ptr<CloningStream>>;
  class Running;

  void assetClosing(AssetEvent* event) override;
  void assetDeleting(AssetEvent* event) override;
  void letGoOf(const Asset* asset);
  void letGoOfClosed();
  void forgetCopy();
  void clearIfCopied();
  void makeStreams(const std::vector<PassiveRef<Entity>>& entities, CloningContext& context);
  void mapRelatedSegments(const CloningContext& context);
  bool _paste(const SegmentMap& segments, CloningContext& context, EntityMap& clones, Status& status);

  std::vector<PassiveRef<Entity>> m_entitiesToBeCloned;
  std::vector<PassiveRef<Entity>> m_clonedAsOthers;  // the copied entities whose clones get another class
  std::vector<PassiveRef<Entity>> m_cutOffs;
  std::set<PassiveRef<Entity>> m_cutOffSet;  // the same entities as in m_cutOffs, for a quick search
  EntityMap m_replacedReferencesMap;
  LinkMgmtType::ELinkType m_documentLinkType = LinkMgmtType::ELinkType::eRequired;
  LinkMgmtType::EPathType m_documentPathType = LinkMgmtType::EPathType::eAbsolute;
  SegmentMap m_segmentMap;
  Streams m_cloningStreams;  // in the order of the segment types
  std::map<const Segment*, CloningStream*> m_segmentToCloningStreamMap;
  bool m_bRunning = false;
};
}
