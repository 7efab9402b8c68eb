#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SideFit.h"

// The final surface is a bicubically blended Coons surface, built as a Boolean sum. Two copies of
// the face's cubic corner patch each get the first two rows of control points fitted along one pair
// of opposite sides. The fits leave the corners alone, so in the sum of both less the corner patch
// every side has the rows that were fitted to it.

namespace krModeling {

using namespace surfalign;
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

// Whether what lies across a parameter line changes sides on its way: it turns round the line by
// far more than a right angle, and not by winding but through a narrow place. A line that bends
// sharply keeps it on its side, over a crease or a rib too.
bool changesSides(std::span<const SurfacePoint> line, Vec SurfacePoint::*along,
                  Vec SurfacePoint::*other) {
  constexpr double kNarrow = 0.5;  // beside both ends
  Vec carried;                     // from the first point, without a twist
  double narrowest = HUGE_VAL;
  for (const SurfacePoint& at : line) {
    const Vec tangent = unit(at.*along), width = across(at.*other, tangent);
    carried = &at == &line.front() ? width : carried.length() * unit(across(carried, tangent));
    narrowest = std::min(narrowest, width.length());
    if (width * carried < 0 && narrowest < kNarrow * std::min(width.length(), carried.length()))
      return true;
  }
  return false;
}

bool isFolded(const nq_surface* surface) {
  constexpr int kLines = 16;
  SurfacePoint alongU[kLines][kLines], alongV[kLines][kLines];
  for (int i = 0; i < kLines; ++i)
    for (int j = 0; j < kLines; ++j)
      alongU[j][i] = alongV[i][j] = evaluate(surface, (i + 0.5) / kLines, (j + 0.5) / kLines, 1);
  for (int k = 0; k < kLines; ++k)
    if (changesSides(alongU[k], &SurfacePoint::u, &SurfacePoint::v) ||
        changesSides(alongV[k], &SurfacePoint::v, &SurfacePoint::u))
      return true;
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
