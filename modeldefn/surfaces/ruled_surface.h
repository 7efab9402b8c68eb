#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/items/point.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

struct ruling_rail;

// Straight lines between two bases, each a bounded curve or a point. u runs along the bases and v
// from basis 0 to basis 1, both from 0 to 1. With a direction flag other than 0, basis 1 runs
// backward. The developable flag is only kept. A missing basis counts as the origin.
class ruled_surface : public bounded_surface {
 public:
  // How the bases are matched; any other number is by parameter too.
  enum form : int { by_arc_length = 0, by_parameter = 1 };
  enum basis_type : int { point_basis = 0, curve_basis = 1 };

  ruled_surface(const kr::Reference<curve>& basis0, const kr::Reference<curve>& basis1,
                form matching, int directionFlag, int developableFlag);
  ruled_surface(const kr::Reference<curve>& basis0, const kr::Reference<point>& basis1,
                form matching, int directionFlag, int developableFlag);
  ruled_surface(const kr::Reference<point>& basis0, const kr::Reference<curve>& basis1,
                form matching, int directionFlag, int developableFlag);

  form getForm() const { return m_form; }
  int getDirectionFlag() const { return m_directionFlag; }
  int getDevelopableFlag() const { return m_developableFlag; }
  void replaceForm(form matching) { m_form = matching, sendChange(value_changed); }
  void replaceDirectionFlag(int flag) { m_directionFlag = flag, sendChange(value_changed); }
  void replaceDevelopableFlag(int flag) { m_developableFlag = flag, sendChange(value_changed); }

  basis_type getBasisType0() const { return m_points[0] ? point_basis : curve_basis; }
  basis_type getBasisType1() const { return m_points[1] ? point_basis : curve_basis; }
  // Null if the basis is of the other kind.
  void getBasis0(kr::Reference<point>& basis) const { basis = m_points[0].reference(); }
  void getBasis0(kr::Reference<curve>& basis) const { basis = m_curves[0].reference(); }
  void getBasis1(kr::Reference<point>& basis) const { basis = m_points[1].reference(); }
  void getBasis1(kr::Reference<curve>& basis) const { basis = m_curves[1].reference(); }
  void replaceBasis0(kr::Reference<point> basis) { replaceBasis(0, basis); }
  void replaceBasis0(kr::Reference<curve> basis) { replaceBasis(0, basis); }
  void replaceBasis1(kr::Reference<point> basis) { replaceBasis(1, basis); }
  void replaceBasis1(kr::Reference<curve> basis) { replaceBasis(1, basis); }

  bool isUDomainClosed() const override;
  bool isVDomainClosed() const override { return false; }
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 1, isUDomainClosed()); }
  void getVDomain(parametric_domain& domain) const override { domain.set(0, 1, false); }
  bool valid(krString::CString* message) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su, krLinear::Vector& sv,
            krLinear::Vector& suu, krLinear::Vector& suv, krLinear::Vector& svv) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override;
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override;
  void eval(double u, double v, krLinear::Point& p) const override;
  // A search from the nearest of ten rulings.
  bool project(const krLinear::Point& p, double& u, double& v) const override;
  // 4 where basis 0 is a point, 8 where basis 1 is.
  int isSingular(double u, double v, double tolerance) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // A curve's spline whose parameter is its length.
  struct arc_length_fit {
    kr::Reference<curve> spline;
    double tolerance = 0;
  };

  // Always the whole.
  bool fitSurface(surface_fitter& fitter) const override;
  double fitTolerance() const;
  const curve* activeCurve(int i, double tolerance) const;
  ruling_rail rail(int i, double tolerance) const;
  entity* basis(int i) const;
  void replaceBasis(int i, const kr::Reference<point>& basis);
  void replaceBasis(int i, const kr::Reference<curve>& basis);
  void isModified(value_modification& change);

  form m_form;
  int m_directionFlag, m_developableFlag;
  part<point, forwarding::values> m_points[2];
  part<curve, forwarding::none> m_curves[2];
  mutable arc_length_fit m_byLength[2];
};

}  // namespace krModelDefn
