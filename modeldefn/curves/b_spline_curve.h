#pragma once

#include <memory>

#include "kr/vector.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSplinePointProjector.h"
#include "modelbase/entity/logical.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/curves/forms.h"

namespace krModelDefn {

// The NURBS curve, and what every other curve is fitted into. Outside its domain an open one gives
// its ends and a closed one repeats itself.
class b_spline_curve : public bounded_curve {
 public:
  b_spline_curve() = default;
  // An unspecified form or knot type is determined when it is asked for.
  b_spline_curve(const krNQ::nqCompactSpline& spline, b_spline_curve_form form, knot_type knots,
                 logical selfIntersect);

  const krNQ::nqCompactSpline& getSpline() const { return update(), m_spline; }
  // The attributes become unknown. Listeners get a b_spline_curve_modification, with both splines.
  void replaceSpline(const krNQ::nqCompactSpline& spline);
  kr::Reference<b_spline_curve> duplicate() const;

  int getDegree() const { return getSpline().deg; }
  int getSpans() const { return getSpline().n; }
  bool isRational() const { return getSpline().rational; }
  bool isPeriodic() const { return getSpline().form == 2; }
  bool isClosed(bool geometric) const;  // by its ends, or by what the spline says
  logical isSelfIntersect() const { return update(), m_selfIntersect; }
  b_spline_curve_form getCurveForm() const;
  knot_type getKnotType() const;
  void getKnots(kr::vector<double>& knots) const;
  void getKnots(kr::vector<int>& multiplicities, kr::vector<double>& values) const;

  int dim() const override { return getSpline().dim; }
  bool isDomainClosed() const override { return getSpline().form > 0; }
  void getDomain(parametric_domain& domain) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  // Keeps a search tree until the spline is replaced.
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  bool fitCurve(curve_fitter& fitter) const override;
  // Called before every read, for classes that compute their spline on demand.
  virtual void update() const {}

 private:
  krNQ::nqCompactSpline m_spline;
  mutable b_spline_curve_form m_form = UnspecifiedSplineForm;
  mutable knot_type m_knotType = UnspecifiedKnotType;
  logical m_selfIntersect;
  mutable std::unique_ptr<krNQ::nqCompactSplinePointProjector> m_projector;
};

class b_spline_curve_modification : public value_modification {
 public:
  b_spline_curve_modification(const b_spline_curve* sender, const krNQ::nqCompactSpline& before,
                              const krNQ::nqCompactSpline& after)
      : value_modification(sender, spline_changed), m_before(&before), m_after(&after) {}

  const krNQ::nqCompactSpline& getOrig() const { return *m_before; }
  const krNQ::nqCompactSpline& getNew() const { return *m_after; }

 private:
  const krNQ::nqCompactSpline *m_before, *m_after;
};

// More ways are in create_b_spline_curve.h.
kr::Reference<b_spline_curve> create_b_spline_curve(const krNQ::nqCompactSpline& spline,
                                                    b_spline_curve_form form,
                                                    logical selfIntersect);

// raise_degree, reverse and reparameterise change the curve itself.
void raise_degree(b_spline_curve* edited, int degree);
void reverse(b_spline_curve* edited);  // [a, b] becomes [-b, -a]
void reparameterise(b_spline_curve* edited, double start, double end);

// The part within `range`, with its parameters: the curve itself if that is all of it, null if
// nothing. A closed curve goes on past its ends, for at most one period.
kr::Reference<b_spline_curve> trim(const b_spline_curve* whole, const parametric_domain& range);

}  // namespace krModelDefn
