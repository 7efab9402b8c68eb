// A point of a B-spline and its derivatives are linear in the control points. So a constraint is
// one equation for its position and one more for each tangent, and it frees only those control
// points that weigh most at its parameter.

#include "modeldefn/curvenet/editing/Constraints.h"

#include "krLinear/Matrix.h"
#include "modeldefn/curvenet/editing/ConstraintSolver.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

using krLinear::Normal;
using nqv::store;
using nqv::Vec;

struct Equation {
  int du, dv;
  int& variable;
};

// The first of them is the position, which is all that some constraints have.
int submit(ConstraintSolver& solver, const Constraint& constraint,
           std::initializer_list<Equation> equations, int& index) {
  // Indices from an earlier solver must not survive: an equation that is never reached keeps -1,
  // and update() skips it.
  for (const Equation& equation : equations) equation.variable = -1;
  // The first equation that fails ends the loop, so no tangent is tried once its position is
  // refused. A refusal still returns 0, and is_met() can tell later whether the target was reached
  // all the same.
  for (const Equation& equation : equations) {
    const int result = solver.submit_constraint(constraint.param, equation.du, equation.dv, index);
    // Only accepted equations use up a number, so the variables stay consecutive. Starting at 4, a
    // curve's position and tangent get 4 and 5 and leave index at 6. If the tangent is left to an
    // earlier constraint instead, index stays at 5.
    if (result == ConstraintSolver::kAccepted)
      equation.variable = index++;
    else if (result == ConstraintSolver::kContradicts && constraint.repeats)
      equation.variable = Constraint::kLeftToOther;
    else
      return result == ConstraintSolver::kContradicts;
    if (!constraint.has_tangent()) break;
  }
  return 0;
}

void update(ConstraintSolver& solver, int variable, const Vec& value) {
  if (variable >= 0) solver.update_symbolic_var(variable, &value.x);
}

// Takes the layout over.
void findAffected(nq_mvs layout, const Constraint& constraint, int directions, int* first,
                  int* last) {
  for (int dir = 0; dir < directions; ++dir) {
    // Starts as an empty range, so that first comes out above last if the kernel sets nothing.
    int range[] = {0, -1};
    nq_mvs_cv_rank(&layout, &constraint.param[dir], 0, constraint.num_affected_cvs[dir], range, dir,
                   nullptr);
    first[dir] = range[0], last[dir] = range[1];
  }
  nq_mvs_clean(&layout);
}

// The tolerance grows with the target's distance from the origin: at 1e6 the rounding part is
// 1e-3. With dim 2 the third coordinate doesn't count.
bool comesTo(const Constraint& constraint, const Vec& point, int dim) {
  constexpr double kRounding = 1e-9;  // far from the origin
  return nq_v_dist(&point.x, constraint.pos, dim) <=
         NQ_tol_dist + kRounding * nq_v_len(constraint.pos, dim);
}

// Whether a derivative is the target's, where another constraint has to see to that.
bool hasRepeated(int variable, const Vec& derivative, const Vec& target) {
  constexpr double kRounding = 1e-6;  // which derivatives have more of than points
  return variable != Constraint::kLeftToOther ||
         (derivative - target).length() <= kRounding * target.length() + NQ_tol_dist;
}

// A position and a tangent need two control points, and no more than degree + 1 have weight at one
// parameter. For a cubic with a tangent, 1 becomes 2 and 9 becomes 4.
void limitCount(Constraint& constraint, int dir, int degree) {
  int& count = constraint.num_affected_cvs[dir];
  count = std::min(std::max(count, constraint.has_tangent() ? 2 : 1), degree + 1);
}

// The CVs first ... last and, in a closed or periodic direction, those that repeat them.
std::vector<int> withPartners(int first, int last, int degree, int spans, int form) {
  // Degree 3 with 8 spans has 11 CVs. Periodic, the period is 8 and CV 1 brings in 9; closed, it
  // is 10 and CV 0 brings in 10; open, it is 11 and each CV stands alone. The modulo finds the
  // same partners from either end, so a CV can be listed twice. An empty range gives an empty
  // list.
  const int count = spans + degree;
  const int period = form == 2 ? spans : form == 1 ? count - 1 : count;
  std::vector<int> cvs;
  for (int i = first; i <= last; ++i)
    for (int same = i % period; same < count; same += period) cvs.push_back(same);
  return cvs;
}

}  // namespace

bool Constraint::has_target_of(const Constraint& other) const {
  return comesTo(*this, Vec(other.pos), 3);
}

void Constraint::set_num_affected_cvs(const int* counts) {
  std::copy_n(counts, 2, num_affected_cvs);
  fix_num_affected_cvs();
}

// ---- Curves

CurveConstraint::CurveConstraint(krNQ::NQSharedHandle<nq_spline> curve, Type type,
                                 const double* param)
    : Constraint(type), curve(curve) {
  CurveConstraint::set_param(param);
  if (curve) num_affected_cvs[0] = curve->deg + 1;
}

// Having no curve is no failure. An empty range of affected CVs also returns true, with nothing
// freed.
bool CurveConstraint::set_free_cvs(ConstraintSolver* solver) {
  if (!curve) return true;
  int first, last;
  get_affected_cvs(&first, &last);
  return std::ranges::all_of(
      withPartners(first, last, curve->deg, curve->n, nq_get_form_bs(curve.get())),
      [&](int i) { return solver->set_cv_free(i, 0); });
}

