/*
 * Finds the points where a circle passes through the triangles of a mesh. It goes round the circle
 * in twelve arcs, takes the octree leaves that meet a cube around each, and cuts the circle with
 * the plane of every triangle listed there. Leaves and arcs can bring up the same triangle
 * repeatedly, so marks kept between the steps let it be tried only once in a search. They are
 * cleared at the start of the next one.
 */
#include "geometry/mesh/queries/MeshCircleIntersect.h"

#include <numbers>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/space/OctreeIterators.h"
#include "geometry/space/PlaneCut.h"
#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Plane;
using krLinear::Point;

struct MeshCircleIntersect::IntersectImpl {
  const CompactMesh& mesh;
  const Octree& octree;
  const OctreeTris& tris;
  double tolerance;
  VisitMarks seen;

  void tryTriangle(int t, const Plane& circle, double radius, kr::vector<Point>& points) const {
    const float* vertices = mesh.getVerticesRaw();
    const MeshTriangle& triangle = mesh.getTriangles()[t];
    const Plane plane(cornerPoint(vertices, triangle[0]), trueTriNormal(vertices, triangle));
    if (!plane.isValid()) return;
    Point crossings[2];
    const int n = circlePlaneIntersect(circle, radius, plane, crossings);
    for (int i = 0; i < n; ++i) {
      MeshCoord coord;
      // The plane goes on beyond the triangle. A crossing counts only if the point of the triangle
      // that it projects to is the crossing itself, up to the tolerance.
      if (coord.project(t, vertices, mesh.getTrianglesRaw(), crossings[i]) &&
          equivalent(crossings[i], coord.evaluate(vertices, mesh.getTrianglesRaw()), tolerance)) {
        points.append(crossings[i]);
      }
    }
  }
};

MeshCircleIntersect::MeshCircleIntersect(const CompactMesh& mesh, const Octree& octree,
                                         const OctreeTris& tris, double tolerance)
    : m_impl(new IntersectImpl{mesh, octree, tris, tolerance, VisitMarks(mesh.getNumTriangles())}) {
}

// A cube around each twelfth of the circle holds the arc, which bulges less than that over its
// chord.
void MeshCircleIntersect::operator()(const Plane& plane, double radius, kr::vector<Point>& points) {
  constexpr int kArcs = 12;
  const krLinear::Vector start = krLinear::Normal(plane.normal.orthogonalVector()) * radius;
  const auto pointAt = [&](int k) {
    return plane.point + rotate(start, plane.normal, 2 * std::numbers::pi * k / kArcs);
  };
  m_impl->seen.clear();
  for (int k = 0; k < kArcs; ++k) {
    BoundingBox box(pointAt(k));
    box.extend(BoundingBox(pointAt(k + 1)));
    // With a radius of 1 a chord is 0.518 long and its arc rises 0.034 above it. The box of a
    // chord along an axis is flat and would miss that rise.
    box.extendToCube();
    for (OctreeBBoxIntersectIt leaf(m_impl->octree, box); leaf.valid(); leaf.next()) {
      const int voxel = leaf.get().voxel();
      const int* tris = m_impl->tris.firstTri(voxel);
      for (int i = 0; i < m_impl->tris.numTris(voxel); ++i) {
        if (m_impl->seen.mark(tris[i])) m_impl->tryTriangle(tris[i], plane, radius, points);
      }
    }
  }
}

}  // namespace krGeom
