/*
 * Computes group placements on demand and tells listeners when they change. A change marks the
 * matrix invalid, and the next evalMatrix has updateMatrix rebuild m_matrix along with its flags
 * for kind and scale. The matrix class keeps its input in m_matrix itself; the kanvas class keeps
 * separate values and holds back repeated messages until somebody evaluates. Points stand to the
 * left of a matrix, so the left factor of a product acts first.
 */
#include "modeldefn/hierarchy/hierarchical_transform.h"

#include <cmath>

#include "krLinear/operations.h"
#include "krLinear/solve.h"
#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

using krLinear::AffineMatrix;
using krLinear::epsilonTol;
using krLinear::Vector;

namespace {

constexpr double kMatrixTolerance = 1e-6;  // matrices often come in single precision

Vector withoutZeros(Vector scale) {
  constexpr double kSmallest = 1e-6;  // keeps the matrix invertible
  for (double* factor : {&scale.x, &scale.y, &scale.z})
    if (std::abs(*factor) < epsilonTol) *factor = kSmallest;
  return scale;
}

}  // namespace

void hierarchical_transform::beginMatrix() const {
  m_matrixValid = true;
  m_matrix.reset();
  m_matrix.setDim(3);
  m_matrix.setIsPlacement();
  m_matrix.setIdentity();
}

// The flag is cleared before sending, so a listener that evaluates at once gets the new matrix.
void hierarchical_transform::announceChange() {
  m_matrixValid = false;
  transform_modification change(this, false);
  sendMessage(change);
}

void hierarchical_transform_matrix::setTransformationMatrix(const AffineMatrix& matrix) {
  const bool isIdentity = equivalent(matrix, AffineMatrix::Identity, kMatrixTolerance);
  // Going from one near-identity to another keeps quiet; every other call announces, even with the
  // same matrix again.
  if (isIdentity && m_isIdentity) return;
  m_matrix.setTransform(matrix);
  m_isIdentity = isIdentity;
  announceChange();
}

void hierarchical_transform_matrix::updateMatrix() const {
  if (m_matrixValid) return;
  // Must be copied first: m_matrix is both the input and the result, and beginMatrix resets it.
  const AffineMatrix given = m_matrix.getMatrix();
  beginMatrix();
  if (m_isIdentity) return;
  m_matrix.setIsGeneralTransform();
  m_matrix.setTransform(given);

  krLinear::Point origin;
  Vector x, y, z;
  given.getFrame(origin, x, y, z);
  // Axis lengths are compared relative to their size: at a scale of 1000 they may differ by almost
  // 0.001.
  const double scale = x.length(), tolerance = kMatrixTolerance * scale;
  if (std::abs(y.length() - scale) < tolerance && std::abs(z.length() - scale) < tolerance)
    m_matrix.setScale(scale);
  else
    m_matrix.setNonUniformScale();
}

bool hierarchical_transform_matrix::dump(dump_file& file, int level, const char* name) const {
  if (!hierarchical_transform::dump(file, level, name)) return false;
  file.printf("%s  isIdentity = %s\n", file.spaces(level + 1), file.dump_bool(m_isIdentity));
  if (m_isIdentity) return true;
  file.printf("%s  matrix =\n", file.spaces(level + 1));
  for (int row = 0; row < 4; ++row)
    file.printf("%s  %10.3f %10.3f %10.3f\n", file.spaces(level + 2), m_matrix.getMatrix()(row, 0),
                m_matrix.getMatrix()(row, 1), m_matrix.getMatrix()(row, 2));
  return true;
}

void kanvas_transform::reset() {
  m_values = {};
  m_pivotModified = false;
  announceChange();
}

void kanvas_transform::getTransform(Vector& translate, Vector& rotate, Vector& scale,
                                    Vector& rotatePivotIn, Vector& rotatePivotOut,
                                    Vector& scalePivotIn, Vector& scalePivotOut) const {
  translate = m_values.translate;
  rotate = m_values.rotate;
  scale = m_values.scale;
  rotatePivotIn = m_values.rotatePivotIn;
  rotatePivotOut = m_values.rotatePivotOut;
  scalePivotIn = m_values.scalePivotIn;
  scalePivotOut = m_values.scalePivotOut;
}

void kanvas_transform::setTransform(const Vector& translate, const Vector& rotate,
                                    const Vector& scale, const Vector& rotatePivotIn,
                                    const Vector& rotatePivotOut, const Vector& scalePivotIn,
                                    const Vector& scalePivotOut) {
  // All seven are vectors, so the compiler would not notice a different order here or in Values.
  m_values = {translate,      rotate,       withoutZeros(scale), rotatePivotIn,
              rotatePivotOut, scalePivotIn, scalePivotOut};
  modified(false);
}

