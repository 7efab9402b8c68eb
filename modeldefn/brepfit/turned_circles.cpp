// A circle that is turned about an axis through it makes a surface in two parts, which meet on the
// axis; one that touches the axis has the outer part only. A face that lies on one of them gets
// that part alone, so that it can end at its tips. If the axis goes through the circle's own
// middle, both are the same ball, and no point tells on which of them it lies: then it is a sphere.
#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/surfaces/spherical_surface.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "modeldefn/surfaces/toroidal_surface.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Point;
using krLinear::Vector;

// A circle in a plane with the axis about which it turns.
struct turned_circle {
  Point middle;  // on the axis, beside that of the circle
  Vector axis, away;
  double radius = 0;

  bool meetsAxis(double tolerance) const { return away.length() < radius + tolerance; }
};

// The circle that is turned; none for another profile, or one that lies askew.
std::optional<turned_circle> circleOf(const surface_of_revolution& turned, double tolerance) {
  const auto* ring = dynamic_cast<const circle*>(turned.getSweptCurve());
  if (!ring) return {};
  const krLinear::Normal axis = turned.getAxisPosition()->evalAxis();
  const Vector off = ring->evalLocation() - turned.getAxisPosition()->evalLocation(),
               away = off - krLinear::project(off, axis),
               upright = cross(ring->evalXAxis(), ring->evalYAxis());
  const double radius = ring->evalRadius();
  if (std::abs(upright * axis) * radius > tolerance || std::abs(upright * away) > tolerance)
    return {};
  return turned_circle{ring->evalLocation() - away, axis, away, radius};
}

// The circle that is turned; none if the torus is said to be one of its parts.
std::optional<turned_circle> circleOf(const toroidal_surface& torus) {
  if (torus.getDegenerate()) return {};
  return turned_circle{torus.evalLocation(), torus.evalZAxis(),
                       torus.evalXAxis() * torus.getMajorRadius()->eval(),
                       torus.getMinorRadius()->eval()};
}

// Gives the face another surface with the same points, or some of them, and perhaps another normal.
void replaceSurface(brep_fitter_impl& fitter, face_info& info, const kr::Reference<surface>& better,
                    bool sameNormal) {
  const bool sense = info.faceSense == sameNormal;
  const kr::Reference complete = new face_surface(better, sense, info.face->getBoundaries());
  complete->setStepID(info.face->getStepID());
  info.face = fitter.completeFaces.emplace_back(complete).get();
  if (std::exchange(info.faceSense, sense) != sense)
    for (face_bound_info& bound : info.bounds) turnBound(bound);
}

// Whether an edge of the face comes to a point and goes on behind it.
bool hasEdgeThrough(const face_info& info, const Point& p, double reach) {
  const auto passes = [&](const oriented_edge_info& use) {
    const b_spline_curve* edge = use.edgeInfo->curve.get();
    return edge && distance(edge->evalPoint(edge->project(p)), p) <= reach &&
           std::min(distance(startOf(*edge), p), distance(endOf(*edge), p)) > reach;
  };
  return std::ranges::any_of(info.bounds, [&](const face_bound_info& bound) {
    return std::ranges::any_of(bound.orientedEdges, passes);
  });
}

// Leaves the face as it is if its edges lie on both parts, also if they are only a hair on one of
// them, or if they lie only where the parts meet.
void usePart(brep_fitter_impl& fitter, face_info& info, const turned_circle& circle,
             double tolerance) {
  const auto& [middle, axis, toRing, radius] = circle;
  double away = toRing.length();
  const double height = std::sqrt(std::max(0.0, radius * radius - away * away));  // of the tips
  for (double tip : {-height, height})
    if (hasEdgeThrough(info, middle + axis * tip, fitter.getFitTolerance())) return;
  // A circle that hardly more than touches the axis has both tips in one point.
  constexpr double kTouches = 1 - 1e-14;  // as near to 1 as leaves it two tips
  if (height < fitter.getFitTolerance()) away = kTouches * radius;
  bool isOuter = true, isInner = true;
  Point farthest;  // from the axis, where the normals are clear
  double greatest = 0;
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges)
      for (const Point& p : pointsAlong(bound, use)) {
        const double height = (p - middle) * axis, across = (p - middle - axis * height).length();
        const double ofOuter = std::abs(std::hypot(across - away, height) - radius),
                     ofInner = std::abs(std::hypot(across + away, height) - radius);
        isOuter &= ofOuter < ofInner + tolerance;
        isInner &= ofInner < ofOuter + tolerance;
        if (across > greatest) greatest = across, farthest = p;
      }
  if (isOuter == isInner) return;

  const kr::Reference part = new toroidal_surface(
      create_axis2_placement_3d(&middle.x, &axis.x, &toRing.x), away, radius, true, isOuter);
  const auto normalOf = [&](const surface& asked) {
    double u = 0, v = 0;
    asked.project(farthest, u, v);
    return asked.evalNormal(u, v);
  };
  replaceSurface(fitter, info, part, normalOf(*info.face->getFaceGeometry()) * normalOf(*part) > 0);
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

void useSphere(brep_fitter_impl& fitter, face_info& info, const surface_of_revolution& turned) {
  const auto* ring = static_cast<const circle*>(turned.getSweptCurve());
  const Point centre = ring->evalLocation();
  const Vector axis = turned.getAxisPosition()->evalAxis(),
               across = cross(axis, cross(ring->evalXAxis(), ring->evalYAxis()));
  // If nothing else tells, the half on which the circle begins is meant.
  const bool begins = across * ring->evalXAxis() >= 0;
  const Point farthest = centre + across * (begins ? ring->evalRadius() : -ring->evalRadius());
  const bool isOutward = turned.evalNormal(0, ring->project(farthest)) * (farthest - centre) > 0;
  const bool wasOutward = isSeenFromOutside(info, centre).value_or(isOutward);

  const kr::Reference ball = new spherical_surface(
      create_axis2_placement_3d(&centre.x, &axis.x, &across.x), ring->evalRadius());
  replaceSurface(fitter, info, ball, wasOutward);
}

}  // namespace

void replaceTurnedCircles(brep_fitter_impl& fitter) {
  const double tolerance = fitter.getFitTolerance() / 10;
  for (face_info& info : fitter.faceInfos) {
    const surface* const geometry = info.face->getFaceGeometry();
    const auto* turned = dynamic_cast<const surface_of_revolution*>(geometry);
    const auto* torus = dynamic_cast<const toroidal_surface*>(geometry);
    const std::optional<turned_circle> circle = turned  ? circleOf(*turned, tolerance)
                                                : torus ? circleOf(*torus)
                                                        : std::nullopt;
    if (!circle || !circle->meetsAxis(tolerance)) continue;
    if (turned && circle->away.length() <= tolerance)
      useSphere(fitter, info, *turned);
    else
      usePart(fitter, info, *circle, tolerance);
  }
}

}  // namespace krModelDefn::impl
