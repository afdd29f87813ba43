#pragma once
// The data of a segment's entities at one moment, as a text and its checksum.
#include "Platform/Base/Status.h"

#include <cstdint>
#include <set>
#include <string>

namespace Qv {
class Entity;
class Segment;

// The settings entity of the asset and the transactor entity of the document never count.
class SegmentSnapshot {
public:
  enum ESnapshotType : std::uint32_t {
    eTraversal = 1,  // the data itself
    eEntityCount = 2,
    eSingleRefEntityCount = 4,    // entities with one owner
    eMultipleRefEntityCount = 8,  // entities with several owners
    eAll = 0xFFFF
  };
  SegmentSnapshot(Segment* segment, std::uint32_t types) : SegmentSnapshot(types) { take(segment); }
  explicit SegmentSnapshot(std::uint32_t types) : m_types(types) {}
  void entityToIgnore(Entity* entity) { m_entitiesToIgnore.insert(entity); }  // call it before take
  void take(Segment* segment);  // call it once; the segment must have an asset

  const Status& status() const { return m_status; }  // after an error the data in the text is incomplete
  const std::wstring& snapshot() const { return m_text; }
  std::uint32_t checksum() const { return m_checksum; }
  bool operator==(const SegmentSnapshot& other) const { return m_checksum == other.m_checksum; }
  // Tells what has changed between the other snapshot and this one.
  std::wstring differenceText(const SegmentSnapshot& other) const;
  std::wstring entityCount() const;
  std::wstring singleRefEntityCount() const;
  std::wstring multipleRefEntityCount() const;
  void traceSnapshot() const {}  // does nothing
  static std::uint32_t calculateChecksum(Segment* segment) { return SegmentSnapshot(segment, eAll).checksum(); }

private:
  void countEntities(const Segment* segment);

  Status m_status;
  std::wstring m_text;
  std::uint32_t m_checksum = 0;
  const std::uint32_t m_types;
  int m_entityCount = 0, m_singleRefEntityCount = 0, m_multipleRefEntityCount = 0;
  std::set<Entity*> m_entitiesToIgnore;
};
}
