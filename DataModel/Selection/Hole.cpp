/*
 * Stores a hole's geometry, scaling it on construction, and answers queries about its depth.
 */
#include "DataModel/Selection/Hole.h"

#include <numeric>
#include <utility>

namespace Qv {
namespace {
// A height of 25 passed to a constructor is stored as 2.5.
constexpr double c_inputUnitsPerUnit = 10;
}

Hole::Hole(const std::vector<ObjectPath>& faces, const TqGeVector3d& normal, const TqGePoint3d& top,
           const std::vector<double>& segmentHeights)
    : m_faces(faces.begin(), faces.end()),
      m_sortedAllFaces(faces),
      m_normal(normal),
      m_top(top / c_inputUnitsPerUnit),
      m_segmentHeights(segmentHeights) {
  for (double& height : m_segmentHeights) height /= c_inputUnitsPerUnit;
}

Hole::Hole(const ObjectPath& face, const std::vector<ObjectPath>& allFaces, const TqGeVector3d& normal,
           const TqGePoint3d& top, const std::vector<double>& segmentHeights)
    : Hole(std::vector{face}, normal, top, segmentHeights) {
  // The delegated constructor put the single face in both lists; only the sorted one is widened to
  // all faces.
  m_sortedAllFaces = allFaces;
}

double Hole::getSegmentHeight(int index) const {
  // With two heights, index 2 gives 0; the negative test must precede the subscript.
  return index >= 0 && std::cmp_less(index, m_segmentHeights.size()) ? m_segmentHeights[index] : 0.0;
}

double Hole::getTotalDepth() const { return std::accumulate(m_segmentHeights.begin(), m_segmentHeights.end(), 0.0); }
}
