/*
 * Compares points evaluated before and after a transform with the same points multiplied by the
 * matrix, for splines, a surface and a shell, and takes that matrix apart again.
 */
#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/nurbs/transform.h"
#include "nq/TestShapes.h"
#include "nq/nq_topo.h"

namespace krModelDefn {
namespace {

using krLinear::Point;
using krLinear::Vector;

// The last call acts first on a point: (0, 0, 1) is scaled to z = 4, keeps it in the turn and
// moves to (1, 2, 7). Moving first would give z = 16.
krLinear::AffineMatrix scaledTurnedMoved() {
  return krLinear::AffineMatrix().translate(1, 2, 3).rotateZ(M_PI / 6).scale(2, 3, 4);
}

TEST(transform, MovesEveryPointOfRationalGeometry) {
  const krLinear::AffineMatrix matrix = scaledTurnedMoved();
  const shapes::Layout rational{3, 2, 1, 1, 0};
  Point before, after;

  for (const int dimension : {2, 3}) {
    krNQ::nqCompactSpline spline(shapes::spline(rational, dimension));
    krNQ::evaluate(spline, 1.3, before);
    krModelDefn::transform(spline, matrix);
    krNQ::evaluate(spline, 1.3, after);
    Point expected = before * matrix;
    // The matrix lifts z = 0 to 3, but a spline of two dimensions has nowhere to keep that.
    if (dimension == 2) expected.z = 0;
    EXPECT_TRUE(equivalent(after, expected, 1e-9));
  }

  krNQ::nqCompactSurface surface(shapes::surface(rational, rational));
  const krNQ::NQSharedHandle<nq_shell> shell(nq_sh_face(nq_face_srf(surface.toNQ())));
  krNQ::evaluate(surface, 1.3, 1.4, before);
  krModelDefn::transform(surface, matrix);
  krNQ::evaluate(surface, 1.3, 1.4, after);
  EXPECT_TRUE(equivalent(after, before * matrix, 1e-9));
  // The shell was made from the surface before that was transformed, so it needs the matrix once
  // itself. Shared control points would be mapped twice here.
  transform(shell.get(), matrix);
  krNQ::evaluate(shell->face->srf, 1.3, 1.4, after);
  EXPECT_TRUE(equivalent(after, before * matrix, 1e-9));
}

TEST(transform, DecomposesIntoTranslationRotationAndScale) {
  transformation_matrix matrix;
  matrix.setTransform(scaledTurnedMoved());
  Vector translation, rotation, scale;
  decompose_transformation_matrix(matrix, translation, rotation, scale);
  EXPECT_TRUE(equivalent(translation, Vector(1, 2, 3), 1e-9));
  EXPECT_TRUE(equivalent(rotation, Vector(0, 0, 30), 1e-9));
  EXPECT_TRUE(equivalent(scale, Vector(2, 3, 4), 1e-9));
}

}  // namespace
}  // namespace krModelDefn
