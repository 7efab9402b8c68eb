#pragma once

#include "modeldefn/surfalign/Values.h"

// A surface over the unit square that is known only by its values. It writes the point and those of
// the derivatives by u, by v and by both that are not null, and returns 0 when it could.
using zs_black_box_eval_fn = int (*)(void* data, double u, double v, double* P, double* Pu,
                                     double* Pv, double* Puv);

namespace surfalign {

// Calls an evaluator and remembers whether it ever failed or gave a number that is none. Such a
// call yields zeros.
class BlackBox {
 public:
  BlackBox(void* data, zs_black_box_eval_fn function) : m_data(data), m_function(function) {}

  Vec point(double u, double v) { return call(u, v, 0).P; }
  SurfacePoint withSlopes(double u, double v) { return call(u, v, 2); }
  SurfacePoint withTwist(double u, double v) { return call(u, v, 3); }
  bool failed() const { return m_failed; }

 private:
  SurfacePoint call(double u, double v, int derivatives) {
    double d[4][3] = {};
    const auto asked = [&](int i) { return i <= derivatives ? d[i] : nullptr; };
    const int status = m_function(m_data, u, v, d[0], asked(1), asked(2), asked(3));
    const SurfacePoint at{Vec(d[0]), Vec(d[1]), Vec(d[2]), {}, Vec(d[3]), {}};
    if (status == 0 && isFinite(at.P + at.Su + at.Sv + at.Suv)) return at;
    m_failed = true;
    return {};
  }

  void* m_data;
  zs_black_box_eval_fn m_function;
  bool m_failed = false;
};

}  // namespace surfalign
