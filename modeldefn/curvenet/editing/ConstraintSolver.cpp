/*
 * Wraps the kernel's fitting problem stage by stage and turns its status codes into booleans or a
 * Submission. The stages feed one another: freedoms and equivalences shape m_problem,
 * before_constraints() readies it for equations, and after_constraints() solves it into
 * m_modifier, through which update_symbolic_var() then sets values.
 */
#include "modeldefn/curvenet/editing/ConstraintSolver.h"

namespace krModeling {
namespace {

// Makes a kernel call whose last argument is its status. "Nothing to do" is no failure.
template <class Call, class... Arguments>
bool succeeds(Call call, Arguments... arguments) {
  int status = 0;
  call(arguments..., &status);
  return status <= 0;
}

}  // namespace

ConstraintSolver::ConstraintSolver(nq_ob* geom)
    : m_geom(geom), m_problem(nq_mvls_ob(geom, 1, nullptr)) {}

// The geometry goes last, since members are destroyed after this body, so it outlives the problem
// built on it.
ConstraintSolver::~ConstraintSolver() {
  nq_mvls_db(&m_problem);
  nq_mvls_mod_delete(&m_modifier);
}

bool ConstraintSolver::set_all_cvs_constant() { return succeeds(nq_mvls_con_mvs, m_problem, 0); }

bool ConstraintSolver::set_cv_free(int i, int j) {
  const int cv[] = {i, j};
  return succeeds(nq_mvls_var_mx, m_problem, 0, cv);
}

// Form 1 is closed and ties the end control points, form 0 is open and succeeds without a call,
// and the rest is taken as periodic.
bool ConstraintSolver::set_curve_equivalences() {
  const int form = nq_get_form_bs(static_cast<nq_spline*>(get_geom()));
  return form == 1 ? succeeds(nq_mvls_eq_wrap_bnd, m_problem, 0, 0, 1)
                   : form == 0 || succeeds(nq_mvls_eq_per, m_problem, 0, 0);
}

bool ConstraintSolver::set_surface_equivalences() {
  return succeeds(nq_mvls_eq_srf_form_pole, m_problem, 0);
}

bool ConstraintSolver::set_constant_surface_boundary(const int* rows) {
  return succeeds(nq_mvls_con_srf_bnd_1, m_problem, 0, rows[0], rows[1], rows[2], rows[3]);
}

bool ConstraintSolver::before_constraints() {
  return succeeds(nq_mvls_fix, m_problem) && succeeds(nq_mvls_sym, m_problem);
}

int ConstraintSolver::submit_constraint(const double* param, int du, int dv, int index) {
  constexpr int kDependsOnOthers = 3;
  const int orders[] = {du, dv};
  int status = 0;
  nq_mvls_peq_dPi(m_problem, 1, 0, param, orders, 0, &status);
  nq_mvls_peq_sym(m_problem, -1, index, &status);
  nq_mvls_submit_hc(m_problem, &status);
  // Stricter than succeeds(): a negative status is no acceptance here, as the caller gives each
  // accepted equation a variable.
  return status == 0 ? kAccepted : status == kDependsOnOthers ? kContradicts : kRefused;
}

bool ConstraintSolver::add_haze_constraint() {
  return succeeds(nq_mvls_haze_same, m_problem, 0, 1.0);
}

bool ConstraintSolver::after_constraints() {
  return succeeds(nq_mvls_solve_sym, m_problem, &m_modifier) &&
         succeeds(nq_mvls_mod_init, m_modifier, 0);
}

bool ConstraintSolver::update_symbolic_var(int index, const double* value) {
  return succeeds(nq_mvls_mod_set, m_modifier, index, value);
}

}  // namespace krModeling
