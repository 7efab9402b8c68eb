#pragma once

#include <optional>
#include <vector>

#include "nqInternal/search/PatchTree.h"

namespace nqi {

// One of two surfaces that are intersected: a surface, a face's surface or a procedural offset. It
// borrows that object. For one thread at a time, since searches halve the patches of its tree.
class Sheet {
 public:
  struct Frame {
    double P[3], S[2][3], N[3];  // point, partials, unit normal
  };
  // A part without creases, in which the surface is evaluated: at its rim from inside, and beyond
  // it on the other side of a smooth seam, else along the tangents.
  struct Cell {
    double lo[2], hi[2];
    bool operator==(const Cell&) const = default;
  };

  Sheet(const nq_ob* ob, double tol);

  bool valid() const { return m_base && !tree.empty(); }
  const nq_surface* base() const { return m_base; }
  const nq_ob* object() const { return m_ob; }
  double offset() const { return m_offset; }
  bool closed(int dir) const { return m_closed[dir]; }
  // True when the edge at the end of a direction is one point.
  bool pole(int dir, int way) const { return m_pole[dir][way > 0]; }
  double low(int dir) const { return m_cuts[dir].front(); }
  double high(int dir) const { return m_cuts[dir].back(); }
  double size() const { return m_size; }
  // About the length of a span at uv: details may be that small.
  double span(int dir) const { return m_span[dir]; }

  // True when uv lies on an edge across a direction that is no seam.
  bool onRim(const double* uv, int dir) const {
    return !closed(dir) && (uv[dir] <= low(dir) || uv[dir] >= high(dir));
  }

  // The first joint on the way between two parameters, see joints().
  std::optional<double> jointBetween(int dir, double from, double to) const;

  void wrap(double* uv) const;  // from beyond a smooth seam into the domain

  Cell whole() const { return {{low(0), low(1)}, {high(0), high(1)}}; }  // creases and all
  Cell cellAt(const double* uv) const;
  // The cell across the rim of a cell at uv, in a direction and way; false at the surface's edge.
  bool nextCell(Cell& cell, int dir, int way) const;
  void frame(const double* uv, const Cell& cell, Frame& f) const;
  void point(const double* uv, const Cell& cell, double* P) const;
  // Moves uv to the nearest point of P in its neighbourhood, whose frame f becomes.
  void foot(const double* P, double* uv, Frame& f) const;
  // The shape operator in the orthonormal tangent vectors E1, E2: s11, s12, s22.
  bool shape(const double* uv, const Cell& cell, const double* E1, const double* E2,
             double* S) const;

  PatchTree tree;

 private:
  const nq_ob* m_ob;
  const nq_surface* m_base;
  double m_tol, m_offset = 0, m_sign = 1, m_size = 0, m_span[2];
  bool m_closed[2], m_pole[2][2];
  bool m_smooth[2] = {};          // goes on without a kink across its seam
  std::vector<double> m_cuts[2];  // ends of the domain and creases, rising
  std::vector<double> m_joints[2];
};

}  // namespace nqi
