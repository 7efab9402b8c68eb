/*
 * Judges how well final surfaces meet their boundary curves and their neighbours, for a whole edge
 * or for one segment of it. The fit values stored with the edges answer where they can; where they
 * cover several segments or rest on changed targets, the segment is sampled on the surfaces of
 * both sides. Results are combined by taking the worse, reduced to the continuity asked for, and
 * reported as two values and a pass or fail. A missing final surface makes a measured segment
 * fail.
 */
#include <numbers>

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

// For position and tangency: 1 within the tolerance, -1 not, 0 not asked for.
struct FitStatus {
  int g0, g1;

  // Tangency that was not asked for can't fail, but position must have been judged: {1, 0} passes
  // and {0, 0} does not.
  bool passes() const { return g0 == 1 && g1 != -1; }
  FitStatus askingFor(int continuity) const { return {g0, continuity > 0 ? g1 : 0}; }
  int report(int* outG0, int* outG1) const {
    *outG0 = g0;
    *outG1 = g1;
    return passes() ? 1 : -1;
  }
};

FitStatus statusOf(double toEdge, double toTwin, double sine) {
  // The comparisons are strict and false for a NaN, so a deviation without a usable value counts
  // as a miss.
  return {toEdge < CNetFace::smTolEd && toTwin < CNetFace::smTolG0 ? 1 : -1,
          sine < CNetFace::smTolG1 ? 1 : -1};
}

FitStatus worseOf(const FitStatus& a, const FitStatus& b) {
  // With -1 < 0 < 1 a failure wins over everything, and "not asked for" wins over a success: {1,
  // 1} and {1, 0} give {1, 0}.
  return {std::min(a.g0, b.g0), std::min(a.g1, b.g1)};
}

FitStatus statusOf(const CNetEdge& edge) {
  return statusOf(edge.FitEd(), edge.FitG0(), edge.FitG1()).askingFor(edge.FinalContinuity());
}

// ComputeFinalSurface sets this fit to infinity on all edges of a folded face.
bool isFolded(const CNetEdge& edge) { return std::isinf(edge.FitEd()); }

// Measures a segment from the surfaces on both sides themselves. A contact surface may face either
// way.
FitStatus measure(const CNetNetworkSegment& segment) {
  constexpr int kSteps = 64;
  const nq_surface* own = segment.Owner()->Owner()->FinalSurface();
  const nq_surface* contact = CNetFace::GetTwinContactSurface(&segment);
  const nq_surface* twin = contact ? contact : segment.TwinFace()->FinalSurface();
  const CNetEdge* twinEdge = segment.TwinEdge();
  // A fold fails the segment without sampling, since samples along the curve can lie close to a
  // folded surface too.
  if (!own || !twin || isFolded(*segment.Owner()) || (twinEdge && isFolded(*twinEdge)))
    return {-1, -1};
  FitStatus status{1, 1};
  std::optional<SurfaceParameters> foot, twinFoot;
  for (double angle : Interval{0, std::numbers::pi}.divide(kSteps)) {
    // Densest at the ends, where the fit's held control points make it stray most.
    const double t = domainOf(segment.Spline()).at((1 - std::cos(angle)) / 2);
    const Vec onCurve = pointAt(segment.Spline(), t);
    foot = footOn(own, onCurve, foot);
    const auto [u, v] = *foot;
    const Vec onOwn = pointAt(own, u, v), normal = normalAt(own, u, v);
    twinFoot = contact ? footOn(twin, onOwn) : footOn(twin, onOwn, twinFoot);  // it may have seams
    const auto [twinU, twinV] = *twinFoot;
    const Vec onTwin = pointAt(twin, twinU, twinV), twinNormal = normalAt(twin, twinU, twinV);
    // Two final surfaces must face the same way. Opposite normals have a sine near 0 and would
    // pass as tangent where the surfaces turn back on each other, so they get a large value
    // instead.
    const bool apart = !contact && normal * twinNormal < 0;
    const double sine = apart ? std::numbers::pi / 2 : sineOrUpright(normal, twinNormal);
    status = worseOf(status, statusOf((onCurve - onOwn).length(), (onOwn - onTwin).length(), sine));
  }
  return status;
}

// Fit values tell of whole edges. Where one of several segments fails, it takes measuring to say
// whether this segment is to blame.
FitStatus statusOf(const CNetNetworkSegment& segment) {
  const CNetEdge *edge = segment.Owner(), *twin = segment.TwinEdge();
  // With these alerts the fit values are deviations from targets that were changed.
  const int alert = CNetFace::SegmentContinuityAlert(&segment);
  const bool changed = alert == CNetEdge::kNormalsCorrected || alert == CNetEdge::kVertexFlattened;
  // Without a twin the edge's own values do, unless their targets were changed and there is a
  // contact surface to measure against.
  if (!twin && !(changed && CNetFace::TwinContactSurfaceExists(&segment))) return statusOf(*edge);
  // A segment without a twin gets here only with `changed` set, which ends the test before `twin`
  // is used.
  if (changed || !edge->Owner()->FinalSurface() || !twin->Owner()->FinalSurface())
    return measure(segment).askingFor(edge->FinalContinuity());

  const int continuity = std::min(edge->FinalContinuity(), twin->FinalContinuity());
  const FitStatus both = worseOf(statusOf(*edge), statusOf(*twin)).askingFor(continuity);
  if (both.passes() || (edge->Segments() == 1 && twin->Segments() == 1)) return both;
  const CNetEdge* earlier = edge->Owner()->Order() < twin->Owner()->Order() ? edge : twin;
  const FitStatus measured = measure(segment);
  // The values of an edge with a single segment speak of this segment alone, so they still count
  // beside the samples.
  return (earlier->Segments() == 1 ? worseOf(measured, statusOf(*earlier)) : measured)
      .askingFor(continuity);
}

}  // namespace

int CNetFace::EdgeFitStatus(const CNetEdge* edge, int* g0, int* g1) {
  return statusOf(*edge).report(g0, g1);
}

int CNetFace::SegmentFitStatus(const CNetNetworkSegment* segment, int* g0, int* g1) const {
  return statusOf(*segment).report(g0, g1);
}

int CNetFace::SegmentFitStatus(int side, int segment, int* g0, int* g1) const {
  return SegmentFitStatus(Edge(side)->Segment(segment), g0, g1);
}

int CNetFace::SegmentContinuityAlert(const CNetNetworkSegment* segment) {
  const int own = segment->Owner()->ContinuityAlert();
  if (!segment->TwinEdge()) return own;
  const int twin = segment->TwinEdge()->ContinuityAlert();
  // The order is a ranking: with kVertexFlattened on one side and kNormalsCorrected on the other,
  // the latter is returned.
  for (int alert : {CNetEdge::kNoNeighbour, CNetEdge::kNormalsDisagree, CNetEdge::kNormalsCorrected,
                    CNetEdge::kVertexFlattened, CNetEdge::kTwinNotTangent})
    if (own == alert || twin == alert) return alert;
  return CNetEdge::kNoAlert;
}

int CNetFace::SegmentContinuityAlert(int side, int segment) const {
  return SegmentContinuityAlert(Edge(side)->Segment(segment));
}

}  // namespace krModeling
