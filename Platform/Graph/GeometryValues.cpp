/*
 * Implements the arithmetic of points, vectors and 4x4 matrices, plus a bounding box and texts for
 * versions and debugging. Matrices act on column vectors: the first three columns hold the axes
 * and the fourth holds the origin, so a translation moves points but not vectors. Points and
 * vectors compare within a tolerance, whereas matrices compare exactly.
 */
#include "Platform/Graph/Geometry.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <locale>
#include <sstream>

// constinit fixes these values at compile time, so static objects in other files can use them
// during their own initialisation.
constinit const TqGeVector3d TqGeVector3d::kXAxis{1, 0, 0};
constinit const TqGeVector3d TqGeVector3d::kYAxis{0, 1, 0};
constinit const TqGeVector3d TqGeVector3d::kZAxis{0, 0, 1};
constinit const TqGePoint3d TqGePoint3d::kOrigin{};

TqGeVector3d TqGeVector3d::operator+(const TqGeVector3d& o) const { return {x + o.x, y + o.y, z + o.z}; }
TqGeVector3d TqGeVector3d::operator-(const TqGeVector3d& o) const { return {x - o.x, y - o.y, z - o.z}; }
TqGeVector3d TqGeVector3d::operator-() const { return {-x, -y, -z}; }
TqGeVector3d TqGeVector3d::operator*(double s) const { return {x * s, y * s, z * s}; }
TqGeVector3d TqGeVector3d::operator/(double s) const { return {x / s, y / s, z / s}; }
TqGeVector3d& TqGeVector3d::operator+=(const TqGeVector3d& o) { return *this = *this + o; }
TqGeVector3d& TqGeVector3d::operator-=(const TqGeVector3d& o) { return *this = *this - o; }

double TqGeVector3d::dotProduct(const TqGeVector3d& o) const { return x * o.x + y * o.y + z * o.z; }
TqGeVector3d TqGeVector3d::crossProduct(const TqGeVector3d& o) const {
  return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x};
}
// hypot avoids the overflow of plain squares: components of 1e200 still give a finite length.
double TqGeVector3d::length() const { return std::hypot(x, y, z); }
TqGeVector3d TqGeVector3d::normal() const {
  const double size = length();
  // No tolerance applies: even a tiny vector is scaled up, and a zero vector comes back unchanged
  // instead of as NaN.
  return size > 0 ? *this / size : *this;
}
bool TqGeVector3d::isZeroLength(const TqGeTol& tolerance) const { return length() <= tolerance.equalPoint(); }
bool TqGeVector3d::isEqualTo(const TqGeVector3d& o, const TqGeTol& tolerance) const {
  return (*this - o).length() <= tolerance.equalVector();
}
// The arc cosine would lose half of the digits for angles near 0 and pi.
double TqGeVector3d::angleTo(const TqGeVector3d& o, bool) const {
  // Both arguments carry the same factor, the product of the lengths, so neither vector has to be
  // a unit vector. (1,0,0) and (0,2,0) give atan2(2, 0), which is pi/2. The angle has no sign.
  return std::atan2(crossProduct(o).length(), dotProduct(o));
}
TqGeVector3d TqGeVector3d::project(const TqGeVector3d& planeNormal, const TqGeVector3d& direction) const {
  const double slope = direction.dotProduct(planeNormal);
  // Slides the vector along the direction into the plane through the origin; the lengths of the
  // normal and the direction cancel out. (1,2,3) with normal (0,0,1) and direction (0,1,1) becomes
  // (1,-1,0). A direction parallel to the plane never reaches it, so the vector stays as it is.
  return slope == 0 ? *this : *this - direction * (dotProduct(planeNormal) / slope);
}

TqGeVector3d TqGePoint3d::operator-(const TqGePoint3d& o) const { return {x - o.x, y - o.y, z - o.z}; }
TqGePoint3d TqGePoint3d::operator+(const TqGeVector3d& v) const { return {x + v.x, y + v.y, z + v.z}; }
TqGePoint3d TqGePoint3d::operator-(const TqGeVector3d& v) const { return {x - v.x, y - v.y, z - v.z}; }
TqGePoint3d TqGePoint3d::operator*(double s) const { return {x * s, y * s, z * s}; }
TqGePoint3d TqGePoint3d::operator/(double s) const { return {x / s, y / s, z / s}; }
double TqGePoint3d::distanceTo(const TqGePoint3d& o) const { return (*this - o).length(); }
bool TqGePoint3d::isEqualTo(const TqGePoint3d& o, const TqGeTol& tolerance) const {
  return distanceTo(o) <= tolerance.equalPoint();
}
// Because of the tolerance, a == b and b == c don't imply a == c.
bool TqGePoint3d::operator==(const TqGePoint3d& o) const { return isEqualTo(o); }

