#include <gtest/gtest.h>

#include "scene/outlines/SectionLines.h"

namespace krScene {
namespace {

TEST(SectionLines, ACornerBesideThePlaneByARoundingDrawsNothing) {
  const krLinear::Plane ground(krLinear::Point::origin, krLinear::Normal::zAxis);
  for (const double height : {1e-9, 0.5}) {
    const int corners[] = {0, 1, 2};
    krGeom::CompactMesh mesh, lines;
    mesh.resizeVertexArray(3);
    mesh.getVertices()[0].set(1.0, 1.0, height);
    mesh.getVertices()[1].set(0.0, 0.0, -1.0);
    mesh.getVertices()[2].set(1.0, 0.0, -1.0);
    mesh.copyTriangles(1, corners);
    EXPECT_EQ(calculateOutlineForCompactMesh({&ground, 1}, mesh, {}, lines), height == 0.5);
    EXPECT_EQ(lines.getNumLineStrips(), height == 0.5);
  }
}

}  // namespace
}  // namespace krScene
