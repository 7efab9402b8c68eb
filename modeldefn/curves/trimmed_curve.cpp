/*
 * Cuts a stretch out of a basis curve and lets it be evaluated, projected onto and fitted as a
 * curve of its own. A change to a trim, the sense or the basis only clears a flag, and the next
 * query recomputes both trims and the sense in use. Evaluation maps the own parameter to the basis
 * and asks the basis. Projection starts from the foot on the basis and searches between the trims
 * only where that foot lies outside them. Fitting fits the basis over the same range, then cuts,
 * joins and reverses the pieces and shifts them to start at 0.
 */
#include "modeldefn/curves/trimmed_curve.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/line.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/point_projector.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// Agrees with trimmed_curve::project, since both pass the foot on the basis through
// adjustProjectParam. Here the projector of the basis is made once and serves each call.
class trimmed_curve_point_projector : public curve_point_projector {
 public:
  explicit trimmed_curve_point_projector(const trimmed_curve* target)
      : curve_point_projector(target),
        m_trimmed(*target),
        m_ofBasis(createCurvePointProjector(target->getBasisCurve())) {}

  double project(const Point& p) override {
    return m_trimmed.adjustProjectParam(m_ofBasis->project(p), p);
  }

 private:
  const trimmed_curve& m_trimmed;
  const kr::Reference<curve_point_projector> m_ofBasis;
};

// Where a piece of the fit of `basis` passes the point that the basis has at t. That need not be at
// t itself: an exact conic keeps the shape but not the speed.
double matchingParameter(const nqCompactSpline& piece, const curve& basis, double t) {
  const parametric_domain own(piece.knots[0], piece.knots[piece.n], piece.form > 0);
  // At the ends of the piece no search is made, so a cut there is exact, and a t slightly outside
  // is pulled in.
  if (t <= own.min() + NQ_tol_knot || t >= own.max() - NQ_tol_knot) return own.clamp(t);
  const Point wanted = basis.evalPoint(t);
  Point there;
  piece.eval(t, &there.x);
  if (equivalent(there, wanted, krLinear::epsilonTol)) return t;
  double found = t;
  // The search starts from t, and if it fails, t is used as it is.
  if (NQI_getClosestPoint(krNQ::OwnedSpline(piece.toNQ()), &wanted.x, 1, &found) != 0) return t;
  return own.clamp(adjust_projection_in_closed_domain(found, own, t));
}

// The parts of the fitted pieces that cover [from, to], in order and with the parameters of the
// basis; none if some stretch is missing. Past the ends of a closed basis the pieces serve again.
std::vector<nqCompactSpline> cutPieces(const curve_fitter& fitted, const curve& basis, double from,
                                       double to) {
  const int count = fitted.getNumCurves();
  if (count == 0) return {};
  const parametric_domain whole = basis.domain();
  const double period = whole.isClosed() ? whole.size() : 0;
  double shift = 0;  // from the parameters of the pieces to those wanted
  // The tolerance makes a start that is a rounding error short of a seam count as on it, so no
  // sliver is cut before the seam.
  if (period > 0)
    shift = period * std::floor((from - fitted.getCurve(0)->domain().min() + NQ_tol_knot) / period);

  std::vector<nqCompactSpline> parts;
  // Example: a circle fitted as one piece from 0 to 360, wanted from 300 to 420. The first round
  // has shift 0 and yields 300 to 360. The second has shift 360, and the piece's 0 to 60 becomes
  // 360 to 420.
  for (double t = from; to - t > NQ_tol_knot; shift += period) {
    const double before = t;
    for (int i = 0; i < count && to - t > NQ_tol_knot; ++i) {
      const double end = std::min(to, fitted.getCurve(i)->domain().max() + shift);
      // The piece ends at or before t, so it adds nothing in this round.
      if (end - t <= NQ_tol_knot) continue;
      nqCompactSpline part = fitted.getCurve(i)->getSpline();
      if (!krNQ::trim(part, matchingParameter(part, basis, t - shift),
                      matchingParameter(part, basis, end - shift)))
        continue;
      krNQ::reparameterise(part, t, end);
      parts.push_back(part);
      t = end;
    }
    // A round that doesn't advance t would repeat for ever. On an open basis the shift stays 0, so
    // this is also where a fit that stops short of the wanted end is found out.
    if (t == before) return {};
  }
  return parts;
}

}  // namespace

