#pragma once

#include <map>
#include <numbers>

#include "modeldefn/brepfit/brep_fitter.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/surfaces/conical_surface.h"
#include "modeldefn/surfaces/cylindrical_surface.h"
#include "modeldefn/surfaces/plane.h"
#include "modeldefn/surfaces/spherical_surface.h"
#include "modeldefn/surfaces/toroidal_surface.h"
#include "modeldefn/topology/shell.h"

// Solids for tests, described as a file would: by surfaces, edge loops and nothing in (u, v).
namespace krModelDefn {

using face_list = reference_list<face>;
using edge_list = reference_list<oriented_edge>;

inline kr::Reference<oriented_edge> forth(const kr::Reference<edge>& passed) {
  return new oriented_edge(passed, true);
}
inline kr::Reference<oriented_edge> back(const kr::Reference<edge>& passed) {
  return new oriented_edge(passed, false);
}
inline kr::Reference<face_bound> boundOf(const edge_list& edges, bool orientation = true) {
  return new face_bound(new edge_loop(edges), orientation);
}

// Works in a frame of its own, which is slanted and may be scaled. Angles are in degrees. Equal
// points give one vertex, and two points one straight edge.
class SolidMaker {
 public:
  using Point = krLinear::Point;
  using Vector = krLinear::Vector;

  explicit SolidMaker(double scale = 1) : m_scale(scale) {}

  static Vector toward(double degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    return {std::cos(angle), std::sin(angle), 0};
  }
  Vector inWorld(const Vector& v) const {
    return m_frame->evalXAxis() * v.x + m_frame->evalYAxis() * v.y + m_frame->evalZAxis() * v.z;
  }
  Point inWorld(const Point& p) const {
    return Point() + (m_frame->evalLocation().asVector() + inWorld(p.asVector())) * m_scale;
  }
  kr::Reference<axis2_placement_3d> at(const Point& origin, const Vector& axis = {0, 0, 1},
                                       const Vector& x = {1, 0, 0}) const {
    const Point o = inWorld(origin);
    const Vector z = inWorld(axis), reference = inWorld(x);
    return create_axis2_placement_3d(&o.x, &z.x, &reference.x);
  }

  kr::Reference<vertex> vertexAt(const Point& p) {
    const auto key = [](double x) { return std::llround(1e6 * x); };
    kr::Reference<vertex>& known = m_vertices[{key(p.x), key(p.y), key(p.z)}];
    const Point position = inWorld(p);
    return known ? known : known = createVertex(&position.x);
  }
  kr::Reference<oriented_edge> straight(const Point& from, const Point& to) {
    const kr::Reference<vertex> start = vertexAt(from), end = vertexAt(to);
    if (const auto known = m_lines.find({end.get(), start.get()}); known != m_lines.end())
      return back(known->second);
    return forth(m_lines[{start.get(), end.get()}] = new edge_curve(
                     start, end, lineThrough(start->eval(), inWorld(to - from)), true));
  }
  // Counter-clockwise about the axis; all round if the ends are the same.
  kr::Reference<edge> arc(const Point& centre, const Vector& axis, const Point& from,
                          const Point& to) {
    const Vector radius = from - centre;
    const kr::Reference<curve> ring =
        new circle(at(centre, axis, axis.orthogonalVector()), m_scale * radius.length());
    return new edge_curve(vertexAt(from), vertexAt(to), ring, true);
  }
  kr::Reference<edge> ring(const Point& centre, double radius, double startAngle) {
    const Point start = centre + toward(startAngle) * radius;
    return arc(centre, {0, 0, 1}, start, start);
  }
  edge_list polygon(const std::vector<Point>& corners) {
    edge_list edges;
    for (std::size_t i = 0; i < corners.size(); ++i)
      edges.append(straight(corners[i], corners[(i + 1) % corners.size()]));
    return edges;
  }

  kr::Reference<face> flat(const Point& origin, const Vector& normal,
                           const reference_list<face_bound>& bounds) const {
    return new face_surface(new plane(at(origin, normal, normal.orthogonalVector())), true, bounds);
  }
  kr::Reference<face> flat(const std::vector<Point>& corners) {
    return flat(corners[0], cross(corners[1] - corners[0], corners[2] - corners[1]),
                {boundOf(polygon(corners))});
  }
  kr::Reference<face> lid(const kr::Reference<edge>& rim, double z, bool up) const {
    return new face_surface(new plane(at({0, 0, z})), up, {boundOf({forth(rim)}, up)});
  }
  // The side between two rings, of which the first comes first in v.
  static reference_list<face_bound> band(const kr::Reference<edge>& first,
                                         const kr::Reference<edge>& second,
                                         const kr::Reference<edge>& seam, bool outward = true) {
    if (!seam) return {boundOf({forth(first)}, outward), boundOf({back(second)}, outward)};
    return {new face_outer_bound(
        new edge_loop({forth(first), forth(seam), back(second), back(seam)}), outward)};
  }
  kr::Reference<edge> lineBetween(const kr::Reference<edge>& first,
                                  const kr::Reference<edge>& second) const {
    vertex *start = first->getEdgeStart(), *end = second->getEdgeStart();
    return new edge_curve(start, end, lineThrough(start->eval(), end->eval() - start->eval()),
                          true);
  }

