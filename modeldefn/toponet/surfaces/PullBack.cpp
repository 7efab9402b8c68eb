#include "modeldefn/toponet/surfaces/PullBack.h"

#include <optional>

#include "krLinear/operations.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::AffineMatrix, krLinear::Point, krLinear::Point2;

// The kernel follows a curve from foot to foot by itself. For the first foot it gets a projector,
// whose search tree serves all curves.
struct PullBackRecord : nq_pullback {
  PullBackRecord(const SurfaceRef& surface, const nq_surface* kernelSurface, double tolerance)
      : feet(*surface) {
    rma_pullback_record_init(this, kernelSurface);
    tol = tolerance;
    guess = [](const double* P, double* uv, nq_pullback* record) -> int {
      return static_cast<PullBackRecord*>(record)->feet.project(Point(P), uv[0], uv[1]);
    };
  }

  krNQ::nqCompactSurfacePointProjector feet;
};

// The parameter curves of one face on a surface. They meet exactly at each vertex but those on
// seams and poles, which have more than one place in the parameter plane.
class ParamCurvePullback {
 public:
  ParamCurvePullback(const Tolerances& tolerances, const SurfaceRef& surface)
      : m_surface(kernelSurface(surface)),
        m_domain(domainOf(*surface)),
        m_record(surface, m_surface, tolerances.g0Tol()) {}

  bool compute(Face face);
  void store(Topology& topology) const {
    for (const auto& [coedge, curve] : m_results)
      if (curve) topology.setParamCurve(coedge, curve);
  }

 private:
  const double* uvOfVertex(Vertex vertex);
  SplineRef pullBack(Coedge coedge);
  bool isAtRim(double value, int dir) const;
  int seamOf(const krNQ::nqCompactSpline& curve) const;
  void placeOnSeams(const ParamCurves& loop, bool reversed) const;
  void crossPole(Coedge coedge);

  krNQ::OwnedSurface m_surface;
  krLinear::Range2d m_domain;
  PullBackRecord m_record;
  kr::map<Vertex, std::optional<Point2>> m_vertices;
  kr::map<Coedge, SplineRef> m_results;
};

// Null where the curve has to tell.
const double* ParamCurvePullback::uvOfVertex(Vertex vertex) {
  if (!m_vertices.contains(vertex)) {
    Point2 uv;
    int onU = 0, onV = 0;
    const bool found = m_record.feet.project(vertex.position(), uv.x, uv.y);
    nq_q_seam_P(m_surface, coordinates(uv), &onU, &onV);
    const bool isUnique = found && !onU && !onV && !nq_q_srf_at_pole(coordinates(uv), m_surface);
    m_vertices[vertex] = isUnique ? std::optional(uv) : std::nullopt;
  }
  return m_vertices[vertex] ? coordinates(*m_vertices[vertex]) : nullptr;
}

SplineRef ParamCurvePullback::pullBack(Coedge coedge) {
  constexpr int kDepth = 6;  // of halving
  const krNQ::OwnedSpline curve = kernelSpline(coedge.computeTrimmedCurve());
  krLinear::Range1d range;
  if (krNQ::domain(curve.get(), range) != 0) return {};
  m_record.crv = curve;
  // The curve of a closed edge need not begin at its vertex.
  const double* start = coedge.periodic() ? nullptr : uvOfVertex(coedge.v1());
  const double* end = coedge.periodic() ? nullptr : uvOfVertex(coedge.v2());
  krNQ::OwnedSpline uv;
  rma_pullback_guts(&m_record, range.min, start, nullptr, range.max, end, nullptr, kDepth,
                    uv.address(), 0, nullptr);
  return compactSpline(uv.get());
}

bool ParamCurvePullback::isAtRim(double value, int dir) const {
  constexpr double kShare = 1e-4;  // of the domain: what fitting leaves
  return std::min(std::abs(value - m_domain.min[dir]), std::abs(value - m_domain.max[dir])) <=
         kShare * m_domain.size()[dir];
}

// The closed direction at whose rim the whole curve lies, or -1.
int ParamCurvePullback::seamOf(const krNQ::nqCompactSpline& curve) const {
  double low[3], high[3];
  curve.getBoundingBox(low, high);
  for (int dir : {0, 1})
    if (isAtRim(low[dir], dir) && isAtRim((low[dir] + high[dir]) / 2, dir) &&
        (dir ? nq_q_srf_clsd_v(m_surface) : nq_q_srf_clsd_u(m_surface)))
      return dir;
  return -1;
}

