#pragma once
// The segment that a test or a sample command works on.

namespace Qv {
class Asset;
class Document;
class Segment;

class SegmentFinder {
public:
  struct SegmentFinderData {
    // Makes the segment in a new document; else takes the last one that was found, or one of the last document.
    bool makeNew;
    bool closeAtEnd;  // closes the segment's document at the end
  };
  static SegmentFinderData makeNew() { return {true, false}; }
  static SegmentFinderData makeNewThenDelete() { return {true, true}; }
  static SegmentFinderData useExisting() { return {false, false}; }
  static SegmentFinderData useExistingThenDelete() { return {false, true}; }
  static void useExistingAsset(Asset*);  // the next finder that reuses a segment takes it from this asset

  explicit SegmentFinder(const SegmentFinderData&);
  ~SegmentFinder();
  SegmentFinder(const SegmentFinder&) = delete;
  SegmentFinder& operator=(const SegmentFinder&) = delete;

  Segment* primarySegment() const { return m_pSegment; }  // a design segment; null when nothing was found
  Asset* asset() const;
  Document* document() const;

private:
  static Segment* makeSegment();
  static Segment* findSegment();

  static Segment* c_pLastPrimarySegment;
  static Asset* c_pExistingAsset;
  Segment* m_pSegment;
  const SegmentFinderData m_data;
};
}
