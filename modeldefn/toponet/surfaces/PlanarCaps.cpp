#include "modeldefn/toponet/surfaces/PlanarCaps.h"

#include <numbers>

#include "krLinear/operations.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/CoedgeChain.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PullBack.h"
#include "nq/nq_surface.h"
#include "tessellation/curve/SplineSampling.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Normal, krLinear::ParamPlane, krLinear::Plane, krLinear::Point, krLinear::Vector;

constexpr double kMargin = 1.2;  // of a cap around its boundary

SurfaceRef makePlanarRectangle(const ParamPlane& plane, double su, double sv) {
  const krNQ::OwnedSurface rectangle(nq_srf_pln(coordinates(plane.eval(-su, -sv)),
                                                coordinates(plane.eval(su, -sv)),
                                                coordinates(plane.eval(-su, sv))));
  if (!rectangle || nq_srf_chv_lnu(rectangle, -su, su) || nq_srf_chv_lnv(rectangle, -sv, sv))
    return {};
  return compactSurface(rectangle);
}

SplineRef projected(Coedge coedge, const ParamPlane& plane) {
  const krNQ::OwnedCurve flat(nq_crv_proj_pln(
      kernelCurve(coedge.computeTrimmedCurve()), coordinates(plane.origin),
      coordinates(cross(plane.u, plane.v)), coordinates(plane.u), coordinates(plane.v)));
  return compactSpline(flat.get());
}

kr::vector<Point> boundaryPoints(Face face) {
  constexpr double kDeviation = 0.01;  // the margin makes up for it
  krTess::TessellationProperties properties(krTess::TessellationProperties::kTessellationOn);
  kr::vector<Point> all;
  for (Coedge coedge : coedgesOf(face)) {
    const SplineRef curve = coedge.computeTrimmedCurve();
    if (!curve) continue;
    krLinear::Range3d box;
    curve->getBoundingBox(coordinates(box.min), coordinates(box.max));
    properties.setChordalDeviation(kDeviation * std::min(1.0, distance(box.min, box.max)));
    kr::vector<Point> points;
    kr::vector<double> parameters, knots;
    kr::vector<int> multiplicities;
    if (krTess::tesselate_spline_adaptive(*curve, properties, points, parameters, knots,
                                          multiplicities))
      all.append(points);
  }
  return all;
}

// What krNQ::isPlanar answers. For a line the plane holds a point and the direction.
enum CurveShape { kStraight = 1, kPlanar = 2, kTwisted = 3 };

// The boundary's chains by their shape; false when one is twisted.
bool classifyChains(Face face, double tolerance, kr::vector<Plane>& lines,
                    kr::vector<Plane>& planes) {
  kr::vector<CoedgeChain> chains;
  for (Loop loop : loopsOf(face)) {
    createChains(loop, chains);
    for (const CoedgeChain& chain : chains) {
      const krNQ::OwnedSpline curve = kernelSpline(chain.computeTrimmedCurve());
      Plane place;
      const int shape = curve ? krNQ::isPlanar(curve.get(), place, tolerance) : 0;
      if (shape == kTwisted) return false;
      if (shape == kStraight) lines.append(place);
      if (shape == kPlanar) planes.append(place);
    }
  }
  return true;
}

}  // namespace

void setPlanarCapSurface(Topology& topology, Face face, const ParamPlane& plane, double size) {
  const SurfaceRef square = makePlanarRectangle(plane, size, size);
  if (!face || !square) return;
  const kr::vector<Coedge> coedges = coedgesOf(face);
  ParamCurves curves;
  for (Coedge coedge : coedges) {
    curves.append(projected(coedge, plane));
    if (!curves.back()) return;
  }
  topology.setSurface(face, square);
  for (int i = 0; i < coedges.size(); ++i) topology.setParamCurve(coedges[i], curves[i]);
  topology.setFaceOrientation(face, computeFaceReversed(collectParamCurves(face.firstLoop())));
}

