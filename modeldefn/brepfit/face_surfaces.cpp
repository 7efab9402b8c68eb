// The patch of a face: its projector is shown the bounds, so that it can fit a patch around them.
#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/surfaces/conical_surface.h"
#include "modeldefn/surfaces/patches.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Point;

constexpr char kFaceId[] = "    Face ID #%d\n";

void markBadSurface(brep_fitter_impl& fitter, face_info& info) {
  info.surfaceValid = false;
  info.projector = nullptr;
  ++fitter.badSurfaces;
}

void refuseSurface(brep_fitter_impl& fitter, face_info& info, const char* reason) {
  markBadSurface(fitter, info);
  report("Error: an input surface is invalid and will be ignored.  The reason follows:\n    %s",
         reason);
  reportId(0, kFaceId, info.face);
}

void preProjectBounds(const face_info& info, const surface& geometry) {
  surface_curve_projector& projector = *info.projector;
  // A B-spline is its own patch, wherever the bounds lie.
  if (info.bounds.empty() || dynamic_cast<const b_spline_surface*>(&geometry))
    return projector.doNotNeedPreProject();
  // A face may reach the tip of its cone without any bound there.
  const auto* cone = dynamic_cast<const conical_surface*>(&geometry);
  if (cone && std::isfinite(cone->getApexParameter()))
    projector.preProjectVertexLoop(cone->evalPoint(0, cone->getApexParameter()));
  for (const face_bound_info& bound : info.bounds) {
    if (bound.vertexLoop) projector.preProjectVertexLoop(bound.vertex);
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (use.edgeInfo->isSeam())
        projector.preProjectSeam(use.edgeInfo->curve.get());
      else
        projector.preProject(use.edgeInfo->curve.get());
  }
}

bool checkArea(brep_fitter_impl& fitter, face_info& info) {
  constexpr double kNoLength = 1e-10;
  double uLength, vLength;
  krNQ::findApproximateSurfaceUVLength(info.surface->getSurface(), uLength, vLength);
  if (std::abs(uLength) >= kNoLength && std::abs(vLength) >= kNoLength) return true;
  markBadSurface(fitter, info);
  report(
      "Error: an input surface is invalid.  It has a surface area of zero, which\n"
      "    is invalid.\n");
  report(1, "    Convex hull U length: %f, V length %f\n", uLength, vLength);
  reportId(1, kFaceId, info.face);
  return false;
}

// Points of a bound in the patch's (u, v), followed over its seams.
std::vector<Point> unrolled(const face_info& info, const face_bound_info& bound) {
  std::vector<Point> points;
  for (const oriented_edge_info& use : bound.orientedEdges)
    for (const Point& p : pointsAlong(bound, use)) {
      Point uv;
      if (!info.surface->project(p, uv.x, uv.y)) continue;
      for (int c : {0, 1}) {
        const parametric_domain domain = domainOf(*info.surface, c);
        if (domain.isClosed() && !points.empty())
          uv[c] += std::round((points.back()[c] - uv[c]) / domain.size()) * domain.size();
      }
      points.push_back(uv);
    }
  return points;
}

// Whether the bound neither goes right round a closed patch nor along the patch's rim.
bool hasInside(const b_spline_surface& patch, const std::vector<Point>& bound, double tolerance) {
  for (int c : {0, 1}) {
    const parametric_domain domain = domainOf(patch, c);
    if (domain.isClosed() && std::abs(bound.back()[c] - bound.front()[c]) > domain.size() / 2)
      return false;
  }
  return !std::ranges::all_of(bound, [&](const Point& uv) {
    const Point here = patch.evalPoint(uv.x, uv.y);
    return std::ranges::any_of(std::array{0, 1}, [&](int c) {
      const parametric_domain domain = domainOf(patch, c);
      Point side = uv;
      side[c] = uv[c] < domain.mid() ? domain.min() : domain.max();
      return !domain.isClosed() && distance(here, patch.evalPoint(side.x, side.y)) <= tolerance;
    });
  });
}

// The outer bound of a curve-bounded surface runs counter-clockwise, and the others clockwise.
// Without an outer one, a bounded surface keeps its rim. Bounds that run the other way are turned,
// unless one of them is that rim.
void orientBounds(const brep_fitter_impl& fitter, face_info& info) {
  if (!fitter.boundedSurface || hasNoRim(*info.surface) ||
      (!info.outerBound && !info.face->getFaceGeometry()->isBounded()))
    return;
  std::vector<face_bound_info*> backward;
  for (face_bound_info& bound : info.bounds) {
    const std::vector<Point> points = unrolled(info, bound);
    if (points.empty()) continue;
    if (!hasInside(*info.surface, points, fitter.getFitTolerance())) return;
    if ((sizeOfLoop(points).twiceArea.z > 0) != (bound.bound == info.outerBound))
      backward.push_back(&bound);
  }
  info.isOriented = true;
  for (face_bound_info* bound : backward) turnBound(*bound);
}

struct edge_sizes {
  double all = 0, smallest = 0;  // diagonals of boxes; 0 without edges
};

edge_sizes measureEdges(const face_info& info) {
  std::optional<krLinear::Range3d> all;
  double smallest = HUGE_VAL;
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges) {
      if (!use.edgeInfo->curve) continue;
      const krLinear::Range3d box = boxOf(use.edgeInfo->curve->getSpline());
      if (!all) all = box;
      all->include(box.min);
      all->include(box.max);
      smallest = std::min(smallest, distance(box.min, box.max));
    }
  return all ? edge_sizes{distance(all->min, all->max), smallest} : edge_sizes();
}

}  // namespace

void fitFaceSurface(brep_fitter_impl& fitter, face_info& info) {
  const surface* geometry = info.geometry();
  if (!geometry) return refuseSurface(fitter, info, "the face has no surface.\n");
  if (krString::CString reason; !geometry->valid(&reason))
    return refuseSurface(fitter, info, reason.asChar());
  if (info.invalidBoundary) return;

  info.projector = createSurfaceCurveProjector(geometry, fitter.surfaceFitter);
  preProjectBounds(info, *geometry);
  // The patch may be far larger than the face, as that of a slender cone is.
  const edge_sizes edges = measureEdges(info);
  info.size = edges.all;
  // A side of the patch that is too short for any edge is a corner of the face.
  info.projector->widenPoles(std::min(fitter.faceTolerance(info, 1e-6) / 2, edges.smallest / 4));
  info.surface = info.projector->getSurface();
  if (!info.surface) return refuseSurface(fitter, info, "the surface could not be fitted.\n");
  if (!checkArea(fitter, info)) return;
  info.poles = polesOf(*info.surface);
  if (info.size == 0) info.size = box_diagonal(info.surface->getSurface());

  if (runsAgainst(info.surface->getSurface(), *geometry)) {
    info.faceSense = !info.faceSense;
    for (face_bound_info& bound : info.bounds) turnBound(bound);
  }
  orientBounds(fitter, info);
}

}  // namespace krModelDefn::impl
