#pragma once
// The options and records of one copy and its pastes.
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Objects/Object.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace Qv {
// Pass the same context to CloneManager::copy and to each paste of that copy. An application can derive from this class
// to name further entities that have to be cloned.
class CloningContext {
public:
  using RelatedEntities = std::map<Segment*, std::vector<PassiveRef<Entity>>>;

  virtual ~CloningContext();
  // Adds the entities that have to be cloned together with `entity`, sorted by segment. The library ignores the result.
  virtual bool relatedEntitiesToClone(const PassiveRef<Entity>& entity, RelatedEntities& related);
  // Called at the end of each paste, even a failed one. An override must call this base function, which keeps the two
  // maps of ids.
  virtual void prepareForNextPaste();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  // Makes the clones of roots roots of the same name. Call it before the copy. If the target has a root of that name,
  // that root stays, there is an alert, and the caller has to give the clone a name.
  void keepAsRootEntity() { m_bKeepAsRootEntity = true; }
  bool isKeepAsRootEntity() const { return m_bKeepAsRootEntity; }

  // A new persistent id for the clone of the object with the id `pid`. The same context always gives the same result.
  std::wstring allocNewPid(const std::wstring& pid);
  // Without a context, each call gives a new id.
  static std::wstring allocNewPid(CloningContext* context, const std::wstring& pid);
  bool isPidLogged(const std::wstring& pid) const { return m_pidMap.contains(pid); }

  void addComponentId(const std::wstring& oldId, const std::wstring& newId) { m_componentIdMap[oldId] = newId; }
  const std::map<std::wstring, std::wstring>& oldToNewComponentIdMap() const { return m_componentIdMap; }

  // The next paste includes these segments by itself. The target is the segment of the same type in the asset pasted
  // into.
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
