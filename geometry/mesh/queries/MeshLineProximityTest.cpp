/*
 * Checks which lines pass close to a vertex, on small strips made by hand and on a random walk
 * that is compared with brute force. Lookups of single vertices go through both classes, which
 * must return the same lines in the same order. The last test compares whole strips.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/queries/MeshLineProximity.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Line strips as lines, each vertex by itself.
CompactMesh makeLines(const std::vector<std::vector<MeshVertex>>& strips) {
  CompactMesh mesh;
  kr::vector<kr::vector<int>> runs;
  for (const auto& strip : strips) {
    runs.append(kr::vector<int>());
    for (const MeshVertex& p : strip) {
      // Strips never share a vertex, and numbers run on from one to the next: two strips of two
      // points get 0, 1 and 2, 3.
      mesh.resizeVertexArray(mesh.getNumVertices() + 1);
      mesh.getVertices()[mesh.getNumVertices() - 1] = p;
      runs.back().append(mesh.getNumVertices() - 1);
    }
  }
  mesh.getLineStrips() = MeshSequence(runs);
  mesh.fullyPopulateLineArray();
  return mesh;
}

struct Proximity {
  explicit Proximity(const CompactMesh& m) : mesh(m), octree(test::makeOctree(mesh, 4)) {
    meshOctreeLines(mesh, octree, lines);
  }
  // Both classes must agree.
  std::vector<int> find(int vertex, float distance) {
    MeshLineProximity all(mesh, octree, lines);
    all.compute(distance);
    MeshLineProximity2::Alg one(mesh, octree, lines);
    // The distance has to be set before the query, since it starts at zero.
    one.compute(distance);
    const auto context = one.allocContext();
    const int* found;
    const int n = one.getCloseLines(*context, vertex, found);
    const std::vector<int> result(found, found + n);
    EXPECT_EQ(
        std::vector<int>(all.lineIndices(vertex), all.lineIndices(vertex) + all.numLines(vertex)),
        result);
    return result;
  }

  CompactMesh mesh;
  Octree octree;
  OctreeLines lines;
};

TEST(MeshLineProximity, StrictlyCloser) {
  Proximity two(makeLines({{{0, 0, 0}, {1, 0, 0}}, {{0, 0.5f, 0}, {1, 0.5f, 0}}}));
  EXPECT_THAT(two.find(0, 1), ElementsAre(1));
  EXPECT_THAT(two.find(3, 1), ElementsAre(0));
  EXPECT_THAT(two.find(0, 0.5f), IsEmpty());
  // A mesh without vertices and lines has to pass through as well.
  Proximity none(CompactMesh{});
  MeshLineProximity(none.mesh, none.octree, none.lines).compute(1);
}

TEST(MeshLineProximity, AgreesWithTryingAllLines) {
  std::mt19937 random(1);
  std::vector<MeshVertex> walk;
  MeshVertex p{0, 0, 0};
  for (int i = 0; i < 300; ++i) {
    for (float* x : {&p.x, &p.y, &p.z}) *x += float(random() % 100) / 100 - 0.5f;
    walk.push_back(p);
  }
  Proximity proximity(makeLines({walk}));
  for (int v = 0; v < 300; v += 10) {
    std::vector<int> expected;
    for (int i = 0; i < 299; ++i) {
      const krLinear::ParamLine line(walk[i].asPoint(), walk[i + 1].asPoint());
      const krLinear::Point q = walk[v].asPoint();
      // Line i joins vertices i and i + 1, so these two are left out, as in the search.
      if (v != i && v != i + 1 && distance(q, line.projectBounded(q, 0, 1)) < 0.7f) {
        expected.push_back(i);
      }
    }
    // Lines come in the order in which the leaves are visited, so only the set is compared.
    EXPECT_THAT(proximity.find(v, 0.7f), testing::UnorderedElementsAreArray(expected));
  }
}

TEST(MeshLineProximity, StripsSideBySide) {
  // Strip 1 runs the opposite way with fewer vertices, but stays 0.1 from strip 0. Strip 2 goes on
  // to x = 5, about 3 away from the end of strip 0, so it fails in one direction.
  const Proximity p(makeLines({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}},
                               {{2, 0.1f, 0}, {0, 0.1f, 0}},
                               {{0, 0.2f, 0}, {5, 0.2f, 0}}}));
  MeshLineProximity proximity(p.mesh, p.octree, p.lines);
  proximity.compute(0.3);
  EXPECT_TRUE(proximity.checkLineStripsClose(0, 1));
  EXPECT_FALSE(proximity.checkLineStripsClose(0, 2));
}

}  // namespace
}  // namespace krGeom
