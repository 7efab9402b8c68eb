#pragma once

#include "modeldefn/surfaces/elementary_surface.h"

namespace krModelDefn {

class rectangular_trimmed_surface;

// A cylinder about the z axis: u is the angle from the x axis, v the height. The normal points
// outward.
class cylindrical_surface : public elementary_surface {
 public:
  cylindrical_surface(const kr::Reference<axis2_placement_3d>& position,
                      const kr::Reference<positive_length_measure>& radius)
      : elementary_surface(position), m_radius(*this, radius) {}
  cylindrical_surface(const kr::Reference<axis2_placement_3d>& position, double radius)
      : cylindrical_surface(position, new positive_length_measure(radius)) {}

  positive_length_measure* getRadius() const { return m_radius.get(); }
  void replaceRadius(const kr::Reference<positive_length_measure>& radius) {
    m_radius.replace(*this, radius);
  }

  bool isUDomainClosed() const override { return true; }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void getVDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // u is 0 on the axis.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double, double, double) const override { return 0; }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitSurface(surface_fitter& fitter) const override;

  part<positive_length_measure, forwarding::values> m_radius;
};

// A cylinder all the way round, with half of its height to either side of the placement.
kr::Reference<rectangular_trimmed_surface> createCylinder(
    const kr::Reference<axis2_placement_3d>& position, double radius, double height);

}  // namespace krModelDefn