trimmed_curve::trimmed_curve(const kr::Reference<curve>& basis, double t1, double t2, bool sense)
    : trimmed_curve(basis, nullptr, new parameter_value(t1), nullptr, new parameter_value(t2),
                    sense, Parameter) {}

trimmed_curve::trimmed_curve(const kr::Reference<curve>& basis,
                             const kr::Reference<cartesian_point>& point1,
                             const kr::Reference<cartesian_point>& point2, bool sense)
    : trimmed_curve(basis, point1, nullptr, point2, nullptr, sense, Cartesian) {}

// Each part reports its changes to isModified. The trims are not computed here but at the first
// query, as m_upToDate starts as false.
trimmed_curve::trimmed_curve(const kr::Reference<curve>& basis,
                             const kr::Reference<cartesian_point>& point1,
                             const kr::Reference<parameter_value>& param1,
                             const kr::Reference<cartesian_point>& point2,
                             const kr::Reference<parameter_value>& param2, bool sense,
                             trimming_preference master)
    : m_master(master), m_givenSense(sense), m_sense(sense) {
  m_basis.set(*this, basis, &trimmed_curve::isModified);
  m_params[0].set(*this, param1, &trimmed_curve::isModified);
  m_params[1].set(*this, param2, &trimmed_curve::isModified);
  m_points[0].set(*this, point1, &trimmed_curve::isModified);
  m_points[1].set(*this, point2, &trimmed_curve::isModified);
}

void trimmed_curve::setSenseAgreement(bool sense) {
  m_givenSense = sense;
  m_upToDate = false;
  sendChange(value_changed);
}

// The flag is cleared before the message goes on, so a listener that asks for the trims at once
// gets new ones.
void trimmed_curve::isModified(value_modification& change) {
  m_upToDate = false;
  resendMessage(change);
}

// Finds one trim on the basis, before the two are put in order. A point wins unless Parameter is
// the master and a parameter is there. With neither, the trim is the end of the domain where a
// curve of the given sense starts (i = 0) or stops (i = 1).
double trimmed_curve::evalTrim(int i, const parametric_domain& domain) const {
  if (m_points[i] && (m_master != Parameter || !m_params[i]))
    return m_basis->project(m_points[i]->evalPoint());
  if (!m_params[i]) return domain.clamp((i == 0) == m_givenSense ? domain.min() : domain.max());

  const double t = m_params[i]->eval();
  // On a closed basis a value outside the domain still names a place on the curve. It is
  // normalised later, together with the other trim: -90 to 0 becomes 270 to 360.
  if (domain.isClosed()) return t;
  if (domain.hasLowerBound() && std::abs(t - domain.min()) < krLinear::epsilonTol)
    return domain.min();
  if (domain.hasUpperBound() && std::abs(t - domain.max()) < krLinear::epsilonTol)
    return domain.max();
  if (domain.contains(t, 0)) return t;
  krOS::AppOutput::getInstance().error(
      "Error: trimmed_curve %d: A trimmed_curve entity was provided a parameter for\n"
      "  trimming which is out of the curve's domain.  Parameter value: %f\n"
      "  curve domain: %s.  The parameter will be adjusted.\n",
      getStepID(), t, domain.toString().asChar());
  // With both points there, computeTrims notices the new master and starts again, so the t
  // returned here is dropped. Otherwise adjust_trim_parameters brings it into the domain: -1 to 2
  // on a domain of 0 to 3 becomes 0 to 2.
  if (m_points[0] && m_points[1]) m_master = Cartesian;
  return t;
}

