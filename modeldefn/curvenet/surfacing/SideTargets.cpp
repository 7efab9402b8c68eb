#include "modeldefn/curvenet/surfacing/SideTargets.h"

#include "modeldefn/curvenet/surfacing/NormalCurves.h"
#include "modeldefn/curvenet/surfacing/QuinticPatch.h"
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

// The cross derivative is that of the bilinearly blended Coons patch, plus a cubic Hermite term
// that gives it the twists of the quintic patch, pressed into the target's tangent plane.

namespace krModeling::surfacing {

using namespace nqv;

namespace {

// At a T-junction the neighbour's surface knows nothing of this face's corner, so the targets go
// over to the face's own there. The weight of these is the x coordinate: 1 with slope 0 at such an
// end, 0 from a tenth of the side on.
OwnedSpline makeEndBlend(bool atStart, bool atEnd) {
  if (!atStart && !atEnd) return {};
  OwnedSpline blend = uniformSpline(3, 20);
  std::vector<Vec> points(pointCount(blend));
  points[0].x = points[1].x = atStart;
  points.end()[-1].x = points.end()[-2].x = atEnd;
  setControlPoints(blend, points);
  return blend;
}

class SideSampler {
 public:
  SideSampler(const CNetFace& face, int side);

  SideTarget sample(double t, bool isLast);
  double maxCorrection() const { return m_maxCorrection; }

 private:
  // What the patch has at a corner of the side.
  struct Corner {
    Vec crossDerivative, chord;  // of the side that leaves there
    Vec extraTwist;              // of the quintic patch over the Coons patch
  };

  Vec crossDerivative(double t, const Vec& point) const;
  Vec targetNormal(double t, const std::optional<SurfacePoint>& twin, const Vec& tangent);

  const CNetEdge &m_edge, &m_opposite;
  const int m_side;
  Corner m_corners[2];
  NormalCurves m_curves;
  OwnedSpline m_endBlend;

  const CNetNetworkSegment* m_segment = nullptr;  // of the sample before
  std::optional<SurfaceParameters> m_foot;
  double m_maxCorrection = 0;
};

SideSampler::SideSampler(const CNetFace& face, int side)
    : m_edge(*face.Edge(side)),
      m_opposite(*face.Edge(oppositeSide(side))),
      m_side(side),
      m_endBlend(makeEndBlend(face.EdgeEnd_is_TVertex(side, CNetEnd::kStart),
                              face.EdgeEnd_is_TVertex(side, CNetEnd::kEnd))) {
  std::array<SurfacePoint, 4> patch;
  for (int c = 0; c < 4; ++c)
    patch[c] = evaluate(face.QuinticBezier(), kCornerU[c], kCornerV[c], 2);
  for (CNetEnd end : kBothEnds) {
    const int own = cornerAt(side, end), other = cornerAt(oppositeSide(side), end);
    m_corners[int(end)] = {directionOf(side) == 0 ? patch[own].Sv : patch[own].Su,
                           inwardSign(levelOf(side)) * (patch[other].P - patch[own].P),
                           patch[own].Suv - coonsTwist(patch, own)};
  }
  if (m_edge.FinalContinuity() != 0) m_curves = EdgeNormalCurve(face, side);
  if (face.Edge(3)->IsDegenerate() && directionOf(side) == 0) m_curves.correction.reset();
}

Vec SideSampler::crossDerivative(double t, const Vec& point) const {
  const auto& [start, end] = m_corners;
  const Vec ruling = inwardSign(levelOf(m_side)) * (m_opposite.Eval(t).point - point);
  return mix(start.crossDerivative, end.crossDerivative, t) + ruling -
         mix(start.chord, end.chord, t) + t * (1 - t) * mix(start.extraTwist, -end.extraTwist, t);
}

Vec SideSampler::targetNormal(double t, const std::optional<SurfacePoint>& twin,
                              const Vec& tangent) {
  const auto ofTwin = twin ? CNetFace::calcSrfN_Nu_Nv(*twin) : std::nullopt;
  if (!ofTwin && !m_curves.normal) return {};
  Vec normal = ofTwin ? ofTwin->normal : pointAt(m_curves.normal, t);
  if (m_curves.correction) {
    const Vec corrected = unit(normal + pointAt(m_curves.correction, t));
    m_maxCorrection = std::max(m_maxCorrection, cross(corrected, unit(normal)).length());
    normal = corrected;
  }
  return ofTwin ? normal : unit(across(normal, tangent));
}

SideTarget SideSampler::sample(double t, bool isLast) {
  const CNetNetworkSegment* segment = m_edge.FindSegment(t);
  const bool isFirstOfSegment = std::exchange(m_segment, segment) != segment;
  if (isFirstOfSegment) m_foot.reset();
  std::optional<SurfacePoint> twin = EvalTwinFinalSurface(*segment, t, m_foot);
  if (!twin) twin = EvalTwinContactSurface(*segment, t, m_foot);
  const CurvePoint curve = evaluate(segment->Spline(), t);
  const double ownShare = m_endBlend ? pointAt(m_endBlend, t).x : 0;

  SideTarget target;
  target.fromEdge = !twin && !isFirstOfSegment && !isLast;
  target.point = twin ? mix(twin->P, curve.point, ownShare) : curve.point;
  target.crossDerivative = crossDerivative(t, target.point);
  if (m_edge.FinalContinuity() == 0) return target;

  const Vec tangent = unit(curve.derivative);
  target.normal = targetNormal(t, twin, tangent);
  if (ownShare > 0 && m_curves.normal && target.normal != Vec()) {
    const Vec own = unit(across(pointAt(m_curves.normal, t), tangent));
    target.normal = unit(mix(target.normal, own, ownShare));
  }
  target.crossDerivative = across(target.crossDerivative, target.normal);
  return target;
}

}  // namespace

SideTargets P_dP_N(const CNetFace& face, int side, std::span<const double> parameters) {
  SideSampler sampler(face, side);
  SideTargets targets;
  targets.samples.reserve(parameters.size());
  for (const double& t : parameters)
    targets.samples.push_back(sampler.sample(t, &t == &parameters.back()));
  targets.maxCorrection = sampler.maxCorrection();
  return targets;
}

}  // namespace krModeling::surfacing
