/*
 * Applies affine maps to splines, surfaces and kernel shells in place, and takes a matrix apart
 * into translation, rotation and scale. The compact types are told of the change after their
 * points have moved; a shell goes straight to the kernel.
 */
#include "modelbase/nurbs/transform.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/transformation_matrix.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

void transform(krNQ::nqCompactSpline& spline, const krLinear::AffineMatrix& matrix) {
  krNQ::transform(spline, matrix);
  spline.modified();
}

void transform(krNQ::nqCompactSurface& surface, const krLinear::AffineMatrix& matrix) {
  krNQ::transform(surface, matrix);
  surface.modified();
}

void transform(nq_shell* shell, const krLinear::AffineMatrix& matrix) {
  double transposed[16] = {};  // the kernel's points are column vectors
  // Translation stands in row 3 of `matrix` and in column 3 for the kernel: a move by (1, 2, 3)
  // fills elements 3, 7 and 11.
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 4; ++column) transposed[4 * row + column] = matrix(column, row);
  transposed[15] = 1;
  nq_transform_4x4(shell, transposed);
}

void decompose_transformation_matrix(const transformation_matrix& matrix,
                                     krLinear::Vector& translation,
                                     krLinear::Vector& rotationDegrees, krLinear::Vector& scale) {
  if (matrix.isIdentity()) {
    translation = rotationDegrees = {0, 0, 0};
    scale = {1, 1, 1};
    return;
  }
  krLinear::Point origin;
  krLinear::Vector shear;
  // The shear goes into a local that is dropped, so the three results cannot rebuild a sheared
  // matrix.
  krLinear::kanvasDecompose(matrix.getMatrix(), origin, scale, rotationDegrees, shear);
  translation = origin.asVector();
}

}  // namespace krModelDefn
