#pragma once
// The part of a reference's record that says where the target lies when that is not the segment of the record.
#include "Platform/Streams/Streams.h"

#include <boost/uuid/uuid.hpp>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

namespace Qv {
class Asset;
class Document;
class LinkInfo;
class MetaType;
class Segment;
class VisitorContext;
class XSegEntityRef;

// Where a record says that its target lies.
struct RefPlace {
  Segment* segment = nullptr;      // null: not in memory, or gone; then the rest describes it
  std::shared_ptr<LinkInfo> link;  // to the target's document; null: that is the own one, or known by its identity
  boost::uuids::uuid documentGuid{};
  std::wstring documentUrn;
  std::wstring assetGuid;
  unsigned int segmentId = 0;
  std::string metaTypeName;  // of the target's class, for targets in other documents

  bool isNull() const { return !segment && !link && documentGuid.is_nil(); }
};

// What a walk has found out about other assets. Many references lead to few of their segments.
struct RefPlaces {
  struct Outgoing {
    RefPlace place;
    uint64 firstLostId = ~0ull;  // entities from here on won't be in what is written
    bool isSameDocument = false;
    bool isDeclared = false;    // the own asset is known to reference the target's
    std::optional<uint64> key;  // in the segment's table, once it is written
  };
  std::unordered_map<const Segment*, Outgoing> outgoing;
  std::map<std::pair<uint64, bool>, RefPlace> incoming;  // by key, and whether the target is in the own document
};

// Files name other assets through the segment's table of cross-segment references, undo streams name them directly, and
// a copied asset drops references that leave what is copied.
class RefMetaPersister {
public:
  static const RefMetaPersister& of(const VisitorContext& context);  // the kind that the walk asks for
  virtual ~RefMetaPersister() = default;

  // For targets in other segments. False: what is written won't have the target, so the reference becomes null.
  virtual bool validateEntity(const Segment& target, uint64 id, const VisitorContext& context) const;
  virtual bool validateEntity(const XSegEntityRef& pending, const VisitorContext& context) const;
  // Throws when the segment's asset has not declared that it references the target's.
  virtual void validateCrossAsset(const Segment& target, const VisitorContext& context) const;
  static std::wstring undeclaredText(const Asset& source, const Asset& target);  // the message of that exception
  void writePlace(const Segment& target, uint64 id, IBinaryWriteStream* stream, const VisitorContext& context) const;
  void writePlace(const XSegEntityRef& pending, IBinaryWriteStream* stream, const VisitorContext& context) const;
  RefPlace readPlace(bool isCrossAsset, const IBinaryReadStream* stream, const VisitorContext& context) const;
  // The class of the target, if the target is loaded and no longer of the class that the record names; else null.
  static const MetaType* otherClassOfTarget(const RefPlace& place, uint64 id, const VisitorContext& context);
  // False, with an alert, when the target is of such another class. For binary streams.
  static bool validateMetaType(const RefPlace& place, uint64 id, bool strong, const VisitorContext& context);

  // placeOf describes a target as the stream is to name it. findSegment looks in memory for the segment of a place that
  // was read.
  RefPlace placeOf(const Segment& target, uint64 id, const VisitorContext& context) const;
  static RefPlace placeOf(const XSegEntityRef& pending);
  static void findSegment(RefPlace& place, bool isOwnDocument, const VisitorContext& context);

protected:
  virtual std::wstring assetGuidForSave(const Asset& asset) const;
  virtual void writeXSegRefInfo(RefPlaces::Outgoing& to, IBinaryWriteStream* stream,
                                const VisitorContext& context) const;
  virtual void writeTargetDocInfo(const RefPlace& place, IBinaryWriteStream* stream,
                                  const VisitorContext& context) const;

private:
  RefPlaces::Outgoing& outgoing(const Segment& target, const VisitorContext& context) const;
  void write(RefPlaces::Outgoing& to, const std::string& metaTypeName, IBinaryWriteStream* stream,
             const VisitorContext& context) const;
};

// Finds assets that are deleted or undone, too, since an undo or redo can bring them back.
Asset* findAssetByGuid(const Document* document, const boost::uuids::uuid& guid);
// Whether both segments will lie in the same document, wherever they are being written to.
bool isSameDocumentForSave(const Segment* source, const Segment* target);
}
