/*
 * Defines a transformation by a matrix instead of by an origin and directions. The given matrix is
 * the source, from which the record in the base class is derived when needed.
 */
#pragma once

#include "modelbase/product/transformation_operator.h"

namespace krModelDefn {

class affine_transformation_operator : public transformation_operator {};

// Any affine matrix, with shear and unequal scales.
class affine_transformation_operator_3d : public affine_transformation_operator {
 public:
  explicit affine_transformation_operator_3d(const krLinear::AffineMatrix& matrix)
      : m_given(matrix) {}

  void replaceMatrix(const krLinear::AffineMatrix& matrix);

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void updateMatrix() const override;

  // Kept exactly as given; changed only by replaceMatrix(), which also marks the derived record
  // stale.
  krLinear::AffineMatrix m_given;
};

}  // namespace krModelDefn
