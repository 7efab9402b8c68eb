/*
 * Fills meshes with simple shapes: rectangles, boxes, arcs, disks, line strips and the like. Flat
 * shapes that take an axis get their vertices from onPlane, round ones by way of Circle, and boxes
 * number their corners as cornerOf does, which their index tables rely on. Where the arrays of a
 * CompactMesh are sized first and then filled by index, the counts must match the loops. Shapes in
 * a TopoMesh are allocated corner by corner and face by face, and notify then reports the change.
 * addUniformNormals goes by the current number of vertices, so it has to come after they are
 * allocated.
 */
#include "geometry/mesh/making/MeshPrimitives.h"

#include <cmath>
#include <numbers>

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

constexpr float kUnitRange[] = {0, 1};

void setTriangles(CompactMesh& mesh, std::initializer_list<MeshTriangle> triangles) {
  mesh.copyTriangles(int(triangles.size()), triangles.begin());
}

// The coordinate after the given axis gets u and the one after that v, wrapping around, so u, v
// and the axis are right-handed: for axis 1, w is y, u is z and v is x. What runs counterclockwise
// in u and v therefore does so as seen from the positive end of the axis. Indexing from &p.x needs
// x, y and z to be adjacent floats.
MeshVertex onPlane(int axis, float u, float v, float w) {
  MeshVertex p;
  float* coordinates = &p.x;
  coordinates[axis] = w;
  coordinates[(axis + 1) % 3] = u;
  coordinates[(axis + 2) % 3] = v;
  return p;
}

Vector along(int axis) {
  Vector v;
  v[axis] = 1;
  return v;
}

// Corner k of a box; bit i of k chooses between the two values of coordinate i.
Point cornerOf(const float box[3][2], int k) {
  // For k = 5, binary 101, this is the second x, the first y and the second z.
  return {box[0][k & 1], box[1][k >> 1 & 1], box[2][k >> 2 & 1]};
}

void notify(TopoMesh& mesh) {
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

// A circle around an axis, with the UVs of a picture of the disk.
class Circle {
 public:
  // Angle 0 points along the coordinate after the axis, and angles grow towards the one after
  // that, as in onPlane.
  Circle(const Point& centre, float radius, int axis)
      : m_centre(centre), m_radius(radius), m_axis(axis) {}

  MeshVertex at(float angle) const {
    const double u = m_centre[(m_axis + 1) % 3] + std::cos(double(angle)) * m_radius;
    const double v = m_centre[(m_axis + 2) % 3] + std::sin(double(angle)) * m_radius;
    return onPlane(m_axis, float(u), float(v), float(m_centre[m_axis]));
  }
  // Maps the circle to one of radius 0.5 around (0.5, 0.5), whatever its real radius and centre:
  // angle 0 gives (1, 0.5).
  static MeshUV uvAt(float angle) {
    MeshUV uv;
    uv.set(0.5 * std::cos(double(angle)) + 0.5, 0.5 * std::sin(double(angle)) + 0.5);
    return uv;
  }

 private:
  const Point m_centre;
  const float m_radius;
  const int m_axis;
};

float turnBy(int n) { return float(2 * std::numbers::pi / n); }

// Points with two coordinates go into the plane z = 0. The overloads let makeLineStrip take all
// three kinds of points.
MeshVertex vertexAt(const krLinear::Point2& p) { return {float(p.x), float(p.y), 0}; }
MeshVertex vertexAt(const krLinear::Point2Flt& p) { return {p.x, p.y, 0}; }
MeshVertex vertexAt(const Point& p) { return {float(p.x), float(p.y), float(p.z)}; }

template <class P>
kr::Reference<CompactMesh> makeLineStrip(const kr::vector<P>& points, bool closed) {
  // A closed strip is one longer and its last index wraps to 0, so it ends at the vertex where it
  // began: 3 points give the indices 0, 1, 2, 0. Fewer than 2 points make no line and give null,
  // which callers have to expect.
  const int n = points.size();
  if (n < 2) return nullptr;
  kr::Reference<CompactMesh> mesh(new CompactMesh(n + closed, nullptr, nullptr, nullptr, nullptr));
  mesh->resizeLineStripArrays(n + closed, 1);
  mesh->getLineStripLengths()[0] = n + closed;
  for (int i = 0; i < n + closed; ++i) {
    mesh->getVertices()[i] = vertexAt(points[i % n]);
    mesh->getLineStripPoints()[i] = i % n;
  }
  return mesh;
}

}  // namespace

