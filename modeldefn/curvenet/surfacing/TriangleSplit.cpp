#include <array>
#include <numbers>

#include "modeldefn/curvenet/surfacing/FaceSplit.h"
#include "modeldefn/curvenet/surfacing/TrianglePatch.h"

// A three-sided face becomes three four-sided ones by curves from a point on each side to a centre.
// They are drawn on a patch over the triangle, so that they share a tangent plane at the centre.
// The shortest side is the base; the other two, left and right, run from it to the apex.
//
// A cone has no tangent plane at its tip, which the part there would need. So it stays whole, and
// the tip becomes its fourth side.

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

enum Role { kBase, kLeft, kRight };

constexpr int kSpans = 16;  // of the curves that are sampled from the patch

// The normal inside a side, from those at its ends. It follows how far the side has turned, or, if
// that is little, the parameter. The directions across the side are blended, or the normals where
// those would cancel, as on a half circle.
Vec blendSideNormal(const nq_spline* side, double t, const Vec& atStart, const Vec& atEnd) {
  constexpr double kTenDegrees = std::numbers::pi / 18;
  const auto tangent = [&](double s) { return unit(evaluate(side, s).derivative); };
  const Vec start = tangent(0), end = tangent(1), here = tangent(t);
  const double turned = sineOrUpright(here, start), toTurn = sineOrUpright(here, end);
  const double share = turned + toTurn > kTenDegrees ? turned / (turned + toTurn) : t;
  const Vec a = unit(cross(atStart, start)), b = unit(cross(atEnd, end));
  constexpr double kOpposed = -0.5;  // cosine of 120 degrees
  const bool cancels = a * b < std::min(kOpposed, atStart * atEnd);
  const Vec normal =
      unit(cancels ? across(mix(atStart, atEnd, share), here) : cross(here, mix(a, b, share)));
  return normal == Vec() ? atStart : normal;
}

std::array<TriangleSide, 3> withNormals(const std::array<OwnedSpline, 3>& curves,
                                        const std::array<SplitPoint, 3>& splits) {
  const auto cornerNormal = [&](Role a, double s, Role b, double t) {
    return unit(cross(evaluate(curves[a], s).derivative, evaluate(curves[b], t).derivative));
  };
  const Vec left = cornerNormal(kBase, 0, kLeft, 0), right = cornerNormal(kBase, 1, kRight, 0);
  const Vec apex = cornerNormal(kLeft, 1, kRight, 1);
  const auto side = [&](Role role, const Vec& atStart, const Vec& atEnd) {
    const double t = splits[role].t;
    return TriangleSide{
        curves[role],
        lengthOf(OwnedSpline(nq_bs_trim(0, t, curves[role]))) / lengthOf(curves[role]),
        splits[role].normal.value_or(blendSideNormal(curves[role], t, atStart, atEnd))};
  };
  return {side(kBase, left, right), side(kLeft, left, apex), side(kRight, right, apex)};
}

// The chord between two points of the patch, projected onto it along a direction: a cubic through
// points found one after the other by Newton's method. Null when the patch is missed.
OwnedSpline projectChord(const nq_surface* patch, krLinear::Vector2 from,
                         const krLinear::Vector2& to, const Vec& direction) {
  constexpr int kMostSteps = 20;
  constexpr double kOnPatch = 1e-6;  // of the chord; the curve is refitted far more loosely
  const Vec start = pointAt(patch, from.x, from.y), chord = pointAt(patch, to.x, to.y) - start;
  const std::vector<double> parameters = Interval().divide(kSpans);
  std::vector<CurvePoint> samples;
  for (double s : parameters)
    for (int steps = 0;; ++steps) {
      const SurfacePoint at = evaluate(patch, from.x, from.y, 1);
      const Vec u = across(at.Su, direction), v = across(at.Sv, direction);
      const Vec miss = across(start - at.P + s * chord, direction);
      const bool arrived = miss.length() <= kOnPatch * chord.length();
      const auto step = decompose(u, v, arrived ? chord : miss);
      if (!step || steps == kMostSteps) return {};
      if (arrived) {
        samples.push_back({at.P, step->a * at.Su + step->b * at.Sv});
        break;
      }
      from = {Interval().clamp(from.x + step->a), Interval().clamp(from.y + step->b)};
    }
  return hermiteSpline(parameters, samples);
}

