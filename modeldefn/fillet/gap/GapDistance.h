#pragma once

#include <optional>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The width of a panel gap in one plane across it: the distance between two outlines.

namespace msf {

struct Segment {
  Vector a, b;

  Vector at(double q) const { return (1 - q) * a + q * b; }
};

// The outline of a panel's edge: an arc and, from its end on, a straight close-out.
struct zs_msf_panelGap_side {
  Vector centre;
  Vector radial, tangent;  // unit: to the arc's start, and its direction there
  double r = 0;
  double theta = 0;    // how far it turns, in radians
  double ext_len = 0;  // of the close-out; 0: there is none
  // The section itself in place of the arc, where sections are no arcs. Both sides have it or none.
  krNQ::OwnedCurve crv = {};

  Vector radialAt(double angle) const {
    return std::cos(angle) * radial + std::sin(angle) * tangent;
  }
  Vector normal() const { return cross(radial, tangent); }
  Vector start() const { return centre + r * radial; }
  Vector end() const { return centre + r * radialAt(theta); }
  Segment closeOut() const { return {end(), end() + ext_len * radialAt(theta + 90 * kDegree)}; }
  // The angle of a direction from `radial` towards `tangent`, from 0 to 2 pi.
  double angleOf(const Vector& direction) const;
};

// 0 when they cross.
double zs_msf_panelGap_gap(const zs_msf_panelGap_side& one, const zs_msf_panelGap_side& other);

// Where two curves come nearest.
struct Approach {
  double distance = 0;
  double t1 = 0, t2 = 0;
};

// How near two segments come, with the fractions of both there. Of pairs that are equally near, the
// one nearest to one's start.
Approach zs_msf_seg_seg_dist(const Segment& one, const Segment& other);

}  // namespace msf