void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        CompactMesh& mesh, bool withUVs, const float uvU[2], const float uvV[2]) {
  mesh.resizeVertexArray(4);
  // Bit 0 of k chooses u and bit 1 chooses v, so corners 1 and 2 are the ends of the diagonal that
  // both triangles share. Each triangle runs counterclockwise in u and v if both ranges ascend,
  // which agrees with the normal along the axis. Reversing just one range would turn the winding
  // but not the normal.
  for (int k = 0; k < 4; ++k) {
    mesh.getVertices()[k] = onPlane(axis, uRange[k % 2], vRange[k / 2], w);
  }
  addUniformNormals(mesh, along(axis));
  if (withUVs) {
    mesh.allocUVArray();
    for (int k = 0; k < 4; ++k) mesh.getUVs()[k] = {uvU[k % 2], uvV[k / 2]};
  }
  setTriangles(mesh, {{{0, 1, 2}}, {{3, 2, 1}}});
}

void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        CompactMesh& mesh, bool withUVs) {
  constructRectangle(uRange, vRange, w, axis, mesh, withUVs, kUnitRange, kUnitRange);
}

void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        TopoMesh& mesh) {
  TopoMeshVertex corners[4];
  for (int k = 0; k < 4; ++k) {
    corners[k] = mesh.allocVertex(onPlane(axis, uRange[k % 2], vRange[k / 2], w).asPoint());
  }
  // The corners are numbered row by row, so the last two are swapped here to go around the quad.
  // In the order 0, 1, 2, 3 its outline would cross itself.
  mesh.allocQuad(corners[0], corners[1], corners[3], corners[2]);
  notify(mesh);
}

void constructRectangle(const krLinear::ParamPlane& plane, CompactMesh& mesh) {
  // These go around the square, unlike the rows of the overloads with ranges, hence the different
  // triangles below.
  constexpr MeshUV kCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  mesh.resizeVertexArray(4);
  mesh.allocUVArray();
  for (int k = 0; k < 4; ++k) {
    mesh.getVertices()[k] = vertexAt(plane.eval(kCorners[k].u, kCorners[k].v));
    mesh.getUVs()[k] = kCorners[k];
  }
  addUniformNormals(mesh, plane.normal);
  setTriangles(mesh, {{{0, 1, 2}}, {{2, 3, 0}}});
}

void constructSquare(const float range[2], float w, int axis, CompactMesh& mesh, bool withUVs) {
  constructRectangle(range, range, w, axis, mesh, withUVs);
}

void constructSquare(const float range[2], float w, int axis, TopoMesh& mesh) {
  constructRectangle(range, range, w, axis, mesh);
}

// Leaves out the part of the rectangle between its first x and y and the given corner, which must
// lie within both ranges. With 0 to 4 both ways and the corner (1, 1), the outline is (1, 0), (4,
// 0), (4, 4), (0, 4), (0, 1), (1, 1).
void constructRectangularCorner(const float xRange[2], const float yRange[2], const float corner[2],
                                CompactMesh& mesh, bool withUVs, const float uvU[2],
                                const float uvV[2]) {
  const auto place = [](float x, float y) { return MeshUV{x, y}; };
  const auto outline = [&](const float* x, const float* y, float cornerX, float cornerY) {
    return std::array{place(cornerX, y[0]), place(x[1], y[0]),    place(x[1], y[1]),
                      place(x[0], y[1]),    place(x[0], cornerY), place(cornerX, cornerY)};
  };
  mesh.resizeVertexArray(6);
  const auto points = outline(xRange, yRange, corner[0], corner[1]);
  for (int k = 0; k < 6; ++k) mesh.getVertices()[k] = {points[k].u, points[k].v, 0};
  addUniformNormals(mesh, Vector::zAxis);
  if (withUVs) {
    // Linear from one range to the other: 1 in 0 to 4 becomes 0.25 in 0 to 1. It divides by the
    // extent of the range, so with UVs neither xRange nor yRange may be empty.
    const auto map = [](float value, const float* from, const float* to) {
      return to[0] + (value - from[0]) / (from[1] - from[0]) * (to[1] - to[0]);
    };
    const auto uvs = outline(uvU, uvV, map(corner[0], xRange, uvU), map(corner[1], yRange, uvV));
    mesh.allocUVArray();
    std::copy(uvs.begin(), uvs.end(), mesh.getUVs());
  }
  // The fan starts at point 5, the inward corner, as the whole shape can be seen from there. From
  // another point, such as 0, a triangle could cover the part left out.
  setTriangles(mesh, {{{5, 0, 1}}, {{5, 1, 2}}, {{5, 2, 3}}, {{5, 3, 4}}});
}

