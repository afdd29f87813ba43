#pragma once
// The state of a walk: its position, the visited nodes, its purpose, and which references it follows.
#include "DataModel/Visitor/IVisitable.h"

#include <cstdint>
#include <memory>
#include <tbb/blocked_range.h>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
class Entity;
class ITempStream;
class Member;
class Segment;
struct RefPlaces;

// Only the thread of its visitor uses a context. Nodes and meta types get a constant context. So the members that they
// change during a walk are mutable.
class VisitorContext {
public:
  VisitorContext();
  // Takes over the settings of the other context, but has its own position.
  VisitorContext(VisitorContext& other, tbb::split);
  ~VisitorContext();
  VisitorContext(const VisitorContext&) = delete;
  VisitorContext& operator=(const VisitorContext&) = delete;

  // Position. The path holds the ancestors of the current target, outermost first.
  IVisitable* currentTarget() const { return m_pCurrentTarget; }
  const std::vector<IVisitable*>& currentPath() const { return m_currentPath; }
  const std::vector<int>& currentIndexes() const { return m_currentIndexes; }  // member sets have no index
  IVisitable* lastVisited(unsigned int mask) const;                            // the innermost ancestor of these kinds
  Entity* currentEntity() const;   // the entity at which or inside which the visit is
  Member* currentMember() const;   // the member at which or inside which the visit is
  Member* setOrMapMember() const;  // the member with the outermost set or map around the visit, or null
  bool onReturnPass() const { return m_bOnReturnPass; }
  bool hasVisited(IVisitable* node) const { return m_visitedSet.count(node) != 0; }

  // The addresses of the data of the members being visited.
  void pushRealAddress(IVisitable* member, void* data) const { m_realAddressStack.emplace_back(member, data); }
  void popRealAddress(IVisitable* member) const;
  void* realAddress(IVisitable* member) const;
  // The address of the data of the member at which the visit is. Null while the address isn't known yet.
  void* currentAddress(const IVisitable* member) const {
    const bool known =
        member == m_pCurrentTarget && !m_realAddressStack.empty() && m_realAddressStack.back().first == member;
    return known ? m_realAddressStack.back().second : nullptr;
  }

  // Parallel walks.
  void initializeAt(int index);
  void join(const VisitorContext& other);
  bool wasCreatedBySplit() const { return m_bWasCreatedBySplit; }

  // Tells which references the walk follows.
  bool followStrongRefs() const { return m_settings.followStrongRefs; }
  void followStrongRefs(bool follow) { m_settings.followStrongRefs = follow; }
  bool followPassiveRefs() const { return m_settings.followPassiveRefs; }
  void followPassiveRefs(bool follow) { m_settings.followPassiveRefs = follow; }
  Segment* segment() const { return m_settings.segment; }
  void segment(Segment* segment) { m_settings.segment = segment; }
  // Whether this is the walk that reads the stored records of a segment with classes of older versions. No other walk
  // sees older member sets.
  bool isMigrating() const { return m_settings.isMigrating; }
  void isMigrating(bool is) { m_settings.isMigrating = is; }

  // The purpose of the walk.
  bool isUndoRedoOrAbort() const { return m_settings.isUndoRedoOrAbort; }
  void isUndoRedoOrAbort(bool is) { m_settings.isUndoRedoOrAbort = is; }
  bool isCloning() const { return m_settings.isCloning; }
  void isCloning(bool is) { m_settings.isCloning = is; }
  bool isCopyingAsset() const { return m_settings.isCopyingAssetToDisk || m_settings.isCopyingAssetToDocument; }
  bool isCopyingAssetToDisk() const { return m_settings.isCopyingAssetToDisk; }
  void isCopyingAssetToDisk(bool is) { m_settings.isCopyingAssetToDisk = is; }
  bool isCopyingAssetToDocument() const { return m_settings.isCopyingAssetToDocument; }
  void isCopyingAssetToDocument(bool is) { m_settings.isCopyingAssetToDocument = is; }
  bool isLoadingCopiedAsset() const { return m_settings.isLoadingCopiedAsset; }
  void isLoadingCopiedAsset(bool is) { m_settings.isLoadingCopiedAsset = is; }
  bool isAutoSaving() const { return m_settings.isAutoSaving; }
  void isAutoSaving(bool is) { m_settings.isAutoSaving = is; }
  ITempStream* tempStream() const { return m_settings.tempStream; }
  void tempStream(ITempStream* stream) { m_settings.tempStream = stream; }

  // Set by the nodes around the values that they read or write.
  bool visitingNameValuePair() const { return m_bVisitingNameValuePair; }
  void visitingNameValuePair(bool is) const { m_bVisitingNameValuePair = is; }
  bool visitingEntitySubjects() const { return m_bVisitingEntitySubjects; }
  void visitingEntitySubjects(bool is) const { m_bVisitingEntitySubjects = is; }
  unsigned int visitingEntitySubjectsIndex() const { return m_visitingEntitySubjectsIndex; }
  void visitingEntitySubjectsIndex(unsigned int index) const { m_visitingEntitySubjectsIndex = index; }
  void beginVisitSetOrMapMetaType() const { ++m_visitingSetOrMapMetaType; }
  void endVisitSetOrMapMetaType() const;
  bool visitingSetOrMapMetaType() const { return m_visitingSetOrMapMetaType != 0; }

