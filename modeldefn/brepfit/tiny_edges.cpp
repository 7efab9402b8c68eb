// Edges below the point tolerance are dropped, and the gaps that they leave are closed later like
// any other. The short sides of a sliver stay: without them its long sides would cross.
#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/surfaces/conical_surface.h"

namespace krModelDefn::impl {
namespace {

double sizeOf(const edge_info& record) {
  return record.curve ? diagonalOf(record.curve->getSpline()) : 0;
}

bool isDropped(const oriented_edge_info& use) { return use.edgeInfo->pointSized; }

loop_size sizeOf(const face_bound_info& bound) {
  std::vector<krLinear::Point> polygon;
  for (const oriented_edge_info& use : bound.orientedEdges)
    std::ranges::copy(pointsAlong(bound, use), std::back_inserter(polygon));
  return sizeOfLoop(polygon);
}

bool isSliver(const face_bound_info& bound, double width) {
  const auto isSeam = [](const oriented_edge_info& use) { return use.edgeInfo->isSeam(); };
  return std::ranges::none_of(bound.orientedEdges, isSeam) &&  // a band spans no area either
         sizeOf(bound).isNarrowerThan(width);
}

// True if it has spared any. Those that the kernel can't tell from a point go all the same.
bool spareShortSides(const face_bound_info& bound, double pointTolerance) {
  const std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  if (std::ranges::none_of(edges, isDropped) || std::ranges::all_of(edges, isDropped) ||
      !isSliver(bound, pointTolerance))
    return false;
  bool spared = false;
  for (const oriented_edge_info& use : edges)
    if (sizeOf(*use.edgeInfo) > NQ_tol_dist)
      spared |= std::exchange(use.edgeInfo->pointSized, false);
  return spared;
}

void reportPoint(const edge_info& record, double pointTolerance) {
  report(1,
         "Warning: An input edge is smaller than the tolerance given in the file.  This\n"
         "    can lead to problems as it is essentially treated as a point to the\n"
         "    tolerance indicated.  Tolerance used = %f, size = %f\n",
         pointTolerance, sizeOf(record));
  reportId(1, "    Edge ID: #%d\n", record.edge);
}

bool isAtPole(const surface* geometry, const krLinear::Point& p) {
  constexpr double kAtPole = 1e-6;  // what files keep of a parameter
  double u = 0, v = 0;
  return geometry && geometry->project(p, u, v) && geometry->isSingular(u, v, kAtPole);
}

// Whether the surface is a tube there, or the neck of a bottle, and narrower than the width.
bool isThinAt(const surface& geometry, const krLinear::Point& p, double width) {
  krLinear::Point uv;
  if (!geometry.project(p, uv.x, uv.y)) return false;
  const krLinear::Point here = geometry.evalPoint(uv.x, uv.y);
  return std::ranges::any_of(std::array{0, 1}, [&](int coordinate) {
    const parametric_domain domain = domainOf(geometry, coordinate);
    if (!domain.isClosed()) return false;
    krLinear::Point across = uv;
    across[coordinate] += (uv[coordinate] < domain.mid() ? 0.5 : -0.5) * domain.size();
    return distance(geometry.evalPoint(across.x, across.y), here) < width;
  });
}

// Whether the surface has a side or a tip there.
bool endsAt(const surface& geometry, const krLinear::Point& p, double tolerance) {
  krLinear::Point uv;
  if (!geometry.project(p, uv.x, uv.y)) return false;
  const auto isEnd = [&](int coordinate, double value) {
    krLinear::Point end = uv;
    end[coordinate] = value;
    return std::isfinite(value) && distance(geometry.evalPoint(end.x, end.y), p) < tolerance;
  };
  if (const auto* cone = dynamic_cast<const conical_surface*>(&geometry))
    return isEnd(1, cone->getApexParameter());
  const parametric_domain u = geometry.uDomain(), v = geometry.vDomain();
  return (!u.isClosed() && (isEnd(0, u.min()) || isEnd(0, u.max()))) ||
         (!v.isClosed() && (isEnd(1, v.min()) || isEnd(1, v.max())));
}

bool isHoleIn(const surface& geometry, const face_bound_info& bound) {
  const loop_size size = sizeOf(bound);
  krLinear::Point uv;
  return size.isCompact() &&
         geometry.project(bound.orientedEdges[0].orientedEdge->getEdgeStart()->eval(), uv.x,
                          uv.y) &&
         size.twiceArea * geometry.evalNormal(uv.x, uv.y) < 0;
}

// Whether the face is more than a point: it has a larger bound, or is a whole ball or ring in which
// all bounds are tiny holes.
bool isLarge(const face_info& info) {
  const surface* geometry = info.geometry();
  const auto isTiny = [](const face_bound_info& bound) {
    return std::ranges::all_of(bound.orientedEdges, isDropped);
  };
  return !std::ranges::all_of(info.bounds, isTiny) ||
         (geometry && hasNoRim(*geometry) &&
          std::ranges::all_of(info.bounds, [&](const face_bound_info& bound) {
            return bound.vertexLoop || (!bound.orientedEdges.empty() && isHoleIn(*geometry, bound));
          }));
}

// A bound whose edges are all dropped is a point for a large face: a hole is none then, and a rim a
// tip, if the surface does not go on behind it.
bool canBePoint(const brep_fitter_impl& fitter, const face_info& info, const krLinear::Point& p,
                bool isInLargeFace) {
  const surface* geometry = info.geometry();
  if (isAtPole(geometry, p)) return true;
  return geometry && isInLargeFace &&
         (!isThinAt(*geometry, p, fitter.getPointTolerance()) ||
          endsAt(*geometry, p, fitter.getFitTolerance()));
}

// Whether the face is a tube between two points, of which only the seam is left.
bool isThread(const brep_fitter_impl& fitter, const face_info& info,
              const std::vector<oriented_edge_info>& edges) {
  const surface* geometry = info.geometry();
  const edge_info& seam = *edges[0].edgeInfo;
  return geometry && seam.curve &&
         std::ranges::all_of(edges, [](const auto& use) { return use.edgeInfo->isSeam(); }) &&
         isThinAt(*geometry, middleOf(*seam.curve), fitter.getPointTolerance());
}

void dropFromBound(const brep_fitter_impl& fitter, face_info& info, face_bound_info& bound,
                   bool isInLargeFace) {
  std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  const vertex* any = edges.empty() ? nullptr : edges[0].orientedEdge->getEdgeStart();
  const bool hasDropped = std::erase_if(edges, isDropped) > 0;
  if (edges.empty() ? !dynamic_cast<const edge_loop*>(bound.bound->getBoundary())
                    : !hasDropped || !isThread(fitter, info, edges))
    return;
  if (any && edges.empty() && canBePoint(fitter, info, any->eval(), isInLargeFace)) {
    bound.vertexLoop = true;
    bound.vertex = any->eval();
    return;
  }
  info.invalidBoundary = true;
  report(1,
         "Error: All the edges in a boundary are smaller than the tolerance indicated.\n"
         "    and are being treated as points.  This suggests the boundary is also\n"
         "    smaller than the tolerance, and is invalid.\n");
  reportId(1, "    Boundary ID: #%d\n", bound.bound);
}

}  // namespace

void dropPointSizedEdges(brep_fitter_impl& fitter) {
  const double tolerance = fitter.getPointTolerance();
  for (edge_info& record : fitter.edgeInfos)
    record.pointSized |= record.curve && sizeOf(record) < tolerance;

  // A spared edge makes a sliver of a neighbour that was a point.
  for (bool again = true; std::exchange(again, false);)
    for (const face_info& info : fitter.faceInfos)
      for (const face_bound_info& bound : info.bounds) again |= spareShortSides(bound, tolerance);

  for (const edge_info& record : fitter.edgeInfos) {
    fitter.pointSizedEdges += record.pointSized;
    if (record.pointSized) reportPoint(record, tolerance);
  }
  for (face_info& info : fitter.faceInfos) {
    const bool large = isLarge(info);
    for (face_bound_info& bound : info.bounds) dropFromBound(fitter, info, bound, large);
  }
}

}  // namespace krModelDefn::impl
