/*
 * Cuts small closed and holed meshes open and checks the shape that results rather than which
 * edges were chosen. The meshes come from torus and octahedron, and expectDisk judges them by
 * their Euler number and their boundaries. Some tests call makeDisk, others run its search for
 * edges and then walk along the cut and double vertices on the way. Slits and fans are checked on
 * small sheets, where the new indices and the order of triangles can be told in advance. Adjacency
 * is built before any cut, as the cutting functions expect that of the uncut mesh.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/flattening/CutSurface.h"

namespace krGeom {
namespace {

// n by m squares, joined to a ring both ways, without one square if asked for.
CompactMesh torus(int n, int m, bool withHole) {
  CompactMesh mesh;
  mesh.resizeVertexArray(n * m);
  mesh.allocUVArray();
  for (int i = 0; i < n * m; ++i) {
    mesh.getVertices()[i] = {float(i % n), float(i / n), 0};
    mesh.getUVs()[i] = {float(i), 1};
  }
  std::vector<MeshTriangle> triangles;
  // The bool counts as 1 and drops the last square. Its corners wrap around to vertex 0, so the
  // hole touches the vertex from which makeDisk starts: for 5 by 4 they are 19, 15, 0 and 4.
  for (int i = 0; i < n * m - withHole; ++i) {
    const int x = i % n, y = i / n;
    // The row wraps before it is multiplied by n, as % and * are taken from left to right.
    const auto at = [&](int dx, int dy) { return (x + dx) % n + (y + dy) % m * n; };
    // The two triangles run along their shared diagonal in opposite directions, which is how
    // neighbours are recognised.
    triangles.push_back({at(0, 0), at(1, 0), at(1, 1)});
    triangles.push_back({at(0, 0), at(1, 1), at(0, 1)});
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Vertices 0 and 5 are the tips and 1 to 4 the ring between them. The lower triangles pass the
// ring the other way round, so each edge occurs once in each direction. No texture coordinates are
// allocated, so makeDisk is also tried without them.
CompactMesh octahedron() {
  CompactMesh mesh;
  mesh.resizeVertexArray(6);
  const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1},
                                    {5, 2, 1}, {5, 3, 2}, {5, 4, 3}, {5, 1, 4}};
  mesh.copyTriangles(8, triangles);
  return mesh;
}

// Vertices minus edges plus triangles: 2 for the octahedron, 0 for the whole torus, 1 for a disk.
// Vertices are collected from the triangles, so unused ones don't count, and the ends of an edge
// are sorted so that both directions count as one.
int eulerNumber(const CompactMesh& mesh) {
  std::set<int> vertices;
  std::set<std::pair<int, int>> edges;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      vertices.insert(corners[i]);
      edges.insert(std::minmax(corners[i], corners[(i + 1) % 3]));
    }
  }
  return int(vertices.size()) - int(edges.size()) + mesh.getNumTriangles();
}

void expectDisk(const CompactMesh& mesh) {
  // This number alone isn't enough: a ring beside a disk also gives 0 + 1 = 1, but has three
  // boundaries.
  EXPECT_EQ(eulerNumber(mesh), 1);
  MeshAdjTris adjacency;
  MeshAdjVertices neighbours;
  MeshBoundaries boundaries;
  meshAdjTris(mesh, adjacency);
  meshAdjVertices(mesh, adjacency, neighbours);
  meshComputeBoundary(mesh, adjacency, neighbours, boundaries);
  EXPECT_EQ(boundaries.size(), 1);
}

TEST(CutSurface, MakesDisks) {
  for (CompactMesh mesh :
       {octahedron(), torus(5, 4, false), torus(5, 4, true), torus(9, 12, true)}) {
    // Cutting changes indices in place and leaves the triangles in order, so corner i of triangle
    // t can be compared with the same corner here.
    const CompactMesh before = mesh;
    cutSurface().makeDisk(mesh);
    expectDisk(mesh);
    EXPECT_GT(mesh.getNumVertices(), before.getNumVertices());
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      for (int i = 0; i < 3; ++i) {
        const int now = mesh.getTriangles()[t][i], old = before.getTriangles()[t][i];
        // A corner keeps its vertex or gets a copy, and copies are numbered from the old vertex
        // count on.
        EXPECT_TRUE(now == old || now >= before.getNumVertices());
        EXPECT_EQ(mesh.getVertices()[now], before.getVertices()[old]);
        // The tree grows from all triangles around vertex 0, so in these meshes that vertex must
        // not be doubled.
        EXPECT_TRUE(old != 0 || now == 0);
        EXPECT_TRUE(!before.getUVs() || mesh.getUVs()[now].u == before.getUVs()[old].u);
      }
    }
  }
  CompactMesh empty;
  // Without vertices both steps of the cut are skipped; the call only has to return.
  cutSurface().makeDisk(empty);
}

TEST(CutSurface, AFirstVertexThatNothingUses) {
  CompactMesh mesh = torus(5, 4, false);
  mesh.resizeVertexArray(21);
  int* corners = mesh.getTrianglesRaw();
  // Moves all uses of vertex 0 to the added vertex 20. The search has to start at the smallest
  // index in use, now 1, because no triangle lies around vertex 0.
  std::replace(corners, corners + 3 * mesh.getNumTriangles(), 0, 20);
  cutSurface().makeDisk(mesh);
  expectDisk(mesh);
}

TEST(CutSurface, HolesThatTouchAtTheFirstVertex) {
  CompactMesh mesh = torus(5, 4, true);
  const CompactMesh whole = mesh;
  // Leaves out the first square as well. It meets the missing last one only at vertex 0, so the
  // triangles there fall into two fans, and only one of them may be the root of the tree.
  mesh.copyTriangles(whole.getNumTriangles() - 2, whole.getTriangles() + 2);
  cutSurface().makeDisk(mesh);
  expectDisk(mesh);
}

TEST(CutSurface, WalksAlongBothSidesOfTheCut) {
  CompactMesh mesh = torus(5, 4, true);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  kr::list<itineraryItem> cut, itinerary;
  cutSurface().findUnresolvedBoundary(cut, mesh.getTrianglesRaw(), mesh.getNumTriangles(),
                                      adjacency);
  // Kept now, since sequenceEdges empties the list it takes the edges from.
  const int size = cut.size();
  cutSurface().sequenceEdges(cut, itinerary, mesh.getTrianglesRaw(), adjacency);
  EXPECT_TRUE(cut.isEmpty());
  EXPECT_EQ(itinerary.size(), size);
  // Starting from the end of the last edge also checks that the walk closes: one loop, in which
  // each edge begins where the one before it ended.
  int last = itinerary.back().second;
  for (const itineraryItem& item : itinerary) {
    EXPECT_EQ(item.first, last);
    last = item.second;
  }
}

TEST(CutSurface, BothWaysToCutMakeDisks) {
  // Three squares are the fewest around a ring for which no two edges join the same pair of
  // vertices.
  for (CompactMesh mesh : {octahedron(), torus(3, 3, false), torus(9, 12, true)}) {
    CompactMesh other = mesh;
    cutSurface().makeDisk(other);
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    kr::list<itineraryItem> cut, itinerary;
    int* triangles = mesh.getTrianglesRaw();
    cutSurface().findUnresolvedBoundary(cut, triangles, mesh.getNumTriangles(), adjacency);
    cutSurface().sequenceEdges(cut, itinerary, triangles, adjacency);
    cutSurface().updateVertReferences(itinerary, triangles, mesh);
    expectDisk(mesh);
    // Both ways give each vertex one copy fewer than the parts its fan falls into, so the counts
    // must agree even if the copies are numbered differently.
    EXPECT_EQ(mesh.getNumVertices(), other.getNumVertices());
    for (const itineraryItem& item : itinerary) {
      const int* corners = triangles + 3 * item.fromTri;
      // The new ends recorded for an edge must be corners of the triangle on its side, after that
      // triangle was changed.
      EXPECT_EQ(std::count(corners, corners + 3, item.newFirst), 1);
      EXPECT_EQ(std::count(corners, corners + 3, item.newSecond), 1);
    }
  }
}

// A sheet of 4 by 2 squares, cut from its border to its middle, and from border to border.
TEST(CutSurface, SlitsAlongCurves) {
  for (const int length : {2, 4}) {
    CompactMesh mesh;
    mesh.resizeVertexArray(15);
    std::vector<MeshTriangle> triangles;
    for (int i = 0; i < 8; ++i) {
      // A row has five vertices for its four squares, so square 4, the first of the second row,
      // starts at vertex 5.
      const int v = i % 4 + i / 4 * 5;
      triangles.push_back({v, v + 1, v + 6});
      triangles.push_back({v, v + 6, v + 5});
    }
    mesh.copyTriangles(16, triangles.data());
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    kr::list<itineraryItem> curve;
    // The curve runs along the middle row from vertex 5, to 7 inside the sheet or to 9 on the far
    // border.
    for (int i = 0; i < length; ++i) curve.append({0, 0, 5 + i, 6 + i});
    SimpleMeshCache cache;
    cutSurface().processSingleCurveCut(curve, mesh.getTrianglesRaw(), adjacency, mesh, cache);
    // The short slit doubles 5 and 6 but not its inner end 7, which gives 15 + 2. The long one
    // doubles all five vertices.
    EXPECT_EQ(mesh.getNumVertices(), length == 2 ? 17 : 20);
    EXPECT_EQ(eulerNumber(mesh), length == 2 ? 1 : 2);  // two parts when cut through
    EXPECT_EQ(curve.front().newFirst, 15);
    // Below the curve, on its right, are the new vertices.
    EXPECT_EQ(mesh.getTriangles()[1][2], 15);
    // Triangle 8 lies above the curve, on its left, and keeps the old vertex.
    EXPECT_EQ(mesh.getTriangles()[8][0], 5);
  }
  CompactMesh mesh = octahedron();
  SimpleMeshCache cache;
  kr::list<itineraryItem> curve;
  cutSurface().makeSingleCurveCut(curve, mesh, cache);
  ASSERT_EQ(curve.size(), 4);
  EXPECT_EQ(curve.front().first, 0);
}

// The fan around the middle of a sheet, and around its corner.
TEST(CutSurface, Fans) {
  // Vertices 0 to 3 go around the outline and 4 is the middle. Vertex 4 stands first in some
  // triangles and last in others, so its position has to be looked up.
  const int triangles[] = {4, 0, 1, 3, 0, 4, 1, 2, 4, 4, 2, 3};
  int closed[] = {0, 1, 2, 3}, open[] = {1, 0};
  cutSurface().sortFanTriangles(4, 4, closed, triangles);
  // A closed fan begins with the triangle given first. From there it follows the shared edges to
  // 1, 2 and 3: triangles 0, 2, 3, 1.
  EXPECT_EQ(std::vector(closed, closed + 4), (std::vector{0, 2, 3, 1}));
  cutSurface().sortFanTriangles(0, 2, open, triangles);
  // An open fan begins where no other triangle ends, whatever order it is given in: at the edge to
  // 1, with triangle 0.
  EXPECT_EQ(std::vector(open, open + 2), (std::vector{0, 1}));

  CompactMesh mesh;
  mesh.resizeVertexArray(5);
  mesh.copyTriangles(4, triangles);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  kr::list<itineraryItem> cut;
  kr::vector<kr::vector<int>> parts;
  cutSurface().sortEdgePartitions(4, cut, triangles, adjacency, parts);
  // A closed fan without a cut has no place to start a part, so the result is empty rather than
  // one part with all triangles.
  EXPECT_EQ(parts.size(), 0);
  cut.append({1, 0, 4, 0});
  cut.append({3, 2, 4, 2});
  cutSurface().sortEdgePartitions(4, cut, triangles, adjacency, parts);
  // The cuts towards 0 and 2 each start a part, which runs counterclockwise up to the other cut.
  EXPECT_EQ(parts, (kr::vector<kr::vector<int>>{{0, 2}, {3, 1}}));
}

}  // namespace
}  // namespace krGeom
