/*
 * Evaluates, projects onto and fits a basis curve through a linear map of its parameter. Setting
 * or reversing the map reduces it to an offset and a speed, and toBasis() and fromBasis() then
 * carry parameters one way or the other for the rest of the code. Both also record that the basis
 * was used, which decides whether its next change is passed on. Fitting runs on the basis in its
 * own parameters, and the resulting spline is carried back.
 */
#include "modeldefn/curves/reparametrised_curve.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/point_projector.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// Lets the basis curve's own projector do the search and maps only the parameter it finds. That
// projector is made once, for the basis at construction, whereas the map is read at each call.
class reparametrised_curve_point_projector : public curve_point_projector {
 public:
  explicit reparametrised_curve_point_projector(const reparametrised_curve* target)
      : curve_point_projector(target),
        m_mapped(*target),
        m_ofBasis(createCurvePointProjector(target->getBasisCurve())) {}

  double project(const Point& p) override {
    double t;
    m_mapped.findReparametrisedParam(m_ofBasis->project(p), t);
    return t;
  }

 private:
  const reparametrised_curve& m_mapped;
  const kr::Reference<curve_point_projector> m_ofBasis;
};

}  // namespace

void reparametrised_curve::replaceBasisCurve(const kr::Reference<curve>& basis) {
  m_used = false;
  m_basis.replace(*this, basis, &reparametrised_curve::isModified);
}

void reparametrised_curve::isModified(value_modification& change) {
  // The exchange clears the mark, so after one evaluation and two changes of the basis only the
  // first change is sent on.
  if (std::exchange(m_used, false)) resendMessage(change);
}

void reparametrised_curve::mapDomain(double a, double b, double c, double d) {
  m_mapping = true;
  m_a = a, m_b = b, m_c = c, m_d = d;
  mapChanged();
}

void reparametrised_curve::reverse(bool reversed) {
  // The flag is kept even without a map, so a later mapDomain() takes it into account.
  m_reversed = reversed;
  mapChanged();
}

void reparametrised_curve::mapChanged() {
  if (m_mapping) {
    m_imageOfA = m_reversed ? m_d : m_c;
    // For [2, 4] mapped to [0, 10] the speed is 0.2 and t = 5 gives 3. Reversed, the image of 2 is
    // 10 and the speed -0.2, so t = 0 gives 4. Equal c and d get speed 0 instead of a division by
    // zero.
    m_speed = m_c == m_d ? 0 : (m_b - m_a) / (m_reversed ? m_c - m_d : m_d - m_c);
  }
  m_used = false;
  sendChange(value_changed);
}

double reparametrised_curve::toBasis(double t) const {
  m_used = true;
  return m_a + (t - m_imageOfA) * m_speed;
}

double reparametrised_curve::fromBasis(double basisParam) const {
  m_used = true;
  return m_speed == 0 ? m_imageOfA : m_imageOfA + (basisParam - m_a) / m_speed;
}

void reparametrised_curve::getDomain(parametric_domain& domain) const {
  m_basis->getDomain(domain);
  if (!m_mapping || !domain.isBounded()) return;
  // The whole domain of the basis is mapped, not just [a, b]: with [2, 4] to [0, 10] a basis
  // domain of [0, 4] becomes [-10, 10]. A reversed map swaps the two ends, hence the sorting
  // below.
  const double one = fromBasis(domain.min()), other = fromBasis(domain.max());
  domain.set(std::min(one, other), std::max(one, other), domain.isClosed());
}

void reparametrised_curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  m_basis->eval(toBasis(t), p, d1, d2);
  // By the chain rule, a reversed map flips the first derivative, while the square leaves the
  // second one's direction alone.
  d1 *= m_speed;
  d2 *= m_speed * m_speed;
}

void reparametrised_curve::eval(double t, Point& p, Vector& d1) const {
  m_basis->eval(toBasis(t), p, d1);
  d1 *= m_speed;
}

void reparametrised_curve::eval(double t, Point& p) const { m_basis->eval(toBasis(t), p); }

kr::Reference<curve_point_projector> reparametrised_curve::createPointProjector() const {
  return new reparametrised_curve_point_projector(this);
}

bool reparametrised_curve::fitCurve(curve_fitter& fitter) const {
  if (!fitter.hasRange() || m_speed == 0) return false;
  const double one = toBasis(fitter.domain().min()), other = toBasis(fitter.domain().max());
  // The copy takes the range in basis parameters, so the caller's fitter keeps its own.
  curve_fitter ofBasis(fitter);
  ofBasis.setDomain(std::min(one, other), std::max(one, other));
  const kr::Reference<b_spline_curve> fitted =
      ofBasis.fitCurve(getBasisCurve()) ? ofBasis.getSingleCurve() : nullptr;
  if (!fitted) return false;

  nqCompactSpline spline = fitted->getSpline();
  const double start = fromBasis(fitted->domain().min()), end = fromBasis(fitted->domain().max());
  // With a negative speed the start of the fitted spline belongs to the larger parameter. The
  // spline has to be turned round before it gets the ascending range.
  if (m_speed < 0) krNQ::reverse(spline);
  krNQ::reparameterise(spline, std::min(start, end), std::max(start, end));
  return fitter.addSpline(spline, UnspecifiedSplineForm, ofBasis.isExact());
}

bool reparametrised_curve::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  const char* indent = file.spaces(level + 1);
  if (m_mapping)
    file.printf("%s  mapping domain: (%f %f) to (%f %f) reverse: %s\n", indent, m_a, m_b, m_c, m_d,
                file.dump_bool(m_reversed));
  else
    file.printf("%s  not mapping domain.\n", indent);
  file.dumpPart(getBasisCurve(), level + 1, "basis curve");
  return true;
}

void reparametrised_curve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisCurve());
}

}  // namespace krModelDefn