// The iso-curve from the base up to a point of the patch. It is sampled, not cut out: a cut just
// behind a knot would end in a sliver of a span, whose second derivative spoils the twists.
OwnedSpline isoCurveUpTo(const nq_surface* patch, const krLinear::Vector2& end) {
  const std::vector<double> parameters = Interval().divide(kSpans);
  std::vector<CurvePoint> samples;
  for (double s : parameters) {
    const SurfacePoint at = evaluate(patch, end.x, s * end.y, 1);
    samples.push_back({at.P, end.y * at.Sv});
  }
  return hermiteSpline(parameters, samples);
}

// Curves from each split point to the centre; empty on failure.
std::vector<OwnedSpline> buildSplitCurves(const std::array<OwnedSpline, 3>& outline,
                                          const std::array<SplitPoint, 3>& splits) {
  const std::array<TriangleSide, 3> sides = withNormals(outline, splits);
  const OwnedSurface patch = trianglePatch(sides[kBase], sides[kLeft], sides[kRight]);
  if (!patch) return {};
  const nq_mmbox* box = nq_box(patch);
  const double tolerance = 0.001 * nq_v_dist(box->min, box->max, 3);
  const krLinear::Vector2 middle(sides[kBase].t, std::min(sides[kLeft].t, sides[kRight].t) * 2 / 3);
  const SplitCurveEnd centre{pointAt(patch, middle.x, middle.y),
                             normalAt(patch, middle.x, middle.y)};

  std::vector<OwnedSpline> curves(3);
  curves[kBase] = isoCurveUpTo(patch, middle);
  curves[kLeft] = projectChord(patch, {0, sides[kLeft].t}, middle, *centre.normal);
  curves[kRight] = projectChord(patch, {1, sides[kRight].t}, middle, *centre.normal);
  for (Role role : {kBase, kLeft, kRight}) {
    if (!isSound(curves[role].get())) return {};
    const SplitCurveEnd start{splits[role].place.point, sides[role].normal};
    curves[role] = finishSplitCurve(std::move(curves[role]), tolerance, start, centre);
  }
  return curves;
}

// How far a side leaves the line through its ends, or, along a normal, a plane through them.
double sagOf(const nq_spline* side, const Vec& normal = {}) {
  const Vec start = pointAt(side, 0), along = unit(pointAt(side, 1) - start);
  double sag = 0;
  for (double t : Interval().divide(kSpans)) {
    const Vec way = pointAt(side, t) - start;
    sag = std::max(sag, normal == Vec() ? across(way, along).length() : std::abs(way * normal));
  }
  return sag;
}

// Whether three curves or more show that the surface has a tangent plane at a vertex.
bool isSmoothAt(const CNetVertexInfo* vertex) {
  return vertex->Splines() > 2 && vertex->CalculateNormal();
}

// Whether a sheet goes on smoothly behind a side of a face, at one end of that: `along` leads from
// there into the side, `inwards` along the face's other side.
bool goesOnBehind(const CNetVertexInfo* end, const Vec& along, const Vec& inwards) {
  constexpr double kLeastSine = 0.087;  // 5 degrees; the rim of a cone only goes on along itself
  if (!isSmoothAt(end)) return false;
  const Vec up = unit(cross(along, inwards));
  for (const nq_spline* curve : end->SplineList()) {
    const Interval domain = domainOf(curve);
    const CurvePoint a = evaluate(curve, domain.t0), b = evaluate(curve, domain.t1);
    const bool startsHere = distance(a.point, end->Position()) < distance(b.point, end->Position());
    const Vec away = unit(startsHere ? a.derivative : -b.derivative);
    if (cross(unit(along), away) * up < -kLeastSine) return true;
  }
  return false;
}

