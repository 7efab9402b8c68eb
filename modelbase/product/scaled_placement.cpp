/*
 * Works out the matrix for an instance from a stored scale and a placement between two items.
 * evaluate refreshes the placement, and getTransform combines it with the scale on demand, so
 * either can change without the other. Until an evaluation succeeds, the placement is the identity
 * that the constructor sets.
 */
#include "modelbase/product/scaled_placement.h"

#include <cmath>

#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/product/item_defined_transformation.h"

namespace krModelDefn {
namespace {

// -1e-7 becomes -1e-6, so a mirroring sign survives. Zero and NaN fail both comparisons and become
// 1e-6.
double awayFromZero(double factor) {
  constexpr double kSmallest = 1e-6;  // keeps the matrix invertible
  if (std::abs(factor) >= kSmallest) return factor;
  return factor < 0 ? -kSmallest : kSmallest;
}

}  // namespace

scaled_placement::scaled_placement() {
  m_placement.setDim(3);
  m_placement.setIsPlacement();
  m_placement.setIdentity();
}

void scaled_placement::setScale(double x, double y, double z) {
  m_x = awayFromZero(x);
  m_y = awayFromZero(y);
  m_z = awayFromZero(z);
}

bool scaled_placement::isUniformScale() const {
  // x and z are not compared directly, so they may differ by almost twice the tolerance.
  return std::abs(m_x - m_y) < krLinear::epsilonTol && std::abs(m_y - m_z) < krLinear::epsilonTol;
}

void scaled_placement::evaluate(const representation_item* item1,
                                const representation_item* item2) {
  transformation_matrix evaluated;
  // Evaluated into a local first, so a failure can't leave m_placement half written.
  if (eval_item_defined_transform(item1, item2, evaluated)) m_placement = evaluated;
}

transformation_matrix scaled_placement::getTransform() const {
  transformation_matrix result = m_placement;
  // Without a scale the result keeps the kind that the evaluation gave it.
  if (!isScaled()) return result;
  krLinear::AffineMatrix matrix = m_placement.getMatrix();
  result.setIsCartesianTransformation();
  result.setTransform(matrix.scale(m_x, m_y, m_z));
  // Factors 2, 2, 2 and items that scale by 3 give a uniform scale of 6; factors 2, 2, 1 make the
  // result non-uniform whatever the items do.
  if (isUniformScale() && m_placement.isUniformScale())
    result.setScale(m_x * m_placement.getUniformScale());  // the items may scale as well
  else
    result.setNonUniformScale();
  return result;
}

void scaled_placement::dump(dump_file& file, int level) const {
  if (!isScaled()) return;
  file.printf("%s  scale = %f %f %f\n", file.spaces(level + 1), m_x, m_y, m_z);
  file.printf("%s  scale uniform = %s\n", file.spaces(level + 1), file.dump_bool(isUniformScale()));
}

}  // namespace krModelDefn