void kanvas_transform::setTranslate(const Vector& translate) {
  m_values.translate = translate;
  modified(false);
}

void kanvas_transform::setRotate(const Vector& degrees) {
  m_values.rotate = degrees;
  modified(false);
}

void kanvas_transform::setScale(const Vector& scale) {
  m_values.scale = withoutZeros(scale);
  modified(false);
}

AffineMatrix kanvas_transform::rotation() const {
  using krLinear::toRadians;
  const auto [x, y, z] = m_values.rotate;
  // The turn about x acts first and the one about z last.
  return AffineMatrix().rotateZ(toRadians(z)).rotateY(toRadians(y)).rotateX(toRadians(x));
}

Vector kanvas_transform::getScalePivot() const {
  // The scaling drops out: the pivot lies at -scalePivotIn, so the first step takes it to the
  // origin, which scaling leaves alone.
  return (m_values.scalePivotOut + m_values.rotatePivotIn) * rotation() + getRotatePivot();
}

void kanvas_transform::setRotatePivot(const Vector& pivot) {
  // The outer offset takes up what the inner one loses, so R(q + in) + out stays the same for each
  // q. It must be updated first, as it needs the old rotatePivotIn.
  m_values.rotatePivotOut += (pivot + m_values.rotatePivotIn) * rotation();
  m_values.rotatePivotIn = -pivot;
  modified(true);
}

void kanvas_transform::setScalePivot(const Vector& pivot) {
  const auto [x, y, z] = m_values.scale;
  // With scale (2, 3, 1), in (-1, 0, 0) and out (1, 0, 0), a pivot of (-1, 2, 4) gives out (-3, 6,
  // 4) and in (1, -2, -4). The point (2, 1, 0) comes to (3, 3, 0) before and after.
  m_values.scalePivotOut += (pivot + m_values.scalePivotIn) * AffineMatrix().scale(x, y, z);
  m_values.scalePivotIn = -pivot;
  modified(true);
}

void kanvas_transform::modified(bool pivotOnly) {
  if (!pivotOnly) {
    // The exchange stands first so that the flag is cleared in either case. A told pivot has
    // already made the matrix invalid, so without the flag the next change of another kind would
    // go untold.
    if (std::exchange(m_pivotModified, false) || m_matrixValid) announceChange();
  } else if (m_matrixValid) {
    m_matrixValid = false;
    m_pivotModified = true;
    transform_pivot_modification change(this);
    sendMessage(change);
  }
}

void kanvas_transform::updateMatrix() const {
  if (m_matrixValid) return;
  m_pivotModified = false;
  beginMatrix();
  if (isIdentity()) return;

  const auto [x, y, z] = m_values.scale;
  // A uniform scale of 1 falls through both branches and keeps the placement kind set by
  // beginMatrix.
  if (std::abs(x - y) >= epsilonTol || std::abs(y - z) >= epsilonTol) {
    m_matrix.setIsGeneralTransform();
    m_matrix.setNonUniformScale();
  } else if (std::abs(x - 1) >= epsilonTol) {
    m_matrix.setIsCartesianTransformation();
    m_matrix.setScale(x);
  }
  // Each step acts before those that the matrix holds already.
  AffineMatrix matrix = rotation() * AffineMatrix().translate(getRotatePivot());
  matrix.translate(m_values.rotatePivotIn + m_values.scalePivotOut);
  matrix.scale(x, y, z);
  m_matrix.setTransform(matrix.translate(m_values.scalePivotIn));
}

bool kanvas_transform::dump(dump_file& file, int level, const char* name) const {
  if (!hierarchical_transform::dump(file, level, name)) return false;
  file.printf("%s  isIdentity = %s\n", file.spaces(level + 1), file.dump_bool(isIdentity()));
  for (const auto& [title, v] : {std::pair{"translate", m_values.translate},
                                 {"rotate", m_values.rotate},
                                 {"scale", m_values.scale},
                                 {"rotate_pivot_in", m_values.rotatePivotIn},
                                 {"rotate_pivot_out", m_values.rotatePivotOut},
                                 {"scale_pivot_in", m_values.scalePivotIn},
                                 {"scale_pivot_out", m_values.scalePivotOut}})
    file.printf("%s  %s %f %f %f\n", file.spaces(level + 1), title, v.x, v.y, v.z);
  return true;
}

}  // namespace krModelDefn
