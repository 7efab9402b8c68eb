/*
 * Describes a sphere by a placement, kept in the base, and a radius, kept here as a part of its
 * own. The surface is closed in longitude and ends at the poles in latitude, so both domains are
 * bounded although the class is no bounded_surface. Evaluation, projection and fitting are
 * overrides that callers reach through the base.
 */
#pragma once

#include "modeldefn/surfaces/elementary_surface.h"

namespace krModelDefn {

// Declared only, since createSphere merely names it in its return type; the .cpp includes the
// definition.
class rectangular_trimmed_surface;

// u is the longitude from the x axis, v the latitude, which is clamped. The normal points outward.
class spherical_surface : public elementary_surface {
 public:
  spherical_surface(const kr::Reference<axis2_placement_3d>& position,
                    const kr::Reference<positive_length_measure>& radius)
      : elementary_surface(position), m_radius(*this, radius) {}
  // Wraps the number in a new measure, so the radius starts out shared with no other entity.
  spherical_surface(const kr::Reference<axis2_placement_3d>& position, double radius)
      : spherical_surface(position, new positive_length_measure(radius)) {}

  positive_length_measure* getRadius() const { return m_radius.get(); }
  // The part is told its owner here as in the constructor.
  void replaceRadius(const kr::Reference<positive_length_measure>& radius) {
    m_radius.replace(*this, radius);
  }

  bool isUDomainClosed() const override { return true; }
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void getVDomain(parametric_domain& domain) const override { domain.set(-90, 90, false); }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // u is 0 on the axis. False for the centre.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  int isSingular(double u, double v, double tolerance) const override;  // 4 north, 8 south

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // Reached through the base, which has surface_fitter as its friend.
  bool fitSurface(surface_fitter& fitter) const override;

  // Read in each evaluation, so a new value shows in the next point.
  part<positive_length_measure, forwarding::values> m_radius;
};

// The whole sphere as a bounded surface.
kr::Reference<rectangular_trimmed_surface> createSphere(
    const kr::Reference<axis2_placement_3d>& position, double radius);

}  // namespace krModelDefn
