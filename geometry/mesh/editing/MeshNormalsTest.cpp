#include <gtest/gtest.h>

#include <algorithm>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/elements/MeshNormalize.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::VectorFlt;

// Two sides of a box at the edge 0-1, a triangle without area, and a lonely vertex.
CompactMesh makeCorner() {
  const MeshVertex vertices[] = {{0, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, -1}, {5, 5, 5}};
  CompactMesh mesh(5, vertices, nullptr, nullptr, nullptr);
  const MeshTriangle triangles[] = {{{0, 1, 2}}, {{0, 3, 1}}, {{0, 1, 0}}};
  mesh.copyTriangles(3, triangles);
  return mesh;
}

TEST(MeshNormals, OfVerticesAndTriangles) {
  for (const float size : {1e-7f, 1.f, 1e6f}) {
    CompactMesh mesh = makeCorner();
    std::for_each_n(mesh.getVerticesRaw(), 15, [=](float& x) { x *= size; });
    meshComputeNormals(mesh);
    EXPECT_TRUE(mesh.getNormalsComputed());
    const float h = std::sqrt(0.5f);
    const VectorFlt expected[] = {{h, 0, h}, {h, 0, h}, {0, 0, 1}, {1, 0, 0}, {0, 0, 1}};
    for (int v = 0; v < 5; ++v) {
      EXPECT_TRUE(krLinear::equivalent(VectorFlt(mesh.getNormals()[v]), expected[v], 1e-6)) << v;
    }
    EXPECT_TRUE(meshNormalsMatchWinding(mesh));

    meshComputeTriangleNormals(mesh);
    EXPECT_EQ(VectorFlt(mesh.getTriangleNormals()[1]), VectorFlt(1, 0, 0));
    EXPECT_EQ(VectorFlt(mesh.getTriangleNormals()[2]), VectorFlt(0, 0, 1));
  }

  CompactMesh empty;
  meshComputeNormals(empty);
  EXPECT_FALSE(empty.getNormals());
}

TEST(MeshNormalize, VectorsAndVertices) {
  float vectors[] = {0, 3, 4, 0, 0, 0, 1e-13f, 0, 0};
  meshNormalize(vectors, 3);
  const float expected[] = {0, 0.6f, 0.8f, 0, 0, 1, 0, 0, 1};
  for (int i = 0; i < 9; ++i) EXPECT_FLOAT_EQ(vectors[i], expected[i]);

  const MeshVertex corners[] = {{0, 0, 0}, {4, 2, 1}};
  CompactMesh mesh(2, corners, nullptr, nullptr, nullptr);
  meshNormalizeVertices(mesh);
  EXPECT_EQ(mesh.getVertices()[1], (MeshVertex{0.5f, 0.25f, 0.125f}));
  mesh.resizeVertexArray(1);
  meshNormalizeVertices(mesh);
  EXPECT_EQ(mesh.getVertices()[0], (MeshVertex{-0.5f, -0.25f, -0.125f}));
  mesh.resizeVertexArray(2);
  mesh.getVertices()[1].x = INFINITY;
  meshNormalizeVertices(mesh);
  EXPECT_EQ(mesh.getVertices()[0].x, -0.5f);
}

TEST(MeshNormalize, WindingOfStrips) {
  const MeshVertex vertices[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  const MeshNormal up[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  CompactMesh mesh(4, vertices, up, nullptr, nullptr);
  mesh.getTriStrips() = MeshSequence({{0, 1, 2, 3, 3}});
  EXPECT_TRUE(meshNormalsMatchWinding(mesh));
  mesh.getNormals()[3] = {0, 0, -1};
  EXPECT_FALSE(meshNormalsMatchWinding(mesh));
  mesh.getNormals()[3] = {0, 0, 1};
  mesh.getTriStrips() = MeshSequence({{1, 0, 3, 2}});
  EXPECT_FALSE(meshNormalsMatchWinding(mesh));
}

TEST(MeshTransform, NormalsStayOnTheirSide) {
  CompactMesh mesh = makeCorner();
  meshComputeNormals(mesh);
  meshComputeTriangleNormals(mesh);
  mesh.resizeTriangleArray(2);
  const test::MeshListener listener(mesh);
  for (const krLinear::VectorFlt& s : {VectorFlt(-1, 1, 1), VectorFlt(2, 3, 1)}) {
    krLinear::AffineMatrixFlt matrix;
    matrix.translate(1, 2, 3).scale(s.x, s.y, s.z);
    meshTransform(mesh, matrix);
  }
  // The mirror turned the triangles' winding over, and with it the normals.
  EXPECT_EQ(VectorFlt(mesh.getTriangleNormals()[0]), VectorFlt(0, 0, -1));
  EXPECT_TRUE(meshNormalsMatchWinding(mesh));
  EXPECT_EQ(listener.count, 2);
  meshTransform(mesh, krLinear::AffineMatrixFlt());
  EXPECT_EQ(listener.count, 2);
}

TEST(MeshTransform, EntitiesMoveOnce) {
  TopoMesh mesh;
  const TopoMeshVertex a = mesh.allocVertex({0, 0, 0}), b = mesh.allocVertex({1, 0, 0}),
                       c = mesh.allocVertex({0, 1, 0}), d = mesh.allocVertex({9, 9, 9});
  const TopoMeshFace face = mesh.allocTriangle(a, b, c);
  krLinear::AffineMatrix up;
  up.translate(0, 0, 1);
  meshTransform(mesh, {a, face.edge(), face, a}, up);
  for (const TopoMeshVertex v : {a, b, c}) EXPECT_EQ(v.point().z, 1);
  EXPECT_EQ(d.point().z, 9);
}

TEST(MeshTransform, TextureCoordinates) {
  const krUtil::Transform2d t = changeOfBasis2d({krLinear::Point2(0, 0), krLinear::Point2(2, 4)},
                                                {krLinear::Point2(10, 5), krLinear::Point2(11, 7)});
  CompactMesh mesh;
  mesh.resizeVertexArray(1);
  for (const char* name : {"uvs", "bake"}) {
    mesh.allocAttributes(name, 2)->asMeshUV()[0] = {2, 4};
    meshTransform2d(mesh, name, t);
    EXPECT_EQ(mesh.getAttributes(name)->asMeshUV()[0].u, 11);
    EXPECT_EQ(mesh.getAttributes(name)->asMeshUV()[0].v, 7);
  }
  float uv[] = {1, 2};
  meshTransform2d(uv, 1, {2, 2, 1, 1, 1});
  EXPECT_EQ(uv[1], 6);
}

}  // namespace
}  // namespace krGeom