void constructRectangularCorner(const float xRange[2], const float yRange[2], const float corner[2],
                                CompactMesh& mesh, bool withUVs) {
  constructRectangularCorner(xRange, yRange, corner, mesh, withUVs, kUnitRange, kUnitRange);
}

// Corners aren't shared between faces, as each needs three different normals: 6 faces of 4 make 24
// vertices. Faces come in pairs per axis, the positive side first, so face 3 has the normal -y.
// The order of the corners in kFaces makes both triangles wind counterclockwise from outside,
// provided that the ranges ascend.
void constructCuboid(const float box[3][2], CompactMesh& mesh) {
  constexpr int kFaces[6][4] = {{1, 5, 3, 7}, {4, 0, 6, 2}, {2, 3, 6, 7},
                                {4, 5, 0, 1}, {5, 4, 7, 6}, {0, 1, 2, 3}};
  mesh.resizeVertexArray(24);
  mesh.allocNormalArray();
  mesh.resizeTriangleArray(12);
  for (int face = 0; face < 6; ++face) {
    const int first = 4 * face;
    const Vector normal = along(face / 2) * (face % 2 ? -1 : 1);
    for (int k = 0; k < 4; ++k) {
      mesh.getVertices()[first + k] = vertexAt(cornerOf(box, kFaces[face][k]));
      mesh.getNormals()[first + k].set(normal.x, normal.y, normal.z);
    }
    mesh.getTriangles()[2 * face] = {{first + 2, first + 1, first}};
    mesh.getTriangles()[2 * face + 1] = {{first + 1, first + 2, first + 3}};
  }
}

void constructCube(const float range[2], CompactMesh& mesh) {
  const float box[3][2] = {{range[0], range[1]}, {range[0], range[1]}, {range[0], range[1]}};
  constructCuboid(box, mesh);
}

// Here the faces share 8 corners, so that the surface is connected. Each quad goes around its face
// counterclockwise from outside if the range ascends, and neighbours thus run along their common
// edge in opposite directions.
void constructQuadCube(const float range[2], TopoMesh& mesh) {
  constexpr int kFaces[6][4] = {{0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7},
                                {2, 0, 4, 6}, {4, 5, 7, 6}, {0, 2, 3, 1}};
  const float box[3][2] = {{range[0], range[1]}, {range[0], range[1]}, {range[0], range[1]}};
  TopoMeshVertex corners[8];
  for (int k = 0; k < 8; ++k) corners[k] = mesh.allocVertex(cornerOf(box, k));
  for (const auto& [a, b, c, d] : kFaces) {
    mesh.allocQuad(corners[a], corners[b], corners[c], corners[d]);
  }
  notify(mesh);
}

// Each step within a strip changes one bit of the corner number, so it follows an edge, and no
// edge comes twice. Three edges meet at each corner, an odd number, so some strip must end at each
// of the eight: fewer than four strips can't do.
void constructBoxEdgeLineStrips(const BoundingBox& box, CompactMesh& mesh) {
  const float ranges[3][2] = {
      {box.min[0], box.max[0]}, {box.min[1], box.max[1]}, {box.min[2], box.max[2]}};
  mesh.resizeVertexArray(8);
  for (int k = 0; k < 8; ++k) mesh.getVertices()[k] = vertexAt(cornerOf(ranges, k));
  // Three of the twelve edges in each.
  mesh.getLineStrips() = MeshSequence({{0, 1, 5, 7}, {2, 0, 4, 5}, {1, 3, 2, 6}, {3, 7, 6, 4}});
}

