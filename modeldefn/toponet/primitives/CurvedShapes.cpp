/*
 * Builds cylinders, cones, spheres and tori as vertices, edges and faces. Seamed shapes have their
 * kernel surface made in the constructor and read corners and curves off the rim of its parameter
 * rectangle; the plain cylinder gets its surfaces only once its faces exist. Vertices must be
 * created before edges and edges before faces, because each step names the things of the step
 * before by the order in which they were added.
 */
#include "modeldefn/toponet/primitives/CurvedShapes.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {

using krLinear::Normal, krLinear::Point, krLinear::Vector;

namespace {

// Takes over the raw surface, so a caller must do all its work on it before and use only the
// returned handle afterwards.
SurfaceRef finished(nq_surface* made) {
  const krNQ::OwnedSurface surface(made);
  nq_set_formuv(surface);
  nq_set_poleuv(surface);
  return compactSurface(surface);
}

SurfaceRef torus(double ringRadius, double tubeRadius, const Vector& axis, const Point& centre) {
  int error = 0;
  return finished(
      nq_srf_tor(coordinates(centre), coordinates(axis), ringRadius, tubeRadius, &error));
}

// u runs from pole to pole, v around.
SurfaceRef sphere(const Point& centre, double radius) {
  int error = 0;
  return finished(nq_srf_sph(coordinates(centre), radius, &error));
}

// On cylinders and cones u runs around, v upwards.
SurfaceRef cylinder(const SplineRef& circle, const Normal& axis, double height) {
  return finished(nq_srf_extr_bs(kernelSpline(circle), coordinates(axis), height, 0, height));
}

// The segment runs from rim to apex, so v is lowest at the rim and highest at the apex; ClosedCone
// takes its corners by this.
SurfaceRef cone(const Point& base, const Point& rim, const Point& apex, double tolerance) {
  int error = 0;
  nq_surface* revolved =  // the kernel turns left-handed
      nq_srf_rev_seg_fit(kernelSpline(lineCurve(rim, apex)), coordinates(base),
                         coordinates(Normal(apex - base)), 0, -2 * std::numbers::pi, 0, tolerance,
                         &error);
  nq_srf_trns(revolved);
  return finished(revolved);
}

SurfaceRef unitCone(const krLinear::AffineMatrix& frame) {
  constexpr double kTolerance = 0.001;  // the usual one for things of this size
  return cone(Point::origin * frame, Point(1, 0, 0) * frame, Point(0, 0, 1) * frame, kTolerance);
}

// Takes the radius from x alone, so the vertex must lie at y = 0 with x > 0. (0.75, 0, 1) gives a
// circle of radius 0.75 at height 1.
SplineRef circleAboutZ(Vertex start) {
  return circleCurve({0, 0, start.position().z}, Vector::zAxis, start.position().x);
}

}  // namespace

void Cylinder::createVertices() {
  addVertex({1, 0, 0});
  addVertex({1, 0, 1});
}

void Cylinder::createEdges() {
  for (int i : {0, 1}) addEdge(i, i, circleAboutZ(m_vertices[i]));
}

void Cylinder::createFaces() {
  const Face wall = addFace({along(0)});
  addLoop(wall, {against(1)});
  setRuledSurface(topo(), wall);
  if (!m_caps) return;
  // Each cap runs its circle opposite to the wall, so both faces together use the edge once in
  // each direction and the normals point outwards.
  setPlanarCapSurface(m_tolerances, topo(), addFace({against(0)}));
  setPlanarCapSurface(m_tolerances, topo(), addFace({along(1)}));
}

void CylinderWithRibs::createVertices() {
  // Two ribs make three bands and four circles: radii 0.75, 1, 1, 0.75 at heights 0, 1/3, 2/3, 1.
  // Vertex and circle edge share the index i.
  for (int i = 0; i <= m_numBands; ++i)
    addVertex({i == 0 || i == m_numBands ? 0.75 : 1, 0, double(i) / m_numBands});
}

