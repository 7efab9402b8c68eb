/*
 * Builds frames by settling one axis first and fitting the others to it. In space, z comes first,
 * x is what remains of its direction at right angles to z, and y follows from both. Default
 * directions are swapped when they would run along an axis already settled.
 */
#include "modeldefn/items/axes.h"

#include "krLinear/operations.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Vector;

namespace {

// 1 along the axis, -1 against it, else 0.
int senseAlong(const Vector& v, const Vector& axis) {
  // At most one of the tests holds for a unit axis, so their difference is the sign.
  return equivalent(v, axis, krLinear::epsilonTol) - equivalent(v, -axis, krLinear::epsilonTol);
}

}  // namespace

Vector orthogonal_complement(const Vector& v) { return {-v.y, v.x, 0}; }
Vector orthogonal_complement(const direction* d) {
  return orthogonal_complement(d->evalDirection());
}

// X is the default, unless z runs along it and would leave nothing: then it is Y with the sign of
// z, so z = (-1, 0, 0) gives (0, -1, 0). An invalid z leaves v as it is.
Vector first_proj_axes(const Normal& z, const direction* wanted) {
  Vector v = Vector::xAxis;
  if (wanted)
    v = wanted->evalDirection();
  else if (const int sense = senseAlong(z, Vector::xAxis))
    v.set(0, sense, 0);
  // As a double cross product, which stays at right angles when v is nearly z.
  return z.isValid() ? cross(cross(z, v), z) : v;
}

Vector second_proj_axes(const Normal& z, const Normal& x, const direction* wanted) {
  Vector v = Vector::yAxis;
  if (wanted)
    v = wanted->evalDirection();
  else if (const int sense = senseAlong(x, Vector::yAxis))
    v.set(-sense, 0, 0);
  // Takes away the parts of v along z and x, which is exact only if those are at right angles.
  const Normal rest(v - z * (v * z) - x * (v * x));
  if (!x.isValid() || !z.isValid()) return rest;
  // Of the rest only the side counts: when it is short, its direction is mostly rounding.
  const Normal y(cross(z, x));
  // A wanted direction with no rest gives an invalid axis, a default the right-handed one: z = (0,
  // 1, 0) and x = (1, 0, 0) leave nothing of Y, and the result is (0, 0, -1).
  if (!rest.isValid()) return wanted ? rest : y;
  return rest * y < 0 ? -y : y;
}

void base_axis(const direction* axis1, const direction* axis2, Normal& u, Normal& v) {
  if (axis1) {
    u = axis1->evalDirection();
    v = orthogonal_complement(axis1);
    // The second axis only picks the side: axis1 = (1, 0) and axis2 = (0.2, -1) turn v from (0, 1)
    // to (0, -1).
    if (axis2 && axis2->evalDirection() * v < 0) v = -v;
  } else if (axis2) {
    // Turned back by a quarter, so that axis2 = (0, 1) gives u = (1, 0).
    u = -orthogonal_complement(axis2);
    v = axis2->evalDirection();
  } else {
    u = Normal::xAxis;
    v = Normal::yAxis;
  }
}

void base_axis(const direction* axis1, const direction* axis2, const direction* axis3, Normal& u,
               Normal& v, Normal& w) {
  // The order matters: u is fitted to w, and v to both.
  w = axis3 ? axis3->evalDirection() : Vector::zAxis;
  u = first_proj_axes(w, axis1);
  v = second_proj_axes(w, u, axis2);
}

void build_axes(const direction* axis, const direction* reference, Normal& x, Normal& y,
                Normal& z) {
  z = axis ? axis->evalDirection() : Vector::zAxis;
  x = first_proj_axes(z, reference);
  y = cross(z, x);
}

}  // namespace krModelDefn
