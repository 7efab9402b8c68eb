#pragma once

#include "modeldefn/curves/curve.h"

namespace krModelDefn {

// A basis curve whose parameter is mapped linearly. Of the changes of the basis it passes on the
// first after each use. If a range of the map is empty, it stands still and can't be fitted.
class reparametrised_curve : public curve {
 public:
  explicit reparametrised_curve(const kr::Reference<curve>& basis)
      : m_basis(*this, basis, &reparametrised_curve::isModified) {}

  curve* getBasisCurve() const { return m_basis.get(); }
  void replaceBasisCurve(const kr::Reference<curve>& basis);
  // From now on [a, b] of the basis is this curve's [c, d].
  void mapDomain(double a, double b, double c, double d);
  void reverse(bool reversed);  // a goes to d; without a map it has no effect

  void findBasisParam(double t, double& basisParam) const { basisParam = toBasis(t); }
  void findReparametrisedParam(double basisParam, double& t) const { t = fromBasis(basisParam); }

  int dim() const override { return m_basis->dim(); }
  bool isDomainClosed() const override { return m_basis->isDomainClosed(); }
  void getDomain(parametric_domain& domain) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override { return fromBasis(m_basis->project(p)); }
  kr::Reference<curve_point_projector> createPointProjector() const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  double toBasis(double t) const;
  double fromBasis(double basisParam) const;
  void mapChanged();
  void isModified(value_modification& change);

  part<curve, forwarding::none> m_basis;
  bool m_mapping = false, m_reversed = false;
  double m_a = 0, m_b = 1, m_c = 0, m_d = 1;
  double m_imageOfA = 0, m_speed = 1;  // of the basis parameter
  mutable bool m_used = false;
};

}  // namespace krModelDefn
