#pragma once

#include "modeldefn/surfaces/elementary_surface.h"

namespace krModelDefn {

// location + u x + v y, without bounds.
class plane : public elementary_surface {
 public:
  explicit plane(const kr::Reference<axis2_placement_3d>& position)
      : elementary_surface(position) {}

  bool isUDomainClosed() const override { return false; }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  void getVDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double, double, double) const override { return 0; }
  // The projector maps curves up to degree 3 exactly, onto the plane as it is now.
  kr::Reference<surface_curve_projector> createCurveProjector(
      const surface_fitter& fitter) const override;

 private:
  bool fitSurface(surface_fitter& fitter) const override;
};

}  // namespace krModelDefn
