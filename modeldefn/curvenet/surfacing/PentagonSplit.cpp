#include <numbers>

#include "modeldefn/curvenet/surfacing/FaceSplit.h"

// A five-sided face becomes two four-sided ones by a curve from one side to the corner opposite.
// With the two sides at that corner taken as one, the face has a Coons patch, and the curve is the
// iso-curve that ends in the corner. Nine points of each side are tried. A good curve halves the
// corner, meets the side squarely and is short beside it.

namespace krModeling {

using namespace surfalign;
using namespace surfacing;

namespace {

struct Candidate {
  OwnedSpline curve;  // from the side to the corner
  Vec cornerNormal;
  double score = -1;
};

// Above 0 when the curve leaves the corner between both sides, largest in their middle. All
// directions lead away from the corner.
double cornerBisectScore(const Vec& chord, const Vec& curve, const Vec& before, const Vec& behind) {
  constexpr double kMargin = 0.001745;  // 0.1 degree between the chord's line and a side
  const Vec normal = unit(cross(behind, before)), x = unit(across(chord, normal));
  Vec y = cross(normal, x);
  if (y * before < 0) y.reverse();
  const auto angle = [&](const Vec& v) { return std::atan2(v * y, v * x); };
  const auto isClear = [](double a) { return a > kMargin && a < std::numbers::pi - kMargin; };
  if (!isClear(angle(before)) || !isClear(-angle(behind))) return -1;
  return (angle(behind) - angle(curve)) * (angle(curve) - angle(before));
}

// The split of one side at parameter t. Its score leaves the lengths out.
Candidate candidateAt(const std::vector<OwnedSpline>& sides, int split, double t) {
  const auto side = [&](int i) { return sides[(split + i) % 5].get(); };
  std::vector<OwnedSpline> top;
  top.push_back(copyOnto(side(3), {0, t}, true));
  top.push_back(copyOnto(side(2), {t, 1}, true));
  OwnedSurface patch;
  NQI_createBoundarySurface(side(0), side(1), joinSplines(std::move(top)),
                            copyOnto(side(4), {}, true), 0, 0, patch.address());
  Candidate candidate;
  if (patch) candidate.curve.reset(nq_bs_srf_u(t, patch, nullptr));
  if (!candidate.curve) return candidate;

  const Vec before = -unit(evaluate(side(2), 1).derivative);
  const Vec behind = unit(evaluate(side(3), 0).derivative);
  const CurvePoint start = evaluate(candidate.curve, 0), end = evaluate(candidate.curve, 1);
  candidate.cornerNormal = unit(cross(behind, before));
  candidate.score = cornerBisectScore(start.point - end.point, -end.derivative, before, behind);
  if (candidate.score > 0)
    candidate.score *= sineBetween(unit(evaluate(side(0), t).derivative), unit(start.derivative));
  return candidate;
}

struct Choice {
  int side = 0;
  double fraction = 0.1, score = -HUGE_VAL;
};

Choice chooseSplit(const std::vector<OwnedSpline>& sides) {
  Choice best;
  for (int side = 0; side < 5; ++side) {
    const double sideLength = lengthOf(sides[side]);
    for (int j = 1; j <= 9; ++j) {
      const Candidate candidate = candidateAt(sides, side, j / 10.0);
      double score = candidate.score;
      if (const double length = score > 0 ? lengthOf(candidate.curve) : 0; length > NQ_tol_dist)
        score *= sideLength / length;
      if (score > best.score) best = {side, j / 10.0, score};
    }
  }
  return best;
}

// Bends the whole curve so that its tangent at one end (0 or 1) is perpendicular to a normal.
void alignEndTangent(nq_spline* curve, int end, const Vec& normal) {
  const Vec arm = (evaluate(curve, end).derivative * normal) / 3 * normal;
  addCorrection(curve, end ? bezierOf({{}, {}, arm, {}}) : bezierOf({{}, -arm, {}, {}}), end);
}

OwnedSpline buildSplitCurve(const std::vector<OwnedSpline>& sides, int side,
                            const SplitPoint& split) {
  Candidate candidate = candidateAt(sides, side, split.t);
  if (!isSound(candidate.curve.get())) return {};
  if (split.normal) alignEndTangent(candidate.curve, 0, *split.normal);
  alignEndTangent(candidate.curve, 1, candidate.cornerNormal);
  const double tolerance = std::max(0.001 * lengthOf(candidate.curve), NQ_tol_dist);
  const SplitCurveEnd corner{pointAt(candidate.curve, 1), candidate.cornerNormal};
  return finishSplitCurve(std::move(candidate.curve), tolerance, {split.place.point, split.normal},
                          corner);
}

}  // namespace

void CNetFaceInfo::Quadrify5(CNetInterface* iface) {
  const std::vector<OwnedSpline> sides = sideCurvesOf(*this);
  if (sides.size() != 5) return;
  const Choice choice = chooseSplit(sides);
  const auto split = findSplitPoint(Edge(choice.side), sides[choice.side], choice.fraction);
  if (!split) return;
  OwnedSpline curve = buildSplitCurve(sides, choice.side, *split);
  if (!curve) return;

  CNetVertexInfo* corner = Edge((choice.side + 2) % 5).back()->V2();
  CNetVertexInfo* vertex = splitVertexAt(*iface, *split);
  CNetSegmentInfo segment = addSplitCurve(*iface, std::move(curve), corner, vertex);
  addPart(*iface, *this, corner, vertex, {&segment});
  addPart(*iface, *this, vertex, corner, {&segment});
}

}  // namespace krModeling
