#pragma once
// The small entity of the benches, each with its own name, integer, double and reference; and a segment for it.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"

namespace Qv::Bench {
class SampleEntity : public Entity {
  QV_ENTITY_CLASS(SampleEntity)

public:
  static StrongRefCreator<SampleEntity> make(Segment* segment, const StrongRef<SampleEntity>& next);
  // Makes entities in chains. Each chain is held by a root, so that nothing depends on the depth of the stack.
  static void makeMany(Segment* segment, unsigned int count, unsigned int chain);
  SampleEntity(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  int number() const { return m_number; }
  void number(int number) {
    const EntityChange change(this);
    m_number = number;
  }

protected:
  SampleEntity(Segment* segment, const StrongRef<SampleEntity>& next);
  std::wstring onToString() override { return {}; }

private:
  std::wstring m_name;
  int m_number = 0;
  double m_size = 0;
  StrongRef<SampleEntity> m_next;
};

// A design segment in a new document, which closes with it.
class SampleSegment : public SegmentFinder {
public:
  SampleSegment();
};
}
