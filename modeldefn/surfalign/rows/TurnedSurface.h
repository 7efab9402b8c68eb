#pragma once

#include "modeldefn/surfalign/Values.h"

// Surfaces as the stages of an alignment want them: clamped, with the edge in question as edge 0.

namespace surfalign {

// A copy of a surface, clamped and turned in this way, on the unit square.
class TurnedSurface {
 public:
  TurnedSurface(const nq_surface* surface, int edge);

  nq_surface* get() const { return m_surface; }
  operator nq_surface*() const { return m_surface; }
  // The original takes the contents, with its own domain and orientation; nothing is left here.
  void moveInto(nq_surface* original);

 private:
  OwnedSurface m_surface;
  int m_edge;
  Interval m_u, m_v;
};

void clampKnots(nq_surface* surface, int dir);  // the shape stays
void clampKnots(nq_surface* surface);           // in both directions
inline OwnedSurface copyOf(const nq_surface* surface) { return OwnedSurface(nq_srf_copy(surface)); }

// The master behind a stretch of its edge, over the slave's u interval; a single span gets at least
// the slave's degree. Null when there is no such stretch.
OwnedSurface masterStrip(const nq_surface* master, int edge, const Interval& stretch,
                         const nq_surface* slave);
// Whether rows 0 to `lastDepth` of both mean the same by their control points: they have one
// degree, the same knots, and weights in one proportion.
bool sameLayout(const nq_surface* a, const nq_surface* b, int lastDepth);
// Whether the weight changes along one of these rows.
bool weightsVary(const nq_surface* surface, int lastDepth);

// A row of control points with its own weights, where zs_get_CV_row_from_srf gives the edge's.
OwnedSpline weightedRow(const nq_surface* surface, int edge, int depth);
std::vector<Vec> rowPoints(const nq_surface* surface, int depth);  // behind edge 0
// How far each point is along a polygon, from 0 to 1; empty when it has no length.
std::vector<double> chordFractions(std::span<const Vec> polygon);
// Where the columns of control points stand along edge 0, from 0 to 1.
std::vector<double> columnPlaces(const nq_surface* surface);

}  // namespace surfalign
