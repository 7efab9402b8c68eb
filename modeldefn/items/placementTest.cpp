/*
 * Checks frames, operators and derived points for the numbers they compute and the changes they
 * report. Frames are built with missing, unnormalised or parallel directions and compared with
 * axes written out by hand. ChangeLog records what a frame tells its observers, and the last test
 * alters parts deep in a chain of entities and reads the point at its end.
 */
#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "modelbase/entity/TestEntities.h"
#include "modelbase/model/TestOutput.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/items/affine_transformation_operator.h"
#include "modeldefn/items/cartesian_transformation_operator.h"
#include "modeldefn/items/derived_points.h"

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;
using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

kr::Reference<direction> along(double x, double y, double z) { return new direction(x, y, z); }

TEST(placement, MissingAxesAreCompleted) {
  // The 2-D cases share this location, and their expected origin is (1, 2, 3) as well.
  const kr::Reference at = new cartesian_point(1, 2, 3);
  const Vector x = Vector::xAxis, y = Vector::yAxis, z = Vector::zAxis;
  // Holds copies of the matrices, since the items that compute them are temporaries. The vectors
  // are the expected images of the axes; {} is a zero vector, for the operator whose first
  // direction runs along Z.
  const struct {
    transformation_matrix matrix;
    Vector x, y, z;
  } cases[] = {
      {axis2_placement_3d(at, along(0, 0, 2), along(3, 0, 1)).evalMatrix(), x, y, z},
      {axis2_placement_3d(at, along(1, 0, 0)).evalMatrix(), y, z, x},
      {axis2_placement_2d(at, new direction(0, 2)).evalMatrix(), y, -x, z},
      {axis2_placement_2d(at, new direction(-1, 0)).evalMatrix(), -x, -y, z},
      {axis1_placement(at, along(0, 0, -1)).evalMatrix(), -x, y, -z},
      {cartesian_transformation_operator_3d(at, along(0, -1, 0)).evalMatrix(), -y, x, z},
      {cartesian_transformation_operator_3d(at, nullptr, nullptr, along(1, 0, 0)).evalMatrix(), y,
       z, x},
      {cartesian_transformation_operator_3d(at, along(0, 0, 5)).evalMatrix(), {}, y, z},
      {cartesian_transformation_operator_2d(at, new direction(1, 0), new direction(0, -3))
           .evalMatrix(),
       x, -y, z},
      {cartesian_transformation_operator_2d(at, nullptr, new direction(0, 2)).evalMatrix(), x, y,
       z},
  };
  for (const auto& c : cases) {
    AffineMatrix expected;
    expected.setFrame({1, 2, 3}, c.x, c.y, c.z);
    EXPECT_TRUE(equivalent(c.matrix.getMatrix(), expected, 1e-14)) << "case " << &c - cases;
  }
}

TEST(placement, AParallelReferenceIsIgnoredWithAWarning) {
  const TestOutput output(1);
  axis2_placement_3d frame(new cartesian_point(0, 0, 0), along(0, 0, 1), along(0, 0, -4));
  // Set before the first evaluation, which is when the warning is written.
  frame.setStepID(17);
  EXPECT_EQ(frame.evalXAxis(), Normal::xAxis);
  EXPECT_TRUE(output.has("Axis STEP id is: #17\n"));
}

TEST(placement, TellsOneChangeAfterEachEvaluation) {
  const auto axis = along(0, 0, 1);
  axis1_placement frame(new cartesian_point(0, 0, 0), axis);
  ChangeLog changes(frame);
  // Arms the report: without an evaluation the first set() would pass in silence.
  frame.evalAxis();
  axis->set(1, 0, 0);
  axis->set(0, 2, 0);
  // One entry for two edits, as nothing evaluated the frame between them. The axis read next still
  // comes from the second edit.
  EXPECT_EQ(changes.take(), "v20");
  EXPECT_EQ(frame.evalAxis(), Normal::yAxis);
  frame.replaceAxis(nullptr);
  EXPECT_EQ(frame.evalAxis(), Normal::zAxis);
  // The old axis is detached by now. Were it still attached, this edit would add an entry, because
  // the frame has just been evaluated.
  axis->set(1, 0, 0);
  EXPECT_EQ(changes.take(), "v8");
}

TEST(placement, UniformScaleIsJudgedByItsOwnSize) {
  AffineMatrix matrix = AffineMatrix().rotate(0.7, Normal(1, 2, 3)).scale(1000);
  affine_transformation_operator_3d general(matrix);
  EXPECT_TRUE(general.evalMatrix().isUniformScale());
  EXPECT_NEAR(general.evalMatrix().getUniformScale(), 1000, 1e-9);
  // The factors become 1e-7, 1e-7 and 2e-7. Their difference is tiny, yet one is twice the others,
  // so the comparison has to be relative.
  general.replaceMatrix(matrix.scale(1e-10, 1e-10, 2e-10));
  EXPECT_FALSE(general.evalMatrix().isUniformScale());
}

TEST(placement, DerivedPointsFollowTheirParts) {
  const kr::Reference step = new vector(Vector(0, 0, 2));
  const kr::Reference onLine =
      new point_on_curve(new line(new point_on_surface(new TestCylinder(3), 0, 1), step), 2);
  const kr::Reference doubling =
      new cartesian_transformation_operator_3d(new cartesian_point(1, 0, 0));
  doubling->setScale(2);
  const point_replica image(onLine, doubling);
  // The cylinder gives (3, 0, 1), two steps of (0, 0, 2) lead to (3, 0, 5), and doubling plus the
  // origin gives (7, 0, 10).
  EXPECT_EQ(image.evalPoint(), Point(7, 0, 10));
  step->getMagnitude()->set(3);
  // With magnitude 3, z is (1 + 2 * 3) * 2 = 14.
  EXPECT_EQ(image.evalPoint(), Point(7, 0, 14));
  doubling->getOrigin()->set(0, 0, 0);
  // Listing must not evaluate: the moved origin puts the point at x = 6, but that may show only
  // after evalPoint().
  EXPECT_EQ(listingOf(image).find("evaluated point: 6"), std::string::npos);
  EXPECT_EQ(image.evalPoint(), Point(6, 0, 14));
  EXPECT_NE(listingOf(image).find("evaluated point: 6.000000 0.000000 14.000000"),
            std::string::npos);
}

}  // namespace
}  // namespace krModelDefn
