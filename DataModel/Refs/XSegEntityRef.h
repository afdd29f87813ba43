#pragma once
// Describes an entity that may not be in memory: in a segment that isn't loaded, or in another document.
#include "Platform/Streams/Streams.h"

#include <boost/uuid/uuid.hpp>
#include <functional>
#include <memory>
#include <string>

namespace Qv {
class Entity;
class LinkInfo;
class Segment;
class Status;

// Negative when a comes first, 0 when they are equal, else positive. This also orders pointers.
template <class T>
int compareForOrder(const T& a, const T& b) {
  return a == b ? 0 : std::less<T>()(a, b) ? -1 : 1;
}

// Each object is owned by one reference. Once the target is found, the description is dropped and only the pointer to
// the target stays.
class XSegEntityRef {
public:
  XSegEntityRef(Segment* targetSegment, uint64 entityId);  // in a document that is open
  XSegEntityRef(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid, unsigned int segmentId,
                uint64 entityId, const std::string& metaTypeId);
  XSegEntityRef(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId, const std::string& metaTypeId);

  // These look only at what is in memory. The segment is found even while the entity is deleted.
  Segment* targetSegment(bool find) const;
  Entity* resolve();
  // Resolves a strong reference, and makes the source's asset keep the target's document open. Also null while another
  // thread has that document.
  Entity* resolveToOwn();
  // May open the document for reference and load the asset. When the entity is deleted, that is no error. It is an
  // error when only a later version of the document has the entity.
  void loadTarget(Status& status);

  bool isTargetLoaded() const;
  bool isNull() const;  // true when the reference can't reach any target
  bool isNotNull() const { return !isNull(); }
  bool isInterDocument() const;
  // Whether the entity may be missing in the loaded segment only because its class is unknown here. Then the reference
  // stays as it is, for programs that know the class.
  static bool isOnlyStored(const Segment& segment, uint64 entityId);
  bool isUptoDate();

  Segment* sourceSegment() const { return m_pSourceSegment; }
  std::shared_ptr<LinkInfo> linkInfo() const { return m_pLinkInfo; }
  const boost::uuids::uuid& targetDocUuid() const { return m_targetDocUuid; }
  const std::wstring& targetDocUrn() const { return m_targetDocUrn; }
  std::wstring targetAssetGuid() const;
  unsigned int targetSegmentId() const;
  uint64 targetEntityId() const;
  uint64 missingEntityId() const { return m_targetEntityId; }  // the target's id, even if no such entity exists
  const std::string& metaTypeId() const { return m_metaTypeId; }

  // A target that fails the test counts as missing.
  void acceptsTarget(bool (*test)(Entity*)) { m_acceptsTarget = test; }
  void setResolvedTarget(Entity* target);
  void reset(Segment* targetSegment, uint64 entityId);

  bool operator==(const XSegEntityRef& other) const;
  bool operator==(const Entity* entity) const;
  static int _order(const XSegEntityRef& lhs, const XSegEntityRef& rhs);

private:
  bool isAwaitedIn(const Segment& segment) const;
  bool wouldCloseCycle(const Segment& target) const;
  Segment* findSegment() const;

  Segment* m_pSourceSegment = nullptr;
  std::shared_ptr<LinkInfo> m_pLinkInfo;
  boost::uuids::uuid m_targetDocUuid{};
  std::wstring m_targetDocUrn;
  std::wstring m_targetAssetGuid;
  unsigned int m_targetSegmentId = 0;
  mutable Segment* m_pTargetSegment = nullptr;  // a cache; null until the segment is known
  uint64 m_targetEntityId;
  Entity* m_pTarget = nullptr;  // this pointer doesn't keep the target alive
  std::string m_metaTypeId;
  bool m_bResolved = false;
  bool (*m_acceptsTarget)(Entity*) = nullptr;
};
}
