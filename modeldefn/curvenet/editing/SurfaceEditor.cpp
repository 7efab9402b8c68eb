/*
 * Supplies the surface side of constraint editing: which control points may move, which stay, and
 * how the geometry goes to the solver and back. The constructor first clamps the open directions,
 * so that the outer rows of control points lie on the edges. From then on the number of rows held
 * at each edge serves both the solver's constants and the range left to a constraint.
 */
#include "modeldefn/curvenet/editing/SurfaceEditor.h"

#include "krNQ/functions.h"
#include "modeldefn/curvenet/editing/ConstraintSolver.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace krModeling {
namespace {

// Only with clamped knots do the rows of control points that are to hold the edges lie on them.
void clampOpenDirections(krNQ::nqCompactSurface& surface) {
  const krNQ::OwnedSurface clamped(surface.toNQ());
  if (!clamped) return;
  if (surface.formU != 2) surfalign::clampKnots(clamped, 0);
  if (surface.formV != 2) surfalign::clampKnots(clamped, 1);
  surface = clamped;
}

}  // namespace

SurfaceEditor::SurfaceEditor(krNQ::nqCompactSurface& surface, int flags)
    : ObjectEditor(flags), m_surface(surface) {
  KR_CHECK(surface.dim <= 3);
  clampOpenDirections(surface);
  if (isOn(kQuintic)) krNQ::raiseDegree(surface, 5, 5);
}

void SurfaceEditor::update_edge_constraint_type(int edge, ObjectEditorEdgeConstraintType type) {
  KR_CHECK(nqv::isEdge(edge));
  m_heldRows[edge] = type;
  // A solver set up with the old rows would hold the wrong control points.
  cleanup_solver();
}

ObjectEditorEdgeConstraintType SurfaceEditor::get_edge_constraint_type(int edge) const {
  KR_CHECK(nqv::isEdge(edge));
  return ObjectEditorEdgeConstraintType(m_heldRows[edge]);
}

void SurfaceEditor::update_constraint_dir(Constraint* constraint, const double* dir, double scale) {
  constraint->set_dir(dir);
  constraint->set_magn(scale);
}

void SurfaceEditor::get_constraint_affected_cvs(Constraint* constraint, int* first, int* last) {
  constraint->get_affected_cvs(first, last);
  // With 8 CVs in u, one row held at each end and 0 to 3 affected, 1 to 3 remain; first ends up
  // above last when none is free. A periodic direction has no edge to hold.
  if (m_surface.formU != 2) {
    first[0] = std::max(first[0], m_heldRows[3]);
    last[0] = std::min(last[0], m_surface.getNumUCVs() - m_heldRows[1] - 1);
  }
  if (m_surface.formV != 2) {
    first[1] = std::max(first[1], m_heldRows[0]);
    last[1] = std::min(last[1], m_surface.getNumVCVs() - m_heldRows[2] - 1);
  }
}

void SurfaceEditor::revert_savedPositions() {
  if (!m_saved) return;
  // The snapshot is kept, so a later revert can use it again.
  m_surface = *m_saved;
  geometry_changed();
}

bool SurfaceEditor::constraints_have_enough_free_cvs() {
  return std::ranges::all_of(get_constraint_list(), [&](Constraint* constraint) {
    int first[2], last[2];
    get_constraint_affected_cvs(constraint, first, last);
    return !constraint->has_tangent() || (last[0] > first[0] && last[1] > first[1]);
  });
}

bool SurfaceEditor::set_solver_equivalences() { return solver()->set_surface_equivalences(); }

bool SurfaceEditor::set_solver_constants() {
  return solver()->set_constant_surface_boundary(m_heldRows);
}

Constraint* SurfaceEditor::new_constraint(Constraint::Type type, const double* param) {
  return new SurfaceConstraint(m_surface.toNQ(), type, param);
}

void SurfaceEditor::replace_input_geom(nq_ob* geom) {
  m_surface.fromNQ(static_cast<nq_surface*>(geom));
}

void SurfaceEditor::renew_constraint_geom() {
  const krNQ::NQSharedHandle<nq_surface> copy(m_surface.toNQ());
  // The constraints share one fresh copy; the cast relies on both new_constraint() overloads
  // making a SurfaceConstraint.
  for (Constraint* constraint : get_constraint_list())
    static_cast<SurfaceConstraint*>(constraint)->surface = copy;
}

}  // namespace krModeling
