#pragma once

#include <algorithm>

#include "krNQ/NQShared.h"

// Targets for one place of a curve or surface. An editor (ObjectEditor.h) makes and owns them, and
// it is through the editor that all but the target's own values are changed.

namespace krModeling {

class ConstraintSolver;

class Constraint {
 public:
  enum Type : int { kPosition = 0, kPositionAndTangent = 1 };

  Type type;
  double param[2] = {};  // curves use the first of two, here and below
  double pos[3] = {};
  double dir[3] = {};  // a curve's unit tangent, a surface's normal
  double magn = 1;     // a curve's speed, a factor for a surface's derivatives
  static constexpr int kLeftToOther = -2;
  int pos_index = -1;  // the solver's variable, like the other indices; -1 without one, or
                       // kLeftToOther where an earlier constraint has to see to the target
  int num_affected_cvs[2] = {};
  bool repeats = false;  // an earlier constraint has the same target point: at one place both hold

  explicit Constraint(Type type) : type(type) {}
  virtual ~Constraint() = default;

  virtual bool set_free_cvs(ConstraintSolver* solver) = 0;
  // Counts `index` up for each equation. 1 when one contradicts earlier ones, else 0; those that
  // no free CV can serve are left out.
  virtual int add_to_solver(ConstraintSolver* solver, int& index) = 0;
  virtual void update_solver(ConstraintSolver* solver) = 0;
  virtual void set_param(const double* values) { std::copy_n(values, 2, param); }
  virtual void set_dir(const double* values) { std::copy_n(values, 3, dir); }
  virtual void get_param(double* out) { std::copy_n(param, 2, out); }
  // The CVs that weigh most at the parameter; first is above last when it is not in the domain.
  virtual void get_affected_cvs(int* first, int* last) = 0;
  // Limits the number of affected CVs: from one, or two for a tangent, up to the order.
  virtual void fix_num_affected_cvs() = 0;
  virtual void initialize() = 0;  // the targets become the present shape
  // Whether the solved geometry comes to `pos`, also by chance where the constraint was left out.
  virtual bool is_met(const nq_ob* geom) const = 0;
  // How far its tangents would lead from end to end of the domain.
  virtual double tangent_reach() const = 0;

  void set_pos(const double* values) { std::copy_n(values, 3, pos); }
  void set_magn(double value) { magn = value; }
  void set_num_affected_cvs(const int* counts);
  void get_num_affected_cvs(int* out) const { std::copy_n(num_affected_cvs, 2, out); }

  bool has_tangent() const { return type == kPositionAndTangent; }
  bool has_target_of(const Constraint& other) const;  // apart from tangents
};

class CurveConstraint : public Constraint {
 public:
  krNQ::NQSharedHandle<nq_spline> curve;  // a copy of what is edited
  int dir_index = -1;

  CurveConstraint() : Constraint(kPosition) {}
  CurveConstraint(krNQ::NQSharedHandle<nq_spline> curve, Type type, const double* param);

  bool set_free_cvs(ConstraintSolver* solver) override;
  int add_to_solver(ConstraintSolver* solver, int& index) override;
  void update_solver(ConstraintSolver* solver) override;
  void get_affected_cvs(int* first, int* last) override;
  void fix_num_affected_cvs() override;
  void initialize() override;
  bool is_met(const nq_ob* geom) const override;
  double tangent_reach() const override;
};

// A new direction tilts the tangent plane and keeps the lengths of the derivatives.
class SurfaceConstraint : public Constraint {
 public:
  krNQ::NQSharedHandle<nq_surface> surface;  // a copy of what is edited
  int du_index = -1, dv_index = -1;
  double target_du[3] = {}, target_dv[3] = {};
  double du[3] = {}, dv[3] = {}, normal[3] = {};  // the surface's when the parameter was set

  SurfaceConstraint() : Constraint(kPosition) {}
  SurfaceConstraint(krNQ::NQSharedHandle<nq_surface> surface, Type type, const double* param);

  bool set_free_cvs(ConstraintSolver* solver) override;
  int add_to_solver(ConstraintSolver* solver, int& index) override;
  void update_solver(ConstraintSolver* solver) override;
  void set_param(const double* values) override;
  void set_dir(const double* values) override;
  void get_affected_cvs(int* first, int* last) override;
  void fix_num_affected_cvs() override;
  void initialize() override;
  bool is_met(const nq_ob* geom) const override;
  double tangent_reach() const override;
};

}  // namespace krModeling