  // Each has the rims' vertices at an angle from the surface's own seam, and a seam edge if asked.
  face_list box() {  // 2 x 3 x 4
    const Point a(0, 0, 0), b(2, 0, 0), c(2, 3, 0), d(0, 3, 0);
    const Point e(0, 0, 4), f(2, 0, 4), g(2, 3, 4), h(0, 3, 4);
    return {flat({a, d, c, b}), flat({e, f, g, h}), flat({a, b, f, e}),
            flat({b, c, g, f}), flat({c, d, h, g}), flat({d, a, e, h})};
  }
  face_list cylinder(double angle, bool seam) {  // radius 2, height 5
    const auto bottom = ring({0, 0, 0}, 2, angle), top = ring({0, 0, 5}, 2, angle);
    return {new face_surface(new cylindrical_surface(at({}), 2 * m_scale), true,
                             band(bottom, top, seam ? lineBetween(bottom, top) : nullptr)),
            lid(bottom, 0, false), lid(top, 5, true)};
  }
  face_list cone(double angle, bool seam) {  // radius 3 at the height 4 above its tip
    const auto rim = ring({0, 0, 4}, 3, angle);
    edge_list edges = {back(rim)};
    if (const Point start = Point(0, 0, 4) + toward(angle) * 3; seam)
      edges.append({straight(start, {}), straight({}, start)});
    return {new face_surface(new conical_surface(at({0, 0, 4}), 3 * m_scale, std::atan(0.75)), true,
                             {boundOf(edges)}),
            lid(rim, 4, true)};
  }
  kr::Reference<surface> ball() const { return new spherical_surface(at({}), 2 * m_scale); }
  face_list sphere(double angle, bool seam) {  // radius 2
    if (!seam)
      return {new face_surface(ball(), true,
                               {new face_bound(new vertex_loop(vertexAt({0, 0, 2})), true)})};
    const auto meridian = arc({}, toward(angle - 90), {0, 0, -2}, {0, 0, 2});
    return {new face_surface(ball(), true, {boundOf({forth(meridian), back(meridian)})})};
  }
  kr::Reference<surface> tube() const {
    return new toroidal_surface(at({}), 5 * m_scale, m_scale, false, true);
  }
  face_list torus(double angle, bool seam) {  // radii 5 and 1
    const Vector up = toward(angle);          // the vertex is as far round the tube
    const Point centre = Point() + toward(angle) * 5;
    const auto parallel = ring({0, 0, up.y}, 5 + up.x, angle);
    if (!seam)
      return {new face_surface(tube(), true,
                               {new face_bound(new vertex_loop(parallel->getEdgeStart()), true)})};
    const Point start = centre + toward(angle) * up.x + Vector(0, 0, up.y);
    return {new face_surface(
        tube(), true, band(parallel, parallel, arc(centre, toward(angle - 90), start, start)))};
  }
  face_list drilledPlate(double angle, bool seam) { return drilledPlate(angle, seam, 0.5); }
  face_list drilledPlate(double angle, bool seam, double radius) {  // the box with a hole
    const face_list plain = box();
    const auto bottom = ring({1, 1, 0}, radius, angle), top = ring({1, 1, 4}, radius, angle);
    face_list faces = {
        flat({}, {0, 0, -1}, {boundOf({forth(bottom)}), plain[0]->getBoundary(0)}),
        flat({0, 0, 4}, {0, 0, 1}, {plain[1]->getBoundary(0), boundOf({back(top)})}),
        new face_surface(new cylindrical_surface(at({1, 1, 0}), radius * m_scale), false,
                         band(bottom, top, seam ? lineBetween(bottom, top) : nullptr, false))};
    faces.insert(faces.end(), plain.begin() + 2, plain.end());
    return faces;
  }

 private:
  const double m_scale;
  const kr::Reference<axis2_placement_3d> m_frame = slantedPlacement();
  std::map<std::array<long long, 3>, kr::Reference<vertex>> m_vertices;
  std::map<std::pair<vertex*, vertex*>, kr::Reference<edge>> m_lines;
};

inline kr::Reference<brep_fitter> fitterWithTolerance(double tolerance, bool rational = true) {
  const kr::Reference<tolerance_table> table = tableWithTolerance(tolerance);
  table->setAllowRationalCurves(rational);
  table->setAllowRationalSurfaces(rational);
  return new brep_fitter(curve_fitter(table.get()), surface_fitter(table.get()), {});
}

}  // namespace krModelDefn
