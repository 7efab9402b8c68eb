#pragma once

#include "krLinear/Range.h"
#include "krLinear/operations.h"

namespace krSupport {

// The bounds of a node or of geometry. A new box is empty, which a range calls unbounded.
class BoundingBox : public krLinear::Range3d {
 public:
  BoundingBox() = default;
  BoundingBox(const krLinear::Point& low, const krLinear::Point& high) : Range3d(low, high) {}
  BoundingBox(const krLinear::Range3d& range) : Range3d(range) {}

  BoundingBox& operator*=(const krLinear::AffineMatrix& matrix) { return *this = *this * matrix; }
  static void preMult(const krLinear::AffineMatrix& matrix, BoundingBox& box) { box *= matrix; }

  // Bit 0 of the index takes the upper x, bit 1 the upper y, bit 2 the upper z.
  krLinear::Point getCorner(int index) const {
    return {index & 1 ? max.x : min.x, index & 2 ? max.y : min.y, index & 4 ? max.z : min.z};
  }

  // Whether the box is one point; an empty box is not.
  bool isZero() const {
    return krLinear::equivalent(max - min, krLinear::Vector(0, 0, 0), krLinear::epsilonTol);
  }
};

}  // namespace krSupport
