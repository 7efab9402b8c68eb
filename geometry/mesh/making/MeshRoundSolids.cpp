/*
 * Fills a mesh with a sphere, an octant of one, a cone or an open cylinder, each made of rings of
 * vertices at equal angles. A builder first sizes the arrays for the exact counts, then writes
 * vertices and triangles by index, so the counts, the numbering and the loops must change
 * together. Spheres take their points straight from the angles, while cones and cylinders get
 * theirs from a circle turned to the axis. Triangles run counterclockwise as seen from outside.
 */
#include "geometry/mesh/making/MeshRoundSolids.h"

#include <cmath>
#include <numbers>

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

constexpr double kQuarter = std::numbers::pi / 2;

// Has to come before the first setVertex, which writes into these arrays. The normals are
// allocated without a count, so the vertices are sized first.
void resize(CompactMesh& mesh, int numVertices, int numTriangles) {
  mesh.resizeVertexArray(numVertices);
  mesh.allocNormalArray();
  mesh.resizeTriangleArray(numTriangles);
}

void setVertex(CompactMesh& mesh, int v, const Point& p, const Vector& normal) {
  mesh.getVertices()[v].set(p.x, p.y, p.z);
  mesh.getNormals()[v].set(normal.x, normal.y, normal.z);
}

// A circle around an axis: the unit circle in the plane z = 0 times a matrix.
class Ring {
 public:
  Ring(const Point& centre, const Normal& axis, float radius) {
    // A point meets these steps in reverse: it is scaled, turned and only then moved, so the
    // centre itself is neither scaled nor turned.
    m_matrix.translate(centre).rotate(Normal::zAxis, axis).scale(radius);
  }
  // Rings with the same axis start in the same direction, so a cylinder's two rims match angle by
  // angle.
  Point at(double angle) const { return Point(std::cos(angle), std::sin(angle), 0) * m_matrix; }

 private:
  krLinear::AffineMatrix m_matrix;
};

}  // namespace

void constructSphere(const Point& centre, float radius, int n, CompactMesh& mesh) {
  KR_CHECK(n >= 1);
  // The poles are vertices 0 and 1, outside the rings. For n = 2, 3 rings of 8 make 26 vertices
  // and 2 * 8 * 3 = 48 triangles, 8 of them at each pole.
  const int numAround = 4 * n, numRings = 2 * n - 1;
  resize(mesh, numAround * numRings + 2, 2 * numAround * numRings);
  const auto set = [&](int v, const Vector& normal) {
    setVertex(mesh, v, centre + normal * radius, normal);
  };
  set(0, Vector::zAxis);
  set(1, -Vector::zAxis);
  const double step = kQuarter / n;
  double down = step;
  for (int ring = 0, v = 2; ring < numRings; ++ring, down += step) {
    double around = 0;
    // With the sine in x and the cosine in y, k runs clockwise as seen from above, which is why
    // the triangles go from k to k - 1.
    for (int k = 0; k < numAround; ++k, around += step) {
      set(v++,
          {std::sin(around) * std::sin(down), std::cos(around) * std::sin(down), std::cos(down)});
    }
  }

  MeshTriangle* triangle = mesh.getTriangles();
  // Adding numAround keeps k = -1 from giving a negative remainder: with 4 around it becomes 3,
  // the last vertex.
  const auto at = [&](int ring, int k) {
    return 2 + ring * numAround + (k + numAround) % numAround;
  };
  for (int k = 0; k < numAround; ++k) *triangle++ = {{0, at(0, k), at(0, k - 1)}};
  for (int ring = 0; ring + 1 < numRings; ++ring) {
    for (int k = 0; k < numAround; ++k) {
      *triangle++ = {{at(ring, k - 1), at(ring, k), at(ring + 1, k)}};
      *triangle++ = {{at(ring, k - 1), at(ring + 1, k), at(ring + 1, k - 1)}};
    }
  }
  for (int k = 0; k < numAround; ++k) {
    *triangle++ = {{at(numRings - 1, k), 1, at(numRings - 1, k - 1)}};
  }
}

