#pragma once
#include "Platform/Graph/Geometry.h"
#include "Platform/Objects/ObjectPath.h"

#include <set>
#include <vector>

namespace Qv {
// One hole: its faces, its axis and the heights of its segments. A plain value that the application fills and reads.
class Hole {
public:
  // The values 0 to 2 are the known kinds, which the application names. In the kind eByPosition, holes correspond to
  // each other face by face.
  enum HoleType : std::uint32_t { eLastKnownType = 2, eByPosition = 3, eNoType = 4 };

  Hole() = default;
  // These two divide the top and the heights by 10, while the setters store them unchanged. The second makes a hole
  // that only one of its faces finds.
  Hole(const std::vector<ObjectPath>& faces, const TqGeVector3d& normal, const TqGePoint3d& top,
       const std::vector<double>& segmentHeights);
  Hole(const ObjectPath& face, const std::vector<ObjectPath>& allFaces, const TqGeVector3d& normal,
       const TqGePoint3d& top, const std::vector<double>& segmentHeights);
  virtual ~Hole() = default;

  const std::set<ObjectPath>& getFaces() const { return m_faces; }  // a HoleGroup finds the hole by these faces
  void setFaces(const std::set<ObjectPath>& faces) { m_faces = faces; }
  const std::vector<ObjectPath>& getSortedAllFaces() const { return m_sortedAllFaces; }
  void setSortedAllFaces(const std::vector<ObjectPath>& faces) { m_sortedAllFaces = faces; }
  const TqGeVector3d& getHoleNormal() const { return m_normal; }
  void setHoleNormal(const TqGeVector3d& normal) { m_normal = normal; }
  const TqGePoint3d& getHoleTop() const { return m_top; }
  void setHoleTop(const TqGePoint3d& top) { m_top = top; }
  HoleType getHoleType() const { return m_type; }
  void setHoleType(HoleType type) { m_type = type; }
  double getSegmentHeight(int index) const;  // 0 for an index out of range
  double getTotalDepth() const;

private:
  std::set<ObjectPath> m_faces;
  std::vector<ObjectPath> m_sortedAllFaces;
  TqGeVector3d m_normal;
  TqGePoint3d m_top;
  HoleType m_type = eNoType;
  std::vector<double> m_segmentHeights;
};
}
