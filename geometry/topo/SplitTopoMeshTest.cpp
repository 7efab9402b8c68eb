/*
 * Checks the split by the vertices and faces it leaves on small flat meshes, and checks that the
 * spheres built from it are closed and keep their radius.
 */
#include <gtest/gtest.h>

#include <memory>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/topo/MeshTwin.h"
#include "geometry/topo/SplitTopoMesh.h"

namespace krGeom {
namespace {

// Each old face and each old edge adds a vertex, and each face corner yields a quad: two triangles
// with a shared edge give 2 + 5 = 7 vertices and 3 + 3 = 6 quads.
TEST(SplitTopoMesh, CutsFacesIntoQuads) {
  const struct {
    const char* name;
    std::vector<std::vector<int>> faces;
    int numNewVertices, numQuads;
  } cases[] = {
      {"nothing", {}, 0, 0},
      {"triangle", {{0, 1, 2}}, 4, 3},
      {"quad", {{0, 1, 2, 3}}, 5, 4},
      {"two triangles", {{0, 1, 2}, {2, 1, 3}}, 7, 6},
      {"wound differently", {{0, 1, 2}, {1, 2, 3}}, 7, 6},
  };
  for (const auto& c : cases) {
    TopoMesh mesh;
    TopoMeshVertex corners[4];
    for (int i = 0; i < 4; ++i) corners[i] = mesh.allocVertex({i % 2 * 1.0, i / 2 * 1.0, 0});
    for (const auto& face : c.faces) {
      kr::vector<TopoMeshVertex> loop;
      for (const int corner : face) loop.append(corners[corner]);
      mesh.allocFace(loop);
    }
    meshTwin(mesh);
    // An entry already in the list shows that the split appends, hence the + 1 below.
    kr::vector<TopoMeshVertex> added = {corners[0]};
    splitTopoMesh(mesh, added);
    EXPECT_EQ(added.size(), c.numNewVertices + 1) << c.name;
    EXPECT_EQ(mesh.numFaces(), c.numQuads) << c.name;
    for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) EXPECT_EQ(f.numVertices(), 4);
  }
}

TEST(SplitTopoMesh, MakesSpheres) {
  const krLinear::ParamPlane plane({1, 2, 3}, {3, 0, 0}, {0, 5, 0}, false);
  // The octahedron's triangles give 3 quads each, later quads 4, so the counts run 8, 24, 96, 384.
  for (int levels = 0, numFaces = 8; levels < 4; numFaces *= levels ? 4 : 3, ++levels) {
    const std::unique_ptr<TopoMesh> sphere(constructSubdividedOctahedron(plane, levels, 2));
    EXPECT_EQ(sphere->numFaces(), numFaces);
    // An edge counts once for each side, hence the half: the plain octahedron gives 6 - 24 / 2 + 8
    // = 2.
    EXPECT_EQ(sphere->numVertices() - sphere->numEdges() / 2 + numFaces, 2);  // closed
    for (TopoMeshVertex v = sphere->firstVertex(); v; v = v.next()) {
      EXPECT_NEAR((v.point() - plane.origin).length(), 2, 1e-12);
    }
    for (TopoMeshEdge e = sphere->firstEdge(); e; e = e.nextEdge()) EXPECT_TRUE(e.twin());
  }
}

}  // namespace
}  // namespace krGeom
