#pragma once

#include "krLinear/Matrix.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"

// Affine maps of NURBS geometry, in place. Weights stay as they are.
namespace krModelDefn {

class transformation_matrix;

// A spline of two dimensions lies in the plane z = 0 and stays there.
void transform(krNQ::nqCompactSpline& spline, const krLinear::AffineMatrix& matrix);
void transform(krNQ::nqCompactSurface& surface, const krLinear::AffineMatrix& matrix);
void transform(nq_shell* shell, const krLinear::AffineMatrix& matrix);  // null is allowed

// Scale acts first, then the rotations about x, y and z. A shear is dropped.
void decompose_transformation_matrix(const transformation_matrix& matrix,
                                     krLinear::Vector& translation,
                                     krLinear::Vector& rotationDegrees, krLinear::Vector& scale);

}  // namespace krModelDefn
