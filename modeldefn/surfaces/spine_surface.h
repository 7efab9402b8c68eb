#pragma once

#include "modelbase/measure/measure_value.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// The base of the two blend surfaces: sections, with v from 0 to 1, along a spine, whose parameter
// is u. They can only be found by projecting, so the derivatives by u are differences. No part may
// be null.
class spine_surface : public surface {
 public:
  const positive_length_measure* getRadius() const { return m_radius.get(); }

  bool isUDomainClosed() const override { return m_spine->isDomainClosed(); }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { m_spine->getDomain(domain); }
  void getVDomain(parametric_domain& domain) const override { domain.set(0, 1, false); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // For points near the surface. Always true, with the last step of a search that may not settle.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double, double, double) const override { return 0; }

 protected:
  struct section_point {
    krLinear::Point p;
    krLinear::Vector sv, svv;
  };

  spine_surface(kr::Reference<curve> spine, kr::Reference<positive_length_measure> radius)
      : m_spine(*this, std::move(spine)), m_radius(*this, std::move(radius)) {}

  virtual section_point evalSection(double u, double v) const = 0;
  virtual double guessV(const krLinear::Point& p, double u) const = 0;
  double clampU(double u) const { return isUDomainClosed() ? u : uDomain().clamp(u); }

  part<curve, forwarding::values> m_spine;
  part<positive_length_measure, forwarding::values> m_radius;

 private:
  krLinear::Vector slopeInU(double u, double v) const;
};

// The nearest point of a surface.
krLinear::Point footOn(const surface& support, const krLinear::Point& p);

}  // namespace krModelDefn