// The side that starts at the tip of a cone, if the face has one: there two sides are straight,
// compared with how far the third one leaves their plane.
//
// A saddle can have such sides too, but is smooth at that corner. Where only the two sides meet,
// nothing tells. Then straight lines make a cone, unless the sheet goes on smoothly behind the
// third side.
std::optional<int> findTip(const CNetFaceInfo& face, const std::vector<OwnedSpline>& sides) {
  // The pieces of ogives, too, are nearer to their shape with a tip than without. From 0.7 on it
  // may be the end of an ellipsoid, cut by planes.
  constexpr double kNearlyStraight = 0.5, kStraight = 0.01;
  constexpr double kFlat = 1e-5;  // of the length; a plane triangle is split exactly
  for (int i = 0; i < 3; ++i) {
    const nq_spline *out = sides[i], *base = sides[(i + 1) % 3], *back = sides[(i + 2) % 3];
    const Vec tip = pointAt(out, 0);
    const Vec normal = unit(cross(pointAt(base, 0) - tip, pointAt(base, 1) - tip));
    const double bulge = sagOf(base, normal), sag = std::max(sagOf(out), sagOf(back));
    const auto corner = [&](int k) { return face.Edge((i + k) % 3).front()->V1(); };
    const bool isAlone = corner(0)->Splines() == 2;
    if (normal == Vec() || bulge < kFlat * lengthOf(base) ||
        sag > (isAlone ? kStraight : kNearlyStraight) * bulge)
      continue;
    const auto slope = [](const nq_spline* side, double t) { return evaluate(side, t).derivative; };
    const bool isSmooth = isAlone ? goesOnBehind(corner(1), slope(base, 0), -slope(out, 1)) &&
                                        goesOnBehind(corner(2), -slope(base, 1), slope(back, 0))
                                  : isSmoothAt(corner(0));
    return isSmooth ? std::nullopt : std::optional(i);
  }
  return {};
}

}  // namespace

void CNetFaceInfo::Quadrify3(CNetInterface* iface) {
  std::vector<OwnedSpline> sides = sideCurvesOf(*this);
  if (sides.size() != 3) return;
  if (const auto tip = findTip(*this, sides)) {
    std::ranges::rotate(m_sides, m_sides.begin() + *tip);
    m_sides.emplace_back();  // it has no curve
    return;
  }
  const int base = std::ranges::min({0, 1, 2}, {}, [&](int i) { return lengthOf(sides[i]); });
  const int sideOf[3] = {base, (base + 2) % 3, (base + 1) % 3};
  constexpr double kFractions[3] = {0.5, 0.4, 0.6};  // along the loop: both 0.4 from the apex

  std::array<OwnedSpline, 3> curves;
  std::array<SplitPoint, 3> splits;
  for (Role role : {kBase, kLeft, kRight}) {
    curves[role] = copyOnto(sides[sideOf[role]], {}, role == kLeft);
    const auto split = findSplitPoint(*iface, Edge(sideOf[role]), curves[role], kFractions[role]);
    if (!split) return;
    splits[role] = *split;
  }
  std::vector<OwnedSpline> inner = buildSplitCurves(curves, splits);
  if (inner.empty()) return;

  CNetVertexInfo* vertices[3];
  for (Role role : {kBase, kLeft, kRight}) vertices[role] = splitVertexAt(*iface, splits[role]);
  CNetVertexInfo* centre = iface->AddVertex(CNetVertexInfo(pointAt(inner[kBase], 1)));
  std::vector<CNetSegmentInfo> spokes;
  for (Role role : {kBase, kLeft, kRight})
    spokes.push_back(addSplitCurve(*iface, std::move(inner[role]), vertices[role], centre));
  for (const auto& [from, to] : {std::pair{kLeft, kBase}, {kBase, kRight}, {kRight, kLeft}})
    addPart(*iface, *this, vertices[from], vertices[to], {&spokes[to], &spokes[from]});
}

}  // namespace krModeling
