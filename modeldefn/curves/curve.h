#pragma once

#include "krLinear/Point.h"
#include "modelbase/entity/parametric_domain.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

class curve_fitter;
class curve_point_projector;

// The base of all curves. In two dimensions z is 0; angles as parameters are in degrees. Evaluation
// may fill caches, so even a const curve belongs to one thread at a time.
class curve : public geometric_representation_item {
 public:
  virtual bool isDomainClosed() const = 0;
  virtual void getDomain(parametric_domain& domain) const = 0;
  parametric_domain domain() const;
  bool isBounded() const { return domain().isBounded(); }
  double getParametricLength() const { return domain().size(); }  // -1 unless bounded

  // Unless overridden, the second derivative is a difference quotient of the first.
  virtual void eval(double t, krLinear::Point& p, krLinear::Vector& d1, krLinear::Vector& d2) const;
  virtual void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const = 0;
  virtual void eval(double t, krLinear::Point& p) const = 0;
  krLinear::Point evalPoint(double t) const;
  krLinear::Vector evalTangent(double t) const;  // the first derivative, not normalised

  // The parameter of the nearest point.
  virtual double project(const krLinear::Point& p) const = 0;
  // A projector for many points. It holds a reference, so the curve must not live on the stack.
  virtual kr::Reference<curve_point_projector> createPointProjector() const;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  friend curve_fitter;

  // Adds new B-splines, in order and with the curve's parameters, that cover the fitter's domain or
  // the whole curve. False if that can't be done within the tolerance.
  virtual bool fitCurve(curve_fitter& fitter) const = 0;
};

// A curve that has both ends.
class bounded_curve : public curve {};

}  // namespace krModelDefn
