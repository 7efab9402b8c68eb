#pragma once

#include <optional>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/tube/RoundFit.h"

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
  static constexpr double kSamePlace = 1e-9;  // as a share of the radius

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
    // What brings it back there, in the circle's control points; empty for a section without.
    std::vector<Vector> corrections = {};
  };
  // Nothing where the curve has no direction or the tube no width.
  std::optional<Place> at(double t) const;
  std::optional<Place> atEnd(int end) const { return at(end ? domain().t1 : domain().t0); }

  // Turn the circle about the curve: by an angle and, per parameter, a further one.
  void turn(double radians, double rate);
  // Lets the path start (0) or end (1) in the plane across N. The sections lean towards it evenly
  // all along, so that a straight tube remains one span. False when the path lies in that plane.
  bool endInPlane(int end, const Vector& N);
  bool leansAt(int end) const { return m_leans[end].x != 0 || m_leans[end].y != 0; }

  // The foot on the curve, which goes straight on beyond its ends, of a point next to the tube. The
  // search starts from a parameter.
  struct Foot {
    double t;
    Vector out;     // unit, from the foot
    double height;  // above the tube
  };
  std::optional<Foot> footOf(const Vector& P, double from) const;
  // Moves the points of an end that leans, one at each angle of `round`, which has to outlive the
  // path. All sections between are then brought back onto the tube.
  void moveEnd(int end, const RoundFit& round, std::vector<Vector> moves);

 private:
  struct Lean {
    double x = 0, y = 0;  // how far X and Y reach along the curve
  };
  struct Frame {
    double t;
    Vector P, dP, d2P, T, dT, X, Y, dX, dY;
    double speed, r, dr;
  };
  std::optional<Frame> frameAt(double t) const;  // within the domain
  void correct(Place& place) const;

  krNQ::OwnedSurface m_strip;
  double m_radius;
  const nq_spline* m_law;
  Interval m_whole;
  double m_turn = 0, m_turnRate = 0;
  Lean m_leans[2];
  const RoundFit* m_round = nullptr;
  std::vector<Vector> m_moves[2];
};

}  // namespace msf
