#pragma once

#include "modelbase/measure/measure_value.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/curves/forms.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// The part of a basis curve between two trims, each a parameter, a point or both. Its own parameter
// runs from 0 at the first trim. On a closed basis the sense says which way round it goes, and
// equal points mean all the way; on an open one the order of the trims decides. Parameters of
// circles and ellipses are in degrees, whatever the unit of the context.
class trimmed_curve : public bounded_curve {
 public:
  trimmed_curve(const kr::Reference<curve>& basis, double t1, double t2, bool sense);
  trimmed_curve(const kr::Reference<curve>& basis, const kr::Reference<cartesian_point>& point1,
                const kr::Reference<cartesian_point>& point2, bool sense);
  trimmed_curve(const kr::Reference<curve>& basis, const kr::Reference<cartesian_point>& point1,
                const kr::Reference<parameter_value>& param1,
                const kr::Reference<cartesian_point>& point2,
                const kr::Reference<parameter_value>& param2, bool sense,
                trimming_preference master);

  curve* getBasisCurve() const { return m_basis.get(); }
  parameter_value* getParam1() const { return m_params[0].get(); }
  parameter_value* getParam2() const { return m_params[1].get(); }
  cartesian_point* getPoint1() const { return m_points[0].get(); }
  cartesian_point* getPoint2() const { return m_points[1].get(); }
  void replaceBasisCurve(const kr::Reference<curve>& basis) { replacePart(m_basis, basis); }
  void replaceParam1(const kr::Reference<parameter_value>& t) { replacePart(m_params[0], t); }
  void replaceParam2(const kr::Reference<parameter_value>& t) { replacePart(m_params[1], t); }
  void replacePoint1(const kr::Reference<cartesian_point>& p) { replacePart(m_points[0], p); }
  void replacePoint2(const kr::Reference<cartesian_point>& p) { replacePart(m_points[1], p); }
  // Becomes Cartesian when a parameter lies outside the basis and both points are there.
  trimming_preference getMasterRepresentation() const { return m_master; }

  void setSenseAgreement(bool sense);
  bool getSenseAgreement() const { return update(), m_sense; }  // the one in use
  // The trims as parameters of the basis.
  double evalParam1() const { return update(), m_trims[0]; }
  double evalParam2() const { return update(), m_trims[1]; }
  double findBasisParam(double t) const;
  double findTrimParam(double basisParam) const;
  // For the foot of p on the basis: its own parameter there or, if that lies outside the trims,
  // that of the nearest point between them.
  double adjustProjectParam(double basisParam, const krLinear::Point& p) const;

  int dim() const override { return m_basis->dim(); }
  bool isDomainClosed() const override { return false; }
  void getDomain(parametric_domain& domain) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override;
  kr::Reference<curve_point_projector> createPointProjector() const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;  // the trims, not the basis

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  void update() const {
    if (!m_upToDate) computeTrims();
  }
  void computeTrims() const;
  double evalTrim(int i, const parametric_domain& domain) const;
  double projectBetweenTrims(const krLinear::Point& p) const;
  void isModified(value_modification& change);

  template <class T>
  void replacePart(part<T, forwarding::none>& member, const kr::Reference<T>& held) {
    m_upToDate = false;
    member.replace(*this, held, &trimmed_curve::isModified);
  }

  part<curve, forwarding::none> m_basis;
  part<parameter_value, forwarding::none> m_params[2];
  part<cartesian_point, forwarding::none> m_points[2];
  mutable trimming_preference m_master;
  bool m_givenSense;
  mutable bool m_sense;
  mutable bool m_upToDate = false;
  mutable double m_trims[2] = {};
  mutable kr::Reference<b_spline_curve> m_approximation;  // for projections; made when it is needed
};

// All of a curve; null for null and for one that lacks a bound.
kr::Reference<trimmed_curve> createTrimmedCurve(const kr::Reference<curve>& basis);

}  // namespace krModelDefn
