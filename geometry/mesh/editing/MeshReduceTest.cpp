#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/editing/MeshReduce.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// A sheet that is flat on the left and wavy on the right, with UVs that follow x and y.
CompactMesh makeWaves(int n) {
  CompactMesh mesh = test::makeSheet(n);
  mesh.allocUVArray();
  for (int v = 0; v < n * n; ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    mesh.getUVs()[v] = {p.x, p.y};
    if (p.x > n / 2) p.z = std::sin(p.x - n / 2) * std::sin(p.y);
  }
  return mesh;
}

void expectSound(const CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshManifoldResult manifold;
  meshManifold(mesh, adjacency, manifold);
  EXPECT_TRUE(manifold.badEdges.isEmpty());
  EXPECT_EQ(manifold.badVertices.numSet(), 0);
  EXPECT_TRUE(meshOriented(mesh, adjacency));
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    EXPECT_GT(adjacency.numTris(v), 0);
    EXPECT_EQ(mesh.getUVs()[v].u, mesh.getVertices()[v].x);
    EXPECT_EQ(mesh.getNormals()[v].z, 1);
  }
}

TEST(MeshReduce, ToFraction) {
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  CompactMesh mesh = makeWaves(30);
  meshReduceToFraction(mesh, 1, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 900);
  meshReduceToFraction(mesh, 0.25, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 225);
  EXPECT_EQ(removed.size(), 675);
  expectSound(mesh);
  meshReduceToFraction(mesh, 0, progress, removed);
  EXPECT_GE(mesh.getNumVertices(), 4 * 29);  // the boundary stays
  EXPECT_LE(mesh.getNumVertices(), 5 * 29);
  expectSound(mesh);
}

TEST(MeshReduce, WithinTolerance) {
  for (const double tolerance : {0.0, 0.02, 0.2}) {
    CompactMesh mesh = makeWaves(30);
    mesh.getSelectedVertices().resize(900);
    mesh.getSelectedVertices().setBit(0);
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    const double deviation = meshReduceWithTolerance(mesh, tolerance, progress, removed);
    EXPECT_EQ(removed.size(), 900 - mesh.getNumVertices());
    EXPECT_EQ(removed.isEmpty(), tolerance == 0);
    EXPECT_EQ(mesh.getSelectedVertices().numSet(), 1);
    expectSound(mesh);

    SimpleMeshCache cache;
    MeshClosestPoint closest(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh));
    double largest = 0;
    for (const krLinear::Point& p : removed)
      largest = std::max(largest, closest.compute(p, nullptr));
    EXPECT_LE(largest, tolerance + 1e-6);
    EXPECT_LE(largest, deviation + 1e-9);
  }
}

// A plate of thickness 1, n - 1 long and wide.
CompactMesh makePlate(int n) {
  const CompactMesh sheet = test::makeSheet(n);
  const int above = n * n;
  CompactMesh mesh;
  mesh.resizeVertexArray(2 * above);
  for (int v = 0; v < above; ++v) {
    const MeshVertex& p = sheet.getVertices()[v];
    mesh.getVertices()[v] = p;
    mesh.getVertices()[v + above].set(p.x, p.y, 1);
  }
  Array<MeshTriangle> triangles;
  for (int t = 0; t < sheet.getNumTriangles(); ++t) {
    const auto [a, b, c] = sheet.getTriangles()[t].vertices;
    triangles.append({{a, c, b}});
    triangles.append({{a + above, b + above, c + above}});
  }
  const auto addWall = [&](int a, int b) {
    triangles.append({{a, b, b + above}});
    triangles.append({{a, b + above, a + above}});
  };
  for (int i = 0; i + 1 < n; ++i) {
    addWall(i, i + 1);
    addWall((i + 1) * n - 1, (i + 2) * n - 1);
    addWall(above - 1 - i, above - 2 - i);
    addWall((i + 1) * n, i * n);
  }
  mesh.copyTriangles(triangles.size(), triangles.data());
  return mesh;
}

TEST(MeshReduce, KeepsSharpEdges) {
  const kr::Reference<CompactMesh> plate(new CompactMesh(makePlate(13)));
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(plate);
  const MeshMassCalculator mass(meshes);
  EXPECT_NEAR(mass.calculateVolume(), 144, 1e-6);
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceToFraction(*plate, 0.5, progress, removed);
  EXPECT_NEAR(mass.calculateVolume(), 144, 1e-4);
}

TEST(MeshReduce, IsTheSameInAnyUnit) {
  const auto reduced = [](float unit) {
    CompactMesh mesh = makeWaves(20);
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      MeshVertex& p = mesh.getVertices()[v];
      p.set(p.x * unit, p.y * unit, p.z * unit);
    }
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.5, progress, removed);
    return std::vector<int>(mesh.getTrianglesRaw(),
                            mesh.getTrianglesRaw() + 3 * mesh.getNumTriangles());
  };
  EXPECT_EQ(reduced(std::exp2(-22)), reduced(1));
}

TEST(MeshReduce, CanBeCancelled) {
  CompactMesh mesh = makeWaves(30);
  krUtil::Progress progress;
  progress.cancel();
  kr::vector<krLinear::Point> removed;
  meshReduceToFraction(mesh, 0.1, progress, removed);
  meshReduceWithTolerance(mesh, 1, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 900);
}

TEST(MeshReduce, PassesOverWhatIsNoSurface) {
  for (const float bad : {0.0f, std::nanf(""), INFINITY}) {
    CompactMesh mesh = test::makeSheet(12);
    std::mt19937 random(7);
    for (int i = 0; i < 40; ++i) {  // folds, repeated corners, edges of many triangles
      mesh.getTriangles()[random() % mesh.getNumTriangles()][random() % 3] = random() % 144;
      mesh.getVertices()[random() % 144].x = bad;
    }
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.1, progress, removed);
    meshReduceWithTolerance(mesh, 1, progress, removed);
    for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
      EXPECT_LT(unsigned(mesh.getTrianglesRaw()[i]), unsigned(mesh.getNumVertices()));
    }
  }
}

}  // namespace
}  // namespace krGeom
