#pragma once

#include "krNQ/Owned.h"
#include "nq/nq_fit.h"

namespace krModeling {

// Moves the control points (CVs) of a spline or surface as little as it takes to give points and
// derivatives the values of variables. It is solved once for all values, so that an update is one
// product. The calls come in the order below; false tells that the kernel refused.
class ConstraintSolver {
 public:
  enum Submission : int { kAccepted = 0, kContradicts = 1, kRefused = 2 };

  explicit ConstraintSolver(nq_ob* geom);  // takes it over
  ~ConstraintSolver();
  ConstraintSolver(const ConstraintSolver&) = delete;
  ConstraintSolver& operator=(const ConstraintSolver&) = delete;

  nq_ob* get_geom() { return m_geom; }  // whole once every variable has its value

  // ---- Which CVs may move; at first all

  bool set_all_cvs_constant();
  bool set_cv_free(int i, int j);   // curves pass j = 0
  bool set_curve_equivalences();    // of a closed or periodic curve
  bool set_surface_equivalences();  // at seams and poles
  // rows[0] to rows[3] tell how many rows stay at v = vmin, u = umax, v = vmax and u = umin.
  bool set_constant_surface_boundary(const int* rows);
  bool before_constraints();

  // ---- Equations

  // The derivative of these orders at `param` is variable `index`. Refused where no CV may move.
  int submit_constraint(const double* param, int du, int dv, int index);
  bool add_haze_constraint();  // what the equations leave free stays where it is
  bool after_constraints();

  // ---- Updates

  bool update_symbolic_var(int index, const double* value);

 private:
  krNQ::Owned<nq_ob> m_geom;
  nq_mvls* m_problem;
  nq_mvls_mod* m_modifier = nullptr;
};

}  // namespace krModeling
