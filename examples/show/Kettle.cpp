// The shapes of a kettle, in millimetres. The modelling functions work on records of the kernel and
// know nothing of models.
#include "examples/show/Kettle.h"

#include <numbers>

#include "examples/show/show.h"
#include "krNQ/Owned.h"
#include "modeldefn/curvenet/surfacing/CNetBuilder.h"
#include "modeldefn/curves/create_b_spline_curve.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"
#include "modeldefn/fillet/tube/TubeFromCurve.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace show {
namespace {

using namespace krModeling;
using krLinear::Point;
using krLinear::Vector;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;
using std::numbers::pi;
using Points = std::vector<Point>;

constexpr char kCannotModel[] = "The kettle can't be modelled.";
constexpr double kTolerance = 0.01, kAngleTolerance = 0.005;  // millimetres and radians
constexpr double kBaseRadius = 102, kBaseHeight = 14, kRimRadius = 52, kRimHeight = 150,
                 kTipRadius = 8;

OwnedSpline splineNear(const Points& points) {
  krModelDefn::control_points polygon;
  for (const Point& point : points) polygon.append(new krModelDefn::cartesian_point(point));
  const int degree = std::min(3, polygon.size() - 1);
  return OwnedSpline(
      create_quasi_uniform_b_spline_curve(polygon, degree, false, {})->getSpline().toNQ());
}

// The outside is on the left of the profile, seen with the axis upwards on the left.
OwnedSurface revolved(const Points& profile, const Point& origin = {0, 0, 0},
                      const Vector& axis = {0, 0, 1}) {
  const Vector down = -axis;  // the kernel turns left-handed
  int error;
  return OwnedSurface(
      nq_srf_rev_seg_fit(splineNear(profile), &origin.x, &down.x, 0, 2 * pi, 0, 0, &error));
}

Shape shapeOf(const nq_srfl* surfaces) {
  if (!surfaces) throw Failure(kCannotModel);
  Shape shape;
  const nq_srfs* entry = surfaces->first;
  for (int i = 0; i < surfaces->n; ++i, entry = entry->next) shape.emplace_back(entry->srf);
  return shape;
}

Shape shapeOf(const OwnedSurface& surface) { return {krNQ::nqCompactSurface(surface)}; }

Solid cylinder(double radius, double height) {
  CNetTopo::ClosedCylinder shape(Tolerances::defaultUnitLength(), true, Vector::zAxis,
                                 Point::origin, radius, height);
  shape.createAll();
  kr::map<CNetTopo::Face, nq_face*> faces;
  return CNetTopo::CNetToNQConverter(shape.topo(), false).convert(faces);
}

Shape tube(const Points& path, double firstRadius, double lastRadius) {
  const krNQ::OwnedCurve curve(nq_crv_bs(splineNear(path).release()));
  const OwnedSpline radius(nq_bs_line_2pt(&firstRadius, &lastRadius, 1));
  return shapeOf(
      krNQ::Owned(zs_tube_from_crv(curve, firstRadius, radius, /*fit_u_degree*/ 3, 0, 0, 0,
                                   /*closed*/ 1, kTolerance, /*degree*/ 5, /*spans*/ 8, 0, 0)));
}

// Rolls the end of a tube outwards, and lines it as far as one can look in.
OwnedSurface lip(const Point& end, const krLinear::Normal& outwards, double radius) {
  const krLinear::Normal aside(cross(outwards, Vector(0, 1, 0)));
  Points profile;
  for (const auto& [across, along] :
       {std::pair(0.8, -1.6), {0.8, -0.4}, {0.8, 0.3}, {1.5, 0.4}, {1.4, -0.4}, {0.95, -0.4}})
    profile.push_back(end + aside * (across * radius) + outwards * (along * radius));
  return revolved(profile, end, outwards);
}

// What a ball leaves behind as it rolls along the corner between two surfaces. It trims neither.
Shape fillet(nq_ob* first, nq_ob* second, double radius) {
  const int flip = 0;
  zs_msf_header* header = nullptr;
  msf::rollingFillet({.sides = {{1, &first, &flip}, {1, &second, &flip}},
                      .dist_tol = kTolerance,
                      .angle_tol = kAngleTolerance,
                      .size = {.radius = radius}},
                     &header);
  const msf::OwnedHeader owner(header);
  zs_msf_rev_filSrf_in_u(header);  // so that it faces the ball
  return shapeOf(header->filSrf);
}

// A rim in four arcs, and from each of their ends a rib to the top.
void drawDome(CNetCrvTopo::Topology& curves, double height) {
  const Point centre(0, 0, kRimHeight), top(0, 0, kRimHeight + height);
  const Vector up(0, 0, 1), outward[] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}};
  CNetCrvTopo::Vertex *const apex = curves.createVertex(top), *feet[4];
  for (int i = 0; i < 4; ++i) feet[i] = curves.createVertex(centre + outward[i] * kRimRadius);
  for (int i = 0; i < 4; ++i) {
    const Point foot = feet[i]->position;
    curves.createCurve(nq_bs_carc_ang(&centre.x, &up.x, kRimRadius, &foot.x, 0, pi / 2, 3), feet[i],
                       feet[(i + 1) % 4]);
    curves.createCurve(splineNear({foot, top + outward[i] * (0.6 * kRimRadius), top}).release(),
                       feet[i], apex);
  }
}

// A surface in each mesh of the curves, tangent to its neighbours.
Shape surfacesBetween(const CNetCrvTopo::Topology& curves) {
  const OwnedNetwork network(CNetBuilder().build(curves));
  if (!network) throw Failure(kCannotModel);
  for (CNetFace* face : network->FaceList())
    for (int side = 0; side < 4; ++side)
      if (face->Edge(side)->SegmentList()[0]->Twin()) face->Edge(side)->FinalContinuity(1);
  network->SortFacesByComplexity();
  network->VerifyConsistentFaces();
  network->ComputeQuinticBeziers();
  if (network->VerifyNetworkContinuity() != 0) throw Failure(kCannotModel);
  network->AssignTwists();
  network->ComputeFinalSurfaces();

  Shape shape;
  for (CNetFace* face : network->FaceList()) shape.emplace_back(face->FinalSurface());
  return shape;
}

}  // namespace

Kettle::Kettle() {
  const OwnedSurface wall =
      revolved({{kRimRadius, 0, kRimHeight}, {78, 0, 135}, {102, 0, 75}, {92, 0, 25}, {80, 0, 5}});
  const OwnedSurface floor = revolved({{60, 0, kBaseHeight}, {kBaseRadius, 0, kBaseHeight}});
  base = cylinder(kBaseRadius, kBaseHeight);
  body = shapeOf(wall);
  collar = fillet(floor, wall, 6);
  handle = tube({{-62, 0, 128}, {-105, 0, 230}, {0, 0, 262}, {105, 0, 230}, {62, 0, 128}}, 7, 7);
  const Point bend(-115, 0, 135), tip(-165, 0, 152);
  spout = tube({{-70, 0, 55}, {-135, 0, 55}, bend, tip}, 19, kTipRadius);
  spout.emplace_back(lip(tip, krLinear::Normal(tip - bend), kTipRadius));
  CNetCrvTopo::Topology dome;
  drawDome(dome, 22);
  lid = surfacesBetween(dome);
  knob = shapeOf(
      revolved({{0, 0, 202}, {10, 0, 202}, {22, 0, 192}, {2, 0, 178}, {9, 0, 170}, {0, 0, 170}}));
}

}  // namespace show
