/*
 * Computes with boxes of floats and builds the planes of a frustum. Input in doubles goes through
 * the two rounding helpers, which move each bound outward if a float can't hold it exactly.
 * Operations that would make no sense on an invalid box return early, and the union treats one as
 * empty. A frustum is worked out once, in its constructor, and its planes are turned by the mean
 * of its corners.
 */
#include "krGeom/BoundingBox.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace krGeom {
namespace {

float roundDown(double value) {
  const float f = float(value);
  // The cast rounds to nearest and may land above. For example, 0.1 becomes about 0.100000001, so
  // the next float below, about 0.099999994, is taken.
  return f > value ? std::nextafter(f, -HUGE_VALF) : f;
}

// Negating swaps up and down, so one helper serves both directions.
float roundUp(double value) { return -roundDown(-value); }

}  // namespace

BoundingBox::BoundingBox(const krLinear::Point& low, const krLinear::Point& high) {
  for (int i = 0; i < 3; ++i) {
    min[i] = roundDown(low[i]);
    max[i] = roundUp(high[i]);
  }
}

BoundingBox::BoundingBox(const krLinear::Range3d& range) : BoundingBox(range.min, range.max) {
  if (range.isUnbounded()) setInvalid();
}

BoundingBox::BoundingBox(const krLinear::Point& p, float margin)
    : BoundingBox(p - krLinear::Vector(margin, margin, margin),
                  p + krLinear::Vector(margin, margin, margin)) {}

void BoundingBox::setInvalid() {
  // These bounds give way to any finite value in a minimum or maximum, so a union needs no special
  // first step.
  std::fill_n(min, 3, FLT_MAX);
  std::fill_n(max, 3, -FLT_MAX);
}

void BoundingBox::extend(const BoundingBox& box) {
  if (!box.isValid()) return;
  // A box can be invalid on one axis only; its leftover bounds must not enter the union.
  if (!isValid()) setInvalid();
  for (int i = 0; i < 3; ++i) {
    min[i] = std::min(min[i], box.min[i]);
    max[i] = std::max(max[i], box.max[i]);
  }
}

void BoundingBox::extend(float d) {
  if (!isValid()) return;
  for (int i = 0; i < 3; ++i) {
    // A negative distance shrinks the box. Beyond half the shortest side it becomes invalid, and
    // further calls of this method leave it so.
    min[i] -= d;
    max[i] += d;
  }
}

void BoundingBox::extendToCube() {
  if (!isValid()) return;
  const krLinear::VectorFlt half = halfDiagonal();
  const float longest = std::max({half.x, half.y, half.z});
  for (int i = 0; i < 3; ++i) {
    // Half sides of 1, 2 and 4 grow by 3, 2 and 0 at both ends, so the centre stays.
    const float grow = longest - half[i];
    min[i] -= grow;
    max[i] += grow;
  }
}

void BoundingBox::scale(float factor) {
  if (!isValid()) return;
  const krLinear::PointFlt middle = center();
  const krLinear::VectorFlt half = halfDiagonal() * factor;
  for (int i = 0; i < 3; ++i) {
    min[i] = middle[i] - half[i];
    max[i] = middle[i] + half[i];
  }
}

void BoundingBox::transform(const krLinear::AffineMatrix& matrix) {
  if (!isValid()) return;
  // The transform works in doubles, so rounding outward happens just once, at the end.
  const krLinear::Range3d range(krLinear::Point(min[0], min[1], min[2]),
                                krLinear::Point(max[0], max[1], max[2]));
  const krLinear::Range3d moved = range * matrix;
  *this = BoundingBox(moved.min, moved.max);
}

krLinear::PointFlt BoundingBox::center() const {
  return {(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2};
}

krLinear::VectorFlt BoundingBox::halfDiagonal() const {
  return {(max[0] - min[0]) / 2, (max[1] - min[1]) / 2, (max[2] - min[2]) / 2};
}

double BoundingBox::distance2(const krLinear::Point& p) const {
  double sum = 0;
  for (int i = 0; i < 3; ++i) {
    // At most one difference is positive. Between 2 and 5, a coordinate of 1 gives 1, one of 9
    // gives 4, and one of 3 gives 0.
    const double d = std::max({min[i] - p[i], p[i] - max[i], 0.0});
    sum += d * d;
  }
  return sum;
}

bool BoundingBox::contains(const BoundingBox& box) const {
  // Without this an empty box would pass as contained, since its reversed bounds exceed nothing.
  if (!isValid() || !box.isValid()) return false;
  for (int i = 0; i < 3; ++i) {
    if (box.min[i] < min[i] || box.max[i] > max[i]) return false;
  }
  return true;
}

bool BoundingBox::intersects2D(const BoundingBox& box) const {
  return isValid() && box.isValid() && min[0] <= box.max[0] && box.min[0] <= max[0] &&
         min[1] <= box.max[1] && box.min[1] <= max[1];
}

bool BoundingBox::intersects(const BoundingBox& box) const {
  return intersects2D(box) && min[2] <= box.max[2] && box.min[2] <= max[2];
}

bool equivalent(const BoundingBox& a, const BoundingBox& b, float tol) {
  for (int i = 0; i < 3; ++i) {
    // Written as a negation so that a NaN counts as different. A tolerance of 0 matches nothing,
    // not even equal boxes.
    if (!(std::abs(a.min[i] - b.min[i]) < tol && std::abs(a.max[i] - b.max[i]) < tol)) return false;
  }
  return true;
}

// The plane of a face's largest triangle; its normal points away from the inside. Without area it
// has no normal, and every point lies on it.
static krLinear::Plane outerPlane(const krLinear::Point face[4], const krLinear::Point& inside) {
  krLinear::Vector largest;
  krLinear::Point corner = face[0];
  for (int i = 0; i < 4; ++i) {
    const krLinear::Point& p = face[i];
    // Twice the triangle's area long. A side that meets a pointed end has two equal corners, which
    // leaves some of its triangles without area; trying all four finds one that has some.
    const krLinear::Vector normal = cross(face[(i + 1) % 4] - p, face[(i + 2) % 4] - p);
    if (normal.length2() <= largest.length2()) continue;
    largest = normal;
    corner = p;
  }
  // The normal's sign depends on which way round the corners run, so the inner point decides it.
  if (largest * (inside - corner) > 0) largest.reverse();
  return {corner, krLinear::Normal(largest)};
}

static krLinear::Point mean(const krLinear::Point* p, int n) {
  krLinear::Vector sum;
  for (int i = 0; i < n; ++i) sum += p[i].asVector();
  return krLinear::Point() + sum / n;
}

Frustum::Frustum(const krLinear::Point corners[8]) {
  // Each row goes round its face, so neighbours in it share an edge. After the two ends, each side
  // joins an edge of the first end to the matching edge of the second.
  constexpr int faces[6][4] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {0, 1, 5, 4},
                               {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
  std::copy_n(corners, 8, m_corners);
  for (int i = 0; i < 6; ++i) {
    krLinear::Point face[4];
    for (int k = 0; k < 4; ++k) face[k] = corners[faces[i][k]];
    m_planes[i] = outerPlane(face, mean(corners, 8));
  }
}

krLinear::Line Frustum::getRay() const { return {mean(m_corners, 4), mean(m_corners + 4, 4)}; }

krLinear::Vector Frustum::getVector() const { return getRay().direction; }

}  // namespace krGeom
