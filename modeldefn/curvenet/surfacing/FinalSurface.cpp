#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SideFit.h"

// The final surface is a bicubically blended Coons surface, built as a Boolean sum. Two copies of
// the face's cubic corner patch each get the first two rows of control points fitted along one pair
// of opposite sides. The fits leave the corners alone, so in the sum of both less the corner patch
// every side has the rows that were fitted to it.

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

constexpr int kLeastDegree = 5;  // along a side: two control points at each end are held

// The side with more detail goes first and leaves its knots to the other.
int complexityOf(const CNetEdge& edge) {
  return edge.IsDegenerate() ? 0 : edge.numSpans() + 10 * (edge.Segments() - 1);
}

// The corner patch with the two sides fitted that run in a direction.
OwnedSurface fitOppositeSides(const CNetFace& face, int direction, std::vector<SideFit>& fits) {
  int first = direction, second = oppositeSide(first);
  const int degree = std::max({kLeastDegree, face.Edge(first)->GetMaxSplineDegree(),
                               face.Edge(second)->GetMaxSplineDegree()});
  OwnedSurface surface(face.QuinticToCubicBezier());
  for (int raised = 3; raised < degree; ++raised) nq_srf_deg_up(surface, direction);
  const int spans = direction == 0 ? face.NUfixed() : face.NVfixed();
  const auto addKnot = direction == 0 ? nq_srf_add_knu : nq_srf_add_knv;
  for (int j = 1; j < spans; ++j) addKnot(double(j) / spans, 1, surface, NQ_tol_knot);

  if (complexityOf(*face.Edge(second)) > complexityOf(*face.Edge(first))) std::swap(first, second);
  fits[first].fitRows(surface);
  fits[second].fitRows(surface);
  return surface;
}

// A point of a surface, for each of the two parameter lines through it with the line's tangent and
// what lies across it.
struct Crossing {
  double u, v;
  Vec tangents[2], widths[2];
};

Crossing crossingAt(const nq_surface* surface, double u, double v) {
  const SurfacePoint at = evaluate(surface, u, v, 1);
  const Vec alongU = unit(at.Su), alongV = unit(at.Sv);
  return {u, v, {alongU, alongV}, {across(at.Sv, alongU), across(at.Su, alongV)}};
}

// Whether what lies across a parameter line changes sides between two points, through a narrow
// place. Over a sharp rib it keeps its width.
bool changesSides(const nq_surface* surface, int direction, Crossing a, Crossing b) {
  constexpr double kNarrow = 0.1;  // beside both ends: it turns by some 170 degrees
  constexpr int kHalvings = 8;     // enough to find a tenth
  const Vec start = a.widths[direction], end = b.widths[direction];
  if (!(a.tangents[direction] * b.tangents[direction] > 0 && start * end < 0)) return false;
  const double narrow = kNarrow * std::min(start.length(), end.length());
  for (int i = 0; i < kHalvings; ++i) {
    const Crossing middle = crossingAt(surface, (a.u + b.u) / 2, (a.v + b.v) / 2);
    const Vec& width = middle.widths[direction];
    if (width.length() < narrow) return true;
    (start * width < 0 ? b : a) = middle;
  }
  return false;
}

// Whether the surface is folded. Only what is sure counts: steep saddles and twisted strips turn as
// far, but on a longer way.
bool isFolded(const nq_surface* surface) {
  constexpr int kLines = 16, kWay = kLines / 4;
  Crossing grid[kLines][kLines];
  for (int i = 0; i < kLines; ++i)
    for (int j = 0; j < kLines; ++j) {
      const Crossing& at = grid[i][j] = crossingAt(surface, (i + 0.5) / kLines, (j + 0.5) / kLines);
      if ((i >= kWay && changesSides(surface, 0, grid[i - kWay][j], at)) ||
          (j >= kWay && changesSides(surface, 1, grid[i][j - kWay], at)))
        return true;
    }
  return false;
}

}  // namespace

int CNetFace::ComputeFinalSurface() {
  if (!m_quintic) return 0;
  std::vector<SideFit> fits;
  for (int side = 0; side < 4; ++side) fits.emplace_back(*this, side);
  OwnedSurface alongV = fitOppositeSides(*this, 1, fits), alongU = fitOppositeSides(*this, 0, fits);
  m_final = booleanSum(std::move(alongV), std::move(alongU), OwnedSurface(QuinticToCubicBezier()));
  if (!m_final) return 0;
  bool passed = true;
  for (SideFit& fit : fits) passed = fit.judge(m_final) && passed;
  if (!isFolded(m_final)) return passed;
  for (CNetEdge* edge : m_edges) edge->FitEd(HUGE_VAL);
  return 0;
}

}  // namespace krModeling
