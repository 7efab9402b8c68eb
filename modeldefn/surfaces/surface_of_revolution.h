#pragma once

#include "modeldefn/items/placement.h"
#include "modeldefn/surfaces/swept_surface.h"

namespace krModelDefn {

// The curve, with its parameter v, turned by the angle u about an axis, by the right-hand rule. On
// the axis there is no normal.
class surface_of_revolution : public swept_surface {
 public:
  surface_of_revolution(const kr::Reference<curve>& profile,
                        const kr::Reference<axis1_placement>& axis)
      : swept_surface(profile), m_axis(*this, axis) {}

  axis1_placement* getAxisPosition() const { return m_axis.get(); }
  void replaceAxisPosition(const kr::Reference<axis1_placement>& axis) {
    m_axis.replace(*this, axis);
  }

  bool isUDomainClosed() const override { return true; }
  bool isVDomainClosed() const override { return getSweptCurve()->isDomainClosed(); }
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void getVDomain(parametric_domain& domain) const override { getSweptCurve()->getDomain(domain); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // False, with u and v unchanged, for a curve that lies on the axis.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double, double, double) const override { return 0; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  struct eval_context;

  // Degrees that are asked for and too low are ignored.
  bool fitSurface(surface_fitter& fitter) const override;
  krLinear::Normal directionFromAxis(double v) const;
  krLinear::Normal someDirectionFromAxis(double nearV) const;

  part<axis1_placement, forwarding::values> m_axis;
};

}  // namespace krModelDefn
