#pragma once
// The part of a reference's record that says where the target lies when that is not the segment of the record.
#include "Platform/Streams/Streams.h"
#include <boost/uuid/uuid.hpp>
#include <string>

namespace Qv {
class Asset;
class Document;
class Entity;
class Segment;
class VisitorContext;
class XSegEntityRef;

// Where a record says that its target lies.
struct RefPlace {
  Segment* pSegment = nullptr;  // null: not in memory, or gone; then the rest describes it
  boost::uuids::uuid documentGuid{};  // nil: it should have been in the record's own document
  std::wstring documentUrn;
  std::wstring assetGuid;
  unsigned int segmentId = 0;
  std::string metaTypeName;  // of the target's class, for targets in other documents
};

// Files name other assets through the segment's table of cross-segment references, undo streams name them directly, and
// a copied asset drops references that leave what is copied.
class RefMetaPersister {
public:
  static const RefMetaPersister& of(const VisitorContext& context);  // the kind that the walk asks for
  virtual ~RefMetaPersister() = default;

  // False: the reference is written as null, since what is written won't have the target.
  virtual bool validateEntity(const Segment& target, uint64 id, const VisitorContext& context) const;
  // Throws when the segment's asset has not declared that it references the target's.
  virtual void validateCrossAsset(const Segment& target, const VisitorContext& context) const;
  void writePlace(const Segment& target, uint64 id, IBinaryWriteStream* pStream, const VisitorContext& context) const;
  void writePlace(const XSegEntityRef& pending, IBinaryWriteStream* pStream, const VisitorContext& context) const;
  RefPlace readPlace(bool isCrossAsset, const IBinaryReadStream* pStream, const VisitorContext& context) const;

  // The place as it is told in what is written, and what is in memory of a place that was read.
  RefPlace placeOf(const Segment& target, uint64 id) const;
  static RefPlace placeOf(const XSegEntityRef& pending);
  static void findSegment(RefPlace& place, const Document* pOwnDocument);  // null: the target is in another document

protected:
  virtual std::wstring assetGuidForSave(const Asset& asset) const;
  virtual void writeXSegRefInfo(const RefPlace& place, IBinaryWriteStream* pStream, const VisitorContext& context) const;
  virtual void readXSegRefInfo(RefPlace& place, const IBinaryReadStream* pStream, const VisitorContext& context) const;
  virtual void writeTargetDocInfo(const RefPlace& place, IBinaryWriteStream* pStream) const;
  virtual void readTargetDocInfo(RefPlace& place, const IBinaryReadStream* pStream, const VisitorContext& context) const;

private:
  void write(const RefPlace& place, bool isSameDocument, IBinaryWriteStream* pStream, const VisitorContext& context) const;
};

// Also among the assets that are deleted or undone: undo and redo come back to them.
Asset* findAssetByGuid(const Document* pDocument, const boost::uuids::uuid& guid);
}
