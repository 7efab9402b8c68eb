#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "geometry/mesh/elements/PrimitiveIterators.h"

namespace krGeom {
namespace {

using testing::ElementsAre;
using Triangles = std::vector<std::array<int, 3>>;

template <class Iterator>
Triangles collect(Iterator& it) {
  Triangles triangles;
  for (; it.valid(); it.next()) {
    auto& [a, b, c] = triangles.emplace_back();
    it.get(a, b, c);
  }
  return triangles;
}

TEST(PrimitiveIterators, Triangles) {
  const int indices[] = {0, 1, 2, 3, 4, 5};
  RawTriIterator it(2, indices);
  const auto second = it.clone();
  second->seek(1);
  EXPECT_EQ(collect(it), (Triangles{{0, 1, 2}, {3, 4, 5}}));
  EXPECT_EQ(collect(*second), (Triangles{{3, 4, 5}}));
  EXPECT_FALSE(RawTriIterator(0, nullptr).valid());
}

TEST(PrimitiveIterators, Strips) {
  // The second, third and last strip are too short for a triangle.
  const kr::vector<kr::vector<unsigned short>> runs{
      {0, 1, 2, 3}, {70}, {}, {4, 5, 6, 7, 8}, {80, 81}};
  const MeshSequenceShort strips(runs);
  const Triangles all{{0, 1, 2}, {2, 1, 3}, {4, 5, 6}, {6, 5, 7}, {6, 7, 8}};
  ShortTriStripIterator it(strips);
  EXPECT_EQ(it.numTri(), 5);
  for (int first = 0; first <= 6; ++first) {
    const auto part = it.clone();
    part->seek(first);
    EXPECT_EQ(collect(*part), Triangles(all.begin() + std::min(first, 5), all.end()));
  }
  EXPECT_FALSE(ShortTriStripIterator(MeshSequenceShort()).valid());
}

template <class Iterator>
std::vector<int> vertices(const CompactMesh& mesh) {  // negative where not connected
  std::vector<int> result;
  for (Iterator it(mesh); it.valid(); it.next()) {
    result.push_back(it.connected() ? it.index() : -it.index());
  }
  return result;
}

TEST(PrimitiveIterators, Lines) {
  CompactMesh mesh;
  const int lines[] = {1, 2, 2, 3, 5, 1};
  mesh.resizeLineArray(3);
  std::copy(lines, lines + 6, mesh.getLinesRaw());
  EXPECT_THAT(vertices<LineVertexIterator>(mesh), ElementsAre(1, 2, 2, 3, -5, 1));

  mesh.getLineStrips() = MeshSequence(kr::vector<kr::vector<int>>{{5, 6, 7}, {}, {8, 5}});
  EXPECT_THAT(vertices<LineStripVertexIterator>(mesh), ElementsAre(5, 6, 7, -8, 5));
  EXPECT_THAT(vertices<LineStripVertexIterator>(CompactMesh()), ElementsAre());
}

}  // namespace
}  // namespace krGeom