// Curves along a seam lie on the side that has the face on the proper hand. Which hand that is
// shows where a curve from inside the domain arrives at the seam; else the face's flag tells.
void ParamCurvePullback::placeOnSeams(const ParamCurves& loop, bool reversed) const {
  const auto ends = [](const SplineRef& curve) {
    std::pair<Point, Point> points;
    krNQ::evaluateEndPoints(*curve, points.first, points.second);
    return points;
  };
  const auto isAtMaxWhenCounterClockwise = [&](const SplineRef& curve, int dir) {
    const auto [start, end] = ends(curve);
    return (end[!dir] > start[!dir]) == (dir == 0);
  };
  for (int i = 0; i < loop.size(); ++i) {
    const SplineRef& before = loop[(i + loop.size() - 1) % loop.size()];
    const int dir = seamOf(*loop[i]);
    if (dir < 0 || seamOf(*before) >= 0) continue;
    const double arrival = ends(before).second[dir];
    if (isAtRim(arrival, dir))
      reversed = (arrival > m_domain.mid()[dir]) != isAtMaxWhenCounterClockwise(loop[i], dir);
  }
  for (const SplineRef& curve : loop) {
    const int dir = seamOf(*curve);
    if (dir < 0) continue;
    const bool atMax = isAtMaxWhenCounterClockwise(curve, dir) != reversed;
    for (int k = 0; k < curve->getNumCVs(); ++k)
      curve->cvs[k * curve->cvSize + dir] = atMax ? m_domain.max[dir] : m_domain.min[dir];
    curve->modified();
  }
}

// An edge on a pole has no curve. It leads from where the one before it arrives to where the next
// one leaves.
void ParamCurvePullback::crossPole(Coedge coedge) {
  const SplineRef before = m_results[coedge.prevLoopCoedge()];
  const SplineRef after = m_results[coedge.nextLoopCoedge()];
  if (before && after && distance(coedge.v1().position(), coedge.v2().position()) <= m_record.tol)
    m_results[coedge] =
        paramLine(uvAt(*before, domainOf(*before).max), uvAt(*after, domainOf(*after).min));
}

bool ParamCurvePullback::compute(Face face) {
  for (Loop loop : loopsOf(face)) {
    ParamCurves curves;
    for (Coedge coedge : coedgesOf(loop)) {
      if (!coedge.edge().curve()) continue;
      curves.append(pullBack(coedge));
      if (!curves.back()) return false;
      m_results[coedge] = curves.back();
    }
    placeOnSeams(curves, face.reversed());
    for (Coedge coedge : coedgesOf(loop))
      if (!coedge.edge().curve()) crossPole(coedge);
  }
  return true;
}

// A loop around a closed surface has an area only together with the one at the other end. Alone it
// bounds either end, and the face's flag has to tell which.
void orientBy(Topology& topology, Loop loop) {
  if (!loop) return;
  ParamCurves curves = unrolledParamCurves(loop);
  if (leadsAroundSurface(loop)) {
    const kr::vector<Loop> loops = loopsOf(loop.face());
    const auto other = std::ranges::find_if(loops, [loop](Loop candidate) {
      return candidate != loop && leadsAroundSurface(candidate);
    });
    if (other == loops.end()) return;
    curves.append(unrolledParamCurves(*other));
  }
  topology.setFaceOrientation(loop.face(), computeFaceReversed(curves));
}

}  // namespace

SurfaceRef transformedSurface(Face face, const AffineMatrix& matrix) {
  if (!face || !face.surface()) return {};
  const SurfaceRef copy = new krNQ::nqCompactSurface(*face.surface());
  krNQ::transform(*copy, matrix);
  return copy;
}

bool setSurfaceAndPullBack(Topology& topology, const Tolerances& tolerances, Face face,
                           SurfaceRef surface, ModType type) {
  if (!face || !surface) return false;
  ParamCurvePullback pullback(tolerances, surface);
  if (!pullback.compute(face)) return false;
  if (surface != face.surface()) topology.setSurface(face, surface, type);
  pullback.store(topology);
  return true;
}

void recomputeParamCurves(Topology& topology, const Tolerances& tolerances, Face face) {
  if (face && setSurfaceAndPullBack(topology, tolerances, face, face.surface(), kModReplaced))
    orientBy(topology, face.firstLoop());
}

void setSurfaceOnFaceAsCopyFromFace(Topology& topology, Face target, Face source,
                                    const Tolerances& tolerances, const AffineMatrix& matrix,
                                    int mode) {
  const SurfaceRef copy = transformedSurface(source, mode == 0 ? AffineMatrix() : matrix);
  const ModType type = mode == 0 || mode == 1 ? kModMoved : kModTransformed;
  if (setSurfaceAndPullBack(topology, tolerances, target, copy, type))
    orientBy(topology, largestParamLoop(target));
}

void translateSurface(Topology& topology, Face face, const krLinear::Vector& vector) {
  if (const SurfaceRef moved = transformedSurface(face, AffineMatrix().translate(vector)))
    topology.setSurface(face, moved, kModMoved);
}

void transformSurface(Topology& topology, Face face, const AffineMatrix& matrix) {
  if (const SurfaceRef moved = transformedSurface(face, matrix))
    topology.setSurface(face, moved, kModTransformed);
}

}  // namespace krModeling::CNetTopo
