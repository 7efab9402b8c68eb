/*
 * Turns a surface into a curve by holding one parameter still, so that code for curves can work on
 * its edges and inner lines. `surface_iso_eval` evaluates the surface through `surface_values` and
 * passes on the derivatives of the running direction, from which closure and domain come too.
 */
#pragma once

#include "modeldefn/fit/curve_on_surface.h"

namespace krModelDefn {

// All that an evaluator gives at one place.
struct surface_values {
  surface_values(const surface_evaluator& source, double u, double v) {
    source.eval({u, v}, &p, &su, &sv, &suu, &svv, &suv);
  }

  krLinear::Point p;
  krLinear::Vector su, sv, suu, svv, suv;
};

namespace impl {

// The curve of a surface on which one parameter is fixed. It borrows the surface.
class surface_iso_eval : public curve_evaluator {
 public:
  enum running { kAlongU, kAlongV };

  surface_iso_eval(const surface_evaluator& source, running direction, double fixed)
      : m_source(source), m_alongU(direction == kAlongU), m_fixed(fixed) {}

  bool eval(double t, krLinear::Point* p, krLinear::Vector* d1,
            krLinear::Vector* d2) const override {
    // Along u with 0.3 fixed, t = 2 reads the place (2, 0.3) and gives su and suu; along v it
    // reads (0.3, 2) and gives sv and svv. The three pointers are written without a test, so none
    // may be null.
    const surface_values values(m_source, m_alongU ? t : m_fixed, m_alongU ? m_fixed : t);
    *p = values.p;
    *d1 = m_alongU ? values.su : values.sv;
    *d2 = m_alongU ? values.suu : values.svv;
    return true;
  }
  int closure() const override { return m_alongU ? m_source.uClosure() : m_source.vClosure(); }
  void getDomain(parametric_domain& domain) const override {
    m_alongU ? m_source.getUDomain(domain) : m_source.getVDomain(domain);
  }
  int dimension() const override { return m_source.dimension(); }

  parametric_domain fixedDomain() const {
    parametric_domain domain;
    m_alongU ? m_source.getVDomain(domain) : m_source.getUDomain(domain);
    return domain;
  }

 private:
  const surface_evaluator& m_source;
  const bool m_alongU;
  const double m_fixed;
};

}  // namespace impl

}  // namespace krModelDefn
