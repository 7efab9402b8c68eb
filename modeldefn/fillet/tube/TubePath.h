#pragma once

#include <optional>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"

// The circles that a curve carries along, each across it.

namespace msf {

// The points centre + cos(a) X + sin(a) Y: a circle or, where the tube leans towards a mitre, the
// ellipse in which a slanting plane cuts it.
struct TubeSection {
  Vector centre, X, Y;
};

// A stretch of the curve without corners or jumps of its velocity.
class TubePath {
 public:
  // The strip's edge v = vmin is the curve, and the circle starts beside it, over the strip. The
  // law, which may be null, gives the radius over the interval `whole`, of which the strip may
  // cover a part.
  TubePath(krNQ::OwnedSurface strip, double radius, const nq_spline* radius_law, Interval whole);

  Interval domain() const { return surfaceDomainOf(m_strip).u; }

  struct Place {
    double t;
    TubeSection section, slope;  // by the parameter
    Vector T, outX, outY;        // unit; the latter go from the centre to the circle's X and Y
    double radius;
    double offTube;  // at most so far from the tube lies a section that leans where the curve bends
  };
  // Nothing where the curve has no direction or the tube no width, and where the mitres at both
  // ends run into each other.
  std::optional<Place> at(double t) const;
  std::optional<Place> atEnd(int end) const { return at(end ? domain().hi : domain().lo); }

  // Turn the circle about the curve: by an angle and, per parameter, a further one.
  void turn(double radians, double rate);
  // Lets the path start (0) or end (1) in the plane across N. The sections lean towards it evenly
  // all along, so that a straight tube remains one span. False when the path lies in that plane.
  bool endInPlane(int end, const Vector& N);
  bool leansAt(int end) const { return m_leans[end].x != 0 || m_leans[end].y != 0; }

 private:
  struct Lean {
    double x = 0, y = 0;  // how far X and Y reach along the curve
  };

  krNQ::OwnedSurface m_strip;
  double m_radius;
  const nq_spline* m_law;
  Interval m_whole;
  double m_turn = 0, m_turnRate = 0;
  Lean m_leans[2];
};

struct TubeInput {
  double radius;
  const nq_spline* radius_law;  // may be null
  double dist_tol;
  int strip_opts[2];  // for nq_srf_parallel_ruled_srf
};

// The paths of a whole curve, in its order, which meet in mitres at its corners. The circles start
// along one line all the way. None on failure.
std::vector<TubePath> tubePathsAlong(const nq_spline* curve, const TubeInput& input);

}  // namespace msf
