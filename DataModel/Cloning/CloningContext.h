#pragma once
// The options and the bookkeeping of one copy and its pastes.
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Objects/Object.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace Qv {
// The caller hands the same context to CloneManager::copy and to each paste of that copy. An application derives from
// it to name entities that have to be cloned together.
class CloningContext {
public:
  using RelatedEntities = std::map<Segment*, std::vector<PassiveRef<Entity>>>;

  virtual ~CloningContext();
  // Adds, by their segments, the entities that are cloned whenever `entity` is. The answer is for the application.
  virtual bool relatedEntitiesToClone(const PassiveRef<Entity>& entity, RelatedEntities& related);
  // Called at the end of each paste, also of a failed one. Overrides call the base, which keeps the two maps of ids.
  virtual void prepareForNextPaste();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  // Clones of roots become roots of the same name. This has to be asked for before the copy. Where the target has a
  // root of that name, it stays, with an alert, and the caller names the clone.
  void keepAsRootEntity() { m_bKeepAsRootEntity = true; }
  bool isKeepAsRootEntity() const { return m_bKeepAsRootEntity; }

  // The persistent id for the clone of what has `pid`: always the same one for as long as the context lives.
  std::wstring allocNewPid(const std::wstring& pid);
  // Without a context each call answers another id.
  static std::wstring allocNewPid(CloningContext* context, const std::wstring& pid);
  bool isPidLogged(const std::wstring& pid) const { return m_pidMap.contains(pid); }

  void addComponentId(const std::wstring& oldId, const std::wstring& newId) { m_componentIdMap[oldId] = newId; }
  const std::map<std::wstring, std::wstring>& oldToNewComponentIdMap() const { return m_componentIdMap; }

  // The next paste maps these segments by itself, each to the one of its type in the asset pasted into.
  void addRelatedSegmentCloned(Segment* segment) { m_relatedSegmentsCloned.insert(segment); }
  const std::set<Segment*>& relatedSegmentsCloned() const { return m_relatedSegmentsCloned; }

  bool processingFinalCallbacks() const { return m_bProcessingFinalCallbacks; }
  void processingFinalCallbacks(bool processing) { m_bProcessingFinalCallbacks = processing; }

private:
  bool m_bKeepAsRootEntity = false;
  std::map<std::wstring, std::wstring> m_pidMap;
  std::map<std::wstring, std::wstring> m_componentIdMap;
  std::set<Segment*> m_relatedSegmentsCloned;
  bool m_bProcessingFinalCallbacks = false;
};
}
