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

Vec perpendicularAt(const nq_surface* surface, const krLinear::Vector2& uv) {
  const SurfacePoint at = evaluate(surface, uv.x, uv.y, 1);
  return cross(at.u, at.v);
}

// Whether the normal turns over between two points, and not merely bends far or has a crease there:
// where it does, the product of the partial derivatives vanishes.
bool turnsOverBetween(const nq_surface* surface, krLinear::Vector2 a, krLinear::Vector2 b) {
  constexpr int kHalvings = 20;
  constexpr double kVanishes = 1e-4;  // beside the ends
  Vec start = perpendicularAt(surface, a), end = perpendicularAt(surface, b);
  const double size = start.length() + end.length();
  for (int i = 0; i < kHalvings && start * end < 0; ++i) {
    const krLinear::Vector2 middle((a.x + b.x) / 2, (a.y + b.y) / 2);
    const Vec between = perpendicularAt(surface, middle);
    const bool isBefore = start * between < 0;
    (isBefore ? b : a) = middle;
    (isBefore ? end : start) = between;
  }
  return start * end < 0 && start.length() < kVanishes * size;
}

bool isFolded(const nq_surface* surface) {
  constexpr int kSteps = 16;
  const auto placeOf = [](int i, int j) {
    return krLinear::Vector2((i + 0.5) / kSteps, (j + 0.5) / kSteps);
  };
  Vec normals[kSteps][kSteps];
  const auto isFoldedBetween = [&](int i, int j, int k, int l) {
    return k >= 0 && l >= 0 && normals[i][j] * normals[k][l] < 0 &&
           turnsOverBetween(surface, placeOf(i, j), placeOf(k, l));
  };
  for (int i = 0; i < kSteps; ++i)
    for (int j = 0; j < kSteps; ++j) {
      normals[i][j] = perpendicularAt(surface, placeOf(i, j));
      if (isFoldedBetween(i, j, i - 1, j) || isFoldedBetween(i, j, i, j - 1)) return true;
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
