#pragma once
// References in the records of a cloning stream, and what a paste makes of them.
#include "DataModel/MemberSet/RefMetaPersister.h"

#include <unordered_set>
#include <vector>

namespace Qv {
class CloningStream;

// An id means nothing outside its segment, so a clone refers to an entity only in one of these ways:
//
//   The target                                   The clone refers to
//   is replaced                                  the replacement itself, never a clone of it
//   has a clone in this paste, from any stream   that clone
//   lies in the asset pasted into                the original
//   lies in the asset copied from                strong: the original if the asset pasted into references that asset;
//                                                passive: the original if the member has Member::eNoFollowOnClone
//   lies elsewhere                               the original; a passive reference into a copied segment as above
//   wasn't open at the copy                      the original, but only in the document copied from
//
// Otherwise the reference becomes null. A strong one that would close a circle of assets fails the paste.
//
// Cloning streams are never stored, so their records name places in a table that this object keeps:
//   ref = place u32, [place != 0: entityId u64]
class CloneRefMetaPersister {
public:
  struct Target {
    RefPlace place;  // null: there is no target
    uint64 id = 0;
  };

  static CloneRefMetaPersister& of(const VisitorContext& context);  // of the stream that the walk writes or reads

  void write(Segment* segment, uint64 id, IBinaryWriteStream* stream,
             const VisitorContext& context);  // null: no target
  void write(const XSegEntityRef& pending, IBinaryWriteStream* stream, const VisitorContext& context);
  void startPaste() { m_withoutCircle.clear(); }
  Target read(bool strong, const IBinaryReadStream* stream, const VisitorContext& context);

private:
  struct Place {
    Segment* segment;             // null when its document isn't open; it may be gone by the time of a paste
    RefPlace description;         // finds the segment again when the pointer is null or stale
    const CloningStream* stream;  // null: nothing of the segment is copied
    bool isReplacement;
  };

  std::uint32_t placeOf(Segment* segment, bool isReplacement, const VisitorContext& context);
  static RefPlace findOriginal(const Place& place, uint64 id, const VisitorContext& context);
  static bool keepsOriginal(const Place& place, const Asset* asset, bool strong, const VisitorContext& context);
  void refuseCircle(const Asset* asset, const VisitorContext& context);

  std::vector<Place> m_places;  // the first has the number 1
  std::map<std::pair<const Segment*, bool>, std::uint32_t> m_numbers;
  std::unordered_set<const Asset*> m_withoutCircle;  // as found during the paste under way
};
}
