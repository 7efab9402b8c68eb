/*
 * Holds a curve as a compact spline and answers queries about its shape, domain and knots from it.
 * The curve form, the knot type and the point projector are worked out on first use and kept, so
 * const calls may write to the object. Every edit here changes a copy and passes it to
 * replaceSpline, which drops what was derived from the old spline and then reports the change.
 * Methods that read the stored spline directly call update() first.
 */
#include "modeldefn/curves/b_spline_curve.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/splines.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// Points and parameters this near differ only by the rounding of a search or a file.
constexpr double kSame = 1e-8;

// Working on a copy leaves the curve whole during the edit, and one message covers the entire
// change.
template <class Edit>
void editSpline(b_spline_curve* edited, Edit edit) {
  nqCompactSpline spline = edited->getSpline();
  edit(spline);
  edited->replaceSpline(spline);
}

// Trims a closed spline to a range that may lie in any period.
bool trimAround(nqCompactSpline& spline, double from, double to) {
  // With a domain of [0, 4], the range -1 to 1 gets the shift -4. The first part is then asked for
  // 3 to 5 and the second for 0 to 1, and the joined result is renumbered to run from -1 to 1.
  const double start = spline.knots[0], end = spline.knots[spline.n], period = end - start;
  // At most one turn is kept: with a period of 4, the range 1 to 9 becomes 1 to 5.
  to = std::min(to, from + period);
  // The tolerance lets a start just short of a period boundary count as on it. Otherwise the first
  // part would be a sliver at the end of the previous period.
  const double shift = std::floor((from - start + NQ_tol_knot) / period) * period;
  nqCompactSpline parts[] = {spline, spline};
  if (!krNQ::trim(parts[0], from - shift, to - shift)) return false;
  // Fails when the range ends before the seam, and then the first part is the whole result.
  const bool passesEnd = krNQ::trim(parts[1], start, to - shift - period);
  spline = passesEnd ? join_splines(parts) : parts[0];
  krNQ::reparameterise(spline, from, to);
  return true;
}

}  // namespace

b_spline_curve::b_spline_curve(const nqCompactSpline& spline, b_spline_curve_form form,
                               knot_type knots, logical selfIntersect)
    : m_spline(spline), m_form(form), m_knotType(knots), m_selfIntersect(selfIntersect) {}

// The old spline must be copied before the assignment, since the message carries both. It is sent
// last, so receivers find the new spline with no stale form, knot type or projector.
void b_spline_curve::replaceSpline(const nqCompactSpline& spline) {
  const nqCompactSpline before = getSpline();
  m_spline = spline;
  m_form = UnspecifiedSplineForm;
  m_knotType = UnspecifiedKnotType;
  m_selfIntersect = logical::kUnknown;
  m_projector.reset();
  b_spline_curve_modification change(this, before, m_spline);
  sendMessage(change);
}

// The form and the self-intersection mark are carried over; the knot type is determined anew when
// asked for.
kr::Reference<b_spline_curve> b_spline_curve::duplicate() const {
  update();
  return create_b_spline_curve(m_spline, m_form, m_selfIntersect);
}

// The geometric test also accepts a curve whose ends merely meet within kSame, though its domain
// is not closed.
bool b_spline_curve::isClosed(bool geometric) const {
  if (!geometric) return isDomainClosed();
  Point start, end;
  krNQ::evaluateEndPoints(getSpline(), start, end);
  return equivalent(start, end, kSame);
}

b_spline_curve_form b_spline_curve::getCurveForm() const {
  update();
  if (m_form == UnspecifiedSplineForm) m_form = determine_spline_form(m_spline);
  return m_form;
}

knot_type b_spline_curve::getKnotType() const {
  update();
  if (m_knotType == UnspecifiedKnotType) m_knotType = determine_knot_type(m_spline);
  return m_knotType;
}

void b_spline_curve::getKnots(kr::vector<double>& knots) const {
  update();
  const auto all = full_knot_vector(m_spline.knots, m_spline.deg, m_spline.n);
  krNQ::get_knot_array(all.data(), int(all.size()), knots);
}

void b_spline_curve::getKnots(kr::vector<int>& multiplicities, kr::vector<double>& values) const {
  update();
  const auto all = full_knot_vector(m_spline.knots, m_spline.deg, m_spline.n);
  krNQ::get_knot_mult_array(all.data(), int(all.size()), multiplicities, values);
}

