#pragma once
// Curves and planes in space. All results come from closed formulas, so they are as exact for flat angles as for steep
// ones.
#include "Platform/Graph/Geometry.h"

class TqGeEntity3d {
public:
  enum EntityId {
    kCircArc3d = 11,
    kCurve3d = 15,
    kPlane = 25,
    kEntity3d = 100,
    kLinearEnt3d,
    kLine3d,
    kLineSeg3d,
    kSurface,
    kPlanarEnt
  };
  virtual ~TqGeEntity3d();
  // True for the id of the object's own class and for the ids of its base classes.
  virtual bool isKindOf(EntityId id) const;
  // True when the direction, the normal or the length is zero. The other functions then return meaningless values.
  virtual bool isDegenerate() const = 0;
};

class TqGeCurve3d : public TqGeEntity3d {
public:
  bool isKindOf(EntityId id) const override;
  virtual TqGePoint3d closestPointTo(const TqGePoint3d& point) const = 0;
  // The point of the curve that is closest to the plane. For a curve parallel to the plane, this is its start.
  virtual TqGePoint3d closestPointTo(const TqGePlane& plane) const = 0;
  virtual bool isClosed(const TqGeTol& tolerance = TqGeContext::gTol) const;
};

class TqGeLinearEnt3d : public TqGeCurve3d {
public:
  bool isKindOf(EntityId id) const override;
  bool isDegenerate() const override;
  TqGeVector3d direction() const { return m_direction; }  // a unit vector
  TqGePoint3d pointOnLine() const { return m_point; }
  // Gives the unbounded line on which the curve lies.
  void getLine(TqGeLine3d& line) const;
  // Opposite directions are parallel too.
  bool isParallelTo(const TqGeLinearEnt3d& other, const TqGeTol& tolerance = TqGeContext::gTol) const;

protected:
  TqGeLinearEnt3d(const TqGePoint3d& point, const TqGeVector3d& direction);
  TqGePoint3d pointAt(double distance) const { return m_point + m_direction * distance; }
  // These functions return distances along the line, measured from pointOnLine().
  double footOf(const TqGePoint3d& point) const;
  double crossingOf(const TqGePlane& plane) const;  // 0 for a parallel plane

private:
  TqGePoint3d m_point;
  TqGeVector3d m_direction;
};

class TqGeLine3d : public TqGeLinearEnt3d {
public:
  TqGeLine3d();  // the x axis
  TqGeLine3d(const TqGePoint3d& point, const TqGeVector3d& direction);
  bool isKindOf(EntityId id) const override;
  TqGePoint3d closestPointTo(const TqGePoint3d& point) const override;
  TqGePoint3d closestPointTo(const TqGePlane& plane) const override;
  // The point of this line that is closest to the other line, and the point of the other line that is closest to this
  // one. For parallel lines, the first is pointOnLine().
  TqGePoint3d closestPointTo(const TqGeLine3d& other, TqGePoint3d& pointOnOther) const;
  // The projection of this line along the plane's normal. It is degenerate when this line is parallel to the normal.
  TqGeLine3d project(const TqGePlane& plane) const;
};

class TqGeLineSeg3d : public TqGeLinearEnt3d {
public:
  TqGeLineSeg3d(const TqGePoint3d& start, const TqGePoint3d& end);
  bool isKindOf(EntityId id) const override;
  bool isDegenerate() const override;
  TqGePoint3d closestPointTo(const TqGePoint3d& point) const override;
  TqGePoint3d closestPointTo(const TqGePlane& plane) const override;

private:
  double m_length;
};

class TqGeCircArc3d : public TqGeCurve3d {
public:
  // The arc runs counter-clockwise about the normal. Its angles count from the reference vector, in radians.
  TqGeCircArc3d(const TqGePoint3d& centre, const TqGeVector3d& normal, const TqGeVector3d& reference, double radius,
                double startAngle, double endAngle);
  bool isKindOf(EntityId id) const override;
  bool isDegenerate() const override;
  bool isClosed(const TqGeTol& tolerance = TqGeContext::gTol) const override;
  TqGePoint3d closestPointTo(const TqGePoint3d& point) const override;  // the start, for a point on the axis
  TqGePoint3d closestPointTo(const TqGePlane& plane) const override;

private:
  TqGePoint3d pointAt(double angle) const;
  bool sweeps(double angle) const;

  TqGePoint3d m_centre;
  TqGeVector3d m_xAxis, m_yAxis;
  double m_radius, m_startAngle, m_sweep;
};

class TqGeSurface : public TqGeEntity3d {
public:
  bool isKindOf(EntityId id) const override;
  virtual TqGePoint3d closestPointTo(const TqGePoint3d& point) const = 0;
};

class TqGePlanarEnt : public TqGeSurface {
public:
  bool isKindOf(EntityId id) const override;
  bool isDegenerate() const override;
  TqGePoint3d pointOnPlane() const { return m_point; }
  TqGeVector3d normal() const { return m_normal; }  // a unit vector

protected:
  TqGePlanarEnt(const TqGePoint3d& point, const TqGeVector3d& normal);

private:
  TqGePoint3d m_point;
  TqGeVector3d m_normal;
};

class TqGePlane : public TqGePlanarEnt {
public:
  TqGePlane();  // the x-y plane
  TqGePlane(const TqGePoint3d& point, const TqGeVector3d& normal);
  bool isKindOf(EntityId id) const override;
  TqGePoint3d closestPointTo(const TqGePoint3d& point) const override;
  // The distance of the point from the plane. It is positive on the side to which the normal points.
  double heightOf(const TqGePoint3d& point) const;
  // False for parallel planes; `line` is unchanged then.
  bool intersectWith(const TqGePlane& other, TqGeLine3d& line, const TqGeTol& tolerance = TqGeContext::gTol) const;
};
