#pragma once
// References that keep nothing alive. They name their target by segment and id, and look it up at each use.
#include "DataModel/Refs/StrongRef.h"

namespace Qv {
// A reference is null, plain or pending. A plain one holds a segment and an id. A pending one names an entity in
// another document, and becomes plain once that has been loaded. A plain reference reads as null while its entity is
// not loaded or is deleted, and finds it again when an undo or redo brings it back. It also finds an entity whose
// deletion is under way. A pending reference reads as null until loadTarget or a save has found its target, even while
// the other document is open: a mere look doesn't search for it. Reading a reference may change it, so even a constant
// one is for one thread at a time; threads share a LockingPassiveRef.
class PassiveRefBase {
public:
  static constexpr uint64 nullId = ~0ull;

  Entity* getTarget() const { return m_pSegment || m_pXSegRef ? findTarget() : nullptr; }
  Entity* getTargetAndValidateDereference() const;
  bool isNull() const { return !getTarget(); }
  bool isNotNull() const { return getTarget() != nullptr; }
  bool hasTarget() const { return getTarget() != nullptr; }
  // Also true while the segment of the target is not loaded.
  bool wasTargetDeleted() const { return m_pSegment && !getTarget(); }
  bool operator!() const { return !getTarget(); }
  explicit operator bool() const { return getTarget() != nullptr; }

  void setNull();
  void setTarget(const Entity* target);
  void setTarget(Segment* segment, uint64 entityId);  // an id that the segment never gave away becomes the null id
  void setTarget(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                 const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId, const std::string& metaTypeId);
  void setTarget(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid, unsigned int segmentId,
                 uint64 entityId, const std::string& metaTypeId);
  PassiveRefBase& swap(PassiveRefBase& other) noexcept;

  Segment* getSegment() const { return m_pSegment; }  // null for null and pending references
  uint64 getEntityId() const { return m_entityId; }
  bool isSegmentValid() const;  // true when the reference names an open segment; else false, with an alert

  // isXSeg tells whether the reference is pending. A null reference counts as loaded.
  bool isXSeg() const { return m_pXSegRef != nullptr; }
  const XSegEntityRef* xSegRef() const { return m_pXSegRef; }
  bool isTargetLoaded() const;
  bool isUptoDate() const;
  void loadTarget(Status& status);            // may open a document; a failure leaves the reference as it was
  void acceptsTarget(bool (*test)(Entity*));  // see StrongRefBase::acceptsTarget

  // The data that is known about the target without loading it.
  boost::uuids::uuid getTargetAssetGuid() const;
  std::wstring getTargetAssetGuidStr() const;
  boost::uuids::uuid getTargetDocUuid() const;
  std::wstring getTargetDocUrn() const;
  std::wstring getTargetDocLinkName() const;
  unsigned int getTargetSegmentId() const;
  std::string getMetaIdStr() const;

  // Equal references name the same entity in the same way. Similar references may name it in different ways.
  bool isSimilar(const PassiveRefBase& other) const;
  bool operator==(const PassiveRefBase& other) const;
  bool operator==(const Entity* entity) const;
  // References may be the keys of a set, since loading their targets doesn't change the order. But a reference becomes
  // null, and so changes its place, when its target turns out to be missing or its document has been closed.
  bool operator<(const PassiveRefBase& other) const { return _order(*this, other) < 0; }
  bool operator>(const PassiveRefBase& other) const { return _order(*this, other) > 0; }

protected:
  PassiveRefBase() noexcept = default;
  PassiveRefBase(Segment* segment, uint64 entityId) noexcept : m_pSegment(segment), m_entityId(entityId) {}
  explicit PassiveRefBase(const Entity* target) { setTarget(target); }
  PassiveRefBase(const PassiveRefBase& other) : m_pSegment(other.m_pSegment), m_entityId(other.m_entityId) {
    if (other.m_pXSegRef) copyXSegRef(other);
  }
  PassiveRefBase(PassiveRefBase&& other) noexcept { swap(other); }
  ~PassiveRefBase() {
    if (m_pXSegRef) deleteXSegRef();
  }
  PassiveRefBase& operator=(const PassiveRefBase& other);
  PassiveRefBase& operator=(PassiveRefBase&& other) noexcept;

private:
  Entity* findTarget() const;
  // For the const functions: reading a reference may also update it.
  PassiveRefBase* changeable() const { return const_cast<PassiveRefBase*>(this); }
  void settleResolvedDescription() const;
  void setXSegRef(XSegEntityRef* ref, uint64 entityId);
  void copyXSegRef(const PassiveRefBase& other);
  void deleteXSegRef();
  unsigned int segmentIdForOrder() const;
  boost::uuids::uuid assetForOrder() const;
  static int _order(const PassiveRefBase& lhs, const PassiveRefBase& rhs);

  Segment* m_pSegment = nullptr;
  uint64 m_entityId = nullId;
  XSegEntityRef* m_pXSegRef = nullptr;  // owned
};

template <class T>
class PassiveRef : public PassiveRefBase {
public:
  PassiveRef() noexcept = default;
  PassiveRef(std::nullptr_t) noexcept {}
  PassiveRef(Segment* segment, uint64 entityId) noexcept : PassiveRefBase(segment, entityId) {}
  PassiveRef(const T* target) : PassiveRefBase(target) {}
  template <class U>
  requires std::derived_from<U, T> PassiveRef(const StrongRef<U>& other) : PassiveRefBase(other.target()) {}
  template <class U>
  requires(!std::same_as<T, U> && std::derived_from<U, T>) PassiveRef(const PassiveRef<U>& other)
      : PassiveRefBase(static_cast<const PassiveRefBase&>(other)) {}
  PassiveRef(const PassiveRef&) = default;
  PassiveRef(PassiveRef&&) noexcept = default;
  PassiveRef& operator=(const PassiveRef&) = default;
  PassiveRef& operator=(PassiveRef&&) noexcept = default;

  T* target() const { return static_cast<T*>(getTarget()); }
  T* operator->() const { return target(); }
  T& operator*() const { return *target(); }
};

template <class T>
bool operator==(const PassiveRefBase& lhs, const StrongRef<T>& rhs) {
  return lhs == rhs.target();
}
}
