/*
 * Exercises deletion, selection and extraction on small bands of triangles whose results can be
 * counted by hand. In a band the x of a vertex, the z of its normal and its red all equal its
 * first number, so they must still agree after renumbering, and a channel left behind shows up.
 * The half-edge tests build faces one by one and link them with meshTwin before they delete.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshExtract.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

// Triangles (i, i + 1, i + 2) over n vertices; their normals and colours show the vertex.
CompactMesh makeBand(int n) {
  CompactMesh mesh;
  mesh.resizeVertexArray(n);
  mesh.allocNormalArray();
  mesh.allocColourArray();
  for (int v = 0; v < n; ++v) {
    mesh.getVertices()[v] = {float(v), float(v % 2), 0};
    mesh.getNormals()[v] = {0, 0, float(v)};
    mesh.getColours()[v] = {float(v), 0, 0, 1};
  }
  mesh.resizeTriangleArray(n - 2);
  for (int t = 0; t < n - 2; ++t) mesh.getTriangles()[t] = {{t, t + 1, t + 2}};
  return mesh;
}

void expectAllChannels(const CompactMesh& mesh) {
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    EXPECT_EQ(mesh.getNormals()[v].z, mesh.getVertices()[v].x);
    EXPECT_EQ(mesh.getColours()[v].r, mesh.getVertices()[v].x);
  }
}

TEST(MeshDelete, ListedTriangles) {
  CompactMesh mesh = makeBand(6);
  mesh.getTriStrips() = MeshSequence({{0, 1, 2, 3, 4, 5}});
  mesh.resizeLineArray(2);
  // This line loses its ends with the triangles; the next one becomes {2, 3}.
  mesh.getLines()[0] = {{0, 1}};
  mesh.getLines()[1] = {{4, 5}};
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshDeleteSelected erase(mesh);
  EXPECT_FALSE(erase.getVertexMap());
  // Triangles 0 and 1 touch the vertices 0 to 3, but triangle 2 still uses 2 and 3, so only 0 and
  // 1 go.
  erase(adjacency, {0, 1, 0});

  ASSERT_EQ(mesh.getNumVertices(), 4);  // 2 to 5
  ASSERT_EQ(mesh.getNumTriangles(), 2);
  expectAllChannels(mesh);
  EXPECT_EQ(mesh.getTriangles()[1][2], 3);
  EXPECT_EQ(mesh.getNumTriStrips(), 0);
  ASSERT_EQ(mesh.getNumLines(), 1);
  EXPECT_EQ(mesh.getLines()[0][0], 2);
  const Remap& map = *erase.getVertexMap();
  EXPECT_EQ(map(1), -1);
  EXPECT_EQ(map(5), 3);
  EXPECT_EQ(mesh.getSelectedVertices().size(), 0);
}

TEST(MeshDelete, Selections) {
  CompactMesh mesh = makeBand(5);
  MeshDeleteSelected erase(mesh);
  mesh.getSelectedVertices().resize(5);
  mesh.getSelectedVertices().setBit(0);
  erase();  // no triangle is selected
  EXPECT_EQ(mesh.getNumVertices(), 5);
  EXPECT_EQ(mesh.getSelectedVertices().numSet(), 1);

  mesh.getSelectedTriangles().resize(3);
  for (int t = 0; t < 3; ++t) mesh.getSelectedTriangles().setBit(t);
  CompactMesh withLine = mesh;
  // Without lines, all five vertices go, though only vertex 0 is selected.
  erase();
  EXPECT_EQ(mesh.getNumVertices(), 0);
  EXPECT_EQ(mesh.getNumTriangles(), 0);

  // A line strip keeps the vertices from being cleared as a whole: only vertex 0 goes, and {3, 4}
  // becomes {2, 3}.
  withLine.getLineStrips() = MeshSequence({{3, 4}});
  MeshDeleteSelected{withLine}();
  EXPECT_EQ(withLine.getNumVertices(), 4);
  EXPECT_EQ(withLine.getLineStripPoints()[1], 3);
}

TEST(MeshDelete, FacesOfHalfEdgeMeshes) {
  TopoMesh mesh;
  kr::vector<TopoMeshVertex> v;
  for (int i = 0; i < 5; ++i) v.append(mesh.allocVertex({double(i), double(i % 2), 0}));
  kr::unordered_set<TopoMeshFace> faces;
  faces.insert(mesh.allocTriangle(v[0], v[1], v[2]));
  faces.insert(mesh.allocTriangle(v[2], v[1], v[3]));
  const TopoMeshFace rest = mesh.allocTriangle(v[2], v[3], v[4]);
  meshTwin(mesh);
  deleteTopoMeshFaces(mesh, faces);
  EXPECT_EQ(mesh.numFaces(), 1);
  EXPECT_EQ(mesh.numVertices(), 5);
  // Vertex 2 lies in all three faces and must now start in the one that stays; vertex 0 has none
  // left.
  EXPECT_EQ(v[2].edge().face(), rest);
  EXPECT_FALSE(v[0].edge());
}

// Walking around the hub for each of its faces would take minutes.
TEST(MeshDelete, LargeFansAreQuick) {
  TopoMesh mesh;
  const TopoMeshVertex hub = mesh.allocVertex({0, 0, 0});
  TopoMeshVertex last = mesh.allocVertex({1, 0, 0});
  kr::unordered_set<TopoMeshFace> faces;
  // Consecutive faces share an edge at the hub; one full walk per face would be 50,000 times
  // 50,000, or 2.5 billion, steps.
  for (int i = 0; i < 50000; ++i) {
    const TopoMeshVertex next = mesh.allocVertex({1, double(i), 0});
    faces.insert(mesh.allocTriangle(hub, last, next));
    last = next;
  }
  meshTwin(mesh);
  deleteTopoMeshFaces(mesh, faces);
  EXPECT_EQ(mesh.numFaces(), 0);
}

TEST(MeshSelect, Conversions) {
  CompactMesh mesh = makeBand(8);  // two pieces: 0 to 3 and 4 to 7
  mesh.getTriangles()[2] = {{4, 5, 6}};
  mesh.getTriangles()[3] = {{5, 6, 7}};
  mesh.resizeTriangleArray(4);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  BitVector triangles, vertices;
  // `select` works on these two sets themselves, so they can be read and changed directly below.
  MeshSelect select(mesh, adjacency, triangles, vertices);
  select.getSelectedVertices().setBit(1);
  select.getSelectedVertices().setBit(2);
  // The vertices 1 and 2 are just two corners of the triangles 0 and 1, so asking for three
  // selects none.
  select.selectTrianglesFromVertices(3);
  EXPECT_EQ(triangles.numSet(), 0);
  select.selectAllTrianglesFromVertices();
  EXPECT_EQ(triangles.numSet(), 2);
  select.invertTriangleSelection();
  EXPECT_TRUE(triangles.isBitSet(2) && triangles.isBitSet(3) && triangles.numSet() == 2);
  // Replaces the vertices 1 and 2 by the corners 4 to 7.
  select.selectVerticesFromTriangles();
  EXPECT_EQ(vertices.numSet(), 4);
  EXPECT_FALSE(vertices.isBitSet(3));

  triangles.clearBits();
  triangles.setBit(0);
  // Spreads from triangle 0 to triangle 1 and stops at the end of the piece.
  select.selectTrianglesRecursive(false);
  EXPECT_EQ(triangles.numSet(), 2);

  const int numBefore = vertices.numSet();  // with W = -1 all lie behind the eye
  select.selectVertices(krLinear::ProjMatrix(-1.0),
                        {{-9, -9, 0}, {9, -9, 0}, {9, 9, 0}, {-9, 9, 0}});
  EXPECT_EQ(vertices.numSet(), numBefore);
  // Holds vertex 0 at (0, 0) and vertex 1 at (1, 1), which join the four selected before.
  select.selectVertices(krLinear::ProjMatrix(),
                        {{-0.5, -0.5, 0}, {1.5, -0.5, 0}, {1.5, 2, 0}, {-0.5, 2, 0}});
  EXPECT_TRUE(vertices.isBitSet(0) && vertices.isBitSet(1) && vertices.isBitSet(4));
  EXPECT_EQ(vertices.numSet(), 6);

  const kr::Reference<MeshSubset> subset = meshSubsetFromSelection(mesh, triangles, vertices);
  EXPECT_EQ(subset->getNumVertices(), 6);
  EXPECT_EQ(subset->getTriangles()[1], 1);
}

TEST(MeshSelect, RingsAndPlaces) {
  const CompactMesh mesh = makeBand(12);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  const struct {
    double w[3];
    int selected;  // triangles around the vertices 5; 5 and 6; 5, 6 and 7
  } cases[] = {{{1, 0, 0}, 3}, {{0.5, 0.5, 0}, 4}, {{0.3, 0.3, 0.4}, 5}};
  for (const auto& c : cases) {
    BitVector triangles, vertices;
    MeshSelect select(mesh, adjacency, triangles, vertices);
    MeshCoord coord;
    coord.triangle = 5;
    std::copy_n(c.w, 3, coord.w);
    // Corners with a weight above zero count: triangle 5 has the corners 5, 6 and 7, and vertex 5
    // alone lies in the triangles 3 to 5. The default coordinate adds nothing.
    select.selectAffectedTriangles({MeshCoord(), coord}, 1e-6);
    EXPECT_EQ(triangles.numSet(), c.selected);
    // One ring of neighbours adds two triangles on each side: 3 to 5 grows to 1 to 7.
    select.selectTrianglesRecursive(true);
    EXPECT_EQ(triangles.numSet(), std::min(c.selected + 4, 10));
  }
}

TEST(MeshExtract, Subset) {
  CompactMesh mesh = makeBand(6), out = makeBand(9);
  const int vertices[] = {4, 3, 2, 5}, triangles[] = {2, 1, 3};
  // The vertices 4, 3, 2, 5 become 0 to 3. Triangle {2, 3, 4} turns into {2, 1, 0} and {3, 4, 5}
  // into {1, 0, 3}, while {1, 2, 3} is dropped for lack of vertex 1.
  meshExtract(out, mesh, MeshSubset(4, vertices, 3, triangles));
  ASSERT_EQ(out.getNumVertices(), 4);
  expectAllChannels(out);
  EXPECT_EQ(out.getVertices()[0].x, 4);
  ASSERT_EQ(out.getNumTriangles(), 2);  // one has a corner elsewhere
  EXPECT_EQ(out.getTriangles()[1][2], 3);
  meshExtract(out, mesh);
  EXPECT_EQ(out.getNumVertices(), 0);
}

TEST(MeshExtract, Lines) {
  CompactMesh mesh = makeBand(6);
  // In order of first use these are 5, 3, 1, 0, which become 0 to 3, so the last line is {2, 3}.
  const MeshSequence strips({{5, 3, 1}, {1, 0}});
  const kr::Reference<CompactMesh> all = meshExtractLines(mesh, strips, false);
  ASSERT_EQ(all->getNumVertices(), 4);
  EXPECT_EQ(all->getVertices()[0].x, 5);
  ASSERT_EQ(all->getNumLines(), 3);
  EXPECT_EQ(all->getLines()[2][0], 2);
  EXPECT_EQ(meshExtractLine(mesh, strips, 0, true)->getNumLines(), 3);

  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  const kr::Reference<MeshCurve> curve = meshConvertLine(mesh, adjacency, strips, 0);
  EXPECT_TRUE(curve->isClosed());
  const kr::Reference<CompactMesh> line = meshExtractLine(mesh, *curve);
  ASSERT_EQ(line->getNumVertices(), 3);
  EXPECT_EQ(line->getVertices()[1], mesh.getVertices()[3]);
  EXPECT_EQ(line->getNumLines(), 3);
  EXPECT_EQ(meshExtractLine(mesh, MeshCurve())->getNumLines(), 0);

  // The mesh has the vertices 0 to 5, so -1, 6 and 99 fall away. That leaves {2}, {} and {4, 5}:
  // three vertices and one line.
  const MeshSequence wrong({{-1, 2, 6}, {99}, {4, 5}});
  const kr::Reference<CompactMesh> rest = meshExtractLines(mesh, wrong, false);
  ASSERT_EQ(rest->getNumVertices(), 3);
  EXPECT_EQ(rest->getNumLines(), 1);
  EXPECT_EQ(meshConvertLine(mesh, adjacency, wrong, 0)->size(), 1);
  EXPECT_EQ(meshConvertLine(mesh, adjacency, wrong, 3)->size(), 0);
}

}  // namespace
}  // namespace krGeom