  // The elements of sets and maps can't be changed in place. So they are first read into another container, which the
  // context owns until popStaging() deletes it.
  using DeleteStaging = void (*)(void*);
  void pushStaging(const TemplatizedFunctions*, const void* collection, void* staging, DeleteStaging) const;
  // Null when the collection isn't being read.
  void* staging(const TemplatizedFunctions*, const void* collection) const;
  void popStaging(const TemplatizedFunctions*, const void* collection) const;

  // Counts references that were read from binary streams. The numbers are added to the metrics of the process when the
  // context is destroyed.
  void countRef(bool strong, std::uint64_t bytes) const {
    ++m_refs[strong];
    m_refBytes[strong] += bytes;
  }

  // The number of elements in all collections that were read since the beginning of the record.
  void startRecord() { m_nElements = 0; }
  std::uint64_t countElements(std::uint64_t more) const { return m_nElements += more; }

  RefPlaces& refPlaces() const;  // for references into other assets

private:
  friend class Visitor;
  struct Staging {
    const TemplatizedFunctions* functions;
    const void* collection;
    void* staging;
    DeleteStaging deleteStaging;
  };

  // These functions are inline, since they are called for every node. All nodes except member sets are numbered, and
  // have a place in the index path.
  void push(IVisitable* node, bool numbered) {
    if (numbered) pushIndex();
    if (m_pCurrentTarget) m_currentPath.push_back(m_pCurrentTarget);
    m_pCurrentTarget = node;
    m_bOnReturnPass = false;
  }
  void pop(bool numbered) {
    if (numbered) popIndex();
    m_pCurrentTarget = nullptr;
    if (!m_currentPath.empty()) {
      m_pCurrentTarget = m_currentPath.back();
      m_currentPath.pop_back();
    }
    m_bOnReturnPass = true;
  }
  void pushIndex() {
    m_currentIndexes.push_back(m_lastIndex == -1 ? std::exchange(m_startIndex, 0) : m_lastIndex + 1);
    m_lastIndex = -1;
  }
  void popIndex() {
    if (m_currentIndexes.empty()) return;
    m_lastIndex = m_currentIndexes.back();
    m_currentIndexes.pop_back();
  }
  // Does the same without an index, for nodes that are not visited.
  void enter(IVisitable* node) {
    m_currentPath.push_back(m_pCurrentTarget);
    m_pCurrentTarget = node;
  }
  void leave() {
    m_pCurrentTarget = m_currentPath.back();
    m_currentPath.pop_back();
  }
  void onReturnPass(bool is) { m_bOnReturnPass = is; }
  void addToVisitedSet(IVisitable* node) { m_visitedSet.insert(node); }
  void markCurrentTargetForRevisit();
  const std::vector<std::vector<IVisitable*>>& pathsToRevisit() const { return m_pathsToRevisit; }
  void clearPathsToRevisit() { m_pathsToRevisit.clear(); }
  void prepareForRevisit(const std::vector<IVisitable*>& path);
  void markForReinitialization() { m_bReinitializationRequired = true; }
  void reinitializeIfRequired();
  void clearStaging() const;

  struct Settings {  // the data that a split-off context takes over
    bool followStrongRefs = true;
    bool followPassiveRefs = false;
    bool isUndoRedoOrAbort = false;
    bool isCloning = false;
    bool isCopyingAssetToDisk = false;
    bool isCopyingAssetToDocument = false;
    bool isLoadingCopiedAsset = false;
    bool isAutoSaving = false;
    bool isMigrating = false;
    ITempStream* tempStream = nullptr;
    Segment* segment = nullptr;
  };
  Settings m_settings;
  std::vector<IVisitable*> m_currentPath;
  IVisitable* m_pCurrentTarget = nullptr;
  std::vector<int> m_currentIndexes;
  int m_lastIndex = -1;  // the index of the last visited node at the current depth
  bool m_bOnReturnPass = false;
  std::vector<std::vector<IVisitable*>> m_pathsToRevisit;
  std::unordered_set<IVisitable*> m_visitedSet;
  mutable std::vector<std::pair<IVisitable*, void*>> m_realAddressStack;
  bool m_bWasCreatedBySplit = false;
  int m_startIndex = 0;
  bool m_bReinitializationRequired = false;
  mutable bool m_bVisitingNameValuePair = false;
  mutable int m_visitingSetOrMapMetaType = 0;
  mutable bool m_bVisitingEntitySubjects = false;
  mutable unsigned int m_visitingEntitySubjectsIndex = 0;
  mutable std::vector<Staging> m_staging;
  mutable std::uint64_t m_refs[2] = {}, m_refBytes[2] = {};
  mutable std::uint64_t m_nElements = 0;
  mutable std::unique_ptr<RefPlaces> m_pRefPlaces;
};
}
