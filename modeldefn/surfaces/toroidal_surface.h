#pragma once

#include "modeldefn/surfaces/elementary_surface.h"

namespace krModelDefn {

class rectangular_trimmed_surface;

// u is the angle about the z axis, v the angle about the tube, from the outer equator upward. The
// normal points out of the tube.
//
// A tube that is thicker than the major radius crosses the axis. If such a torus is also marked as
// degenerate it is a spindle torus: only the outer or the inner part between the two poles.
class toroidal_surface : public elementary_surface {
 public:
  toroidal_surface(const kr::Reference<axis2_placement_3d>& position,
                   const kr::Reference<positive_length_measure>& majorRadius,
                   const kr::Reference<positive_length_measure>& minorRadius, bool degenerate,
                   bool selectOuter);
  toroidal_surface(const kr::Reference<axis2_placement_3d>& position, double majorRadius,
                   double minorRadius, bool degenerate, bool selectOuter)
      : toroidal_surface(position, new positive_length_measure(majorRadius),
                         new positive_length_measure(minorRadius), degenerate, selectOuter) {}

  positive_length_measure* getMajorRadius() const { return m_major.get(); }
  positive_length_measure* getMinorRadius() const { return m_minor.get(); }
  void replaceMajorRadius(const kr::Reference<positive_length_measure>& radius);
  void replaceMinorRadius(const kr::Reference<positive_length_measure>& radius);
  bool getDegenerate() const { return m_degenerate; }
  bool getSelectOuter() const { return m_selectOuter; }
  void setDegenerate(bool degenerate) { setFlag(m_degenerate, degenerate); }
  void setSelectOuter(bool selectOuter) { setFlag(m_selectOuter, selectOuter); }
  bool isDegenerate() const { return m_minor->eval() > m_major->eval(); }  // whatever the mark

  bool isUDomainClosed() const override { return true; }
  bool isVDomainClosed() const override { return !isSpindle(); }
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void getVDomain(parametric_domain& domain) const override { update(), domain = m_vDomain; }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  // 4 at the greatest and 8 at the least v of a spindle torus.
  int isSingular(double u, double v, double tolerance) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // The patch of an inner part has u reversed, so that its su x sv is the normal.
  bool fitSurface(surface_fitter& fitter) const override;
  void update() const {
    if (!m_hasVDomain) computeVDomain();
  }
  void computeVDomain() const;
  bool isSpindle() const { return update(), !m_vDomain.isClosed(); }
  double clamp_if_needed(double v) const { return isSpindle() ? m_vDomain.clamp(v) : v; }
  void setFlag(bool& flag, bool value);
  void isModified(value_modification& change);  // passes on the first after each use

  part<positive_length_measure, forwarding::none> m_major, m_minor;
  bool m_degenerate, m_selectOuter;
  mutable parametric_domain m_vDomain;
  mutable bool m_hasVDomain = false;
};

// The whole torus as a bounded surface.
kr::Reference<rectangular_trimmed_surface> createTorus(
    const kr::Reference<axis2_placement_3d>& position, double majorRadius, double minorRadius,
    bool degenerate, bool selectOuter);

}  // namespace krModelDefn
