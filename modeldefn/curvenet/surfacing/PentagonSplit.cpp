#include <numbers>

#include "modeldefn/curvenet/surfacing/CNetEdge.h"
#include "modeldefn/curvenet/surfacing/FaceSplit.h"

// A five-sided face becomes two four-sided ones by a curve from one side to the corner opposite.
// With the two sides at that corner taken as one, the face has a Coons patch, and the curve is the
// iso-curve that ends in the corner. Nine points of each side are tried. A good curve halves the
// corner, meets the side squarely and is short beside it.

namespace krModeling {

using namespace nqv;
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
    candidate.score *= sineOrUpright(unit(evaluate(side(0), t).derivative), unit(start.derivative));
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

CNetCurvePoint derivativesAt(const nq_spline* curve, double t) {
  double d[3][3] = {};
  nq_eval1_2(t, curve, d[0], d[1], d[2]);
  return {Vec(d[0]), Vec(d[1]), Vec(d[2])};
}

// How a curve that leaves a corner of a tangent network must bend out of the tangent plane, at unit
// speed, for the four faces there to meet smoothly: as on the surface that has the bends of the
// three curves that are there already. Nothing when those fix no such surface, or a wild one.
std::optional<Vec> bendAt(const CNetVertexInfo& vertex, const Vec& direction) {
  constexpr double kMostExcess = 2;  // over the largest of the three
  const auto normal = vertex.CalculateNormal();
  if (!normal || vertex.Splines() != 3) return {};
  Vec tangents[3];
  double bends[3], largest = 0, bend = 0;
  for (int i = 0; i < 3; ++i) {
    const nq_spline* curve = vertex.Spline(i);
    const auto distance = [&](double t) {
      return (pointAt(curve, t) - vertex.Position()).length();
    };
    const Interval domain = domainOf(curve);
    const CNetCurvePoint at =
        derivativesAt(curve, std::ranges::min({domain.t0, domain.t1}, {}, distance));
    tangents[i] = unit(at.first);
    bends[i] = at.second * *normal / at.first.length2();
    largest = std::max(largest, std::abs(bends[i]));
  }
  const auto sine = [&](const Vec& a, const Vec& b) { return cross(a, b) * *normal; };
  for (int i = 0; i < 3; ++i) {
    const Vec &own = tangents[i], &b = tangents[(i + 1) % 3], &c = tangents[(i + 2) % 3];
    bend += bends[i] * sine(direction, b) * sine(direction, c) / (sine(own, b) * sine(own, c));
  }
  if (!(std::abs(bend) <= kMostExcess * largest)) return {};
  return bend * *normal;
}

OwnedSpline buildSplitCurve(const std::vector<OwnedSpline>& sides, int side,
                            const SplitPoint& split, const CNetVertexInfo& cornerVertex) {
  Candidate candidate = candidateAt(sides, side, split.t);
  if (!isSound(candidate.curve.get())) return {};
  if (split.normal) alignEndTangent(candidate.curve, 0, *split.normal);
  alignEndTangent(candidate.curve, 1, candidate.cornerNormal);
  const double tolerance = std::max(0.001 * lengthOf(candidate.curve), NQ_tol_dist);
  const SplitCurveEnd corner{pointAt(candidate.curve, 1), candidate.cornerNormal};
  OwnedSpline curve = finishSplitCurve(std::move(candidate.curve), tolerance,
                                       {split.place.point, split.normal}, corner);
  const CNetCurvePoint end = derivativesAt(curve, 1);
  if (const auto bend = bendAt(cornerVertex, unit(end.first))) {
    const Vec missing =
        end.first.length2() * *bend - (end.second * *corner.normal) * *corner.normal;
    addCorrection(curve, bezierOf({{}, {}, {}, missing / 20, {}, {}}), 1);
  }
  return curve;
}

}  // namespace

void CNetFaceInfo::Quadrify5(CNetInterface* iface) {
  const std::vector<OwnedSpline> sides = sideCurvesOf(*this);
  if (sides.size() != 5) return;
  const Choice choice = chooseSplit(sides);
  const auto split = findSplitPoint(*iface, Edge(choice.side), sides[choice.side], choice.fraction);
  if (!split) return;
  CNetVertexInfo* corner = Edge((choice.side + 2) % 5).back()->V2();
  OwnedSpline curve = buildSplitCurve(sides, choice.side, *split, *corner);
  if (!curve) return;
  CNetVertexInfo* vertex = splitVertexAt(*iface, *split);
  CNetSegmentInfo segment = addSplitCurve(*iface, std::move(curve), corner, vertex);
  addPart(*iface, *this, corner, vertex, {&segment});
  addPart(*iface, *this, vertex, corner, {&segment});
}

}  // namespace krModeling
