#pragma once

#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// The placement of a group. The matrix is computed when asked for, so even a const one belongs to
// one thread at a time.
class hierarchical_transform : public geometric_representation_item {
 public:
  const transformation_matrix& evalMatrix() const { return updateMatrix(), m_matrix; }
  void eval(transformation_matrix& matrix) const { matrix = evalMatrix(); }

 protected:
  hierarchical_transform() = default;

  virtual void updateMatrix() const = 0;  // unless it is valid
  void beginMatrix() const;               // valid, and the identity in three dimensions
  void announceChange();

  mutable transformation_matrix m_matrix;
  mutable bool m_matrixValid = false;
};

// Any affine matrix. One within 1e-6 of the identity counts as that.
class hierarchical_transform_matrix : public hierarchical_transform {
 public:
  hierarchical_transform_matrix() = default;
  explicit hierarchical_transform_matrix(const krLinear::AffineMatrix& matrix) {
    setTransformationMatrix(matrix);
  }

  void setTransformationMatrix(const krLinear::AffineMatrix& matrix);
  void reset() { setTransformationMatrix(krLinear::AffineMatrix::Identity); }
  bool isIdentity() const { return m_isIdentity; }

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void updateMatrix() const override;

  bool m_isIdentity = true;
};

// Scales about one pivot, turns about x, y and z (in degrees) about another, and translates:
//
//   p' = R(S(p + scalePivotIn) + scalePivotOut + rotatePivotIn) + rotatePivotOut + translate
//
// Between two evaluations it tells of at most one moved pivot and then of one other change.
class kanvas_transform : public hierarchical_transform {
 public:
  using Vector = krLinear::Vector;

  void reset();
  bool isIdentity() const { return m_values == Values(); }

  void getTransform(Vector& translate, Vector& rotate, Vector& scale, Vector& rotatePivotIn,
                    Vector& rotatePivotOut, Vector& scalePivotIn, Vector& scalePivotOut) const;
  void setTransform(const Vector& translate, const Vector& rotate, const Vector& scale,
                    const Vector& rotatePivotIn, const Vector& rotatePivotOut,
                    const Vector& scalePivotIn, const Vector& scalePivotOut);
  void setTranslate(const Vector& translate);
  void setRotate(const Vector& degrees);
  void setScale(const Vector& scale);  // a factor of 0 becomes 1e-6

  // The getters say where the pivots end up; the setters take them as they are before the turn or
  // the scaling, and move no point.
  Vector getRotatePivot() const { return m_values.rotatePivotOut + m_values.translate; }
  Vector getScalePivot() const;
  void setRotatePivot(const Vector& pivot);
  void setScalePivot(const Vector& pivot);

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  struct Values {
    Vector translate{0, 0, 0}, rotate{0, 0, 0}, scale{1, 1, 1};
    Vector rotatePivotIn{0, 0, 0}, rotatePivotOut{0, 0, 0};
    Vector scalePivotIn{0, 0, 0}, scalePivotOut{0, 0, 0};
    bool operator==(const Values&) const = default;
  };

  void updateMatrix() const override;
  krLinear::AffineMatrix rotation() const;
  void modified(bool pivotOnly);

  Values m_values;
  mutable bool m_pivotModified = false;  // that was told, and nobody has evaluated since
};

class transform_pivot_modification : public transform_modification {
 public:
  explicit transform_pivot_modification(const entity* sender)
      : transform_modification(sender, true) {}
};

}  // namespace krModelDefn
