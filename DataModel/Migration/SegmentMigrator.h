#pragma once
// A migrator that runs once over a segment, after the post-load callbacks of all that was loaded with it.
#include "DataModel/Migration/ObjectMigrator.h"

namespace Qv {
class Segment;

class SegmentMigrator : public ObjectMigrator {
public:
  // Registers a class under the name that its default constructor gives it, before any document is opened.
  template <class T>
  static void registerClass() {
    registerSegmentMigrator(
        T().name(), *+[]() -> SegmentMigrator* { return new T; });
  }

  explicit SegmentMigrator(std::string name);
  Segment* segment() const { return m_pSegment; }

  // run() calls these before and after migrate(). They notify the segment's adapter.
  void onPreMigrate();
  void onPostMigrate();

protected:
  void segment(Segment* segment) { m_pSegment = segment; }
  // A name that is registered twice keeps its first factory.
  static void registerSegmentMigrator(const std::string& name, SegmentMigrator* (&factory)());

private:
  friend class SegmentImpl;
  // Null for an unknown name.
  static SegmentMigrator* createRegisteredMigrator(const std::string& name, Segment* segment);
  void run() override;

  Segment* m_pSegment = nullptr;
};
}
