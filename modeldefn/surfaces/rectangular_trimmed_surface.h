#pragma once

#include "modelbase/measure/measure_value.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The part of a basis surface within a rectangle of its parameters. Its own parameters run from 0
// at (u1, v1). In a closed direction of the basis the sense says which way round it goes; in an
// open one the order of the bounds decides. The normal is that of the basis, whatever the senses.
// No part may be null; of their changes it passes on the first after each use.
class rectangular_trimmed_surface : public bounded_surface {
 public:
  rectangular_trimmed_surface(const kr::Reference<surface>& basis, double u1, double u2, double v1,
                              double v2, bool uSense, bool vSense);
  rectangular_trimmed_surface(const kr::Reference<surface>& basis,
                              const kr::Reference<parameter_value>& u1,
                              const kr::Reference<parameter_value>& u2,
                              const kr::Reference<parameter_value>& v1,
                              const kr::Reference<parameter_value>& v2, bool uSense, bool vSense);

  const kr::Reference<surface>& getBasisSurface() const { return m_basis.reference(); }
  parameter_value* getU1() const { return m_u1.get(); }
  parameter_value* getU2() const { return m_u2.get(); }
  parameter_value* getV1() const { return m_v1.get(); }
  parameter_value* getV2() const { return m_v2.get(); }
  void replaceBasisSurface(const kr::Reference<surface>& basis) { replacePart(m_basis, basis); }
  void replaceU1(const kr::Reference<parameter_value>& bound) { replacePart(m_u1, bound); }
  void replaceU2(const kr::Reference<parameter_value>& bound) { replacePart(m_u2, bound); }
  void replaceV1(const kr::Reference<parameter_value>& bound) { replacePart(m_v1, bound); }
  void replaceV2(const kr::Reference<parameter_value>& bound) { replacePart(m_v2, bound); }
  void setUSense(bool sense) { setSense(m_givenUSense, sense); }
  void setVSense(bool sense) { setSense(m_givenVSense, sense); }

  // The senses and bounds in use.
  bool getUSense() const { return update(), m_u.sense; }
  bool getVSense() const { return update(), m_v.sense; }
  double evalU1() const { return update(), m_u.from; }
  double evalU2() const { return update(), m_u.to; }
  double evalV1() const { return update(), m_v.from; }
  double evalV2() const { return update(), m_v.to; }
  void findBasisParams(double u, double v, double& basisU, double& basisV) const;
  void findTrimParams(double basisU, double basisV, double& u, double& v) const;

  bool isUDomainClosed() const override { return false; }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override;
  void getVDomain(parametric_domain& domain) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // The foot on the basis, brought to the nearer bound in each direction in which it lies outside.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double u, double v, double tolerance) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  struct stretch {
    double from = 0, to = 0;
    bool sense = true;
  };

  // Always the whole.
  bool fitSurface(surface_fitter& fitter) const override;
  void update() const;
  void adjustProjectParam(double basisU, double basisV, double& u, double& v) const;
  void setSense(bool& given, bool sense);
  void isModified(value_modification& change);

  template <class T>
  void replacePart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    m_upToDate = false;
    member.replace(*this, held, &rectangular_trimmed_surface::isModified);
  }

  part<surface, forwarding::none> m_basis;
  part<parameter_value, forwarding::none> m_u1, m_u2, m_v1, m_v2;
  bool m_givenUSense, m_givenVSense;
  mutable stretch m_u, m_v;
  mutable bool m_upToDate = false, m_used = false;
};

}  // namespace krModelDefn
