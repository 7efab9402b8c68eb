/*
 * Solves for a shape that meets the constraints on a copy of the geometry, and hands the result
 * back only if every constraint is met and the shape hasn't grown out of all proportion. The
 * solver is kept between runs of doExecute(), which builds one when there is none. Edits that
 * change what the solver was built from drop it through cleanup_solver(), while new target
 * positions are passed to the one in place. Subclasses supply the geometry, the constraints and
 * the steps special to curves or surfaces.
 */
#include "modeldefn/curvenet/editing/ObjectEditor.h"

#include "krLinear/Range.h"
#include "krLinear/operations.h"
#include "modeldefn/curvenet/editing/ConstraintSolver.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

// For a curve the second number is 0 and param[1] is never read, as the caller's array may hold
// just one. Callers here pass a temporary's data(), which is gone after the statement.
std::array<double, 2> padded(const double* param, int count) {
  return {param[0], count > 1 ? param[1] : 0};
}

bool hasFiniteTargets(const Constraint* c) {
  using nqv::Vec;
  // One sum tests both vectors, since an infinity or NaN in either leaves the sum not finite. The
  // direction counts only for a constraint that has a tangent.
  return nqv::isFinite(Vec(c->pos) + (c->has_tangent() ? c->magn * Vec(c->dir) : Vec()));
}

// How far an edit may reach: from corner to corner of a box round the control points and the
// targets, and on along tangents, which may be pulled much longer than the shape.
double extentOf(const nq_ob* geom, const kr::list<Constraint*>& constraints) {
  krLinear::Range3d box;
  if (const nq_mmbox* cvs = nq_box(geom)) box.set(cvs->min, cvs->max);
  double reach = 0;
  for (const Constraint* constraint : constraints) {
    box.include(constraint->pos);
    // The longest reach counts, not the sum: a box from (0, 0, 0) to (3, 4, 0) with reaches 1 and
    // 2 gives 5 + 2 = 7.
    reach = std::max(reach, constraint->tangent_reach());
  }
  return krLinear::distance(box.min, box.max) + reach;
}

}  // namespace

ObjectEditor::ObjectEditor(int flags) : m_flags(flags) {}

ObjectEditor::~ObjectEditor() {
  for (Constraint* constraint : m_constraints) delete constraint;
}

Constraint* ObjectEditor::add_constraint(Constraint::Type type, const double* param) {
  Constraint* constraint = new_constraint(type, padded(param, num_params()).data());
  m_constraints.append(constraint);
  // Constraints added before initialize() get their turn there; a later one would otherwise be
  // left out, as initialize() works only once.
  if (m_initialized) constraint->initialize();
  cleanup_solver();
  return constraint;
}

void ObjectEditor::remove_constraint(Constraint*& constraint) {
  Constraint* gone = std::exchange(constraint, nullptr);
  // Only a constraint found in the list is deleted, but the caller's pointer is cleared in either
  // case.
  if (m_constraints.eraseMatching(gone)) delete gone;
  cleanup_solver();
}

void ObjectEditor::initialize() {
  if (std::exchange(m_initialized, true)) return;
  for (Constraint* constraint : m_constraints) constraint->initialize();
}

void ObjectEditor::update_constraint_pos(Constraint* constraint, const double* pos) {
  // The solver stays, and update_solver() brings it the new target in the next doExecute().
  constraint->set_pos(pos);
}

void ObjectEditor::update_constraint_param(Constraint* constraint, const double* param) {
  constraint->set_param(padded(param, num_params()).data());
  cleanup_solver();
}

void ObjectEditor::update_constraint_type(Constraint* constraint, Constraint::Type type) {
  constraint->type = type;
  constraint->fix_num_affected_cvs();
  cleanup_solver();
}

void ObjectEditor::set_constraint_num_affected_cvs(Constraint* constraint, const int* counts) {
  constraint->set_num_affected_cvs(counts);
  cleanup_solver();
}

void ObjectEditor::get_constraint_num_affected_cvs(Constraint* constraint, int* counts) {
  constraint->get_num_affected_cvs(counts);
}

void ObjectEditor::geometry_changed() {
  // The solver works on a copy of the former geometry, so it can't be used any further.
  cleanup_solver();
  renew_constraint_geom();
}

int ObjectEditor::doExecute() {
  initialize();
  if (!std::ranges::all_of(m_constraints, hasFiniteTargets)) {
    cleanup_solver();
    return kFailed;
  }
  // This has to come before the solver is built, so that its copy is taken from the geometry as
  // preprocessed.
  if (preProcessGeom()) geometry_changed();
  if (!m_solver)
    if (const int result = init_solver()) return result;
  // Measured before the constraints update the solver, since that changes the very geometry
  // measured here. With an extent of 10, a result that reaches beyond 10000 is rejected.
  const double extent = extentOf(m_solver->get_geom(), m_constraints);
  for (Constraint* constraint : m_constraints) constraint->update_solver(solver());
  // Constraints that all but contradict each other leave little more than rounding errors, or are
  // met by a shape that swings out thousands of times as far as it should reach.
  constexpr double kMostGrowth = 1000;
  const bool isThrown =
      extent > NQ_tol_dist && extentOf(m_solver->get_geom(), m_constraints) > kMostGrowth * extent;
  // The first constraint missed, in list order, alone decides between the two failure results
  // below.
  const auto missed = std::ranges::find_if_not(
      m_constraints, [&](const Constraint* c) { return c->is_met(m_solver->get_geom()); });
  if (missed != m_constraints.end() || isThrown) {
    const bool wasDraggedOffItsLike =
        missed != m_constraints.end() && (*missed)->pos_index == Constraint::kLeftToOther;
    // The solver's geometry now has the rejected shape; the next run starts again from a copy of
    // the input.
    cleanup_solver();
    return wasDraggedOffItsLike ? kTooFewFreeCVs : kFailed;
  }
  replace_input_geom(m_solver->get_geom());
  postProcessGeom();
  return kSolved;
}

int ObjectEditor::init_solver() {
  m_solver = std::make_unique<ConstraintSolver>(get_geom_copy());
  const int result = prepare_solver();
  // doExecute() takes any solver that exists as ready, so one prepared halfway must not remain.
  if (result != kSolved) cleanup_solver();
  return result;
}

int ObjectEditor::prepare_solver() {
  if (!constraints_have_enough_free_cvs()) return kTooFewFreeCVs;
  // All CVs are held first and set_free_cvs() then releases some; in the opposite order they would
  // be held again.
  if (!isOn(kFreeAllCVs)) m_solver->set_all_cvs_constant();
  if (!set_free_cvs() || !set_solver_equivalences() || !set_solver_constants() ||
      !m_solver->before_constraints())
    return kFailed;
  int index = 0;
  for (auto it = m_constraints.begin(); it != m_constraints.end(); ++it) {
    (*it)->repeats = std::any_of(m_constraints.begin(), it, [&](const Constraint* earlier) {
      // Only earlier constraints are compared, so of three with one target the first is no repeat
      // and the other two are.
      return (*it)->has_target_of(*earlier);
    });
    if ((*it)->add_to_solver(solver(), index) != 0) return kTooFewFreeCVs;
  }
  return m_solver->add_haze_constraint() && m_solver->after_constraints() ? kSolved : kFailed;
}

void ObjectEditor::cleanup_solver() { m_solver.reset(); }

bool ObjectEditor::set_free_cvs() {
  return std::ranges::all_of(m_constraints,
                             [&](Constraint* c) { return c->set_free_cvs(solver()); });
}

}  // namespace krModeling
