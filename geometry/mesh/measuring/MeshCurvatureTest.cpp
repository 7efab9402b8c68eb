/*
 * Checks curvature values and the Laplacian matrix against shapes whose answers are known by hand:
 * a sphere, a sheet bent into part of a cylinder, a single triangle and a flat grid. Each case
 * builds a mesh, derives both adjacency tables from it and only then calls the function under
 * test. The tables describe how triangles connect, so moving vertices leaves them valid, while
 * removing triangles means building them again.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshCurvature.h"

namespace krGeom {
namespace {

// Both tables for one mesh. The triangle table has to be filled first, because the neighbour table
// is computed from it.
struct Neighbourhood {
  explicit Neighbourhood(const CompactMesh& mesh) {
    meshAdjTris(mesh, tris);
    meshAdjVertices(mesh, tris, vertices);
  }
  MeshAdjTris tris;
  MeshAdjVertices vertices;
};

// Builds the adjacency afresh on each call, so a test may change its mesh between two calls.
std::vector<float> curvature(const CompactMesh& mesh, MeshCurvature kind,
                             const krLinear::AffineMatrixFlt& matrix = {}) {
  const Neighbourhood around(mesh);
  std::vector<float> values(mesh.getNumVertices());
  meshCurvature(mesh, around.tris, around.vertices, matrix, kind, values.data());
  return values;
}

TEST(MeshCurvature, Sphere) {
  CompactMesh sphere = test::makeSphere(4);
  // A sphere of radius r has mean and principal curvature 1/r and Gaussian curvature 1/r², which
  // gives 0.5 and 0.25 at radius 2.
  const struct {
    MeshCurvature kind;
    double value, valueAtRadius2;
  } cases[] = {{kMeanCurvature, 1, 0.5},
               {kGaussianCurvature, 1, 0.25},
               {kMinPrincipalCurvature, 1, 0.5},
               {kMaxPrincipalCurvature, 1, 0.5}};
  krLinear::AffineMatrixFlt twice;
  twice.scale(-2, 2, 2);  // a mirrored part bends as it did, wherever it is
  // Floats near 2e5 are 1/64 apart, so placing the vertices there in single precision would spoil
  // the curvature.
  twice(3, 0) = 2e5f;
  for (const auto& c : cases) {
    for (const float value : curvature(sphere, c.kind)) EXPECT_NEAR(value, c.value, 0.2);
    for (const float value : curvature(sphere, c.kind, twice)) {
      EXPECT_NEAR(value, c.valueAtRadius2, 0.1);
    }
  }
  for (int v = 0; v < sphere.getNumVertices(); ++v) {
    MeshNormal& n = sphere.getNormals()[v];
    n.set(-n.x, -n.y, -n.z);
  }
  // Only the normals were turned, so the mean curvature keeps its size and changes its sign.
  EXPECT_NEAR(curvature(sphere, kMeanCurvature)[100], -1, 0.1);
}

// A sheet bent around a cylinder of radius 5.
TEST(MeshCurvature, CylinderWithBoundary) {
  CompactMesh sheet = test::makeSheet(8);
  for (int v = 0; v < 64; ++v) {
    // Taking x as arc length keeps the sheet unstretched. The angle must be read before x is
    // overwritten.
    const double angle = sheet.getVertices()[v].x / 5;
    sheet.getVertices()[v].set(5 * std::sin(angle), double(sheet.getVertices()[v].y),
                               5 * std::cos(angle));
  }
  // The principal curvatures are 1/5 and 0: their mean is 0.1, the larger 0.2 and their product 0.
  for (const float value : curvature(sheet, kMeanCurvature)) EXPECT_NEAR(value, 0.1, 0.01);
  for (const float value : curvature(sheet, kMaxPrincipalCurvature)) EXPECT_NEAR(value, 0.2, 0.02);
  for (const float value : curvature(sheet, kGaussianCurvature)) EXPECT_NEAR(value, 0, 0.001);
}

TEST(MeshCurvature, FewTriangles) {
  CompactMesh one = test::makeSheet(2);
  one.resizeTriangleArray(1);
  // With one triangle all vertices lie on the boundary and no inner neighbour can lend a value, so
  // 0 is expected.
  for (const float value : curvature(one, kMaxPrincipalCurvature)) EXPECT_EQ(value, 0);
  one.getVertices()[3] = one.getVertices()[0];  // no area
  for (const float value : curvature(one, kMeanCurvature)) EXPECT_EQ(value, 0);
}

TEST(MeshLaplacianMatrix, SymmetricAlsoOnTheBoundary) {
  CompactMesh sheet = test::makeSheet(6);
  sheet.getVertices()[14].x += 0.3f;
  sheet.getVertices()[4] = sheet.getVertices()[5];  // a triangle without area
  const Neighbourhood around(sheet);
  SparseMatrix matrix;
  meshLaplacianMatrix(sheet, around.tris, around.vertices, matrix);
  EXPECT_TRUE(matrix.isSymmetric());
  // The angle opposite this edge is 45 degrees with cotangent 1, and minus half of it is -0.5. An
  // inner edge has two such angles, hence -1 below.
  EXPECT_DOUBLE_EQ(matrix.getElement(0, 1), -0.5);  // one triangle beside it
  EXPECT_DOUBLE_EQ(matrix.getElement(26, 27), -1);
  for (int v = 0; v < 36; ++v) {
    double sum = 0;
    for (const SparseElement& e : matrix.row(v)) sum += e.value;
    EXPECT_NEAR(sum, 0, 1e-12);
  }
}

}  // namespace
}  // namespace krGeom
