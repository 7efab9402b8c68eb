/*
 * Cuts sheets with and without holes and checks the pieces by face count, size and Euler number.
 * The fixture builds the mesh, which each test passes to a new CutRegion. Any change to the mesh
 * has to come before that, since the constructor collects the boundary loops.
 */
#include <gtest/gtest.h>

#include "geometry/topo/CutRegion.h"
#include "geometry/topo/MeshFromTopo.h"
#include "geometry/topo/TestCurves.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using Regions = kr::vector<kr::unordered_set<TopoMeshFace>>;

// The mesh is null until makeSheet() has run, and each further call replaces it.
class CutRegionTest : public testing::Test {
 protected:
  // A sheet with round holes.
  void makeSheet(int n, std::initializer_list<krLinear::Point> holes, double radius) {
    const CompactMesh sheet = test::makeSheet(n);
    MeshAdjTris adjacency;
    meshAdjTris(sheet, adjacency);
    BitVector triangles(sheet.getNumTriangles());
    for (int t = 0; t < triangles.size(); ++t) {
      krLinear::Vector sum;
      for (const int v : sheet.getTriangles()[t].vertices) {
        sum += sheet.getVertices()[v].asPoint().asVector();
      }
      // A triangle belongs to a hole if its centroid is strictly within the radius, so radius 0
      // leaves the sheet whole.
      const bool isInHole = std::any_of(holes.begin(), holes.end(), [&](const krLinear::Point& p) {
        return (sum / 3 - p.asVector()).length() < radius;
      });
      if (!isInHole) triangles.setBit(t);
    }
    m_convert = std::make_unique<MeshConvertRep>(sheet, triangles, BitVector(), adjacency);
    m_mesh = &m_convert->extract();
  }
  // All faces, each in one piece.
  void expectPartition(const Regions& regions) const {
    int numFaces = 0;
    for (const auto& region : regions) numFaces += region.size();
    EXPECT_EQ(numFaces, m_mesh->numFaces());
  }
  // 1 for a piece without holes.
  static int eulerNumber(const kr::unordered_set<TopoMeshFace>& region) {
    kr::unordered_set<TopoMeshVertex> vertices;
    int numEdges = 0;
    for (const TopoMeshFace f : region) {
      for (const TopoMeshEdge e : {f.edge(), f.edge().next(), f.edge().prev()}) {
        vertices.insert(e.firstVertex());
        // An edge inside the region is met from both sides and counts only at its lesser half; one
        // on the region's rim is met once. Two triangles with a common side give 4 - 5 + 2 = 1.
        if (!e.twin() || !region.contains(e.twin().face()) || e < e.twin()) ++numEdges;
      }
    }
    return vertices.size() - numEdges + region.size();
  }

  std::unique_ptr<MeshConvertRep> m_convert;
  TopoMesh* m_mesh = nullptr;
};

TEST_F(CutRegionTest, PiecesHaveNoHoles) {
  const struct {
    const char* name;
    std::initializer_list<krLinear::Point> holes;
  } cases[] = {
      {"none", {}},
      {"one", {{14, 16, 0}}},
      {"two", {{8, 9, 0}, {21, 20, 0}}},
      {"four", {{7, 7, 0}, {22, 8, 0}, {8, 23, 0}, {21, 22, 0}}},
  };
  for (const auto& c : cases) {
    makeSheet(31, c.holes, 3.2);
    CutRegion cut(*m_mesh);
    Regions regions;
    ASSERT_TRUE(cut.cutIt(regions)) << c.name;
    expectPartition(regions);
    // Four holes and the outer rim make five loops, joined in a ring by five cuts. The sheet's
    // Euler number is 1 - 4 = -3 and each cut adds 1, which gives 2: two pieces of 1 each.
    EXPECT_EQ(regions.size(), c.holes.size() ? 2 : 1) << c.name;
    for (const auto& region : regions) {
      EXPECT_EQ(eulerNumber(region), 1) << c.name;
      EXPECT_GT(region.size(), m_mesh->numFaces() / 6) << c.name;
    }
  }
}

TEST_F(CutRegionTest, SeparatePieces) {
  for (const bool hasHole : {false, true}) {
    makeSheet(9, {{4, 4, 0}}, hasHole ? 1 : 0);
    // The lone triangle shares no vertex with the sheet, so its rim is one more loop. Without a
    // hole there are two loops, already apart, and that counts as success. With a hole there are
    // three, and each would need two cuts.
    const TopoMeshVertex a = m_mesh->allocVertex({20, 0, 0}), b = m_mesh->allocVertex({21, 0, 0});
    m_mesh->allocTriangle(a, b, m_mesh->allocVertex({20, 1, 0}));
    CutRegion cut(*m_mesh);
    Regions regions;
    EXPECT_EQ(cut.cutIt(regions), !hasHole);  // no cut leads from there to the others
    EXPECT_EQ(regions.size(), hasHole ? 0 : 2);
  }
}

}  // namespace
}  // namespace krGeom