void CylinderWithRibs::createEdges() {
  for (int i = 0; i <= m_numBands; ++i) addEdge(i, i, circleAboutZ(m_vertices[i]));
}

void CylinderWithRibs::createFaces() {
  for (int i = 0; i < m_numBands; ++i) addLoop(addFace({along(i)}), {against(i + 1)});
  addFace({against(0)});
  addFace({along(m_numBands)});
}

Torus::Torus(Topology* topology, const Tolerances& tolerances, double ringRadius, double tubeRadius,
             const Vector& axis, const Point& centre)
    : Primitive(tolerances, topology), m_surface(torus(ringRadius, tubeRadius, axis, centre)) {}

void SeamedShape::addCorner(Rim rim) {
  // Without a surface the vertex has no position, but it's still added so that the indexes used by
  // the edges hold.
  if (!m_surface) return m_vertices.append(topo().allocVertex());
  const krLinear::Range2d domain = domainOf(*m_surface);
  Point corner;
  // kVMin starts at (min u, min v), kUMax at (max u, min v), kVMax at (max u, max v) and kUMin at
  // (min u, max v).
  krNQ::evaluate(*m_surface, rim == kUMax || rim == kVMax ? domain.max.x : domain.min.x,
                 rim == kVMax || rim == kUMin ? domain.max.y : domain.min.y, corner);
  addVertex(corner);
}

SplineRef SeamedShape::rimCurve(Rim rim) const {
  if (!m_surface) return {};
  const krLinear::Range2d domain = domainOf(*m_surface);
  // The index of the parameter that stays fixed: for kVMax it's 1, so the curve lies at
  // domain.max[1] and runs along u.
  const int constant = rim == kVMin || rim == kVMax;
  return isoCurve(m_surface, constant,
                  rim == kUMax || rim == kVMax ? domain.max[constant] : domain.min[constant]);
}

// The rims must be given in the order of the loop's sides, one for each, as the walk takes one
// coedge per rim from the first side on.
void SeamedShape::addRimFace(const std::vector<Side>& loop, std::initializer_list<Rim> rims) {
  Coedge coedge = addFace(loop, m_surface).firstLoop().firstCoedge();
  if (!m_surface) return;
  const ParamCurves lines = rimOf(*m_surface);
  for (Rim rim : rims) {
    topo().setParamCurve(coedge, lines[rim]);
    coedge = coedge.nextLoopCoedge();
  }
}

void SeamedShape::addCap(Side circle, const Point& centre, const Vector& normal) {
  constexpr double kPlaneSize = 2.2;  // half its side, in radii
  // The radius is measured from the edge's first vertex, so a rim at distance 0.5 gives a plane
  // reaching 1.1 from the centre.
  const Point rim = m_edges[circle.edge].v1().position();
  setPlanarCapSurface(topo(), addFace({circle}), planeThroughRim(centre, normal, rim),
                      kPlaneSize * distance(centre, rim));
}

ClosedTorus::ClosedTorus(const Tolerances& tolerances, double ringRadius, double tubeRadius,
                         const Vector& axis, const Point& centre)
    : SeamedShape(nullptr, tolerances, torus(ringRadius, tubeRadius, axis, centre)) {}

void ClosedTorus::createVertices() { addCorner(kVMin); }

void ClosedTorus::createEdges() {
  addEdge(0, 0, rimCurve(kVMin));
  addEdge(0, 0, rimCurve(kUMin));
}

void ClosedTorus::createFaces() {
  addRimFace({along(0), along(1), against(0), against(1)}, {kVMin, kUMax, kVMax, kUMin});
}

Sphere::Sphere(Topology* topology, const Tolerances& tolerances, const Vector& /*axis*/,
               const Point& centre, bool seam)
    : SeamedShape(topology, tolerances, sphere(centre, 0.5)), m_seam(seam) {}

