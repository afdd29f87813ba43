#pragma once
// Copy and paste of entities.
//
// A copy writes the given entities, and all that they own in their segments, into one CloningStream per segment. A
// paste first makes the clones of all streams, then reads their members, and then runs the hooks of their classes. What
// becomes of their references is told in CloneRefMetaPersister.h.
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

// Each thread has a manager of its own, which copies from and pastes into documents that the thread owns. The order of
// calls is: clear, setCutOff and replaceReference as needed, copy, then paste as often as wanted. An undo forgets the
// copy, and so does the end of an asset that it was taken from. If users may undo between a copy and its paste, the
// application pastes each copy into a document of its own at once, and copies from there before each paste.
class CloneManager : public AssetEventSite {
public:
  using SegmentMap = std::map<Segment*, Segment*>;                    // from the source to the target
  using EntityMap = std::map<PassiveRef<Entity>, StrongRef<Entity>>;  // from an entity to what takes its place

  static CloneManager* get();
  // Deletes the managers of all threads but the UI thread. None of them may be in use.
  static void clearTempCloneManagers();
  static void clearOfThread();  // clears the calling thread's manager, if it has one
  // Takes the id that the next entity of the segment would have got.
  static uint64 incrementHighestTargetEntityId(Segment* target);
  // Makes the calling thread's manager let go of an asset that closes, also of one that announces nothing.
  static void forgetAsset(const Asset* asset);

  // A cut-off entity is cloned without its members, and nothing is copied through it.
  void setCutOff(const PassiveRef<Entity>& entity);
  bool isCutOff(const StrongRef<Entity>& entity) const;
  const std::vector<PassiveRef<Entity>>& cutOffs() const { return m_cutOffs; }

  // A replaced entity isn't copied. Clones refer to the replacement in its place, which may be null or the entity
  // itself. With a context, the one entity that the context relates to `entity` is replaced too, by the one that it
  // relates to `replacement`.
  void replaceReference(const PassiveRef<Entity>& entity, const StrongRef<Entity>& replacement,
                        CloningContext* context = nullptr);
  bool replacingEntity(const PassiveRef<Entity>& entity, StrongRef<Entity>& replacement) const;
  const EntityMap& replacedReferencesMap() const { return m_replacedReferencesMap; }

  // Takes the place of the copy before. Later changes to the entities, and their deletion, leave the copy as it is.
  // False: it could not be written, the reason is in the log, and there is no copy any more.
  bool copy(const std::vector<PassiveRef<Entity>>& entities, CloningContext& context);
  // Clones the copy of each source segment in its target, inside the caller's transaction, and enters the clones into
  // `clones`. Clones that nothing else owns die with that map. No event announces them, so the caller tells its views.
  // After a failure the map is unchanged, the reason is in the log, and the caller aborts the transaction. Hooks can
  // neither copy nor paste, nor close what is pasted into.
  // A clone keeps its strong references into other assets. So the caller makes the asset pasted into reference those
  // assets at once, unless the class does that in onPostClonePaste. Otherwise a save fails, and a close reports a leak.
  // In another document than the one copied from, references to what isn't open, such as a missing part, become null
  // without a word: load their targets before the copy, or refuse it.
  bool paste(const SegmentMap& segments, EntityMap& clones, CloningContext& context);
  // Forgets the copy, the cut-offs and the replacements, and resets cloneAsMetaType of the entities that copy was
  // given. An application that sets it for entities that these own must reset it there itself: otherwise all their
  // later clones get that class.
  void clear();

  // For the hooks of the paste under way; null at other times, and for entities that have no part in it.
  StrongRef<Entity> clonedEntity(const PassiveRef<Entity>& original) const;
  PassiveRef<Entity> originalEntity(const PassiveRef<Entity>& clone) const;

  CloningStream* cloningStreamForSourceSegment(const Segment* segment) const;  // null: nothing of it is copied
  const std::vector<PassiveRef<Entity>>& entitiesToBeCloned() const { return m_entitiesToBeCloned; }
  const SegmentMap& segmentMap() const { return m_segmentMap; }  // of the last paste, with the related segments

  // Kept for the application: how it is to link documents that pasted references lead into.
  LinkMgmtType::ELinkType documentLinkType() const { return m_documentLinkType; }
  void documentLinkType(LinkMgmtType::ELinkType type) { m_documentLinkType = type; }
  LinkMgmtType::EPathType documentPathType() const { return m_documentPathType; }
  void documentPathType(LinkMgmtType::EPathType type) { m_documentPathType = type; }

private:
  // A copy or paste under way shares the streams, since its hooks may clear the manager.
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
  std::vector<PassiveRef<Entity>> m_clonedAsOthers;  // those of them whose clones get another class
  std::vector<PassiveRef<Entity>> m_cutOffs;
  std::set<PassiveRef<Entity>> m_cutOffSet;  // the same, for looking up
  EntityMap m_replacedReferencesMap;
  LinkMgmtType::ELinkType m_documentLinkType = LinkMgmtType::ELinkType::eRequired;
  LinkMgmtType::EPathType m_documentPathType = LinkMgmtType::EPathType::eAbsolute;
  SegmentMap m_segmentMap;
  Streams m_cloningStreams;  // in the order of their segments' types
  std::map<const Segment*, CloningStream*> m_segmentToCloningStreamMap;
  bool m_bRunning = false;
};
}
