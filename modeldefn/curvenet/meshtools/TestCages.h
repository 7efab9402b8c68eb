/*
 * Makes single faces and straight curves for the mesh tests, and measures a mesh by adding up its
 * triangles and half-edges.
 */
#pragma once

#include "geometry/topo/FaceTriangles.h"
#include "geometry/topo/MeshTwin.h"
#include "krGeom/TopoMeshFaults.h"
#include "krLinear/operations.h"
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"

// Small half-edge meshes, and measures of any.

namespace krModeling::test {

using krGeom::TopoMeshFace;
using krGeom::TopoMeshVertex;
using Vertices = kr::vector<TopoMeshVertex>;

// Each call makes vertices of its own, so two faces with equal corners still share none.
inline TopoMeshFace addFace(krGeom::TopoMesh& mesh, const std::vector<Point>& corners) {
  Vertices loop;
  for (const Point& corner : corners) loop.append(mesh.allocVertex(corner));
  return mesh.allocFace(loop);
}

inline nqCompactSpline line(const Point& from, const Point& to) {
  return splineOnPoints({{from, to}}, 1);
}

struct CageMeasures {
  double area = 0, volume = 0;
  int openEdges = 0;  // without a twin that runs against them
};

// Checks the mesh for faults first, so a test that measures also tests the structure.
inline CageMeasures measure(const krGeom::TopoMesh& mesh) {
  EXPECT_EQ(krGeom::test::faultIn(mesh), "");
  CageMeasures sums;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next())
    visitTriangles(face, [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      const Vector normal = cross(b.point() - a.point(), c.point() - a.point());
      sums.area += normal.length() / 2;
      // The signed volume of the tetrahedron from the origin to the triangle. For (1, 0, 0), (0,
      // 1, 0), (0, 0, 1) the normal is (1, 1, 1), which gives 1 / 6. The sum is the enclosed
      // volume only if the mesh is closed, and positive if its faces turn outwards.
      sums.volume += normal * a.point().asVector() / 6;
    });
  for (krGeom::TopoMeshEdge edge = mesh.firstEdge(); edge; edge = edge.nextEdge())
    sums.openEdges += !(edge.twin().firstVertex() == edge.secondVertex());
  return sums;
}

}  // namespace krModeling::test
