/*
 * Gives faces flat surfaces and the parameter curves that go with them. One way builds a square in
 * a known plane and projects the edges' curves into it; makePolygonFace finds the axes and the
 * size for that, from the boundary's points or from a regular polygon. The other way lets the
 * kernel find the plane and leaves the curves to setSurfaceAndPullBack. setCapSurface takes the
 * first way if the boundary's control points lie in one plane and hands other faces to
 * setBoundarySurface.
 */
#include "modeldefn/toponet/surfaces/PlanarCaps.h"

#include <numbers>

#include "krLinear/operations.h"
#include "modeldefn/toponet/convert/ToKernel.h"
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
  // Rescaling lets the surface's parameters run from -su to su and from -sv to sv, so that they
  // equal the coordinates in the plane. The curves from projected() are in those coordinates and
  // would not fit the surface otherwise.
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
    // A small side gets a finer limit: 0.001 for a box diagonal of 0.1, but 0.01 for any diagonal
    // from 1 up.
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

}  // namespace

void setPlanarCapSurface(Topology& topology, Face face, const ParamPlane& plane, double size) {
  const SurfaceRef square = makePlanarRectangle(plane, size, size);
  if (!face || !square) return;
  const kr::vector<Coedge> coedges = coedgesOf(face);
  ParamCurves curves;
  for (Coedge coedge : coedges) {
    // All curves are projected before the topology is touched, so a failure at the last side still
    // leaves the face as it was.
    curves.append(projected(coedge, plane));
    if (!curves.back()) return;
  }
  topology.setSurface(face, square);
  for (int i = 0; i < coedges.size(); ++i) topology.setParamCurve(coedges[i], curves[i]);
  // Reads the parameter curves back from the first loop, so it has to come after they are stored.
  topology.setFaceOrientation(face, computeFaceReversed(collectParamCurves(face.firstLoop())));
}

void setPlanarCapSurface(const Tolerances& tolerances, Topology& topology, Face face) {
  if (!face || !face.firstLoop()) return;
  const krNQ::NQSharedHandle<nq_face> planar = computeNQFace(face);
  if (!planar) return;
  if (face.reversed()) nq_srf_trns(planar->srf);  // so that the loop runs clockwise in it
  // This leaves the reversed flag alone, which is why the surface was turned to suit the flag.
  setSurfaceAndPullBack(topology, tolerances, face, compactSurface(planar->srf), kModReplaced);
}

// Judges by the control points of all sides: directions tell little of sides that are very short or
// hardly bent.
bool isFaceBoundaryPlanar(const Tolerances& tolerances, Face face, Plane& plane) {
  constexpr int kPlanar = 2;
  std::vector<Point> points;
  for (Coedge coedge : coedgesOf(face))
    if (const SplineRef curve = coedge.computeTrimmedCurve())
      for (int i = 0; i < curve->getNumCVs(); ++i)
        points.emplace_back(curve->cvs + size_t(i) * curve->cvSize);
  if (points.size() < 3) return false;
  krNQ::nqCompactSpline polygon(int(points.size()) - 1, 1, kOpen, 3, false);
  // A polygon of degree 1 with n + 1 points takes n + 3 knots, here from index -1 on: four points
  // get -1 to 4. Even steps keep the knots distinct although neighbouring sides repeat their
  // common corner.
  for (int i = -1; i <= polygon.n + 1; ++i) polygon.knots[i] = i;
  for (size_t i = 0; i < points.size(); ++i)
    std::copy_n(coordinates(points[i]), 3, polygon.cvs + 3 * i);
  const krNQ::OwnedSpline kernel(polygon.toNQ());
  return krNQ::isPlanar(kernel, plane, tolerances.g0Tol()) == kPlanar;
}

void makePolygonFace(Topology& topology, const Normal& normal, Face face) {
  const kr::vector<Point> points = boundaryPoints(face);
  if (points.size() < 2 || !normal.isValid()) return;
  // The first chord, flattened into the plane, gives the u axis. It has no direction left if the
  // two points coincide or lie along the normal; then any axis in the plane will do.
  Normal u(project(points[1] - points[0], Plane(points[0], normal)));
  if (!u.isValid()) u = normal.orthogonalVector();
  double reach = 0;
  // The square is centred on the first point, so its half side must exceed the distance to the
  // farthest one. For a 4 by 4 plate that is 5.66, and the margin makes it 6.79.
  for (const Point& point : points) reach = std::max(reach, distance(point, points[0]));
  setPlanarCapSurface(topology, face, ParamPlane(points[0], u, cross(normal, u), false),
                      kMargin * reach);
}

void setCapSurface(const Tolerances& tolerances, Topology& topology, Face face) {
  // The plane's normal may point either way, since setPlanarCapSurface works out the reversed flag
  // from the first loop.
  if (Plane plane; isFaceBoundaryPlanar(tolerances, face, plane))
    makePolygonFace(topology, plane.normal, face);
  else if (setBoundarySurface(topology, face) && !face.hasSingleLoop())
    recomputeParamCurves(topology, tolerances, face);  // it knows nothing of the holes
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
  // The k-th vertex after the start is turned by k / n of a full turn; k begins at 1, so the start
  // isn't moved.
  for (int k = 1; k < n; ++k)
    topology.setPosition(coedges[(first + k) % n].v1(),
                         centre + rotate(radius, normal, 2 * std::numbers::pi * k / n));
  // Only now do all vertices have their final places for the lines to join.
  for (Coedge coedge : coedges) setLineCurve(topology, coedge.edge());

  // The corners are equally far from the centre, so any of them gives the size: a radius of 2
  // makes a square from -2.4 to 2.4.
  const Vector toFirst = coedges[0].v1().position() - centre;
  const Normal u(toFirst), v(cross(normal, u));
  setPlanarCapSurface(topology, face, ParamPlane(centre, u, v, false), kMargin * toFirst.length());
}

}  // namespace krModeling::CNetTopo