void trimmed_curve::computeTrims() const {
  const parametric_domain domain = m_basis->domain();
  const trimming_preference master = m_master;
  for (int i : {0, 1}) {
    m_trims[i] = evalTrim(i, domain);
    // Both trims must come from the same representation. This happens once at most: with Cartesian
    // and both points, evalTrim no longer reaches the parameters.
    if (m_master != master) return computeTrims();
  }
  // Starts from the given sense each time, because the next call may turn m_sense and an earlier
  // result must not carry over.
  m_sense = m_givenSense;
  adjust_trim_parameters(m_trims[0], m_trims[1], m_sense, domain, m_master == Cartesian);
  m_approximation.reset();
  m_upToDate = true;
}

double trimmed_curve::findBasisParam(double t) const {
  update();
  return convert_trim_param_to_basis(t, m_trims[0], m_trims[1], m_sense);
}

double trimmed_curve::findTrimParam(double basisParam) const {
  update();
  return convert_basis_param_to_trim(basisParam, m_trims[0], m_trims[1], m_basis->domain(),
                                     m_sense);
}

double trimmed_curve::adjustProjectParam(double basisParam, const Point& p) const {
  const double t = findTrimParam(basisParam), length = getParametricLength();
  double end = std::clamp(t, 0.0, length);
  if (std::abs(t - end) < NQ_tol_knot) return end;
  const auto distanceAt = [&](double at) { return distance(p, evalPoint(at)); };
  // On a closed basis the parameter doesn't tell which end is nearer, so the distances decide. For
  // an arc from 0 to 120 degrees, a foot at 359.9 goes to 0 and one at 200 goes to 120.
  if (m_basis->isDomainClosed()) end = distanceAt(length) > distanceAt(0) ? 0 : length;
  // Beside a line or an arc the nearer end is the nearest point.
  if (dynamic_cast<const line*>(m_basis.get()) || dynamic_cast<const circle*>(m_basis.get()))
    return end;
  const double inside = projectBetweenTrims(p);
  // The inner point must win by more than epsilonTol, so a tie keeps the exact end.
  return distanceAt(end) - distanceAt(inside) > krLinear::epsilonTol ? inside : end;
}

// Searches an approximation, which only has to lead into the right valley, and refines the result.
double trimmed_curve::projectBetweenTrims(const Point& p) const {
  if (!m_approximation) {
    const double length = getParametricLength();
    double extent = 0;
    // The end point alone is no measure of size: after nearly a full turn it lies close to the
    // start, while the other two are far from it.
    for (const double share : {0.3, 0.6, 1.0})
      extent = std::max(extent, distance(evalPoint(0), evalPoint(share * length)));
    const kr::Reference table = new tolerance_table;
    table->setFitTolerance(1e-4 * extent);
    table->setAllowRationalCurves(true);
    curve_fitter fitter(table.get());
    if (fitter.fitCurve(this)) m_approximation = fitter.getSingleCurve();
    // After a failed fit the start stands in, and the caller weighs it against the end it already
    // has. The next projection tries the fit again.
    if (!m_approximation) return 0;
  }
  return refine_curve_projection(*this, p, domain().clamp(m_approximation->project(p)));
}

void trimmed_curve::getDomain(parametric_domain& domain) const {
  domain.set(0, std::abs(evalParam2() - evalParam1()), false);
}

// If the curve runs against its basis, the first derivative changes sign, while the second changes
// it twice and so stays. m_sense is read only after findBasisParam has brought it up to date.
void trimmed_curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  m_basis->eval(findBasisParam(t), p, d1, d2);
  if (!m_sense) d1.reverse();
}

void trimmed_curve::eval(double t, Point& p, Vector& d1) const {
  m_basis->eval(findBasisParam(t), p, d1);
  if (!m_sense) d1.reverse();
}