void b_spline_curve::getDomain(parametric_domain& domain) const {
  double start, end;
  getSpline().getDomain(start, end);
  // A form above 0 marks the domain as closed, which is what lets trim() run past its ends.
  domain.set(start, end, m_spline.form > 0);
}

void b_spline_curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  // Cleared first, so that a coordinate the spline does not write reads as 0.
  p = {};
  d1 = d2 = {};
  getSpline().eval(t, &p.x, &d1.x, &d2.x);
}

void b_spline_curve::eval(double t, Point& p, Vector& d1) const {
  p = {};
  d1 = {};
  getSpline().eval(t, &p.x, &d1.x);
}

void b_spline_curve::eval(double t, Point& p) const {
  p = {};
  getSpline().eval(t, &p.x);
}

// The projector is kept for later calls until replaceSpline drops it. When the search fails, the
// start of the domain is returned, which a caller cannot tell from a real hit there.
double b_spline_curve::project(const Point& p) const {
  update();
  if (!m_projector) m_projector = std::make_unique<krNQ::nqCompactSplinePointProjector>(m_spline);
  double t;
  if (!m_projector->project(p, t)) return domain().min();
  return adjust_param_if_close_to_knot(m_spline.knots, m_spline.n + 1, t, kSame);
}

bool b_spline_curve::fitCurve(curve_fitter& fitter) const {
  update();
  return fitter.addAsAllowed(m_spline, m_form, true);
}

bool b_spline_curve::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_curve::dump(file, level, name)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  degree = %d\n", indent, getDegree());
  file.printf("%s  curve form = %s\n", indent, dump_b_spline_curve_form(getCurveForm()));
  file.printf("%s  knot type = %s\n", indent, dump_knot_type(getKnotType()));
  file.printf("%s  isPeriodic = %s\n", indent, file.dump_bool(isPeriodic()));
  file.printf("%s  isSelfIntersect = %s\n", indent, file.dump_logical(m_selfIntersect));
  dump_kernel_text(file, level + 1, [this](auto line) { m_spline.print(line); });
  return true;
}

kr::Reference<b_spline_curve> create_b_spline_curve(const nqCompactSpline& spline,
                                                    b_spline_curve_form form,
                                                    logical selfIntersect) {
  return new b_spline_curve(spline, form, UnspecifiedKnotType, selfIntersect);
}

void raise_degree(b_spline_curve* edited, int degree) {
  // A degree that is already high enough changes nothing and sends no message.
  if (edited->getDegree() < degree)
    editSpline(edited, [&](nqCompactSpline& spline) { krNQ::raiseDegree(spline, degree); });
}

void reverse(b_spline_curve* edited) {
  editSpline(edited, [](nqCompactSpline& spline) { krNQ::reverse(spline); });
}

void reparameterise(b_spline_curve* edited, double start, double end) {
  editSpline(edited, [&](nqCompactSpline& spline) { krNQ::reparameterise(spline, start, end); });
}

// A bound that the range lacks is taken from the curve's own domain. Returns null when the trim
// fails. When nothing had to be cut the result is the given curve itself, not a copy, so editing
// it edits the original.
kr::Reference<b_spline_curve> trim(const b_spline_curve* whole, const parametric_domain& range) {
  const parametric_domain own = whole->domain();
  const double from = range.hasLowerBound() ? range.min() : own.min();
  const double to = range.hasUpperBound() ? range.max() : own.max();
  const bool leavesDomain = from < own.min() - NQ_tol_knot || to > own.max() + NQ_tol_knot;
  nqCompactSpline spline = whole->getSpline();
  bool changed = true;
  // Only a closed curve may be followed past its ends, and a domain of no size would make
  // trimAround divide by a zero period. That path leaves `changed` true, so it yields a new curve.
  const bool done = own.isClosed() && own.size() > 0 && leavesDomain
                        ? trimAround(spline, from, to)
                        : krNQ::trim(spline, from, to, changed);
  if (!done) return nullptr;
  return changed ? create_b_spline_curve(spline, UnspecifiedSplineForm, false)
                 : const_cast<b_spline_curve*>(whole);
}

}  // namespace krModelDefn
