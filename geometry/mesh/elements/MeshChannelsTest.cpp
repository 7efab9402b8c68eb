#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

#include "geometry/mesh/elements/MeshChannels.h"

namespace krGeom {
namespace {

// n vertices at x = 0, 1, 2 ..., which all their channels show.
CompactMesh makeLine(int n) {
  CompactMesh mesh;
  mesh.resizeVertexArray(n);
  mesh.allocNormalArray();
  mesh.allocAttributes("heat", 1)->setStoreable(false);
  for (int i = 0; i < n; ++i) {
    mesh.getVertices()[i] = {float(i), 0, 0};
    mesh.getNormals()[i] = {0, float(i), 0};
    mesh.getAttributes("heat")->asFloat()[i] = float(i);
  }
  mesh.getSelectedVertices().resize(n);
  return mesh;
}

// What the vertices were before, checked in all channels.
std::vector<int> origins(const PointMesh& mesh) {
  std::vector<int> result;
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    const float x = mesh.getVertices()[i].x;
    EXPECT_EQ(mesh.getNormals()[i].y, x);
    EXPECT_EQ(mesh.getAttributes("heat")->asFloat()[i], x);
    result.push_back(int(x));
  }
  return result;
}

Remap makeRemap(std::initializer_list<int> places, int range) {
  Remap remap(int(places.size()), range);
  for (int i = 0; const int place : places) remap.set(i++, place);
  return remap;
}

TEST(MeshChannels, VerticesMoveWithAllChannels) {
  const struct {
    std::initializer_list<int> places;
    std::vector<int> expected;
  } cases[] = {
      {{0, -1, 1, -1, 2}, {0, 2, 4}},
      {{2, 1, 0, 3, -1}, {2, 1, 0, 3}},
      {{1, 0, 1, 0, 2}, {3, 2, 4}},
      {{-1, -1, -1, -1, -1}, {}},
  };
  for (const auto& c : cases) {
    CompactMesh mesh = makeLine(5);
    mesh.getSelectedVertices().setBit(2);
    moveVertices(mesh, makeRemap(c.places, int(c.expected.size())));
    EXPECT_EQ(origins(mesh), c.expected);
    const int place = c.places.begin()[2];
    EXPECT_EQ(mesh.getSelectedVertices().numSet(), place >= 0);
    EXPECT_EQ(mesh.getSelectedVertices().isBitSet(place), place >= 0);
  }
}

TEST(MeshChannels, VerticesAreCopiedWithAllChannels) {
  CompactMesh mesh = makeLine(3), out;
  out.resizeVertexArray(1);
  out.allocUVArray();
  mesh.getSelectedVertices().setBit(2);
  const int from[] = {2, 0, 2};
  gatherVertices(out, mesh, 3, from);
  EXPECT_EQ(origins(out), (std::vector{2, 0, 2}));
  EXPECT_FALSE(out.getUVs());
  EXPECT_FALSE(out.getAttributes("heat")->isStoreable());

  appendVertexCopies(mesh, 2, from);
  EXPECT_EQ(origins(mesh), (std::vector{0, 1, 2, 2, 0}));
  EXPECT_TRUE(mesh.getSelectedVertices().isBitSet(3));
  EXPECT_EQ(mesh.getSelectedVertices().numSet(), 2);
}

TEST(MeshChannels, TrianglesMoveWithNormalsAndSelection) {
  CompactMesh mesh = makeLine(3);
  const MeshTriangle triangles[] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}};
  mesh.copyTriangles(3, triangles);
  mesh.allocTriangleNormalArray();
  for (int i = 0; i < 3; ++i) mesh.getTriangleNormals()[i] = {0, 0, float(i)};
  mesh.getSelectedTriangles().resize(3);
  mesh.getSelectedTriangles().setBit(2);
  moveTriangles(mesh, makeRemap({0, -1, 1}, 2));
  ASSERT_EQ(mesh.getNumTriangles(), 2);
  EXPECT_EQ(mesh.getTriangles()[1][0], 2);
  EXPECT_EQ(mesh.getTriangleNormals()[1].z, 2);
  EXPECT_TRUE(mesh.getSelectedTriangles().isBitSet(1));
}

TEST(MeshChannels, LinesGoWithTheirEnds) {
  CompactMesh mesh = makeLine(7);
  mesh.resizeLineArray(2);
  mesh.getLines()[0] = {0, 1};
  mesh.getLines()[1] = {1, 2};
  mesh.getLineStrips() = MeshSequence({{0, 1, 2, 3, 4, 5, 6, 0}, {3, 1}});
  renumberVertices(mesh, makeRemap({0, 1, -1, 2, 3, -1, 4}, 5));
  ASSERT_EQ(mesh.getNumLines(), 1);
  EXPECT_EQ(mesh.getLines()[0][1], 1);
  const MeshSequence& strips = mesh.getLineStrips();
  std::vector<std::vector<int>> runs;
  for (int i = 0; i < strips.size(); ++i) {
    runs.emplace_back(strips.start(i), strips.start(i) + strips.lengths()[i]);
  }
  EXPECT_EQ(runs, (std::vector<std::vector<int>>{{0, 1}, {2, 3}, {4, 0}, {2, 1}}));
}

}  // namespace
}  // namespace krGeom
