/*
 * Builds a face with edges and vertices from a surface bounded by curves. Each boundary becomes a
 * loop: its segments are taken in order, each starts at the vertex where the one before ended, and
 * the last of several returns to the first vertex. A segment that retraces an earlier one uses
 * that edge again in the other direction. Vertices are shared within a loop, not between loops.
 */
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

// Whether two curves between the same vertices are one, which `sense` tells to run alike.
bool coincide(const curve& one, const curve& other, bool& sense, double tolerance) {
  const parametric_domain domain = one.domain();
  // The ends agree already, so inner points are compared, and three of them, since curves that
  // merely cross could agree at one. `sense` comes from the last point and has a meaning only if
  // the result is true.
  for (double share : {0.3, 0.5, 0.7}) {
    const double t = domain.min() + share * domain.size();
    const krLinear::Point p = one.evalPoint(t);
    const double there = other.project(p);
    if (distance(p, other.evalPoint(there)) > tolerance) return false;
    sense = one.evalTangent(t) * other.evalTangent(there) > 0;
  }
  return true;
}

// A boundary goes back along a seam on a curve of its own. To the face that is the same edge, used
// in both directions; null if there is none.
kr::Reference<oriented_edge> wayBack(const reference_list<oriented_edge>& edges, const vertex* from,
                                     const vertex* to, const composite_curve_segment& segment,
                                     double tolerance) {
  for (const auto& use : edges) {
    if (use->getEdgeStart() != to || use->getEdgeEnd() != from) continue;
    const auto& known = dynamic_cast<const edge_curve&>(*use->getEdgeElement());
    bool sense = true;
    if (!coincide(*segment.getParentCurve(), *known.getEdgeGeometry(), sense, tolerance)) continue;
    // loopOf() makes each edge run along its curve, so the orientation of a use is its direction
    // on that curve. The segment's direction there is its own sense, turned if the curves run
    // oppositely: true on an opposite curve gives false, which pairs with a use of true. Vertices
    // alone can't tell this for an edge that starts and ends at one vertex.
    if ((segment.getSameSense() == sense) != use->getOrientation())
      return new oriented_edge(use->getEdgeElement(), !use->getOrientation());
  }
  return nullptr;
}

kr::Reference<loop> loopOf(const boundary_curve& boundary, double tolerance) {
  reference_list<vertex> vertices;
  reference_list<oriented_edge> edges;
  for (int i = 0; i < boundary.getNumSegments(); ++i) {
    const composite_curve_segment& segment = *boundary.getSegment(i);
    curve* parent = segment.getParentCurve();
    kr::Reference<vertex> start, end;
    if (i > 0) start = edges.back()->getEdgeEnd();
    // Closes the loop even if the curves leave a gap. A single segment is left out, as there is no
    // first edge yet; its ends get one vertex if they lie within the tolerance.
    if (i > 0 && i + 1 == boundary.getNumSegments()) end = edges.front()->getEdgeStart();
    // From here on start and end follow the parent curve, not the boundary. So the new edge is
    // made with true, and the oriented edge carries the segment's sense.
    if (!segment.getSameSense()) start.swap(end);
    if (!start) start = vertexAt(vertices, parent->evalPoint(parent->domain().min()), tolerance);
    if (!end) end = vertexAt(vertices, parent->evalPoint(parent->domain().max()), tolerance);
    const bool sense = segment.getSameSense();
    if (const auto back = wayBack(edges, (sense ? start : end).get(), (sense ? end : start).get(),
                                  segment, tolerance))
      edges.append(back);
    else
      edges.append(new oriented_edge(new edge_curve(start, end, parent, true), sense));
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