TqGeMatrix3d::TqGeMatrix3d() : entry{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}} {}
// Applied to a point, the product transforms by the right operand first and then by this matrix.
TqGeMatrix3d TqGeMatrix3d::operator*(const TqGeMatrix3d& o) const {
  TqGeMatrix3d product;
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column) {
      double sum = 0;
      for (int i = 0; i < 4; ++i) sum += entry[row][i] * o.entry[i][column];
      product.entry[row][column] = sum;
    }
  return product;
}
bool TqGeMatrix3d::operator==(const TqGeMatrix3d& o) const {
  return std::equal(&entry[0][0], &entry[0][0] + 16, &o.entry[0][0]);
}
void TqGeMatrix3d::getCoordSystem(TqGePoint3d& origin, TqGeVector3d& x, TqGeVector3d& y, TqGeVector3d& z) const {
  x = {entry[0][0], entry[1][0], entry[2][0]};
  y = {entry[0][1], entry[1][1], entry[2][1]};
  z = {entry[0][2], entry[1][2], entry[2][2]};
  origin = {entry[0][3], entry[1][3], entry[2][3]};
}
TqGeMatrix3d& TqGeMatrix3d::setCoordSystem(const TqGePoint3d& origin, const TqGeVector3d& x, const TqGeVector3d& y,
                                           const TqGeVector3d& z) {
  const double rows[4][4] = {
      {x.x, y.x, z.x, origin.x}, {x.y, y.y, z.y, origin.y}, {x.z, y.z, z.z, origin.z}, {0, 0, 0, 1}};
  std::copy_n(&rows[0][0], 16, &entry[0][0]);
  return *this;
}
TqGeVector3d operator*(const TqGeMatrix3d& m, const TqGeVector3d& v) {
  TqGePoint3d origin;
  TqGeVector3d x, y, z;
  m.getCoordSystem(origin, x, y, z);
  return x * v.x + y * v.y + z * v.z;
}
TqGePoint3d operator*(const TqGeMatrix3d& m, const TqGePoint3d& p) {
  // With unit axes and the origin (10,0,0), the point (1,2,3) becomes (11,2,3), while the vector
  // (1,2,3) stays. The bottom row is ignored, so perspective matrices don't work here.
  return TqGePoint3d{m.entry[0][3], m.entry[1][3], m.entry[2][3]} + m * (p - TqGePoint3d::kOrigin);
}

namespace Qv {
// Every manifest holds this text, so the text must never change.
std::string geLibVersionToHString(TqGeLibVersion::ERelease release) {
  // The second part isn't padded: 105 gives "1.5" and 150 gives "1.50", so the texts still differ.
  return std::to_string(release / 100) + "." + std::to_string(release % 100);
}

static constexpr double c_infinity = std::numeric_limits<double>::infinity();
// Inverted infinite bounds let the first extend() set both corners without a special case.
BBox::BBox() : min{c_infinity, c_infinity, c_infinity}, max{-c_infinity, -c_infinity, -c_infinity} {}
bool BBox::isEmpty() const { return min.x > max.x; }
void BBox::extend(const TqGePoint3d& p) {
  // The old bound comes first in each call, so a NaN coordinate leaves it unchanged.
  min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
  max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
}

namespace Utility {
// The next matrix goes on the right, so walking from the outermost placement inwards leaves a
// matrix from the innermost space to the outermost.
void push_back(TqGeMatrix3d& accumulated, const TqGeMatrix3d& next) { accumulated = accumulated * next; }
TqGePoint3d transformToWorld(const TqGePoint3d& local, const TqGeMatrix3d& localToWorld) {
  return localToWorld * local;
}

static std::wstring joined(const double* values, int count) {
  std::wostringstream text;
  text.imbue(std::locale::classic());  // six digits, a decimal point
  // The opening bracket comes with the first value, so count must be at least 1. The values 1, 2.5
  // and 1e7 give "(1, 2.5, 1e+07)".
  for (int i = 0; i < count; ++i) text << (i ? L", " : L"(") << values[i];
  return text.str() + L")";
}
std::wstring debugString(const TqGePoint3d& p) {
  const double values[] = {p.x, p.y, p.z};
  return joined(values, 3);
}
std::wstring debugString(const TqGeMatrix3d& m) {
  return joined(m.entry[0], 4) + L", " + joined(m.entry[1], 4) + L", " + joined(m.entry[2], 4) + L", " +
         joined(m.entry[3], 4);
}
}
}
