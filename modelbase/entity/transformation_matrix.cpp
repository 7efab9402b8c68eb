/*
 * Combines affine transforms and carries along what is known of them: a product merges the flags,
 * scale and handedness of its factors instead of measuring the new matrix. Inverse, normal matrix
 * and determinant are worked out on first request and dropped by setTransform, postMult and reset.
 * They are not stored in the file, where writer and reader must keep to the same order of fields.
 */
#include "modelbase/entity/transformation_matrix.h"

#include <array>

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;

constexpr double kTolerance = 1e-10;  // well above the rounding of a chain of rotations
// Four rows of three, with the translation in row 3.
constexpr int kNumEntries = 12;

std::array<double, 3> axisLengths(const AffineMatrix& matrix) {
  krLinear::Point origin;
  krLinear::Vector x, y, z;
  matrix.getFrame(origin, x, y, z);
  return {x.length(), y.length(), z.length()};
}

const std::shared_ptr<const AffineMatrix>& identity() {
  static const auto sIdentity = std::make_shared<const AffineMatrix>(AffineMatrix::Identity);
  return sIdentity;
}

void dumpMatrix(dump_file& file, int level, const char* name, const AffineMatrix* matrix) {
  if (!matrix) return file.printf("%s  %s is invalid\n", file.spaces(level), name);
  const AffineMatrix& m = *matrix;
  file.printf("%s  %s =\n", file.spaces(level), name);
  for (int row = 0; row < 4; ++row)
    file.printf("%s  %10.3f %10.3f %10.3f\n", file.spaces(level + 1), m(row, 0), m(row, 1),
                m(row, 2));
}

}  // namespace

void transformation_matrix::reset() {
  const int dimension = m_dimension;
  *this = {};
  m_dimension = dimension;
}

// Kind, scale and handedness stay as told; only the identity flag is found anew from the matrix,
// within 1e-10.
void transformation_matrix::setTransform(const AffineMatrix& matrix) {
  m_matrix = matrix;
  m_isSet = true;
  m_isIdentity = equivalent(m_matrix, AffineMatrix::Identity, kTolerance);
  forgetDerived();
}

// Axes of length 2, 2 and 8 give 12 / 3 = 4. While the scale counts as uniform, the told value is
// returned and the matrix is not looked at.
double transformation_matrix::getAverageScale() const {
  if (m_isUniformScale) return m_scale;
  const auto [x, y, z] = axisLengths(m_matrix);
  return (x + y + z) / 3;
}

// A determinant of -32 is a mirror while m_orientation is true, and none when it is false.
// Placements and identities count as 1 without calculation.
bool transformation_matrix::hasMirror() const {
  if (!m_hasDeterminant) m_determinant = m_isIdentity || isPlacement() ? 1.0 : m_matrix.det3x3();
  m_hasDeterminant = true;
  return (m_determinant < 0) == m_orientation;
}

const AffineMatrix& transformation_matrix::getInverse() const {
  if (!m_inverse)
    m_inverse = m_isIdentity ? identity() : std::make_shared<AffineMatrix>(m_matrix.inverse());
  return *m_inverse;
}

const AffineMatrix& transformation_matrix::getNormalMatrix() const {
  bool invertible;
  if (!m_normalMatrix) {
    m_normalMatrix = m_isIdentity
                         ? identity()
                         : std::make_shared<AffineMatrix>(m_matrix.normalMatrix(invertible));
  }
  return *m_normalMatrix;
}

void transformation_matrix::postMult(const transformation_matrix& after) {
  m_matrix *= after.m_matrix;
  m_scale *= after.m_scale;
  m_isSet |= after.m_isSet;
  // The product is not tested again: a shift followed by its opposite gives the identity matrix,
  // yet the flag stays false.
  m_isIdentity &= after.m_isIdentity;
  m_isUniformScale &= after.m_isUniformScale;
  // Two turned factors cancel, as false == false gives true; a single one leaves false.
  m_orientation = m_orientation == after.m_orientation;
  // The kind only widens. Placement times cartesian becomes cartesian, and general stays general;
  // an untold kind gives way to general alone.
  if (after.isGeneralTransform() || (after.isCartesianTransformation() && isPlacement()))
    m_kind = after.m_kind;
  forgetDerived();
}

// Even a plain scaling by 3 is marked non-uniform. After a rigid transform, getAverageScale then
// measures (3 + 3 + 3) / 3 = 3 from the product.
void transformation_matrix::postMult(const AffineMatrix& after) {
  transformation_matrix general;
  general.setDim(m_dimension);
  general.setIsGeneralTransform();
  general.setTransform(after);
  // Nobody has told its scale, so the average must be measured unless the axes keep their length.
  for (const double length : axisLengths(after))
    if (std::abs(length - 1) > kTolerance) general.setNonUniformScale();
  postMult(general);
}

void transformation_matrix::dump(dump_file& file, int level) const {
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  transformation_matrix (0x%p)\n", file.spaces(level), this);
  file.printf("%s  dimension = %d\n", indent, m_dimension);
  file.printf("%s  identity matrix = %s  has mirror = %s\n", indent, file.dump_bool(m_isIdentity),
              file.dump_bool(hasMirror()));
  file.printf("%s  type = %s\n", indent,
              isPlacement()                 ? "placement"
              : isCartesianTransformation() ? "cartesian transformation"
                                            : "general transformation");
  file.printf("%s  scale = %f\n", indent, m_scale);
  dumpMatrix(file, level + 1, "matrix", m_isSet ? &m_matrix : nullptr);
  // Shown only if something has asked for it before; dump does not work it out.
  dumpMatrix(file, level + 1, "inverse", m_inverse.get());
  dumpMatrix(file, level + 1, "normal matrix", m_normalMatrix.get());
}

void transformation_matrix::writeDataToTPF(tpf_write_interface& out) const {
  ioWriteContext& context = out.context();
  const sub_packet group(out);
  context.writeBool(m_isSet);
  if (m_isSet) {
    const sub_packet entries(out);
    context.writeDoubles(m_matrix.data(), kNumEntries);
  }
  context.writeDouble(m_scale);
  context.writeInt(m_dimension);
  for (const bool flag : {m_isIdentity, m_isUniformScale, isPlacement(),
                          isCartesianTransformation(), isGeneralTransform(), m_orientation})
    context.writeBool(flag);
}

bool transformation_matrix::readDataFromTPF(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  const sub_packet group(in);
  // Must come first: an unset transform has no matrix in the file and an untold kind is three
  // times false, so neither would overwrite what was here.
  reset();
  m_isSet = context.readBool();
  if (m_isSet) {
    const sub_packet entries(in);
    context.readDoubles(m_matrix.data(), kNumEntries);
  }
  m_scale = context.readDouble();
  m_dimension = context.readInt();
  m_isIdentity = context.readBool();
  m_isUniformScale = context.readBool();
  for (const kind told : {kind::placement, kind::cartesian, kind::general})
    if (context.readBool()) m_kind = told;
  m_orientation = context.readBool();
  return true;
}

}  // namespace krModelDefn
