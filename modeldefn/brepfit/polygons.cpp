#include "modeldefn/brepfit/polygons.h"

#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/surfaces/plane.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Point;

bool isPolygon(const kr::Reference<face_bound>& bound) {
  return dynamic_cast<const poly_loop*>(bound->getBoundary());
}

// The bound's corners in the order in which it is passed; none if it has curves.
std::vector<Point> cornersOf(const face_bound& bound) {
  std::vector<Point> corners;
  if (const auto* polygon = dynamic_cast<const poly_loop*>(bound.getBoundary())) {
    for (int i = 0; i < polygon->getNumPoints(); ++i) corners.push_back(polygon->evalPoint(i));
  } else if (const auto* edges = dynamic_cast<const edge_loop*>(bound.getBoundary())) {
    for (const auto& use : edges->getEdgeList()) {
      if (dynamic_cast<const edge_curve*>(use->getEdgeElement())) return {};
      corners.push_back(use->getEdgeStart()->eval());
    }
  }
  if (!bound.getOrientation()) std::ranges::reverse(corners);
  return corners;
}

// The plane of the largest polygon; null if none spans an area.
kr::Reference<surface> planeOf(const face& input) {
  Point origin;
  krLinear::Vector twiceArea;
  for (const auto& bound : input.getBoundaries()) {
    const std::vector<Point> corners = cornersOf(*bound);
    const krLinear::Vector own = sizeOfLoop(corners).twiceArea;
    if (own.length() > twiceArea.length()) twiceArea = own, origin = corners[0];
  }
  krLinear::Vector across = twiceArea.orthogonalVector();
  if (!twiceArea.normalize() || !across.normalize()) return nullptr;
  return new plane(create_axis2_placement_3d(&origin.x, &twiceArea.x, &across.x));
}

}  // namespace

kr::Reference<vertex> polygon_faces::vertexAt(const Point& corner) {
  kr::Reference<vertex>& known = m_vertices[{corner.x, corner.y, corner.z}];
  if (!known) known = createVertex(&corner.x);
  return known;
}

kr::Reference<loop> polygon_faces::edgesOf(const poly_loop& polygon) {
  reference_list<oriented_edge> edges;
  for (int i = 0, count = polygon.getNumPoints(); i < count; ++i) {
    const auto start = vertexAt(polygon.evalPoint(i)),
               end = vertexAt(polygon.evalPoint((i + 1) % count));
    if (start == end) continue;
    kr::Reference<edge>& side = m_edges[std::minmax(start.get(), end.get())];
    if (!side) side = new edge(start, end);
    edges.append(new oriented_edge(side, side->getEdgeStart() == start));
  }
  return new edge_loop(edges);
}

kr::Reference<const face> polygon_faces::completed(const kr::Reference<const face>& input) {
  kr::Reference<surface> geometry = input->getFaceGeometry();
  const bool lacksSurface = !geometry;
  if (lacksSurface) geometry = planeOf(*input);
  if (!geometry || (!lacksSurface && std::ranges::none_of(input->getBoundaries(), isPolygon)))
    return input;

  reference_list<face_bound> bounds;
  for (const auto& bound : input->getBoundaries()) {
    const auto* polygon = dynamic_cast<const poly_loop*>(bound->getBoundary());
    const bool isOuter = dynamic_cast<const face_outer_bound*>(bound.get());
    if (!polygon)
      bounds.append(bound);
    else if (isOuter)
      bounds.append(new face_outer_bound(edgesOf(*polygon), bound->getOrientation()));
    else
      bounds.append(new face_bound(edgesOf(*polygon), bound->getOrientation()));
  }
  const kr::Reference result =
      new face_surface(geometry, lacksSurface || has_surface_sense(*input), bounds);
  result->setStepID(input->getStepID());
  return result;
}

}  // namespace krModelDefn::impl