void constructLineSegment(const Point& a, const Point& b, CompactMesh& mesh) {
  const MeshVertex ends[] = {vertexAt(a), vertexAt(b)};
  mesh.copyVertices(2, ends);
  mesh.resizeLineArray(1);
  mesh.getLines()[0] = {{0, 1}};
}

void constructLineSegment(const krLinear::ParamLine& line, CompactMesh& mesh, float t0, float t1) {
  constructLineSegment(line.eval(0), line.eval(1), mesh);
  // One value per vertex, so the vertices must be there already. t0 and t1 only label the ends,
  // which lie where the line has the parameters 0 and 1.
  float* parameters = mesh.allocAttributes("T", 1)->asFloat();
  parameters[0] = t0;
  parameters[1] = t1;
}

void constructArc(const Point& centre, float radius, float startAngle, float endAngle, int axis,
                  int segmentsPerHalfTurn, CompactMesh& mesh) {
  const double count =
      std::abs((double(endAngle) - startAngle) / std::numbers::pi * segmentsPerHalfTurn);
  // Rounds down: 1 radian at 10 segments per half turn gives 3.18, so 3. The limit keeps the
  // conversion to int in range, and a NaN fails the comparison too. With 0 segments the loop
  // doesn't run, so the step divided by 0 is never used, and a single vertex at endAngle remains.
  const int n = count < 1e8 ? int(count) : 0;  // also for what is no number
  const Circle circle(centre, radius, axis);
  mesh.resizeVertexArray(n + 1);
  mesh.resizeLineArray(n);
  const float step = (endAngle - startAngle) / float(n);
  for (int i = 0; i < n; ++i) {
    mesh.getVertices()[i] = circle.at(float(i) * step + startAngle);
    mesh.getLines()[i] = {{i, i + 1}};
  }
  // Taken from endAngle itself, so that rounding in the steps can't move the end.
  mesh.getVertices()[n] = circle.at(endAngle);
}

void constructCircle(const Point& centre, float radius, int axis, int n, CompactMesh& mesh) {
  KR_CHECK(n >= 1);
  const Circle circle(centre, radius, axis);
  mesh.resizeVertexArray(n + 1);
  mesh.allocUVArray();
  mesh.resizeLineStripArrays(n + 1, 1);
  mesh.getLineStripLengths()[0] = n + 1;
  for (int i = 0; i <= n; ++i) {
    // The modulo gives the last vertex exactly the angle of the first, so the strip closes without
    // a gap from rounding.
    const float angle = float(i % n) * turnBy(n);
    mesh.getVertices()[i] = circle.at(angle);
    mesh.getUVs()[i] = Circle::uvAt(angle);
    mesh.getLineStripPoints()[i] = i;
  }
}

void constructDisk(const Point& centre, float radius, int axis, int n, CompactMesh& mesh) {
  KR_CHECK(n >= 1);
  const Circle circle(centre, radius, axis);
  mesh.resizeVertexArray(n + 1);
  mesh.allocUVArray();
  mesh.resizeTriangleArray(n);
  mesh.getVertices()[0] = vertexAt(centre);
  mesh.getUVs()[0] = {0.5f, 0.5f};
  for (int i = 1; i <= n; ++i) {
    const float angle = float(i) * turnBy(n);
    mesh.getVertices()[i] = circle.at(angle);
    mesh.getUVs()[i] = Circle::uvAt(angle);
    // Vertex 0 is the centre and the rim has 1 to n, so the last triangle wraps to 1: for n = 4 it
    // is 0, 4, 1.
    mesh.getTriangles()[i - 1] = {{0, i, i % n + 1}};
  }
  addUniformNormals(mesh, along(axis));
}

void constructAnnularArc(float innerRadius, float outerRadius, double sweep, int n,
                         CompactMesh& mesh) {
  if (n < 1) return;
  mesh.resizeVertexArray(2 * n);
  mesh.allocNormalArray();
  mesh.allocUVArray();
  mesh.resizeTriangleArray(2 * n - 2);
  // u goes from 0 to 1 over the n pairs of vertices. A single pair has no steps to divide by, and
  // no triangles.
  const float step = n > 1 ? 1 / float(n - 1) : 0;
  for (int k = 0; k < n; ++k) {
    const int v = 2 * k;
    for (const int side : {0, 1}) mesh.getUVs()[v + side] = {float(k) * step, float(side)};
    if (k == n - 1) break;
    mesh.getTriangles()[v] = {{v, v + 2, v + 1}};
    mesh.getTriangles()[v + 1] = {{v + 1, v + 2, v + 3}};
  }
  // Needs the layout made above, with inner vertices at even and outer ones at odd indices, and
  // sets the positions and normals.
  updateAnnularArc(innerRadius, outerRadius, sweep, mesh);
}

