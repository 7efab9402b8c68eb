/*
 * Turns conditions on a spline into calls of the kernel's least squares solver. The constructor
 * opens the system and ties the control points that the form makes one; conditions follow, and
 * solve() comes last. The calls share m_status, which is how an earlier refusal reaches solve().
 * fitToCurve runs this whole course for a function.
 */
#include "modeldefn/curvenet/utilities/CurveSystem.h"

namespace krModeling {

using krLinear::Vector;

// m_status and m_dim must stay declared before m_system, because opening it uses both. A spline of
// more than three dimensions is passed as none, since a Vector has no more coordinates to give.
CurveSystem::CurveSystem(nq_spline* spline, int form)
    : m_dim(spline ? spline->dim : 1),
      m_system(nq_mvls_ob(m_dim <= 3 ? spline : nullptr, 0, &m_status)) {
  if (form == 1) nq_mvls_eq_wrap_bnd(m_system, 0, 0, 1, &m_status);
  if (form == 2) nq_mvls_eq_per(m_system, 0, 0, &m_status);
  nq_mvls_fix(m_system, &m_status);
}

// The solver counts single coordinates: 11 left over in three dimensions make 3 whole points.
int CurveSystem::freePoints() { return nq_mvls_unused_hard_freedom(m_system, &m_status) / m_dim; }

void CurveSystem::require(double t, int order, const Vector& value) {
  nq_mvls_hc_dp(m_system, 0, 1, &t, &order, &value.x, &m_status);
}

void CurveSystem::requireParallel(double t, const Vector& direction) {
  const int order = 1;
  nq_mvls_parallel_h(m_system, 0, &t, &order, &direction.x, &m_status);
}

void CurveSystem::requireComponent(double t, int order, const Vector& direction, double value) {
  nq_mvls_dot_h(m_system, 0, &t, &order, &direction.x, value, &m_status);
}

// The two terms, weighted 1 and -1, form one condition on their difference, which enters with the
// submit.
void CurveSystem::requireEqual(double t0, double t1, int order) {
  nq_mvls_peq_dPi(m_system, 1, 0, &t0, &order, 0, &m_status);
  nq_mvls_peq_dPi(m_system, -1, 0, &t1, &order, 0, &m_status);
  nq_mvls_submit_hc(m_system, &m_status);
}

void CurveSystem::wish(double t, int order, const Vector& value, double weight) {
  nq_mvls_sc_dp(m_system, 0, 1, &t, &order, &value.x, weight, &m_status);
}

void CurveSystem::wishSmooth(double weight) { nq_haze_bs_smooth(m_system, 0, weight, &m_status); }

void CurveSystem::wishUnchanged(double weight) {
  nq_mvls_haze_same(m_system, 0, weight, &m_status);
}

bool CurveSystem::solve() {
  nq_mvls_solve(m_system, &m_status);
  // Negative statuses still count as success.
  return m_status <= 0;
}

// degree + 1 samples decide a span, so what the knots can hold is met exactly.
bool fitToCurve(nq_spline* spline, int form, const std::function<Vector(double)>& curve,
                std::span<const double> exactAt) {
  if (!spline) return false;
  CurveSystem system(spline, form);
  system.require(*spline->first->kn, 0, curve(*spline->first->kn));
  // In the other forms the end is the start, which is already required.
  if (form == 0) system.require(*spline->end->kn, 0, curve(*spline->end->kn));
  for (double t : exactAt) system.require(t, 0, curve(t));
  nq_haze samples;
  nq_haze_bs_init(spline, spline->deg + 1, 1, &samples);
  // An open cubic of four spans gets 16 samples for its 7 control points.
  for (double t; nq_haze_bs(&samples, &t, nullptr);) system.wish(t, 0, curve(t), 1);
  return system.solve();
}

}  // namespace krModeling
