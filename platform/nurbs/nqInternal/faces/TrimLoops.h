#pragma once

#include <vector>

#include "nq/nq_records.h"

// Points and lines of the parameter plane against trimming curves.
//
// A loop is closed by straight lines where its edges leave gaps. One that runs once around a closed
// surface ends a period away from its start; then the direction of the nearest curve tells inside
// from outside: a face lies to the left of its boundaries.

namespace nqi {

// Where a curve crosses a line of constant u (dir 0) or v (dir 1).
struct LineHit {
  double at;             // the other parameter
  int way;               // 1: the curve passes towards greater values, -1: towards smaller ones
  const nq_tedge* edge;  // null in a gap between edges
  double t;              // parameter of the edge's (u, v) curve
};
// Appends the hits of one loop, in its order. Touching points do not count.
void crossLine(const nq_boundary* bnd, int dir, double value, std::vector<LineHit>& hits);

enum class Side { kOutside, kInside, kOn };  // on: within NQ_tol_knot of a curve

// The closed directions of the surface under a loop; without one all are open.
struct Periods {
  explicit Periods(const nq_surface* s);
  void bringInside(double* uv) const;  // into the domain where it is closed

  double of[2] = {};  // 0 in open directions
  double low[2] = {};
};
// The direction in which a loop runs around the surface, -1 when it is closed in (u, v).
int wrapDirection(const nq_boundary* bnd, const Periods& periods);

Side locate(const nq_boundary* bnd, const double* uv);  // its direction does not matter
Side locate(const nq_face* face, const double* uv);

// The parameters that a face covers, exactly; false without any loop.
bool trimBox(const nq_face* face, double* lo, double* hi);
// A single loop around a closed surface leaves one of its ends in the face: widens a box of the
// loops to there.
void addOpenEnds(const nq_face* face, double* lo, double* hi);

// The largest distance at equal parameters between an edge's curve in space and the image of its
// (u, v) curve; 0 without one of them.
double edgeGap(const nq_tedge* edge);

}  // namespace nqi
