#pragma once

#include <array>
#include <vector>

#include "nqInternal/intersection/Sheet.h"

namespace nqi {

// A common point of two surfaces with the direction of their intersection there.
struct Place {
  double uv[2][2];  // on either surface
  double P[3];
  double T[3];     // N1 x N0, unit
  double d[2][2];  // changes of uv along T
  double sine;     // of the angle between the surfaces
};

// Follows intersection curves of two surfaces.
class Tracer {
 public:
  struct Cells {
    Sheet::Cell of[2];
    // How far a curve may leave them, in parameters: one that runs along an edge may lie beside it.
    double beyond[2][2] = {};
    bool contact = false;  // the curve is one along which the surfaces touch
  };
  // Between two places the curve is the cubic that has their points and directions, in space and
  // in both parameter planes, within tol.
  struct Path {
    std::vector<Place> places;  // along T
    Cells cells;
    bool closed = false;  // the last place is the first one again
    // The places in runs of a few, each with the range of P, uv[0] and uv[1], for searches. The
    // last place of a run is the first one of the next.
    struct Run {
      size_t first, last;
      std::array<double, 7> lo, hi;
    };
    std::vector<Run> runs;
    int tries = 0;  // steps that were tried to find it
    void findRuns();
  };

  Tracer(const Sheet& a, const Sheet& b, double tol);

  // Moves x to the point of the intersection in the plane through Q with normal T.
  bool settle(Place& x, const Cells& cells, const double* Q, const double* T) const;
  // Moves x to the point of the intersection where uv[sheet][dir] is what it is.
  bool settleOn(Place& x, const Cells& cells, int sheet, int dir) const;
  // Moves x to a point of the intersection nearby.
  bool settleNear(Place& x, const Cells& cells) const;

  Cells cellsAt(const Place& x) const;
  static Place interpolate(const Place& a, const Place& b, double f, double length);
  // All of the curve through x within its cells: forwards and backwards up to a rim or a point
  // where the surfaces touch. Empty when it leaves at once.
  Path follow(const Place& x, const Cells& cells) const;
  bool complete(Place& x, const Cells& cells) const;  // from uv
  // How far uv lies outside the cells, in space; the worst rim.
  struct Rim {
    int sheet = -1, dir = 0, way = 0;
    double out = 0;
  };
  Rim worstRim(const Place& x, const Cells& cells) const;

  // True when the curve between two neighbours passes x.
  bool between(const Place& a, const Place& b, const Place& x) const;
  // The length of the curve between two neighbours.
  static double length(const Place& a, const Place& b);

  const Sheet& sheet(int i) const { return *m_sheets[i]; }
  double slack() const { return m_slack; }
  double longestStep() const { return 0.1 * m_size; }

 private:
  enum End { kNone, kRim, kClosed, kTouch };

  bool parting(const Place& x, const Cells& cells, double* E1, double* E2, double* K) const;
  bool completeContact(Place& x, const Cells& cells) const;
  bool settleContact(Place& x, const Cells& cells, const double* Q, const double* T) const;
  bool advance(const Place& a, Place& b, const Cells& cells, int way, double step, End& end) const;
  End march(std::vector<Place>& path, const Cells& cells, int way, const Place& first,
            int& tries) const;
  void trim(Path& path) const;
  bool strays(const Place& a, Place& b, const Cells& cells, int way) const;
  bool cut(const Place& a, Place& b, const Cells& cells, int way) const;
  bool enterPole(const Place& a, Place& b, const Cells& cells, const Rim& rim) const;
  void turnAtPole(Place& x, const Cells& cells, int way) const;
  bool endAtPole(std::vector<Place>& path, const Cells& cells) const;
  bool touch(const Place& a, Place& b, const Cells& cells, int way) const;
  double gap(const Place& a, const Place& b, const Cells& cells, int way) const;

  const Sheet* m_sheets[2];
  double m_tol, m_slack, m_size;
};

}  // namespace nqi
