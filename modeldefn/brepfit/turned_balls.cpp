// A circle that is turned about its own middle covers a ball twice, and no point tells on which of
// the two it lies. Such a face gets a spherical surface instead.
#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/surfaces/spherical_surface.h"
#include "modeldefn/surfaces/surface_of_revolution.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Point;
using krLinear::Vector;

// Null unless it is such a surface, to within the tolerance.
const circle* ringAboutItself(const surface_of_revolution& turned, double tolerance) {
  const auto* ring = dynamic_cast<const circle*>(turned.getSweptCurve());
  if (!ring) return nullptr;
  const axis1_placement& about = *turned.getAxisPosition();
  const krLinear::Normal axis = about.evalAxis();
  const Vector off = ring->evalLocation() - about.evalLocation(),
               upright = cross(ring->evalXAxis(), ring->evalYAxis());
  const bool isCentred = (off - krLinear::project(off, axis)).length() <= tolerance;
  return isCentred && std::abs(upright * axis) * ring->evalRadius() <= tolerance ? ring : nullptr;
}

// The points of a bound, up to the first seam: that is a whole ring of it.
std::vector<Point> firstRing(const face_bound_info& bound) {
  std::vector<Point> points;
  const std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  const auto isSeam = [](const oriented_edge_info& use) { return use.edgeInfo->isSeam(); };
  const auto seam = std::ranges::find_if(edges, isSeam);
  const std::size_t first = seam == edges.end() ? 0 : seam - edges.begin();
  for (std::size_t k = 0; k < edges.size(); ++k) {
    const oriented_edge_info& use = edges[(first + k) % edges.size()];
    if (isSeam(use) && !points.empty()) break;
    if (!isSeam(use)) std::ranges::copy(pointsAlong(bound, use), std::back_inserter(points));
  }
  return points;
}

// A point of the face that is not on the first ring: on a seam or on another bound.
std::optional<Point> otherPoint(const face_info& info) {
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (use.edgeInfo->curve && (use.edgeInfo->isSeam() || &bound != &info.bounds[0]))
        return middleOf(*use.edgeInfo->curve);
  return {};
}

// The side of the first ring on which the face has other points; else the smaller one. The ring
// runs with the face to its left, seen against the surface's normal. Null if both are as large.
std::optional<bool> isSeenFromOutside(const face_info& info, const Point& centre) {
  const std::vector<Point> ring =
      info.bounds.empty() ? std::vector<Point>() : firstRing(info.bounds[0]);
  if (ring.empty()) return {};
  Vector toMiddle;
  for (const Point& p : ring) toMiddle += (p - centre) / double(ring.size());
  const std::optional<Point> other = otherPoint(info);
  const Vector inward = other ? *other - centre - toMiddle : toMiddle;
  const double side = inward * sizeOfLoop(ring).twiceArea;
  if (std::abs(side) < 1e-6 * std::pow((ring[0] - centre).length(), 3)) return {};
  return side > 0;
}

void useSphere(brep_fitter_impl& fitter, face_info& info) {
  const auto* turned = dynamic_cast<const surface_of_revolution*>(info.face->getFaceGeometry());
  const circle* ring = turned ? ringAboutItself(*turned, fitter.getFitTolerance() / 10) : nullptr;
  if (!ring) return;
  const Point centre = ring->evalLocation();
  const Vector axis = turned->getAxisPosition()->evalAxis(),
               across = cross(axis, cross(ring->evalXAxis(), ring->evalYAxis()));
  // If nothing else tells, the half on which the circle begins is meant.
  const bool begins = across * ring->evalXAxis() >= 0;
  const Point farthest = centre + across * (begins ? ring->evalRadius() : -ring->evalRadius());
  const bool isOutward = turned->evalNormal(0, ring->project(farthest)) * (farthest - centre) > 0;
  const bool wasOutward = isSeenFromOutside(info, centre).value_or(isOutward);

  const kr::Reference ball = new spherical_surface(
      create_axis2_placement_3d(&centre.x, &axis.x, &across.x), ring->evalRadius());
  const bool sense = info.faceSense == wasOutward;
  const kr::Reference complete = new face_surface(ball, sense, info.face->getBoundaries());
  complete->setStepID(info.face->getStepID());
  info.face = fitter.completeFaces.emplace_back(complete).get();
  if (std::exchange(info.faceSense, sense) != sense)
    for (face_bound_info& bound : info.bounds) turnBound(bound);
}

}  // namespace

void replaceTurnedBalls(brep_fitter_impl& fitter) {
  for (face_info& info : fitter.faceInfos) useSphere(fitter, info);
}

}  // namespace krModelDefn::impl