void constructSphereOctant(const Point& centre, float radius, int n, CompactMesh& mesh) {
  KR_CHECK(n >= 0);
  const int numRings = n + 1, numOnRing = n + 2;
  resize(mesh, numRings * numOnRing + 1, numRings * (2 * n + 1));
  const auto set = [&](int v, const Vector& normal) {
    setVertex(mesh, v, centre + normal * radius, normal);
  };
  set(0, Vector::zAxis);
  const double step = kQuarter / numRings;
  double down = step;
  for (int ring = 0, v = 1; ring < numRings; ++ring, down += step) {
    double around = 0;
    for (int k = 0; k < numOnRing; ++k, around += step) {
      set(v++,
          {std::cos(around) * std::sin(down), std::sin(around) * std::sin(down), std::cos(down)});
    }
  }

  MeshTriangle* triangle = mesh.getTriangles();
  const auto at = [&](int ring, int k) { return 1 + ring * numOnRing + k; };
  // Here k runs counterclockwise, unlike in the full sphere, so k comes before k + 1. Nothing
  // wraps, as a ring ends on a vertex of its own.
  for (int k = 0; k < numRings; ++k) *triangle++ = {{0, at(0, k), at(0, k + 1)}};
  for (int ring = 0; ring + 1 < numRings; ++ring) {
    for (int k = 0; k < numRings; ++k) {
      *triangle++ = {{at(ring, k), at(ring + 1, k), at(ring + 1, k + 1)}};
      *triangle++ = {{at(ring, k), at(ring + 1, k + 1), at(ring, k + 1)}};
    }
  }
}

void constructCone(const Point& apex, const Vector& axis, float radius, float lengthRatio, int n,
                   CompactMesh& mesh) {
  KR_CHECK(n >= 1);
  const Normal along(axis);
  const Point centre = apex + along * (radius * lengthRatio);
  const Ring rim(centre, along, radius);
  const int numAround = 4 * n;
  // The rim is stored twice, as side and base need different normals there.
  resize(mesh, 2 * numAround + 2, 2 * numAround);
  setVertex(mesh, 0, apex, {});
  setVertex(mesh, 1, centre, along);
  double angle = 0;
  for (int k = 0; k < numAround; ++k, angle += kQuarter / n) {
    const Point p = rim.at(angle);
    const int side = 2 + k, base = side + numAround, next = (k + 1) % numAround;
    // The direction around the rim crossed with the slant is perpendicular to the side. For radius
    // 2 and ratio 3 it points 6 outwards for every 2 back towards the apex. Normalizing the
    // differences first keeps tiny cones accurate.
    setVertex(mesh, side, p, Normal(cross(cross(along, Normal(p - centre)), Normal(p - apex))));
    setVertex(mesh, base, p, along);
    mesh.getTriangles()[k] = {{0, 2 + next, side}};
    mesh.getTriangles()[numAround + k] = {{1, base, 2 + numAround + next}};
  }
}

void constructCylinder(const Point& base, const Vector& axis, float radius, float lengthRatio,
                       int n, CompactMesh& mesh) {
  KR_CHECK(n >= 1);
  const Normal along(axis);
  const Point ends[] = {base, base + along * (radius * lengthRatio)};
  const Ring rims[] = {{ends[0], along, radius}, {ends[1], along, radius}};
  const int numAround = 4 * n;
  resize(mesh, 2 * numAround, 2 * numAround);
  double angle = 0;
  for (int k = 0; k < numAround; ++k, angle += kQuarter / n) {
    for (const int end : {0, 1}) {
      const Point p = rims[end].at(angle);
      setVertex(mesh, end * numAround + k, p, Normal(p - ends[end]));
    }
    // The last segment returns to vertex 0 of its ring, so no seam vertices are doubled.
    const int next = (k + 1) % numAround;
    mesh.getTriangles()[2 * k] = {{k, next, numAround + k}};
    mesh.getTriangles()[2 * k + 1] = {{numAround + k, next, numAround + next}};
  }
}

}  // namespace krGeom
