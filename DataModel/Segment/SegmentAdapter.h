#pragma once
// Behaviour and an API identity that the application attaches to one segment.
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/Object.h"

#include <string>

namespace Qv {
class Segment;

// The segment deletes its adapter only when it gets another one. When a segment closes, the application destroys the
// adapter.
class SegmentAdapter : public Object, public Jf::imp::IJoinface {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  explicit SegmentAdapter(Segment* segment);  // makes itself the segment's adapter
  ~SegmentAdapter() override;
  virtual void onPreMigrate(const std::string& migratorName);
  virtual void onPostMigrate(const std::string& migratorName);
  virtual void onInitializeNewSegment();

public:
  void destroy();
  void initializeNewSegment() { onInitializeNewSegment(); }
  Segment* segment() const { return m_pSegment; }
  // Called by the segment's migrators.
  void preMigrate(const std::string& migratorName) { onPreMigrate(migratorName); }
  void postMigrate(const std::string& migratorName) { onPostMigrate(migratorName); }

private:
  Segment* const m_pSegment;
};
}