void trimmed_curve::eval(double t, Point& p) const { m_basis->eval(findBasisParam(t), p); }

double trimmed_curve::project(const Point& p) const {
  return adjustProjectParam(m_basis->project(p), p);
}

kr::Reference<curve_point_projector> trimmed_curve::createPointProjector() const {
  return new trimmed_curve_point_projector(this);
}

bool trimmed_curve::fitCurve(curve_fitter& fitter) const {
  update();
  const auto [from, to] = std::minmax(m_trims[0], m_trims[1]);
  constexpr double kMostTurns = 1000;  // more is a fault of the file, and would fill the memory
  // The negated comparison also turns away a length that is NaN. For a circle the limit is 360000
  // degrees.
  if (m_basis->isDomainClosed() && !(to - from <= kMostTurns * m_basis->getParametricLength()))
    return false;
  curve_fitter ofBasis(fitter);
  ofBasis.setDomain(from, to);
  if (!ofBasis.fitCurve(getBasisCurve())) return false;

  std::vector<nqCompactSpline> parts = cutPieces(ofBasis, *m_basis, from, to);
  if (parts.empty()) {
    krOS::AppOutput::getInstance().info(
        "Warning: Fit Trimmed curve: 0x%p (#%d)  on (%s) basis curve: 0x%p (#%d) to domain size: "
        "%lf failed.\n",
        this, getStepID(), m_basis->isDomainClosed() ? "closed" : "open", getBasisCurve(),
        m_basis->getStepID(), to - from);
    return false;
  }
  // A single piece stays one, also across its seam.
  const bool single = ofBasis.getNumCurves() == 1;
  if (single && parts.size() > 1) parts = {join_splines(parts)};
  // Against the basis, the piece that was last comes first.
  if (!m_sense) std::ranges::reverse(parts);
  const b_spline_curve_form form =
      single ? ofBasis.getCurve(0)->getCurveForm() : UnspecifiedSplineForm;
  for (nqCompactSpline& part : parts) {
    double start, end;
    part.getDomain(start, end);
    if (m_sense) {
      krNQ::reparameterise(part, start - from, end - from);
    } else {
      krNQ::reverse(part);
      // Example: trims 420 and 300, so `from` is 300 and `to` is 420. The piece from 360 to 420
      // becomes 0 to 60, and the one from 300 to 360 becomes 60 to 120.
      krNQ::reparameterise(part, to - end, to - start);
    }
    if (!fitter.addSpline(part, form, ofBasis.isExact())) return false;
  }
  return true;
}

bool trimmed_curve::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_curve::dump(file, level, name)) return false;
  file.dumpPart(getParam1(), level + 1, "param_1");
  file.dumpPart(getParam2(), level + 1, "param_2");
  file.dumpPart(getPoint1(), level + 1, "point_1");
  file.dumpPart(getPoint2(), level + 1, "point_2");
  const char* indent = file.spaces(level + 1);
  file.printf("%s  sense agreement = %s\n", indent, file.dump_bool(m_sense));
  // They differ, for example, for trims 3 and 1 with sense true on an open basis, where the order
  // of the trims prevails.
  if (m_sense != m_givenSense)
    file.printf("%s  (the given sense and the sense being used differ.)\n", indent);
  file.printf("%s  master representation = %s\n", indent, dump_trimming_preference(m_master));
  file.dumpPart(getBasisCurve(), level + 1, "basis curve");
  return true;
}

void trimmed_curve::traverse_internal(traversal_base& traversal) {
  for (const auto& param : m_params) traversal.traverse(param.get());
  for (const auto& position : m_points) traversal.traverse(position.get());
}

kr::Reference<trimmed_curve> createTrimmedCurve(const kr::Reference<curve>& basis) {
  if (!basis || !basis->isBounded()) return nullptr;
  const parametric_domain domain = basis->domain();
  return new trimmed_curve(basis, domain.min(), domain.max(), true);
}

}  // namespace krModelDefn