void setPlanarCapSurface(const Tolerances& tolerances, Topology& topology, Face face) {
  if (!face || !face.firstLoop()) return;
  const krNQ::NQSharedHandle<nq_face> planar = computeNQFace(face);
  if (!planar) return;
  if (face.reversed()) nq_srf_trns(planar->srf);  // so that the loop runs clockwise in it
  setSurfaceAndPullBack(topology, tolerances, face, compactSurface(planar->srf), kModReplaced);
}

bool isFaceBoundaryPlanar(const Tolerances& tolerances, Face face, Plane& plane) {
  kr::vector<Plane> lines, planes;
  if (!classifyChains(face, tolerances.g0Tol(), lines, planes)) return false;
  const auto crossing = std::ranges::find_if(lines, [&](const Plane& line) {
    return !isParallel(lines[0].normal, line.normal, tolerances.parallelTol());
  });
  if (planes.isEmpty() && crossing == lines.end()) return false;
  if (planes.isEmpty()) planes.append(Plane(lines[0].point, lines[0].normal, crossing->normal));

  // The plane of a curve that bends little is off far away from it, so another's may hold them all.
  const auto holdsAll = [&](const Plane& candidate) {
    const auto holdsPoint = [&](const Plane& place) {
      return std::abs(candidate.eval(place.point)) < tolerances.g0Tol();
    };
    return std::ranges::all_of(lines,
                               [&](const Plane& line) {
                                 return holdsPoint(line) &&
                                        isPerpendicular(line.normal, candidate.normal,
                                                        tolerances.perpendicularTol());
                               }) &&
           std::ranges::all_of(planes, [&](const Plane& other) {
             return holdsPoint(other) && tolerances.isG1(other.normal, candidate.normal);
           });
  };
  const auto found = std::ranges::find_if(planes, holdsAll);
  plane = found == planes.end() ? planes[0] : *found;
  return found != planes.end();
}

void makePolygonFace(Topology& topology, const Normal& normal, Face face) {
  const kr::vector<Point> points = boundaryPoints(face);
  if (points.size() < 2 || !normal.isValid()) return;
  Normal u(project(points[1] - points[0], Plane(points[0], normal)));
  if (!u.isValid()) u = normal.orthogonalVector();
  double reach = 0;
  for (const Point& point : points) reach = std::max(reach, distance(point, points[0]));
  setPlanarCapSurface(topology, face, ParamPlane(points[0], u, cross(normal, u), false),
                      kMargin * reach);
}

void setCapSurface(const Tolerances& tolerances, Topology& topology, Face face) {
  if (Plane plane; isFaceBoundaryPlanar(tolerances, face, plane))
    makePolygonFace(topology, plane.normal, face);
  else
    setBoundarySurface(topology, face);
}

void makePolygonFace(Topology& topology, Face face, const Point& centre, const Normal& normal,
                     Vertex start) {
  if (!face || !face.hasSingleLoop() || !start || !normal.isValid()) return;
  const kr::vector<Coedge> coedges = coedgesOf(face);
  const int n = coedges.size();
  if (n == 0) return;
  int first = 0;
  for (int i = 0; i < n; ++i)
    if (coedges[i].v1() == start) first = i;
  const Vector radius = project(start.position() - centre, Plane(centre, normal));
  for (int k = 1; k < n; ++k)
    topology.setPosition(coedges[(first + k) % n].v1(),
                         centre + rotate(radius, normal, 2 * std::numbers::pi * k / n));
  for (Coedge coedge : coedges) setLineCurve(topology, coedge.edge());

  const Vector toFirst = coedges[0].v1().position() - centre;
  const Normal u(toFirst), v(cross(normal, u));
  setPlanarCapSurface(topology, face, ParamPlane(centre, u, v, false), kMargin * toFirst.length());
}

}  // namespace krModeling::CNetTopo
