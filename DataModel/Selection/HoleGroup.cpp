/*
 * Collects holes of one type and answers which faces match a given face and which hole it belongs
 * to. For known types all faces of the group match each other; for eByPosition only faces at the
 * same place in their holes do. Adding fills the matching sets and the hole list together, so
 * lookups need no further preparation.
 */
#include "DataModel/Selection/HoleGroup.h"

#include <algorithm>

namespace Qv {
void HoleGroup::addHolesToGroup(const std::vector<std::vector<ObjectPath>>& holeFaces,
                                const std::vector<TqGeVector3d>& normals, const std::vector<TqGePoint3d>& tops,
                                const std::vector<double>& segmentHeights) {
  // The lists run in parallel, one entry per hole, so differing lengths add nothing. The segment
  // heights are common to all the holes.
  if (holeFaces.empty() || normals.size() != holeFaces.size() || tops.size() != holeFaces.size()) return;
  if (isKnownType()) {
    for (std::size_t i = 0; i < holeFaces.size(); ++i) {
      m_faces.insert(holeFaces[i].begin(), holeFaces[i].end());
      addHole(Hole(holeFaces[i], normals[i], tops[i], segmentHeights));
    }
  } else if (m_type == Hole::eByPosition) {
    addPositions(holeFaces);
    for (std::size_t i = 0; i < holeFaces.size(); ++i)
      for (const ObjectPath& face : holeFaces[i])
        addHole(Hole(face, holeFaces[i], normals[i], tops[i], segmentHeights));
  }
}

void HoleGroup::addHole(Hole hole) {
  hole.setHoleType(m_type);
  // Runs before push_back, so the size is the index the hole will get. try_emplace keeps an
  // earlier entry: a face in holes 0 and 1 stays with 0.
  for (const ObjectPath& face : hole.getFaces()) m_firstHoleOfFace.try_emplace(face, m_holes.size());
  m_holes.push_back(hole);
}

// Adds the faces of each hole to the positions. The first hole says how many positions there are. A hole with fewer
// faces has none at the last ones.
void HoleGroup::addPositions(const std::vector<std::vector<ObjectPath>>& holeFaces) {
  // Holes {a, b, c} and {d, e} give the sets {a, d}, {b, e} and {c}.
  for (std::size_t position = 0; position < holeFaces.front().size(); ++position) {
    std::set<ObjectPath>& matching = m_facesByPosition.emplace_back();
    for (const std::vector<ObjectPath>& faces : holeFaces)
      if (position < faces.size()) matching.insert(faces[position]);
  }
}

const std::set<ObjectPath>* HoleGroup::matchingFaces(const ObjectPath& face) const {
  if (isKnownType()) return m_faces.contains(face) ? &m_faces : nullptr;
  if (m_type != Hole::eByPosition) return nullptr;
  const auto found = std::ranges::find_if(m_facesByPosition, [&](const auto& faces) { return faces.contains(face); });
  return found == m_facesByPosition.end() ? nullptr : &*found;
}

bool HoleGroup::getAllMatchingHoles(const ObjectPath& face, std::set<ObjectPath>& matching) const {
  const std::set<ObjectPath>* const faces = matchingFaces(face);
  // Without a match the caller's set stays unchanged.
  if (faces) matching = *faces;
  return faces != nullptr;
}

std::optional<Hole> HoleGroup::getHole(const ObjectPath& face) const {
  // Tested first, as at throws for a face that isn't in the map.
  if (!contains(face)) return std::nullopt;
  return m_holes[m_firstHoleOfFace.at(face)];
}
}
