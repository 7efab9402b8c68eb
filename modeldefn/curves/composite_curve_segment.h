#pragma once

#include "modelbase/measure/measure_value.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/curves/forms.h"

namespace krModelDefn {

// A bounded curve as one link of a composite curve: its parameter starts at 0, at either end of the
// parent, and is clamped.
class composite_curve_segment : public entity {
 public:
  composite_curve_segment(const kr::Reference<curve>& parent, bool sameSense,
                          transition_code transition)
      : m_parent(*this, parent), m_sameSense(sameSense), m_transition(transition) {}

  curve* getParentCurve() const { return m_parent.get(); }
  void replaceCurve(const kr::Reference<curve>& parent) { m_parent.replace(*this, parent); }
  bool getSameSense() const { return m_sameSense; }
  void setSameSense(bool sameSense);
  transition_code getTransitionCode() const { return m_transition; }  // to the next segment
  void setTransitionCode(transition_code transition);

  int dim() const { return m_parent->dim(); }
  bool isDomainClosed() const { return m_parent->isDomainClosed(); }
  virtual double getParametricLength() const { return m_parent->getParametricLength(); }
  void getDomain(parametric_domain& domain) const {
    domain.set(0, getParametricLength(), isDomainClosed());
  }
  double paramToSegment(double t) const;  // the parent's parameter

  void eval(double t, krLinear::Point& p, krLinear::Vector& d1, krLinear::Vector& d2) const;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const;
  void eval(double t, krLinear::Point& p) const { p = eval(t); }
  krLinear::Point eval(double t) const { return m_parent->evalPoint(paramToSegment(t)); }
  double project(const krLinear::Point& p) const;

  // Fits the segment over the fitter's domain, or whole. The pieces have the shape but not the
  // segment's parameters.
  bool fitCurve(curve_fitter& fitter) const;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  double speed() const;  // of the parent's parameter, with its sign

  part<curve, forwarding::values> m_parent;
  bool m_sameSense;
  transition_code m_transition;
};

// A segment whose parameter runs from 0 to a length of its own.
class reparametrised_composite_curve_segment : public composite_curve_segment {
 public:
  reparametrised_composite_curve_segment(const kr::Reference<curve>& parent, bool sameSense,
                                         transition_code transition, double paramLength)
      : composite_curve_segment(parent, sameSense, transition),
        m_length(*this, new parameter_value(paramLength)) {}

  parameter_value* getParamLength() const { return m_length.get(); }
  double getParametricLength() const override { return m_length->eval(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part<parameter_value, forwarding::values> m_length;
};

}  // namespace krModelDefn
