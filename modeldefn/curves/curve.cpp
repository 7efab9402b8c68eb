#include "modeldefn/curves/curve.h"

#include "modeldefn/curves/differences.h"
#include "modeldefn/fit/point_projector.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;

parametric_domain curve::domain() const {
  parametric_domain result;
  getDomain(result);
  return result;
}

void curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  eval(t, p, d1);
  const parametric_domain range = domain();
  // A millionth leaves about six digits, both against rounding and against the next term.
  const double next = neighbour_within(range, t, difference_step(range, t, 1e-6));
  d2 = difference_quotient(d1, evalTangent(next), next - t);
}

Point curve::evalPoint(double t) const {
  Point p;
  eval(t, p);
  return p;
}

Vector curve::evalTangent(double t) const {
  Point p;
  Vector d1;
  eval(t, p, d1);
  return d1;
}

kr::Reference<curve_point_projector> curve::createPointProjector() const {
  return new curve_point_projector(this);
}

bool curve::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  domain().dump(file, level + 1, nullptr);
  return true;
}

}  // namespace krModelDefn
