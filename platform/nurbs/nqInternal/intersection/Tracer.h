#pragma once

#include <array>
#include <vector>

#include "nq/nq_vector.h"
#include "nqInternal/intersection/Sheet.h"

namespace nqi {

// A common point of two surfaces with the direction of their intersection there.
struct Place {
  double uv[2][2];  // on either surface
  double P[3];
  double T[3];     // N1 x N0, unit
  double d[2][2];  // changes of uv along T
  double sine;     // of the angle between the surfaces; 0 where a curve ends since they touch
};

// The length of the chords between places.
template <class Places>
double lengthOf(const Places& places) {
  double sum = 0;
  for (size_t i = 1; i < places.size(); ++i) sum += nq_v_dist(places[i - 1].P, places[i].P, 3);
  return sum;
}

// Follows intersection curves of two surfaces, which it borrows. For one thread at a time.
class Tracer {
 public:
  // Below this sine (3 degrees) a gap between the surfaces moves their intersection by more than 20
  // times as much: they count as touching.
  static constexpr double kSharp = 0.05;

  // Where a curve is followed.
  struct Cells {
    Sheet::Cell of[2];
    double beyond = 0;     // how far, in space, one that runs along a rim may lie outside
    bool contact = false;  // the curve is one along which the surfaces touch
  };
  // Between two places the curve is the cubic that has their points and directions, in space and
  // in both parameter planes. Where a surface is smooth but its parameters change their pace, a
  // place stands twice, with the directions on either side.
  struct Path {
    std::vector<Place> places;  // along T
    Cells cells;
    bool closed = false;   // the last place is the first one again
    bool givenUp = false;  // it took too many steps, and the curve goes on
    int tries = 0;         // steps that were tried to find it
    // The places in runs of a few, each with the range of P, uv[0] and uv[1], for searches. The
    // last place of a run is the first one of the next.
    struct Run {
      size_t first, last;
      std::array<double, 7> lo, hi;
    };
    std::vector<Run> runs = {};

    void findRuns();
    void reverse();
  };
  // A side of a cell, and how far a place lies beyond what is allowed there, in space.
  struct Rim {
    int sheet = -1, dir = 0, way = 0;
    double out = 0;
  };

  // Paths take 0.6 of the tolerance and leave the rest to whoever makes splines of them.
  Tracer(const Sheet& a, const Sheet& b, double tol);

  // Moves x to the point of the intersection in the plane through Q with normal T.
  bool settle(Place& x, const Cells& cells, const double* Q, const double* T) const;
  // Moves x to the point of the intersection where uv[sheet][dir] is what it is.
  bool settleOn(Place& x, const Cells& cells, int sheet, int dir) const;
  // Moves x to a point of the intersection nearby.
  bool settleNear(Place& x, const Cells& cells) const;
  // Point and direction from the parameters; false where there is no direction.
  bool complete(Place& x, const Cells& cells) const;

  // A curve crosses a seam at x, which lies on it. Paths that leave there end at x, also when they
  // cross at so flat an angle that they would hardly get beyond the seam.
  void addSeamCrossing(const Place& x, int sheet, int dir);

  // All of the curve through x within its cells: forwards and backwards up to a rim, a pole or a
  // point where the surfaces touch. Empty when it leaves at once.
  Path follow(const Place& x, const Cells& cells) const;

  // The curve of contact through x or close beside it: the floor of the valley between the
  // surfaces, as far as they are within the tolerance there. Empty when they only touch in a point,
  // and when they pass through each other all along, so that exact curves run on either side.
  Path followContact(Place x) const;

  Cells cellsAt(const Place& x) const;
  Rim worstRim(const Place& x, const Cells& cells) const;
  // True when x is within a few tolerances of a pole that lies on the other surface.
  bool atPole(const Place& x) const;
  // True when the surfaces, going on as they slope and bend at x, would part by far more than the
  // tolerance within their size.
  bool part(const Place& x, const Cells& cells) const;

  // The place at a fraction of the cubic between two neighbours; then the one nearest to P.
  static Place interpolate(const Place& a, const Place& b, double f, double length);
  static Place nearest(const Place& a, const Place& b, const double* P);
  static double length(const Place& a, const Place& b);
  bool between(const Place& a, const Place& b, const Place& x) const;  // it passes x

  const Sheet& sheet(int i) const { return *m_sheets[i]; }
  double tolerance() const { return m_tol; }
  // Ends of curves are this exact whatever the tolerance is.
  double slack() const { return m_slack; }
  // The longest step along a curve. With longer ones the smaller surface might be passed in a few
  // that happen to fit.
  double longestStep() const { return 0.1 * m_size; }

 private:
  enum End { kNone, kRim, kClosed, kTouch, kGivenUp };
  // An edge that is one point and lies on the other surface.
  struct Pole {
    Rim rim;
    double P[3], foot[2], gap;
  };

  // Where two curves cross or nearly do, see TracerSaddle.cpp.
  struct Saddle {
    Place x;  // in the direction of the curve that comes from there
    // The normal towards which N1 x N0 turns to the left, times the first surface's height.
    double up[3];
    bool touches;

    bool parts(const Place& a, const Place& b) const;  // the ends of a step are on different curves
  };

  struct SeamCrossing {
    Place x;
    int way;  // in which a path leaves its surface there
  };

  bool reachSeam(const Place& a, Place& b, int way) const;
  double nearJoint(const Place& x, int sheet, int dir) const;
  bool turnAtJoint(Place& x, const Cells& cells, int way) const;
  bool cutAtJoint(const Place& a, Place& b, const Cells& cells, int way) const;
  void findPoles();
  bool enterPole(const Place& a, Place& b, const Cells& cells, int way, double step) const;
  void turnAtPole(Place& x, const Cells& cells, int way) const;

  bool parting(const Place& x, const Cells& cells, double* E1, double* E2, double* K) const;
  bool startContact(Place& x, const Cells& cells) const;
  bool isContactCurve(const Path& path) const;
  bool completeContact(Place& x, const Cells& cells) const;
  bool settleContact(Place& x, const Cells& cells, const double* Q, const double* T) const;

  End march(std::vector<Place>& path, const Cells& cells, int way, const Place& first,
            int& tries) const;
  bool advance(const Place& a, Place& b, const Cells& cells, int way, double step, End& end) const;
  bool strays(const Place& a, Place& b, const Cells& cells, int way) const;
  bool reachLine(const Place& a, Place& b, const Cells& cells, int way, int sheet, int dir,
                 double bound) const;
  bool races(const Place& from, const Place& end) const;
  bool leadsInside(const Place& a, const Cells& cells, int way) const;
  bool cut(const Place& a, Place& b, const Cells& cells, int way) const;
  bool findSaddle(const Place& a, const Cells& cells, int way, double step, Saddle& saddle) const;
  double gap(const Place& a, const Place& b, const Cells& cells, int way) const;
  void pullIn(Path& path) const;

  const Sheet* m_sheets[2];
  double m_tol, m_slack, m_size;  // the size of the smaller surface
  std::vector<Pole> m_poles;
  std::vector<SeamCrossing> m_seamCrossings;
};

}  // namespace nqi
