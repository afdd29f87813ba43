#pragma once
#include "DataModel/Selection/Hole.h"

#include <map>
#include <optional>

namespace Qv {
// Holes of one kind, found by their faces. A group takes and finds nothing until its type is set.
class HoleGroup {
public:
  enum HoleFaceType : std::uint32_t {};  // the application's values, only stored

  explicit HoleGroup(const std::vector<HoleFaceType>& holeFaceTypes) : m_faceTypes(holeFaceTypes) {}
  virtual ~HoleGroup() = default;

  // Adds a hole for each entry of the first three lists, which must have the same length: otherwise nothing is added.
  // All these holes have the same heights. A group of the type eByPosition gets one Hole for each face.
  void addHolesToGroup(const std::vector<std::vector<ObjectPath>>& holeFaces, const std::vector<TqGeVector3d>& normals,
                       const std::vector<TqGePoint3d>& tops, const std::vector<double>& segmentHeights);
  bool contains(const ObjectPath& face) const { return matchingFaces(face) != nullptr; }
  // Finds all faces of the group. In the type eByPosition, these are only the faces at the same position in their
  // holes. When it returns false, the set stays as it was.
  bool getAllMatchingHoles(const ObjectPath& face, std::set<ObjectPath>& matching) const;
  std::optional<Hole> getHole(const ObjectPath& face) const;  // the first hole that has the face
  const std::vector<Hole>& getAllHoles() const { return m_holes; }

  bool isKnownType() const { return m_type <= Hole::eLastKnownType; }
  Hole::HoleType getHoleGroupType() const { return m_type; }
  void setHoleGroupType(Hole::HoleType type) { m_type = type; }
  const std::vector<HoleFaceType>& getHoleFaceTypes() const { return m_faceTypes; }
  void setHoleFaceTypes(const std::vector<HoleFaceType>& types) { m_faceTypes = types; }
  bool getIsThrough() const { return m_bThrough; }
  void setIsThrough(bool through) { m_bThrough = through; }
  bool getIsThreaded() const { return m_bThreaded; }
  void setIsThreaded(bool threaded) { m_bThreaded = threaded; }

private:
  void addHole(Hole hole);
  void addPositions(const std::vector<std::vector<ObjectPath>>& holeFaces);
  const std::set<ObjectPath>* matchingFaces(const ObjectPath& face) const;

  std::set<ObjectPath> m_faces;                         // the faces of holes of the known kinds
  std::vector<std::set<ObjectPath>> m_facesByPosition;  // the faces of holes of the kind eByPosition
  std::vector<Hole> m_holes;
  std::map<ObjectPath, std::size_t> m_firstHoleOfFace;
  bool m_bThreaded = false;
  bool m_bThrough = false;
  Hole::HoleType m_type = Hole::eNoType;
  std::vector<HoleFaceType> m_faceTypes;
};
}
