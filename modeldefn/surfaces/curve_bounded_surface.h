#pragma once

#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// A basis surface, which must not be null, with boundaries on it. They count only when it is made a
// face: as a surface it is its basis, but never closed, and it can't be fitted.
//
// On a basis without a rim, as a sphere, and round a tube the face lies to the left of its
// boundaries, seen against the basis's normal. So setOrientation(false) of the basis shows the rest
// of the ball; that of this surface turns only the normal. Elsewhere boundaries may run either way:
// unless one of them is an outer_boundary_curve, all are holes in the whole basis. An island in a
// hole wants a surface of its own. Null ones are left out.
class curve_bounded_surface : public bounded_surface {
 public:
  curve_bounded_surface(const kr::Reference<surface>& basis,
                        const kr::vector<kr::Reference<boundary_curve>>& boundaries);

  surface* getBasisSurface() const { return m_basis.get(); }
  int getNumBoundaryCurves() const { return m_boundaries.size(); }
  boundary_curve* getBoundaryCurve(int i) const { return m_boundaries[i].get(); }
  void appendBoundary(const kr::Reference<boundary_curve>& boundary);
  void replaceBoundaryCurve(int i, const kr::Reference<boundary_curve>& boundary);
  void eraseBoundary(int i);
  // The index of the last outer_boundary_curve; -1 if the edge of the basis serves as one.
  int getOuterBoundaryIndex() const;
  bool getIsImplicitOuter() const { return getOuterBoundaryIndex() < 0; }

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
  bool project(const krLinear::Point& p, double& u, double& v) const override {
    return m_basis->project(p, u, v);
  }
  int isSingular(double u, double v, double tolerance) const override {
    return m_basis->isSingular(u, v, tolerance);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitSurface(surface_fitter&) const override { return false; }
  bool isOuter(int i) const { return dynamic_cast<outer_boundary_curve*>(getBoundaryCurve(i)); }

  part<surface, forwarding::values> m_basis;
  part_list<boundary_curve, forwarding::values> m_boundaries;
};

}  // namespace krModelDefn
