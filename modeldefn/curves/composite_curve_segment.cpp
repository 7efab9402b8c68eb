/*
 * Lets a parameter that starts at 0 run along a parent curve in either direction. speed and
 * paramToSegment make up the linear map between the two parameters; evaluation goes through it,
 * projection back through it, and fitting uses it to trim the parent. The map is worked out at
 * each call, so a new sense or length takes effect at once.
 */
#include "modeldefn/curves/composite_curve_segment.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/trimmed_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;

void composite_curve_segment::setSameSense(bool sameSense) {
  m_sameSense = sameSense;
  sendChange(value_changed);
}

void composite_curve_segment::setTransitionCode(transition_code transition) {
  m_transition = transition;
  sendChange(value_changed);
}

// A parent length of 10 over a segment length of 5, against the sense, gives -2; equal lengths
// give 1 or -1. A length that isn't positive, NaN included, gives 0, and the segment then stays at
// its starting end.
double composite_curve_segment::speed() const {
  const double length = getParametricLength();
  if (!(length > 0)) return 0;
  return (m_sameSense ? 1 : -1) * m_parent->getParametricLength() / length;
}

// Against the sense of a parent on [2, 12] at speed -2, t = 1 gives 10, and t = 6 gives 0, clamped
// to 2.
double composite_curve_segment::paramToSegment(double t) const {
  const parametric_domain domain = m_parent->domain();
  return domain.clamp((m_sameSense ? domain.min() : domain.max()) + t * speed());
}

void composite_curve_segment::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  m_parent->eval(paramToSegment(t), p, d1, d2);
  // By the chain rule d2 takes the square, so running backward doesn't change its sign.
  const double factor = speed();
  d1 *= factor;
  d2 *= factor * factor;
}

void composite_curve_segment::eval(double t, Point& p, Vector& d1) const {
  m_parent->eval(paramToSegment(t), p, d1);
  d1 *= speed();
}

double composite_curve_segment::project(const Point& p) const {
  const double factor = speed();
  // Undoes paramToSegment: 10 in the example there gives (10 - 12) / -2 = 1.
  return factor == 0 ? 0 : (m_parent->project(p) - paramToSegment(0)) / factor;
}

bool composite_curve_segment::fitCurve(curve_fitter& fitter) const {
  if (!m_parent || !m_parent->isBounded()) return false;
  // A fitter domain of [1, 3] cuts a segment of length 5 down to its part from 1 to 3. Against the
  // sense `from` is the larger of the two.
  const double from = paramToSegment(fitter.domain().clamp(0));
  const double to = paramToSegment(fitter.domain().clamp(getParametricLength()));
  const trimmed_curve stretch(m_parent.reference(), from, to, m_sameSense);
  curve_fitter ofParent(fitter);
  if (!ofParent.fitCurve(&stretch)) return false;
  fitter.addSpline(ofParent);
  return true;
}

bool composite_curve_segment::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  same sense = %s\n", file.spaces(level + 1), file.dump_bool(m_sameSense));
  file.printf("%s  transition = %s\n", file.spaces(level + 1), dump_transition_code(m_transition));
  file.dumpPart(getParentCurve(), level + 1);
  return true;
}

void composite_curve_segment::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getParentCurve());
}

bool reparametrised_composite_curve_segment::dump(dump_file& file, int level,
                                                  const char* name) const {
  if (!composite_curve_segment::dump(file, level, name)) return false;
  file.dumpPart(getParamLength(), level + 1, "param length");
  return true;
}

void reparametrised_composite_curve_segment::traverse_internal(traversal_base& traversal) {
  composite_curve_segment::traverse_internal(traversal);
  traversal.traverse(getParamLength());
}

}  // namespace krModelDefn
