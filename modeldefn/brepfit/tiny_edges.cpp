// Edges below the point tolerance are dropped, and the gaps that they leave are closed later like
// any other. The short sides of a sliver stay: without them its long sides would cross.
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"

namespace krModelDefn::impl {
namespace {

double sizeOf(const edge_info& record) {
  return record.curve ? diagonalOf(record.curve->getSpline()) : 0;
}

bool isDropped(const oriented_edge_info& use) { return use.edgeInfo->pointSized; }

bool isSliver(const face_bound_info& bound, double width) {
  constexpr int kSamples = 8;
  std::vector<krLinear::Point> polygon;
  for (const oriented_edge_info& use : bound.orientedEdges) {
    if (use.edgeInfo->isSeam()) return false;  // a band spans no area either
    for (int i = 0; use.edgeInfo->curve && i < kSamples; ++i) {
      const double share = double(i) / kSamples;
      polygon.push_back(
          pointAtShare(*use.edgeInfo->curve, sameOrientation(bound, use) ? share : 1 - share));
    }
  }
  return isNarrowerThan(polygon, width);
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

void dropFromBound(face_info& info, face_bound_info& bound) {
  std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  const vertex* any = edges.empty() ? nullptr : edges[0].orientedEdge->getEdgeStart();
  std::erase_if(edges, isDropped);
  if (!edges.empty() || !dynamic_cast<const edge_loop*>(bound.bound->getBoundary())) return;
  if (any && isAtPole(info.face->getFaceGeometry(), any->eval())) {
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
  for (face_info& info : fitter.faceInfos)
    for (face_bound_info& bound : info.bounds) dropFromBound(info, bound);
}

}  // namespace krModelDefn::impl
