/*
 * Checks that placed meshes are joined with their triangles, strips, fans and channels, and that
 * reversing strips turns their triangles over. The joining tests build on one unit square whose
 * triangles, strip and fan cover the same area, so each kind can be followed into the result. A
 * mirrored placement is tried both with flips and without.
 */
#include <gtest/gtest.h>

#include <vector>

#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/elements/MeshNormalize.h"
#include "geometry/mesh/elements/TriangleStrips.h"

namespace krGeom {
namespace {

// A square as triangles, strip and fan, seen from above.
CompactMesh makeSquare() {
  const MeshVertex vertices[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  const MeshNormal up[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  CompactMesh mesh(4, vertices, up, nullptr, nullptr);
  const MeshTriangle triangles[] = {{{0, 1, 2}}, {{2, 1, 3}}};
  mesh.copyTriangles(2, triangles);
  mesh.getTriStrips() = MeshSequence({{0, 1, 2, 3}});
  mesh.getTriFans() = MeshSequence({{0, 1, 3, 2}});
  return mesh;
}

// Takes x to 5 - x, since the scaling acts before the translation, and so turns the winding over.
krLinear::AffineMatrixFlt mirror() {
  krLinear::AffineMatrixFlt matrix;
  matrix.translate(5, 0, 0).scale(-1, 1, 1);
  return matrix;
}

TEST(MeshConcatenate, PlacedMeshes) {
  CompactMesh square = makeSquare(), other = makeSquare(), result;
  other.allocUVArray();
  const kr::list<MeshPlacement> placements = {{{}, &square}, {{}, nullptr}, {mirror(), &other}};
  kr::vector<bool> flips;
  testDeterminants(placements, flips);
  EXPECT_FALSE(flips[0]);
  EXPECT_TRUE(flips[2]);
  // Colours that neither square has must not outlive the call.
  result.allocColourArray();
  meshConcatenate(result, placements, nullptr, &flips);

  ASSERT_EQ(result.getNumVertices(), 8);
  ASSERT_EQ(result.getNumTriangles(), 4);
  // Vertex 1 of the second square is number 4 + 1 = 5, and its x becomes 5 - 1 = 4.
  EXPECT_EQ(result.getVertices()[5], (MeshVertex{4, 0, 0}));
  EXPECT_EQ(result.getTriangles()[2][0], 6);
  // Just one of the squares has UVs, and without named channels only shared ones stay.
  EXPECT_FALSE(result.getUVs());
  EXPECT_FALSE(result.getColours());
  EXPECT_EQ(result.getNormals()[5].z, 1);
  EXPECT_EQ(result.getNumTriStrips(), 2);
  EXPECT_EQ(result.getTriFanPoints()[4], 4);
  EXPECT_TRUE(meshNormalsMatchWinding(result));

  // Not flipped, the triangles face down, and so do the normals.
  meshConcatenate(result, placements, nullptr, nullptr);
  EXPECT_EQ(result.getNormals()[5].z, -1);
  EXPECT_TRUE(meshNormalsMatchWinding(result));

  // `other` still has its strip and fan, but one mesh without them is enough to leave them out.
  square.deleteTriStrips();
  square.deleteTriFans();
  meshConcatenate(result, placements, nullptr, nullptr);
  EXPECT_EQ(result.getNumTriStrips(), 0);
  EXPECT_EQ(result.getNumTriFans(), 0);
}

// Faces without area have such meshes.
TEST(MeshConcatenate, EmptyMeshesTakeNothingFromOthers) {
  CompactMesh empty, square = makeSquare(), result;
  square.setNormalsComputed(true);
  const kr::set<krString::CString> named = {PointMesh::VerticesName, PointMesh::NormalsName};
  for (const auto* channels : {&named, static_cast<decltype(&named)>(nullptr)}) {
    meshConcatenate(result, {{{}, &empty}, {{}, &square}, {{}, &empty}}, channels, nullptr);
    ASSERT_TRUE(result.getNormals());
    EXPECT_EQ(result.getNormals()[3].z, 1);
    EXPECT_TRUE(result.getNormalsComputed());
    EXPECT_EQ(result.getNumTriStrips(), 1);
  }
  meshConcatenate(result, {{{}, &empty}}, nullptr, nullptr);
  EXPECT_EQ(result.getNumVertices(), 0);
}

TEST(MeshConcatenate, ResultMayBeAPiece) {
  CompactMesh square = makeSquare();
  // The square is read twice and is also the target, so it may be replaced only after both copies,
  // 4 + 4 vertices, are made.
  meshConcatenate(square, {{{}, &square}, {mirror(), &square}}, nullptr, nullptr);
  EXPECT_EQ(square.getNumVertices(), 8);
  meshConcatenate(square, {}, nullptr, nullptr);
  EXPECT_EQ(square.getNumVertices(), 8);
}

TEST(TriangleStrips, ReversingTurnsEveryTriangle) {
  for (int length = 0; length < 10; ++length) {
    kr::vector<int> run;
    for (int i = 0; i < length; ++i) run.append(i);
    MeshSequence strips({run, {7, 8, 9}});
    const auto triangles = [&] {  // each from its lowest vertex on
      std::vector<std::vector<int>> all;
      for (int i = 0; i < strips.size(); ++i) {
        for (int k = 0; k + 2 < strips.lengths()[i]; ++k) {
          MeshTriangle t = stripTriangle(strips.start(i), k);
          // Rotating keeps the winding, so {1, 2, 0} and {0, 1, 2} compare equal but {0, 2, 1}
          // doesn't.
          std::rotate(t.vertices, std::min_element(t.vertices, t.vertices + 3), t.vertices + 3);
          all.emplace_back(t.vertices, t.vertices + 3);
        }
      }
      std::sort(all.begin(), all.end());
      return all;
    };
    auto expected = triangles();
    for (auto& t : expected) std::swap(t[1], t[2]);
    std::sort(expected.begin(), expected.end());
    reverseStrips(strips);
    EXPECT_EQ(triangles(), expected) << length;
    // Read backwards, a strip of odd length has its triangles turned, one of even length doesn't.
    // Length 4 can swap its middle points, {0, 2, 1, 3}; from 6 on a split in two is expected,
    // which with {7, 8, 9} makes 3.
    EXPECT_EQ(strips.size(), length > 4 && length % 2 == 0 ? 3 : 2);
  }
}

}  // namespace
}  // namespace krGeom
