#pragma once

#include <optional>

#include "krNQ/nqCompactSurface.h"
#include "modeldefn/curvenet/editing/ObjectEditor.h"

namespace krModeling {

// What stays along a boundary; also the number of rows of CVs that stay.
enum ObjectEditorEdgeConstraintType : int {
  kEdgeFree = 0,
  kEdgeKeepsPosition = 1,
  kEdgeKeepsTangent = 2,
  kEdgeKeepsCurvature = 3
};

// Edits a surface of up to three dimensions, which must outlive it. Its knots are clamped at once,
// apart from periodic directions.
class SurfaceEditor : public ObjectEditor {
 public:
  SurfaceEditor(krNQ::nqCompactSurface& surface, int flags);

  // Edge 0 is v = vmin, 1 u = umax, 2 v = vmax, 3 u = umin. At first all keep their position.
  void update_edge_constraint_type(int edge, ObjectEditorEdgeConstraintType type);
  ObjectEditorEdgeConstraintType get_edge_constraint_type(int edge) const;

  void update_constraint_dir(Constraint* constraint, const double* dir, double scale) override;
  // Counted in u and in v, without the rows that stay.
  void get_constraint_affected_cvs(Constraint* constraint, int* first, int* last) override;
  void save_revertPositions() override { m_saved = m_surface; }
  void revert_savedPositions() override;

  bool constraints_have_enough_free_cvs() override;  // a tangent needs two in each direction
  bool set_solver_equivalences() override;
  bool set_solver_constants() override;
  nq_ob* get_geom_copy() override { return m_surface.toNQ(); }
  Constraint* new_constraint() override { return new SurfaceConstraint; }
  Constraint* new_constraint(Constraint::Type type, const double* param) override;

 private:
  void replace_input_geom(nq_ob* geom) override;
  void renew_constraint_geom() override;
  int num_params() const override { return 2; }

  krNQ::nqCompactSurface& m_surface;
  std::optional<krNQ::nqCompactSurface> m_saved;
  int m_heldRows[4] = {1, 1, 1, 1};
};

}  // namespace krModeling
