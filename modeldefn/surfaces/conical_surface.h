#pragma once

#include "modeldefn/surfaces/elementary_surface.h"

namespace krModelDefn {

class rectangular_trimmed_surface;

// Both halves of a cone about the z axis: u is the angle from the x axis, v the height. The radius
// is that at height 0; the semi angle is in the context's unit, radians without one. The normal
// points away from the axis.
class conical_surface : public elementary_surface {
 public:
  conical_surface(const kr::Reference<axis2_placement_3d>& position,
                  const kr::Reference<length_measure>& radius,
                  const kr::Reference<plane_angle_measure>& semiAngle)
      : elementary_surface(position), m_radius(*this, radius), m_semiAngle(*this, semiAngle) {}
  conical_surface(const kr::Reference<axis2_placement_3d>& position, double radius,
                  double semiAngle)
      : conical_surface(position, new length_measure(radius), new plane_angle_measure(semiAngle)) {}

  length_measure* getRadius() const { return m_radius.get(); }
  plane_angle_measure* getSemiAngle() const { return m_semiAngle.get(); }
  void replaceRadius(const kr::Reference<length_measure>& radius) {
    m_radius.replace(*this, radius);
  }
  void replaceSemiAngle(const kr::Reference<plane_angle_measure>& semiAngle) {
    m_semiAngle.replace(*this, semiAngle);
  }
  // The v of the apex; not finite for the angle 0.
  double getApexParameter() const { return -m_radius->eval() / slope(); }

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
  // The nearest point at the same height; u is 0 on the axis.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double u, double v, double tolerance) const override;  // 4 at the apex

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // Of a range that holds the apex, the patch covers the longer half.
  bool fitSurface(surface_fitter& fitter) const override;
  double slope() const;  // growth of the radius with v

  part<length_measure, forwarding::values> m_radius;
  part<plane_angle_measure, forwarding::values> m_semiAngle;
};

// A cone from the apex on, downward for a negative height. Null without a height or an apex.
kr::Reference<rectangular_trimmed_surface> createCone(
    const kr::Reference<axis2_placement_3d>& position, double radius, double semiAngle,
    double height);

}  // namespace krModelDefn
