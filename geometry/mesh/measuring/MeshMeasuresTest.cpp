/*
 * Checks areas, boxes and longest edges against values worked out by hand. One helper makes the
 * right triangles, with legs along x and y, so the expected numbers follow from the two lengths it
 * is given. The first two tests change matrix, vertices or selection as they go and later checks
 * build on that, so the order of their steps matters.
 */
#include <gtest/gtest.h>

#include <cfloat>

#include "geometry/mesh/measuring/MeshMeasures.h"

namespace krGeom {
namespace {

CompactMesh makeTriangle(float x, float y) {
  const MeshVertex vertices[] = {{0, 0, 0}, {x, 0, 0}, {0, y, 0}};
  // The UV triangle has legs of 2 and 3 and so an area of 3, whatever x and y are.
  const MeshUV uvs[] = {{0, 0}, {0, 2}, {3, 0}};
  CompactMesh mesh(3, vertices, nullptr, uvs, nullptr);
  const MeshTriangle triangle{{0, 1, 2}};
  mesh.copyTriangles(1, &triangle);
  return mesh;
}

TEST(MeshMeasures, Area) {
  CompactMesh mesh = makeTriangle(1, 1), other = makeTriangle(2, 1), empty;
  MeshPlacement placement{krLinear::AffineMatrixFlt(2), &mesh};
  // Scaling by 2 multiplies the area of 0.5 by 4; the UV area stays as it is.
  EXPECT_EQ(meshArea(placement, MeshChannel::kVertices), 2);
  EXPECT_EQ(meshArea(placement, MeshChannel::kUVs), 3);
  EXPECT_EQ(meshArea(placement, MeshChannel::kSTs), 0);
  EXPECT_EQ(meshArea(empty, MeshChannel::kVertices), 0);

  kr::vector<float> fractions;
  EXPECT_EQ(meshArea({placement, {{}, nullptr}, {{}, &other}}, MeshChannel::kVertices, fractions),
            3);
  ASSERT_EQ(fractions.size(), 3);
  EXPECT_FLOAT_EQ(fractions[0], 2 / 3.f);
  EXPECT_EQ(fractions[1], 0);

  placement.matrix = krLinear::AffineMatrixFlt(1e-4f);
  EXPECT_EQ(meshArea({placement}, MeshChannel::kVertices, fractions), 0);
  EXPECT_FLOAT_EQ(fractions[0], 0.5e-8f);
}

TEST(MeshMeasures, Boxes) {
  CompactMesh mesh = makeTriangle(3, 4), empty;
  BoundingBox box;
  box.zero();
  mesh.getVertices()[0] = {1, 1, 1};  // so that an old box would show
  meshBoundingBox(mesh, box);
  EXPECT_EQ(box.getPoint(7), krLinear::PointFlt(3, 4, 1));

  BitVector selection(3);
  meshBoundingBox(mesh, &selection, box);
  EXPECT_EQ(box.min[0], FLT_MAX);
  EXPECT_EQ(box.max[2], -FLT_MAX);
  selection.setBit(1);
  meshBoundingBox(mesh, &selection, box);
  EXPECT_EQ(box.getPoint(0), krLinear::PointFlt(3, 0, 0));
  mesh.getVertices()[1].y = NAN;  // its other coordinates count
  for (const BitVector* all : {(const BitVector*)nullptr, (const BitVector*)&selection}) {
    // Vertex 1 alone has x = 3, so the maximum shows that the NaN in its y did not cost it its x.
    selection.setBit(0);
    meshBoundingBox(mesh, all, box);
    EXPECT_EQ(box.max[0], 3);
  }
  mesh.getVertices()[1].y = 0;

  krLinear::AffineMatrixFlt up;
  up.translate(0, 0, 10);
  // The raised copy has its z from 10 to 11. The placements with an empty mesh or none must not
  // move the box.
  arrangementBoundingBox({{{}, &mesh}, {up, &mesh}, {up, &empty}, {up, nullptr}}, box);
  EXPECT_EQ(box.getPoint(0), krLinear::PointFlt(0, 0, 0));
  EXPECT_EQ(box.getPoint(7), krLinear::PointFlt(3, 4, 11));

  TopoMesh half;
  double min[3], max[3];
  meshBoundingBox(half, min, max);
  EXPECT_GT(min[0], max[0]);
  half.allocVertex({1, 2, 3});
  half.allocVertex({0, 5, 3});
  meshBoundingBox(half, min, max);
  EXPECT_EQ(krLinear::Point(min), krLinear::Point(0, 2, 3));
  EXPECT_EQ(krLinear::Point(max), krLinear::Point(1, 5, 3));
}

TEST(MeshMeasures, LongestEdge) {
  const CompactMesh mesh = makeTriangle(3, 4);
  EXPECT_EQ(meshLongestEdge(mesh), 5);
  // Legs of 6 and 8 instead of the mesh's own 3 and 4, so 10 can only come from coords.
  const float coords[] = {0, 0, 6, 0, 0, 8};
  EXPECT_EQ(meshLongestEdge2D(mesh, coords), 10);
  EXPECT_EQ(meshLongestEdge(CompactMesh()), 0);
}

}  // namespace
}  // namespace krGeom
