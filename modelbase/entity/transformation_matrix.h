#pragma once

#include <memory>

#include "krLinear/Matrix.h"

namespace krModelDefn {

class dump_file;
class tpf_read_interface;
class tpf_write_interface;

// An affine transform with what its maker knows about it: kind, scale and handedness are told,
// not derived from the matrix. Until one is set, the matrix is the identity.
//
// Inverse, normal matrix and determinant are kept from their first use, so even a const object
// belongs to one thread at a time.
class transformation_matrix {
 public:
  void reset();  // all but the dimension

  void setDim(int dimension) { m_dimension = dimension; }
  int dim() const { return m_dimension; }  // 2 or 3; -1 at first

  void setIsPlacement() { m_kind = kind::placement; }                // rigid
  void setIsCartesianTransformation() { m_kind = kind::cartesian; }  // also scales
  void setIsGeneralTransform() { m_kind = kind::general; }
  bool isPlacement() const { return m_kind == kind::placement; }
  bool isCartesianTransformation() const { return m_kind == kind::cartesian; }
  bool isGeneralTransform() const { return m_kind == kind::general; }

  void setTransform(const krLinear::AffineMatrix& matrix);
  void setIdentity() { setTransform(krLinear::AffineMatrix::Identity); }
  bool isIdentity() const { return m_isIdentity; }

  void setScale(double scale) { m_scale = scale, m_isUniformScale = true; }
  void setNonUniformScale() { m_isUniformScale = false; }
  bool isUniformScale() const { return m_isUniformScale; }
  bool isNonUniformScale() const { return !m_isUniformScale; }
  double getUniformScale() const { return m_scale; }
  double getAverageScale() const;  // the uniform scale, or else the mean length of the axes

  // False turns the handedness against what the determinant says.
  void setOrientation(bool orientation) { m_orientation = orientation; }
  bool hasMirror() const;

  const krLinear::AffineMatrix& getMatrix() const { return m_matrix; }
  const krLinear::AffineMatrix& getInverse() const;
  const krLinear::AffineMatrix& getNormalMatrix() const;

  // This transform acts first, then the argument.
  void postMult(const transformation_matrix& after);
  void postMult(const krLinear::AffineMatrix& after);  // the result is general

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  enum class kind : char { untold, placement, cartesian, general };

  using derived_matrix = std::shared_ptr<const krLinear::AffineMatrix>;

  void forgetDerived() {
    m_hasDeterminant = false;
    m_inverse = m_normalMatrix = nullptr;
  }

  krLinear::AffineMatrix m_matrix;
  mutable derived_matrix m_inverse, m_normalMatrix;  // apart, as few of many placements need them
  double m_scale = 1.0;
  mutable double m_determinant = 1.0;
  int m_dimension = -1;
  bool m_isSet = false;
  mutable bool m_hasDeterminant = false;
  bool m_isIdentity = true;
  bool m_isUniformScale = true;
  kind m_kind = kind::untold;
  bool m_orientation = true;
};

}  // namespace krModelDefn