void updateAnnularArc(float innerRadius, float outerRadius, double sweep, CompactMesh& mesh) {
  const int n = mesh.getNumVertices();
  // Leaves meshes alone whose counts don't fit pairs joined by two triangles each: 3 pairs have 6
  // vertices and 4 triangles.
  if (n == 0 || n % 2 || mesh.getNumTriangles() != n - 2) return;
  const Circle inner({}, innerRadius, 2), outer({}, outerRadius, 2);
  // v goes up by 2, so the last pair, at n - 2, gets the whole sweep: 3 pairs lie at 0, half of it
  // and all of it.
  const double step = n > 2 ? sweep / (n - 2) : 0;
  for (int v = 0; v < n; v += 2) {
    const float angle = float(v * step);
    mesh.getVertices()[v] = inner.at(angle);
    mesh.getVertices()[v + 1] = outer.at(angle);
  }
  MeshModification modification(&mesh, MeshModification::kVerticesMoved, nullptr);
  if (mesh.getNormals()) {
    // The triangles stay as they are, so the sign of the sweep decides which way they face: with a
    // positive one they run clockwise seen from +z.
    addUniformNormals(mesh, Vector(0, 0, sweep >= 0 ? -1 : 1));
    modification.normalsModified();
  }
  mesh.modified(modification);
}

kr::Reference<CompactMesh> constructLineStrip(const kr::vector<krLinear::Point2>& points,
                                              bool closed) {
  return makeLineStrip(points, closed);
}
kr::Reference<CompactMesh> constructLineStrip(const kr::vector<krLinear::Point2Flt>& points,
                                              bool closed) {
  return makeLineStrip(points, closed);
}
kr::Reference<CompactMesh> constructLineStrip(const kr::vector<Point>& points, bool closed) {
  return makeLineStrip(points, closed);
}

kr::Reference<CompactMesh> constructPolygonFromConvexBoundary(const Polyline2d& boundary) {
  const int n = boundary.getNumVertices() - boundary.getClosed();  // which repeats the first one
  kr::Reference<CompactMesh> mesh(new CompactMesh(n, nullptr, nullptr, nullptr, nullptr));
  mesh->resizeTriangleArray(n - 2);
  for (int i = 0; i < n; ++i) mesh->getVertices()[i] = vertexAt(boundary.getVertex(i).point);
  // A fan from vertex 0, which covers the polygon without overlap only because it is convex. A
  // closed square has 5 vertices, so n is 4 and the triangles are 0, 1, 2 and 0, 2, 3.
  for (int i = 1; i + 1 < n; ++i) mesh->getTriangles()[i - 1] = {{0, i, i + 1}};
  return mesh;
}

kr::Reference<CompactMesh> constructInfiniteLine(const krLinear::Line& line) {
  // The outer two vertices hold only the direction, backwards and forwards, and not places on the
  // line. In homogeneous coordinates such points with a W of 0 lie at infinity; the middle one, an
  // actual point, gets 1 below.
  const Point direction = Point::origin + line.direction;
  const MeshVertex points[] = {vertexAt(Point::origin - line.direction), vertexAt(line.origin),
                               vertexAt(direction)};
  kr::Reference<CompactMesh> mesh(new CompactMesh(3, points, nullptr, nullptr, nullptr));
  mesh->resizeLineArray(2);
  for (int i = 0; i < 2; ++i) mesh->getLines()[i] = {{i, i + 1}};
  mesh->allocAttributes("W", 1)->asFloat()[1] = 1;
  return mesh;
}

void addUniformNormals(CompactMesh& mesh, const Vector& direction) {
  const krLinear::Normal normal(direction);
  mesh.allocNormalArray();
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    mesh.getNormals()[v].set(normal.x, normal.y, normal.z);
  }
}

}  // namespace krGeom
