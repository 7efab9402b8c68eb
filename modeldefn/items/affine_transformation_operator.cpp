/*
 * Keeps an arbitrary matrix as given and fills in the transformation record from it on demand.
 * replaceMatrix() only marks the record stale and tells listeners; updateMatrix() does the work
 * when the record is next needed.
 */
#include "modeldefn/items/affine_transformation_operator.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;

void affine_transformation_operator_3d::replaceMatrix(const AffineMatrix& matrix) {
  m_given = matrix;
  // Must precede the message, or a listener that asks for the matrix would get the old one.
  m_upToDate = false;
  transform_modification moved(this, false);
  sendMessage(moved);
}

void affine_transformation_operator_3d::updateMatrix() const {
  if (m_upToDate) return;
  m_matrix.reset();
  m_matrix.setDim(3);
  m_matrix.setIsGeneralTransform();
  m_matrix.setTransform(m_given);

  Point origin;
  Vector x, y, z;
  m_given.getFrame(origin, x, y, z);
  const double scale = x.length();
  // Relative to the length of X: at 1000 the others may differ by less than 0.001. At zero the
  // strict comparisons below fail, and the scale counts as non-uniform.
  const double tolerance = 1e-6 * scale;  // matrices often come in single precision
  if (std::abs(y.length() - scale) < tolerance && std::abs(z.length() - scale) < tolerance)
    m_matrix.setScale(scale);
  else
    m_matrix.setNonUniformScale();
  m_upToDate = true;
}

bool affine_transformation_operator_3d::dump(dump_file& file, int level, const char* name) const {
  if (!affine_transformation_operator::dump(file, level, name)) return false;
  // The matrix holds the axes in rows 0 to 2 and the origin in row 3.
  for (const auto& [title, row] : {std::pair{"Origin", 3}, {"X", 0}, {"Y", 1}, {"Z", 2}})
    file.printf("%s  %s: %f %f %f\n", file.spaces(level + 1), title, m_given(row, 0),
                m_given(row, 1), m_given(row, 2));
  return true;
}

}  // namespace krModelDefn
