#include <gtest/gtest.h>

#include <memory>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshOffset.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/measuring/MeshMass.h"

namespace krGeom {
namespace {

class MeshOffsetTest : public testing::Test {
 protected:
  MeshOffset offset(double distance) {
    m_octree = m_cache.getOctree(m_mesh, 0);
    m_boundaries = m_cache.getBoundaries(m_mesh);
    m_adjacency = m_cache.getAdjTris(m_mesh);
    return MeshOffset(m_mesh, *m_octree, *m_boundaries, *m_adjacency, distance);
  }
  static double volume(const CompactMesh& mesh) {
    kr::list<kr::Reference<CompactMesh>> solids;
    solids.append(new CompactMesh(mesh));
    return MeshMassCalculator(solids).calculateVolume();
  }

  CompactMesh m_mesh;
  SimpleMeshCache m_cache;
  kr::Reference<Octree> m_octree;
  kr::Reference<MeshBoundaries> m_boundaries;
  kr::Reference<MeshAdjTris> m_adjacency;
};

TEST_F(MeshOffsetTest, ThickensASheet) {
  m_mesh = test::makeSheet(2);
  m_mesh.allocUVArray();
  m_mesh.getUVs()[3] = {7, 8};
  MeshOffset offset = this->offset(1);
  Array<int> vertexMap, offsetIndex;
  for (int round = 0; round < 2; ++round) {
    const std::unique_ptr<CompactMesh> shell(offset.calculate(vertexMap, offsetIndex));
    EXPECT_EQ(shell->getNumVertices(), 8);
    EXPECT_EQ(shell->getNumTriangles(), 12);
    EXPECT_NEAR(volume(*shell), 1, 1e-6);
    const int copy = offsetIndex[3];
    EXPECT_TRUE(shell->getVertices()[copy] == (MeshVertex{1, 1, -1}));
    EXPECT_TRUE(shell->getVertices()[vertexMap[3]] == (MeshVertex{1, 1, 0}));
    EXPECT_EQ(shell->getUVs()[copy].v, 8);
  }
  const std::unique_ptr<CompactMesh> copy(offset.calculate(false));
  EXPECT_EQ(copy->getNumVertices(), 4);
  EXPECT_EQ(copy->getNumTriangles(), 2);
  EXPECT_EQ(copy->getNormals()[0].z, -1);
}

TEST_F(MeshOffsetTest, HollowsASphere) {
  m_mesh = test::makeSphere(4);
  const std::unique_ptr<CompactMesh> shell(offset(0.5).calculate(true));
  EXPECT_EQ(shell->getNumVertices(), 2 * m_mesh.getNumVertices());
  EXPECT_NEAR(volume(*shell), 7 / 8.0 * volume(m_mesh), 0.01);
}

// A bend whose radius is smaller than the distance: the copy would turn inside out there.
TEST_F(MeshOffsetTest, TakesOutWhatIsTooClose) {
  m_mesh = test::makeSheet(21);
  for (int v = 0; v < 441; ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p.z = -0.4f * (p.x - 10) * (p.x - 10);
  }
  Array<int> vertexMap, offsetIndex;
  const std::unique_ptr<CompactMesh> shell(offset(4).calculate(vertexMap, offsetIndex));
  int numRemoved = 0;
  for (const int index : offsetIndex) numRemoved += index < 0;
  EXPECT_GT(numRemoved, 20);
  EXPECT_EQ(shell->getNumVertices(), 882 - numRemoved);
}

// Copies near the sharp rim come too close. Taking them out leaves the others where they are.
TEST_F(MeshOffsetTest, HollowsALens) {
  m_mesh = test::makeSphere(3);
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) m_mesh.getVertices()[v].z *= 0.1f;
  const std::unique_ptr<CompactMesh> inside(offset(0.05).calculate(false));
  EXPECT_NEAR(-volume(*inside) / volume(m_mesh), 0.3, 0.03);
}

TEST_F(MeshOffsetTest, KeepsDistancesFarFromTheOrigin) {
  m_mesh = test::makeSheet(12);
  for (int v = 0; v < 144; ++v) m_mesh.getVertices()[v].x += 1000;
  Array<int> vertexMap, offsetIndex;
  const std::unique_ptr<CompactMesh> shell(offset(99.7).calculate(vertexMap, offsetIndex));
  EXPECT_EQ(shell->getNumVertices(), 288);
}

}  // namespace
}  // namespace krGeom
