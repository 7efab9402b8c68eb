/*
 * Cuts a part out of a CompactMesh as a TopoMesh, edits it, puts it back, and checks counts,
 * order, channels, lines and selections. In the fixture a vertex carries its own number as u, so
 * numberAt() still recognises it after merge() has renumbered the vertices, and vertexMap can be
 * checked against it. Tests that edit call extract() first, work on its TopoMesh, and then call
 * merge(). The tests without the fixture delete vertices from small closed bodies, where the
 * number of triangles at a vertex or an edge tells how the larger faces were split.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/topo/ExtrudeTopoFace.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshSymmetry.h"
#include "krGeom/TopoMeshFaults.h"

namespace krGeom {
namespace {

// A sheet of 5 by 5 vertices whose UVs tell the vertices' numbers, with a line across.
class MeshModifyRepTest : public testing::Test {
 protected:
  MeshModifyRepTest() : m_mesh(test::makeSheet(5)) {
    m_mesh.allocUVArray();
    for (int v = 0; v < 25; ++v) m_mesh.getUVs()[v].set(float(v), 1.0f);
    m_mesh.resizeLineArray(1);
    // One end, 10, lies outside the region around 12 and the other is its inner vertex, so merge()
    // has to renumber the two ends differently.
    m_mesh.getLines()[0] = {{10, 12}};
    // Has to come before select(), which reads the triangles around vertex 12 from it.
    meshAdjTris(m_mesh, m_adjacency);
    select(m_triangles, m_vertices);
  }
  // The triangles around the middle vertex, 12, and their corners.
  void select(BitVector& triangles, BitVector& vertices) {
    // Sized here because callers also pass in the mesh's own selections.
    triangles.resize(m_mesh.getNumTriangles());
    vertices.resize(25);
    for (int i = 0; i < m_adjacency.numTris(12); ++i) {
      const int t = m_adjacency.triIndices(12)[i];
      triangles.setBit(t);
      for (const int v : m_mesh.getTriangles()[t].vertices) vertices.setBit(v);
    }
  }
  float numberAt(int vertex) const { return m_mesh.getUVs()[vertex].u; }
  double area() const {
    double sum = 0;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const MeshTriangle& c = m_mesh.getTriangles()[t];
      const krLinear::Point a = m_mesh.getVertices()[c[0]].asPoint();
      // Signed, so a flipped triangle counts as negative; a hole or a doubled triangle changes the
      // sum as well. The whole sheet gives 4 * 4 = 16.
      sum +=
          cross(m_mesh.getVertices()[c[1]].asPoint() - a, m_mesh.getVertices()[c[2]].asPoint() - a)
              .z /
          2;
    }
    return sum;
  }

  CompactMesh m_mesh;
  MeshAdjTris m_adjacency;
  BitVector m_triangles, m_vertices;
};

TEST_F(MeshModifyRepTest, ConvertsBothWays) {
  m_vertices = BitVector(25);  // corners come along all the same
  m_vertices.setBit(24);
  MeshConvertRep convert(m_mesh, m_triangles, m_vertices, m_adjacency);
  const TopoMesh& topo = convert.extract();
  EXPECT_EQ(test::faultIn(topo), "");
  // The six triangles have 7 corners, the middle one and its ring; vertex 24 makes 8. None of its
  // own triangles is selected, so it has valence 0 below.
  EXPECT_EQ(topo.numVertices(), 8);
  EXPECT_EQ(topo.numFaces(), 6);
  EXPECT_FALSE(convert.getTopoMeshVertex(12).onBoundary());
  EXPECT_EQ(convert.getTopoMeshVertex(24).valence(), 0);
  EXPECT_FALSE(convert.getTopoMeshVertex(0));
  EXPECT_EQ(convert.getCompactMeshIndex(convert.getTopoMeshVertex(12)), 12);
  EXPECT_EQ(convert.getCompactMeshIndex(TopoMeshVertex()), -1);

  MeshCoord coord;
  // Both weights are exact in binary, so the two results can be compared without a tolerance.
  coord.w[0] = 0.25, coord.w[2] = 0.75;
  coord.triangle = m_adjacency.triIndices(12)[3];
  const TopoMeshCoord there = convert.copy(coord);
  EXPECT_EQ(convert.getCompactMeshIndex(there.face), coord.triangle);
  EXPECT_EQ(there.evaluate(), coord.evaluate(m_mesh.getVertices(), m_mesh.getTriangles()));
  // Triangle 0 is not in the region, so there is no face to copy the place to.
  coord.triangle = 0;
  EXPECT_FALSE(convert.copy(coord).valid());
}

TEST_F(MeshModifyRepTest, MergeKeepsWhatIsNotEdited) {
  m_mesh.getSelectedTriangles().resize(m_mesh.getNumTriangles());
  m_mesh.getSelectedTriangles().setBit(0);  // selected by the user
  test::MeshListener listener(m_mesh);
  MeshModifyRep region(m_mesh, m_triangles, m_vertices, m_adjacency);
  TopoMesh& topo = region.extract();
  const TopoMeshEdge e = region.getTopoMeshVertex(12).edge();
  float mean = 0;  // of the numbers at the corners
  // At the centroid each corner has the weight 1/3, so the new vertex should get the plain mean of
  // the three u values.
  for (const TopoMeshEdge side : {e, e.next(), e.prev()}) {
    mean += region.getCompactMeshIndex(side.firstVertex()) / 3.0f;
  }
  const TopoMeshVertex added = topo.subdivideFace(e.face(), e.face().centroid());
  topo.setPoint(region.getTopoMeshVertex(7), {2, 1.25, 0});  // used by others too

  Array<int> vertexMap;
  ArrayMap<TopoMeshVertex, int> vertexIndex(-1);
  region.merge(vertexMap, &vertexIndex);
  EXPECT_EQ(listener.count, 1);
  // One vertex was added to 25. The face became three, so 32 triangles are now 34.
  EXPECT_EQ(m_mesh.getNumVertices(), 26);
  EXPECT_EQ(m_mesh.getNumTriangles(), 34);
  EXPECT_DOUBLE_EQ(area(), 16);
  for (int v = 0; v < 25; ++v) EXPECT_EQ(numberAt(vertexMap[v]), v);
  EXPECT_EQ(m_mesh.getVertices()[vertexMap[7]].y, 1.25f);
  // Only 12 is used by selected triangles alone. The other 24 vertices close ranks as 0 to 23,
  // then come 12 as 24 and the added vertex as 25.
  EXPECT_EQ(vertexMap[12], 24);  // behind those that other triangles use
  EXPECT_EQ(vertexIndex.get(added), 25);
  EXPECT_NEAR(numberAt(25), mean, 1e-5);
  EXPECT_EQ(m_mesh.getNormals()[25].z, 1);
  EXPECT_EQ(m_mesh.getNormals()[24].z, 1);
  ASSERT_EQ(m_mesh.getNumLines(), 1);
  EXPECT_EQ(numberAt(m_mesh.getLines()[0][0]), 10);
  EXPECT_EQ(numberAt(m_mesh.getLines()[0][1]), 12);
  // The region was given bit vectors of its own, so the user's selection has to survive. Triangle
  // 0 is not edited and stays in front, hence the same bit.
  EXPECT_EQ(m_mesh.getSelectedTriangles().numSet(), 1);
  EXPECT_TRUE(m_mesh.getSelectedTriangles().isBitSet(0));
}

// What is extruded or mirrored shows the picture of what it was made from, and turns its normals.
TEST_F(MeshModifyRepTest, CopiesTakeTheirChannelsAlong) {
  const krLinear::Vector normal(0.6, 0, 0.8);
  for (int v = 0; v < 25; ++v) m_mesh.getNormals()[v].set(normal.x, normal.y, normal.z);
  krLinear::AffineMatrix turned;
  turned.rotateX(1).translate(0, 0, 3);
  const struct {
    void (*copy)(TopoMesh&, const krLinear::AffineMatrix&);
    krLinear::Vector normal;
    int numCopies;
  } cases[] = {
      {[](TopoMesh& topo, const krLinear::AffineMatrix& matrix) {
         extrudeFace(topo, topo.firstFace(), matrix);
       },
       normal * turned, 3},
      {[](TopoMesh& topo, const krLinear::AffineMatrix&) {
         makeSymmetric(topo, krLinear::Plane(krLinear::Point(0, 0, 0), krLinear::Normal::xAxis));
       },
       {-0.6, 0, 0.8},
       25},
  };
  const CompactMesh before = m_mesh;
  for (const auto& c : cases) {
    // merge() changes the mesh, but m_adjacency was made only once, for the sheet as it was built.
    // Each case needs that sheet back.
    m_mesh = before;
    BitVector all(m_mesh.getNumTriangles());
    for (int t = 0; t < all.size(); ++t) all.setBit(t);
    MeshModifyRep region(m_mesh, all, m_vertices, m_adjacency);
    TopoMesh& topo = region.extract();
    c.copy(topo, turned);
    Array<int> vertexMap;
    ArrayMap<TopoMeshVertex, int> vertexIndex(-1);
    region.merge(vertexMap, &vertexIndex);
    // A face has three corners to extrude, while the mirror copies all 25 vertices.
    EXPECT_EQ(topo.vertexOrigins().size(), c.numCopies);
    for (const TopoMeshVertexOrigin& origin : topo.vertexOrigins()) {
      const int v = vertexIndex.get({&topo, origin.vertex});
      // This takes an index in the TopoMesh for a number in the old mesh, so it relies on
      // extract() keeping the numbers when the whole mesh is taken.
      EXPECT_EQ(numberAt(v), origin.from[0]);
      const krLinear::Vector is = krLinear::VectorFlt(m_mesh.getNormals()[v]);
      EXPECT_LT((is - c.normal).length(), 1e-6);
    }
  }
}

TEST_F(MeshModifyRepTest, RemovedVerticesGo) {
  select(m_mesh.getSelectedTriangles(), m_mesh.getSelectedVertices());
  // Without bit vectors the region edits the mesh's own selections, which merge() then has to
  // empty, as the last check shows.
  MeshModifyRep region(m_mesh, m_adjacency);
  TopoMesh& topo = region.extract();
  const TopoMeshVertex middle = region.getTopoMeshVertex(12);
  // Only the region forgets the vertex here. It stays in the TopoMesh until deleteVertex(), which
  // returns the hexagon left by the six triangles.
  region.removeVertex(middle);
  EXPECT_FALSE(region.getTopoMeshVertex(12));
  EXPECT_EQ(topo.deleteVertex(middle).numVertices(), 6);
  Array<int> vertexMap;
  region.merge(vertexMap, nullptr);
  EXPECT_EQ(vertexMap[12], -1);
  EXPECT_EQ(m_mesh.getNumVertices(), 24);
  // 32 - 6 triangles remain, and a hexagon gives 6 - 2 = 4 more.
  EXPECT_EQ(m_mesh.getNumTriangles(), 30);  // the hexagon was split
  EXPECT_DOUBLE_EQ(area(), 16);
  // The line from 10 to 12 has lost an end, so it goes altogether.
  EXPECT_EQ(m_mesh.getNumLines(), 0);
  EXPECT_EQ(m_mesh.getSelectedVertices().numSet(), 0);
}

// One after the other, but for those that have lost too many neighbours by then.
void deleteVertices(CompactMesh& mesh, const kr::vector<int>& vertices) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // No bit is set in corners: the corners of selected triangles are extracted anyway.
  BitVector all(mesh.getNumTriangles()), corners(mesh.getNumVertices());
  for (int t = 0; t < all.size(); ++t) all.setBit(t);
  MeshModifyRep region(mesh, all, corners, adjacency);
  TopoMesh& topo = region.extract();
  for (const int v : vertices) {
    const TopoMeshVertex vertex = region.getTopoMeshVertex(v);
    // The region may only be told of vertices that are really gone, so removeVertex() depends on
    // the result of deleteVertex().
    if (vertex.valence() >= 3 && topo.deleteVertex(vertex)) region.removeVertex(vertex);
  }
  region.merge();
}

// A pyramid on a bent square that loses its top: the new face must not be split along the edge in
// which the square is bent.
TEST(MeshModifyRep, SplitsFacesAlongNewEdges) {
  for (const int turn : {0, 1}) {
    const MeshVertex points[] = {{0, 0, 0}, {1, 0, .1f}, {1, 1, 0}, {0, 1, .1f}, {.5, .5, 1}};
    CompactMesh mesh(5, points, nullptr, nullptr, nullptr);
    // The bottom is split along a to c: 0 to 2 in the first turn, 1 to 3 in the second. The points
    // stay the same, so a diagonal chosen by their positions alone would be wrong in one of the
    // turns.
    const int a = turn, b = turn + 1, c = turn + 2, d = (turn + 3) % 4;
    const MeshTriangle triangles[] = {{a, c, b}, {a, d, c}, {a, b, 4},
                                      {b, c, 4}, {c, d, 4}, {d, a, 4}};
    mesh.copyTriangles(6, triangles);
    deleteVertices(mesh, {4});
    ASSERT_EQ(mesh.getNumTriangles(), 4);
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    // Split along b to d, the top makes a tetrahedron with 3 triangles at each vertex. Along a to
    // c, these two would have 4 and the others 2.
    for (int v = 0; v < 4; ++v) EXPECT_EQ(adjacency.numTris(v), 3);
  }
}

// An octahedron that loses two opposite tips: its two squares must not share a diagonal.
TEST(MeshModifyRep, SplitsFacesAlongDifferentDiagonals) {
  for (const int tip : {0, 1, 2, 3, 4, 5}) {
    CompactMesh mesh = test::makeSphere(0);
    // Vertices tip and tip + 3 lie opposite each other, so the six runs take each of the three
    // pairs in both orders.
    deleteVertices(mesh, {tip, (tip + 3) % 6});
    // Two squares remain, with two triangles each. On different diagonals they give each vertex 3
    // triangles; on the same one, its ends would get 4 and the other two 2.
    ASSERT_EQ(mesh.getNumTriangles(), 4);
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    for (int v = 0; v < 4; ++v) EXPECT_EQ(adjacency.numTris(v), 3) << tip;
  }
}

// Faces that lose many vertices side by side pass some of the others several times.
TEST(MeshModifyRep, RandomDeletionsLeaveTwoTrianglesAtEachEdge) {
  // The seed is fixed, so failures can be repeated. The generator goes on from run to run, so a
  // later run needs those before it.
  std::mt19937 random(1);
  for (int run = 0; run < 10; ++run) {
    CompactMesh mesh = test::makeSphere(3);
    kr::vector<int> chosen;
    // About 7 of 10 vertices are chosen, enough for many neighbours to go.
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      if (random() % 10 <= 6) chosen.append(v);
    }
    deleteVertices(mesh, chosen);
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    MeshManifoldResult manifold;
    meshManifold(mesh, adjacency, manifold);
    EXPECT_TRUE(manifold.badEdges.isEmpty()) << run;
  }
}

TEST_F(MeshModifyRepTest, NothingOrEverythingSelected) {
  const BitVector none(m_mesh.getNumTriangles());
  BitVector one(25);
  one.setBit(3);
  MeshModifyRep vertexOnly(m_mesh, none, one, m_adjacency);
  // extract() is finished before the argument is evaluated, as C++17 orders a call, so the lookup
  // finds the extracted vertex.
  vertexOnly.extract().setPoint(vertexOnly.getTopoMeshVertex(3), {3, -1, 0});
  Array<int> vertexMap;
  vertexOnly.merge(vertexMap, nullptr);
  EXPECT_EQ(m_mesh.getNumVertices(), 25);
  EXPECT_EQ(m_mesh.getVertices()[3].y, -1);
  // Vertex 3 is used by triangles outside the empty selection, so it keeps its place and no number
  // shifts.
  EXPECT_EQ(vertexMap[24], 24);

  m_mesh.deleteLines();
  BitVector all(m_mesh.getNumTriangles());
  for (int t = 0; t < all.size(); ++t) all.setBit(t);
  // m_adjacency still fits, because the first merge had no triangles to rewrite.
  MeshModifyRep whole(m_mesh, all, {}, m_adjacency);
  TopoMesh& topo = whole.extract();
  // Ends only if each deletion succeeds, even for the last vertices, which have hardly any
  // neighbours left.
  while (topo.firstVertex()) {
    whole.removeVertex(topo.firstVertex());
    topo.deleteVertex(topo.firstVertex());
  }
  whole.merge(vertexMap, nullptr);
  EXPECT_EQ(m_mesh.getNumVertices(), 0);
  EXPECT_EQ(vertexMap[24], -1);
}

}  // namespace
}  // namespace krGeom