int CurveConstraint::add_to_solver(ConstraintSolver* solver, int& index) {
  return submit(*solver, *this, {{0, 0, pos_index}, {1, 0, dir_index}}, index);
}

// dir has unit length, so magn turns it back into the derivative that the second equation stands
// for.
void CurveConstraint::update_solver(ConstraintSolver* solver) {
  update(*solver, pos_index, Vec(pos));
  update(*solver, dir_index, magn * Vec(dir));
}

void CurveConstraint::get_affected_cvs(int* first, int* last) {
  nq_mvs layout;
  nq_mvs_of_bs(curve.get(), &layout);
  findAffected(layout, *this, 1, first, last);
}

void CurveConstraint::fix_num_affected_cvs() {
  if (curve) limitCount(*this, 0, curve->deg);
}

void CurveConstraint::initialize() {
  if (!curve) return;
  const auto [point, derivative] = nqv::evaluate(curve.get(), param[0]);
  store(point, pos);
  store(nqv::unit(derivative), dir);
  magn = derivative.length();
}

// The position is checked whether or not it got an equation, the tangent only where it was left to
// an earlier constraint.
bool CurveConstraint::is_met(const nq_ob* geom) const {
  const auto [point, derivative] = nqv::evaluate(geom, param[0]);
  return comesTo(*this, point, curve->dim) && hasRepeated(dir_index, derivative, magn * Vec(dir));
}

double CurveConstraint::tangent_reach() const {
  return has_tangent() && curve ? std::abs(magn) * nqv::domainOf(curve.get()).length() : 0;
}

// ---- Surfaces

SurfaceConstraint::SurfaceConstraint(krNQ::NQSharedHandle<nq_surface> surface, Type type,
                                     const double* param)
    : Constraint(type), surface(surface) {
  SurfaceConstraint::set_param(param);
  if (surface) num_affected_cvs[0] = surface->degu + 1, num_affected_cvs[1] = surface->degv + 1;
}

bool SurfaceConstraint::set_free_cvs(ConstraintSolver* solver) {
  if (!surface) return true;
  int first[2], last[2];
  get_affected_cvs(first, last);
  const auto inV = withPartners(first[1], last[1], surface->degv, surface->nsv, surface->formv);
  for (int i : withPartners(first[0], last[0], surface->degu, surface->nsu, surface->formu))
    for (int j : inV)
      if (!solver->set_cv_free(i, j)) return false;
  return true;
}

int SurfaceConstraint::add_to_solver(ConstraintSolver* solver, int& index) {
  return submit(*solver, *this, {{0, 0, pos_index}, {1, 0, du_index}, {0, 1, dv_index}}, index);
}

void SurfaceConstraint::update_solver(ConstraintSolver* solver) {
  update(*solver, pos_index, Vec(pos));
  update(*solver, du_index, magn * Vec(target_du));
  update(*solver, dv_index, magn * Vec(target_dv));
}

// Refreshes the derivatives and the normal that set_dir() tilts. The targets themselves stay as
// they were until set_dir() runs again.
void SurfaceConstraint::set_param(const double* values) {
  Constraint::set_param(values);
  nq_eval2_1normal(param[0], param[1], surface.get(), 1, nullptr, du, dv, normal);
}

void SurfaceConstraint::set_dir(const double* values) {
  Constraint::set_dir(values);
  // The rotation that takes the surface's normal to the new direction carries du and dv along, so
  // their lengths and the angle between them stay. When dir equals the normal, the targets are du
  // and dv themselves.
  krLinear::AffineMatrix tilt;
  tilt.rotate(Normal(normal), Normal(dir));
  store(Vec(du) * tilt, target_du);
  store(Vec(dv) * tilt, target_dv);
}

void SurfaceConstraint::get_affected_cvs(int* first, int* last) {
  nq_mvs layout;
  nq_mvs_of_srf(surface.get(), &layout);
  findAffected(layout, *this, 2, first, last);
}

void SurfaceConstraint::fix_num_affected_cvs() {
  if (!surface) return;
  limitCount(*this, 0, surface->degu);
  limitCount(*this, 1, surface->degv);
}

void SurfaceConstraint::initialize() {
  if (!surface) return;
  nq_eval2_0(param[0], param[1], surface.get(), pos);
  set_dir(normal);
}

bool SurfaceConstraint::is_met(const nq_ob* geom) const {
  const auto* solved = static_cast<const nq_surface*>(geom);
  const nqv::SurfacePoint at = nqv::evaluate(solved, param[0], param[1], 1);
  return comesTo(*this, at.P, solved->dim) && hasRepeated(du_index, at.Su, magn * Vec(target_du)) &&
         hasRepeated(dv_index, at.Sv, magn * Vec(target_dv));
}

double SurfaceConstraint::tangent_reach() const {
  if (!has_tangent() || !surface) return 0;
  double d[4];
  nq_domain(surface.get(), d);
  // The longer of the two ways counts. d holds the minima of u and v, then their maxima.
  return std::abs(magn) *
         std::max(nq_v_len(target_du, 3) * (d[2] - d[0]), nq_v_len(target_dv, 3) * (d[3] - d[1]));
}

}  // namespace krModeling
