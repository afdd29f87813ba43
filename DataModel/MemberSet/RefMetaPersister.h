#pragma once
// Reads and writes the place of a reference's target when the target lies in another segment than the reference.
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

// The place of a target, as a record names it.
struct RefPlace {
  Segment* segment = nullptr;  // Null when the segment is not in memory or is gone. Then the other fields describe it.
  // The link to the target's document. Null when that is the same document, or is known by its identity.
  std::shared_ptr<LinkInfo> link;
  boost::uuids::uuid documentGuid{};
  std::wstring documentUrn;
  std::wstring assetGuid;
  unsigned int segmentId = 0;
  std::string metaTypeName;  // the class of the target, if that lies in another document

  bool isNull() const { return !segment && !link && documentGuid.is_nil(); }
};

// The places that a walk has found so far. Many references lead to a few segments, so this saves many searches.
struct RefPlaces {
  struct Outgoing {
    RefPlace place;
    uint64 firstLostId = ~0ull;  // the file of the target won't have the entities from this id on
    bool isSameDocument = false;
    bool isDeclared = false;    // true when the source's asset is known to reference the target's asset
    std::optional<uint64> key;  // the key in the segment's table, once it has been written
  };
  std::unordered_map<const Segment*, Outgoing> outgoing;
  // The map's key consists of the stored key and of whether the target lies in the same document.
  std::map<std::pair<uint64, bool>, RefPlace> incoming;
};

// There are three kinds of persister. In files, references use the segment's table of cross-segment references. In undo
// streams, they name the place directly. In a copied asset, references that lead out of the copied assets are dropped.
class RefMetaPersister {
public:
  // The persister for the kind of stream that the walk reads or writes.
  static const RefMetaPersister& of(const VisitorContext& context);
  virtual ~RefMetaPersister() = default;

  // For targets in other segments. False when the written file won't have the target. Then the reference becomes null.
  virtual bool validateEntity(const Segment& target, uint64 id, const VisitorContext& context) const;
  virtual bool validateEntity(const XSegEntityRef& pending, const VisitorContext& context) const;
  // Throws when the source's asset has not declared a reference to the target's asset.
  virtual void validateCrossAsset(const Segment& target, const VisitorContext& context) const;
  static std::wstring undeclaredText(const Asset& source, const Asset& target);  // the message of that exception
  void writePlace(const Segment& target, uint64 id, IBinaryWriteStream* stream, const VisitorContext& context) const;
  void writePlace(const XSegEntityRef& pending, IBinaryWriteStream* stream, const VisitorContext& context) const;
  RefPlace readPlace(bool isCrossAsset, const IBinaryReadStream* stream, const VisitorContext& context) const;
  // Null when the target has the class that the record names, or isn't loaded. Otherwise the target's present class.
  static const MetaType* otherClassOfTarget(const RefPlace& place, uint64 id, const VisitorContext& context);
  // False, with an alert, when otherClassOfTarget() finds another class. For binary streams.
  static bool validateMetaType(const RefPlace& place, uint64 id, bool strong, const VisitorContext& context);

  // placeOf() describes a target for a stream. findSegment() searches the memory for the segment of a place that was
  // read.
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

// Also finds an asset that is deleted or undone, since an undo or redo can bring it back.
Asset* findAssetByGuid(const Document* document, const boost::uuids::uuid& guid);
// Whether both segments will be in the same document in the file or copy that is being written.
bool isSameDocumentForSave(const Segment* source, const Segment* target);
}
