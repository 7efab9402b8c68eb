#pragma once

#include "krLinear/Line.h"
#include "krLinear/Matrix.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krGeom {

// A box of floats; ray code reads the six as one array. Its faces belong to it. Whatever is given
// in doubles is rounded outward, so that the box holds it.
class BoundingBox {
 public:
  float min[3], max[3];

  BoundingBox() { setInvalid(); }  // holds nothing
  BoundingBox(const krLinear::Point& low, const krLinear::Point& high);
  BoundingBox(const krLinear::Range3d& range);  // invalid for an unbounded one
  // The point grown on every side.
  explicit BoundingBox(const krLinear::Point& p, float margin = 0);
  explicit BoundingBox(const krLinear::PointFlt& p, float margin = 0)
      : min{p.x - margin, p.y - margin, p.z - margin},
        max{p.x + margin, p.y + margin, p.z + margin} {}

  void setInvalid();
  bool isValid() const { return min[0] <= max[0] && min[1] <= max[1] && min[2] <= max[2]; }
  void zero() { *this = BoundingBox(krLinear::PointFlt()); }

  // The union; an invalid box adds nothing.
  void extend(const BoundingBox& box);
  void extend(const krLinear::PointFlt& p) { extend(BoundingBox(p)); }
  void extend(float d);  // grows on every side

  void extendToCube();       // about the centre, to the longest side
  void scale(float factor);  // about the centre
  // Becomes the box of its eight corners' images; an invalid box stays so.
  void transform(const krLinear::AffineMatrix& matrix);
  void transform(const krLinear::AffineMatrixFlt& matrix) {
    transform(krLinear::AffineMatrix(matrix));
  }

  krLinear::PointFlt center() const;
  krLinear::VectorFlt halfDiagonal() const;
  krLinear::PointFlt getPoint(int i) const {  // bit 0 of i takes the upper x, 1 y, 2 z
    return {i & 1 ? max[0] : min[0], i & 2 ? max[1] : min[1], i & 4 ? max[2] : min[2]};
  }
  double distance2(const krLinear::Point& p) const;  // 0 inside
  double distance(const krLinear::Point& p) const { return std::sqrt(distance2(p)); }

  // Touching counts; never true for an invalid box.
  bool contains(const BoundingBox& box) const;
  bool intersects(const BoundingBox& box) const;
  bool intersects2D(const BoundingBox& box) const;  // looks at x and y only
};

// All six values differ by less than the tolerance.
bool equivalent(const BoundingBox& a, const BoundingBox& b, float tol);

// Two four-sided ends, corners 0 to 3 and 4 to 7, with corner i + 4 joined to corner i. One end
// may be a point.
class Frustum {
 public:
  explicit Frustum(const krLinear::Point corners[8]);

  const krLinear::Point& corner(int i) const { return m_corners[i]; }
  // Normals point outwards; 0 and 1 are the ends.
  const krLinear::Plane& plane(int i) const { return m_planes[i]; }
  krLinear::Line getRay() const;       // from the middle of corners 0 to 3 to that of 4 to 7
  krLinear::Vector getVector() const;  // the ray's direction

 private:
  krLinear::Point m_corners[8];
  krLinear::Plane m_planes[6];
};

}  // namespace krGeom
