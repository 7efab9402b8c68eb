/*
 * Follows one box through additions and removals and checks when it still knows itself to be the
 * smallest. Removing something inside leaves it known; removing what reached a side does not,
 * until that side is reached again.
 */
#include <gtest/gtest.h>

#include "geometry/space/SceneBoundingBox.h"

namespace krGeom {
namespace {

using krLinear::Point;

TEST(SceneBoundingBox, KnowsWhenItIsExact) {
  const BoundingBox a(Point(0, 0, 0), Point(2, 2, 2)), b(Point(1, 1, 1), Point(3, 2, 2));
  const BoundingBox inner(Point(.5, .5, .5), Point(1, 1, 1));
  SceneBoundingBox scene;
  EXPECT_TRUE(scene.known());
  for (const BoundingBox* box : {&a, &b, &inner}) scene.addItemBox(*box);
  scene.removeItemBox(inner);
  EXPECT_TRUE(scene.known());
  // This also drops the upper sides in y and z, although a still reaches 2 there.
  scene.removeItemBox(b);
  EXPECT_FALSE(scene.known());
  EXPECT_EQ(scene.getSceneBox().max[0], 3);
  scene.addItemBox(b);
  EXPECT_TRUE(scene.known());

  scene.reset();
  scene.addItemBox(a);
  scene.removeItemBox(a);
  EXPECT_FALSE(scene.known());
  scene.addItemBox(a);
  EXPECT_TRUE(scene.known());

  // The scene box now reaches 9. With both removed, adding a restores the check box only to 2, so
  // the two differ until a reset.
  const BoundingBox far(Point(5, 5, 5), Point(9, 9, 9));
  scene.addItemBox(far);
  scene.removeItemBox(a);
  scene.removeItemBox(far);
  scene.addItemBox(a);
  EXPECT_FALSE(scene.known());
}

}  // namespace
}  // namespace krGeom
