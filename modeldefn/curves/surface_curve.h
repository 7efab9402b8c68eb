#pragma once

#include "modeldefn/curves/pcurve.h"

namespace krModelDefn {

enum preferred_surface_curve_representation : int { Curve3d = 1, PcurveS1, PcurveS2 };

// A curve in space together with its pcurves on one or two surfaces. Each may be null. The master
// answers for all; if it is missing, the first that is there, and without any the curve is the
// origin and can't be fitted.
class surface_curve : public curve {
 public:
  surface_curve(const kr::Reference<curve>& curve3d, const kr::Reference<pcurve>& first,
                const kr::Reference<pcurve>& second, preferred_surface_curve_representation master)
      : m_curve3d(*this, curve3d),
        m_first(*this, first),
        m_second(*this, second),
        m_master(master) {}

  curve* getCurve3D() const { return m_curve3d.get(); }
  pcurve* getAssociatedGeometry1() const { return m_first.get(); }
  pcurve* getAssociatedGeometry2() const { return m_second.get(); }
  void replaceCurve3D(const kr::Reference<curve>& curve3d) { m_curve3d.replace(*this, curve3d); }
  void replaceAssociatedGeometry1(const kr::Reference<pcurve>& first) {
    m_first.replace(*this, first);
  }
  void replaceAssociatedGeometry2(const kr::Reference<pcurve>& second) {
    m_second.replace(*this, second);
  }
  surface* getBasisSurface1() const { return m_first ? m_first->getBasisSurface() : nullptr; }
  surface* getBasisSurface2() const { return m_second ? m_second->getBasisSurface() : nullptr; }
  pcurve* findPCurve(const surface* basis) const;  // the first on that very surface, or null

  preferred_surface_curve_representation getMasterRepresentation() const { return m_master; }
  curve* getPreferredCurve() const;  // the master, which may be null
  // Whether there is a pcurve, and the curve in space, if any, is one of its own in three
  // dimensions.
  bool validateGeometry() const;

  int dim() const override { return 3; }
  bool isDomainClosed() const override;
  void getDomain(parametric_domain& domain) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  void setMasterRepresentation(preferred_surface_curve_representation master);

 private:
  // The whole curve; the fitter's domain counts only if the curve has no ends.
  bool fitCurve(curve_fitter& fitter) const override;
  const curve* definition() const;

  part<curve, forwarding::values> m_curve3d;
  part<pcurve, forwarding::values> m_first, m_second;
  preferred_surface_curve_representation m_master;
};

}  // namespace krModelDefn
