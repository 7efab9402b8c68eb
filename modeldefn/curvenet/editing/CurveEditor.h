#pragma once

#include <optional>

#include "krNQ/nqCompactSpline.h"
#include "modeldefn/curvenet/editing/ObjectEditor.h"

namespace krModeling {

// Edits a curve of up to three dimensions, which must outlive it. A stretch may add knots.
class CurveEditor : public ObjectEditor {
 public:
  CurveEditor(krNQ::nqCompactSpline& curve, int flags);

  void update_constraint_dir(Constraint* constraint, const double* dir, double scale) override;
  void get_constraint_affected_cvs(Constraint* constraint, int* first, int* last) override;
  void save_revertPositions() override { m_saved = m_curve; }
  void revert_savedPositions() override;

  // Spacing and stretch heed the first eight constraints with parameters of their own.
  bool preProcessGeom() override;
  bool set_solver_equivalences() override;
  bool set_solver_constants() override { return true; }
  nq_ob* get_geom_copy() override { return m_curve.toNQ(); }
  Constraint* new_constraint() override { return new CurveConstraint; }
  Constraint* new_constraint(Constraint::Type type, const double* param) override;

 protected:
  void replace_input_geom(nq_ob* geom) override;
  void renew_constraint_geom() override;
  int num_params() const override { return 1; }

 private:
  krNQ::nqCompactSpline& m_curve;
  std::optional<krNQ::nqCompactSpline> m_saved;
};

}  // namespace krModeling
