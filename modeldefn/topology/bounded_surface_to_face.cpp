#include "modeldefn/topology/bounded_surface_to_face.h"

#include "krLinear/operations.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"

namespace krModelDefn {
namespace {

// The nearest of the vertices within the tolerance, else a new one, which joins them.
kr::Reference<vertex> vertexAt(reference_list<vertex>& vertices, const krLinear::Point& position,
                               double tolerance) {
  const auto away = [&](const auto& known) { return distance(known->eval(), position); };
  const auto nearest = std::ranges::min_element(vertices, {}, away);
  if (nearest != vertices.end() && away(*nearest) <= tolerance) return *nearest;
  vertices.append(createVertex(&position.x));
  return vertices.back();
}

kr::Reference<loop> loopOf(const boundary_curve& boundary, double tolerance) {
  reference_list<vertex> vertices;
  reference_list<oriented_edge> edges;
  for (int i = 0; i < boundary.getNumSegments(); ++i) {
    const composite_curve_segment& segment = *boundary.getSegment(i);
    curve* parent = segment.getParentCurve();
    kr::Reference<vertex> start, end;
    if (i > 0) start = edges.back()->getEdgeEnd();
    if (i > 0 && i + 1 == boundary.getNumSegments()) end = edges.front()->getEdgeStart();
    if (!segment.getSameSense()) start.swap(end);
    if (!start) start = vertexAt(vertices, parent->evalPoint(parent->domain().min()), tolerance);
    if (!end) end = vertexAt(vertices, parent->evalPoint(parent->domain().max()), tolerance);
    edges.append(
        new oriented_edge(new edge_curve(start, end, parent, true), segment.getSameSense()));
  }
  return new edge_loop(edges);
}

}  // namespace

kr::Reference<face> curveBoundedSurfaceToFace(
    const kr::Reference<const curve_bounded_surface>& bounded, double tolerance) {
  if (!bounded) return nullptr;
  reference_list<face_bound> bounds;
  for (int i = 0; i < bounded->getNumBoundaryCurves(); ++i) {
    const boundary_curve* boundary = bounded->getBoundaryCurve(i);
    const kr::Reference<loop> edges = loopOf(*boundary, tolerance);
    const bool outer = dynamic_cast<const outer_boundary_curve*>(boundary);
    bounds.append(outer ? new face_outer_bound(edges, true) : new face_bound(edges, true));
  }
  const kr::Reference<face> result = new face_surface(bounded->getBasisSurface(), true, bounds);
  result->setName(const_cast<label*>(bounded->getName()));  // labels never change
  return result;
}

}  // namespace krModelDefn