Sphere::Sphere(Topology* topology, const Tolerances& tolerances, const Point& onSurface,
               const Point& centre, const Vector& /*axis*/, bool seam)
    : SeamedShape(topology, tolerances, sphere(centre, distance(centre, onSurface))),
      m_seam(seam) {}

void Sphere::createVertices() {
  if (!m_seam) return;
  addCorner(kVMin);
  addCorner(kUMax);
}

void Sphere::createEdges() {
  if (m_seam) addEdge(0, 1, rimCurve(kVMin));
}

void Sphere::createFaces() {
  // The sides at the least and greatest v are both the seam; those at the ends of u shrink to the
  // poles and get no coedge.
  if (m_seam)
    addRimFace({along(0), against(0)}, {kVMin, kVMax});
  else
    addFace(m_surface);
}

ClosedCylinder::ClosedCylinder(const Tolerances& tolerances, bool caps, const Vector& axis,
                               const Point& base, double radius, double height)
    : SeamedShape(nullptr, tolerances,
                  cylinder(circleCurve(base, axis, radius), Normal(axis), height)),
      m_caps(caps),
      m_axis(axis),
      m_base(base),
      m_height(height) {}

ClosedCylinder::ClosedCylinder(Topology* topology, const Tolerances& tolerances, bool caps,
                               const Vector& axis, const Point& base, const Point& rim,
                               double height)
    : SeamedShape(topology, tolerances,
                  cylinder(circleCurve(base, axis, rim), Normal(axis), height)),
      m_caps(caps),
      m_axis(axis),
      m_base(base),
      m_height(height),
      m_rim(rim) {}

void ClosedCylinder::createVertices() {  // top, bottom
  if (m_rim) {
    addVertex(*m_rim + m_axis * m_height);
    addVertex(*m_rim);
  } else {
    addCorner(kUMin);
    addCorner(kVMin);
  }
}

void ClosedCylinder::createEdges() {  // seam, top, bottom
  // Runs from bottom to top, the way v rises, so it is walked forwards on kUMax and backwards on
  // kUMin.
  addLine(1, 0);
  addEdge(0, 0, rimCurve(kVMax));
  addEdge(1, 1, rimCurve(kVMin));
}

void ClosedCylinder::createFaces() {
  addRimFace({along(2), along(0), against(1), against(0)}, {kVMin, kUMax, kVMax, kUMin});
  if (!m_caps) return;
  addCap(along(1), m_base + m_axis * m_height, m_axis);
  addCap(against(2), m_base, -m_axis);
}

ClosedCone::ClosedCone(const Tolerances& tolerances, bool cap, const Vector& axis,
                       const Point& base)
    : SeamedShape(nullptr, tolerances, unitCone(placementMatrix(axis, base))),
      m_cap(cap),
      m_axis(axis),
      m_base(base) {}

// The apex is worked out from the arguments because the base class is built before m_axis and
// m_base are set.
ClosedCone::ClosedCone(Topology* topology, const Tolerances& tolerances, bool cap,
                       const Vector& axis, const Point& base, const Point& rim, double height)
    : SeamedShape(topology, tolerances,
                  cone(base, rim, base + Normal(axis) * height, tolerances.g0Tol())),
      m_cap(cap),
      m_axis(axis),
      m_base(base) {}

void ClosedCone::createVertices() {  // apex, rim
  addCorner(kUMin);
  addCorner(kVMin);
}

void ClosedCone::createEdges() {  // seam, circle
  addLine(1, 0);
  addEdge(1, 1, rimCurve(kVMin));
}

void ClosedCone::createFaces() {
  // Side kVMax is the apex, a single point, so three coedges close the loop: round the rim, up the
  // seam and down again.
  addRimFace({along(1), along(0), against(0)}, {kVMin, kUMax, kUMin});
  if (m_cap) addCap(against(1), m_base, -m_axis);
}

}  // namespace krModeling::CNetTopo
