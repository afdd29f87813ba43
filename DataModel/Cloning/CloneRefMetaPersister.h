#pragma once
// Writes the references of copied entities into a cloning stream, and decides at a paste where the clones' references
// lead.
#include "DataModel/MemberSet/RefMetaPersister.h"

#include <unordered_set>
#include <vector>

namespace Qv {
class CloningStream;

// An id is valid only inside its segment. A clone's reference leads to one of these:
//
//   If the target ...                            the clone refers to
//   is replaced                                  the replacement itself, never a clone of it
//   has a clone in this paste, from any stream   that clone
//   lies in the asset pasted into                the original
//   lies in the asset copied from                strong: the original if the asset pasted into references that asset;
//                                                passive: the original if the member has Member::eNoFollowOnClone
//   lies elsewhere                               the original; but a passive reference into another copied segment
//                                                needs Member::eNoFollowOnClone too
//   wasn't open at the copy                      the original, but only in the document copied from
//
// In all other cases the reference becomes null. The paste fails if a strong reference would close a circle of assets.
//
// Cloning streams are never stored. So their records can refer to places by their number in a table of this object:
//   ref = place u32, [place != 0: entityId u64]
class CloneRefMetaPersister {
public:
  struct Target {
    RefPlace place;  // null when there is no target
    uint64 id = 0;
  };

  // The persister of the stream that is being written or read.
  static CloneRefMetaPersister& of(const VisitorContext& context);

  // A null segment means that the reference has no target.
  void write(Segment* segment, uint64 id, IBinaryWriteStream* stream, const VisitorContext& context);
  void write(const XSegEntityRef& pending, IBinaryWriteStream* stream, const VisitorContext& context);
  void startPaste() { m_withoutCircle.clear(); }
  Target read(bool strong, const IBinaryReadStream* stream, const VisitorContext& context);

private:
  struct Place {
    Segment* segment;      // Null when its document isn't open. The segment may have been closed before the paste.
    RefPlace description;  // finds the segment again when the pointer is null or the segment was closed
    const CloningStream* stream;  // null when no entity of the segment is copied
    bool isReplacement;
  };

  std::uint32_t placeOf(Segment* segment, bool isReplacement, const VisitorContext& context);
  static RefPlace findOriginal(const Place& place, uint64 id, const VisitorContext& context);
  static bool keepsOriginal(const Place& place, const Asset* asset, bool strong, const VisitorContext& context);
  void refuseCircle(const Asset* asset, const VisitorContext& context);

  std::vector<Place> m_places;  // places are numbered from 1
  std::map<std::pair<const Segment*, bool>, std::uint32_t> m_numbers;
  // Assets for which this paste has found that a reference to them closes no circle.
  std::unordered_set<const Asset*> m_withoutCircle;
};
}
