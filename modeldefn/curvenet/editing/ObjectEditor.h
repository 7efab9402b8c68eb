#pragma once

#include <memory>

#include "kr/list.h"
#include "modeldefn/curvenet/editing/Constraints.h"

namespace krModeling {

// Reshapes a curve or surface of the caller's, in place, so that it meets constraints:
//
//   Constraint* handle = editor.add_constraint(Constraint::kPosition, param);
//   editor.initialize();
//   while (dragging) editor.update_constraint_pos(handle, target), editor.doExecute();
//
// New positions and directions reuse the solver; every other change has it built anew by the next
// doExecute(). The editor owns its constraints and serves one thread at a time.
class ObjectEditor {
 public:
  enum Flag : int {
    kPreProcess = 1,          // curves: space and stretch before solving, as the bits below ask
    kRigidStretch = 2,        // two constraints turn and scale the curve
    kAffectsAll = 1 | 4 | 8,  // with any of these a constraint is said to affect the whole curve
    kChordSpacing = 32,       // inner constraints slide to parameters spaced like their targets
    kQuintic = 64,            // a lower degree is raised to 5 at once
    kStretch = 128,           // bend the whole curve smoothly to the targets
    kFreeAllCVs = 256         // not only those near the constraints may move
  };
  enum Result : int { kSolved = 0, kTooFewFreeCVs = 1, kFailed = 2 };

  explicit ObjectEditor(int flags);
  virtual ~ObjectEditor();
  ObjectEditor(const ObjectEditor&) = delete;
  ObjectEditor& operator=(const ObjectEditor&) = delete;

  virtual void setFlags(int flags) { m_flags = flags; }
  virtual int getFlags() { return m_flags; }

  // `param` holds one number for a curve, two for a surface.
  Constraint* add_constraint(Constraint::Type type, const double* param);
  void remove_constraint(Constraint*& constraint);  // deletes it and clears the pointer
  const kr::list<Constraint*>& get_constraint_list() const { return m_constraints; }
  // Once: all targets become the present shape, as will those of later constraints. doExecute()
  // does it if the caller hasn't, and then overwrites the targets set so far.
  void initialize();

  void update_constraint_pos(Constraint* constraint, const double* pos);
  // A curve's derivative is to be dir times scale. A surface's normal is to be dir, with the
  // derivatives scale times as long.
  virtual void update_constraint_dir(Constraint* constraint, const double* dir, double scale) = 0;
  void update_constraint_param(Constraint* constraint, const double* param);
  void update_constraint_type(Constraint* constraint, Constraint::Type type);
  void set_constraint_num_affected_cvs(Constraint* constraint, const int* counts);
  void get_constraint_num_affected_cvs(Constraint* constraint, int* counts);
  virtual void get_constraint_affected_cvs(Constraint* constraint, int* first, int* last) = 0;
  void geometry_changed();  // by anyone else

  // A Result. A constraint whose CVs must all stay does no harm while its target does too, and
  // fails once that is moved. kTooFewFreeCVs is also the answer to two targets for one place, as
  // where a closed curve ends; equal ones count as one.
  // Only a stretch changes the geometry when the solver fails.
  virtual int doExecute();

  // Keeps the shape, and brings it back.
  virtual void save_revertPositions() {}
  virtual void revert_savedPositions() {}

  // The steps of doExecute().
  virtual bool preProcessGeom() { return false; }  // true when the solver must be built anew
  virtual void postProcessGeom() {}
  virtual bool set_solver_equivalences() = 0;
  virtual bool set_solver_constants() = 0;
  virtual nq_ob* get_geom_copy() = 0;  // this and the new constraints are the caller's
  virtual Constraint* new_constraint() = 0;
  virtual Constraint* new_constraint(Constraint::Type type, const double* param) = 0;

 protected:
  virtual bool constraints_have_enough_free_cvs() { return true; }
  virtual void replace_input_geom(nq_ob* geom) = 0;
  virtual void renew_constraint_geom() = 0;  // hands all constraints a copy of the present shape
  virtual int num_params() const = 0;

  bool isOn(int mask) const { return m_flags & mask; }
  ConstraintSolver* solver() const { return m_solver.get(); }
  int init_solver();
  void cleanup_solver();

 private:
  bool set_free_cvs();
  int prepare_solver();

  std::unique_ptr<ConstraintSolver> m_solver;
  kr::list<Constraint*> m_constraints;
  bool m_initialized = false;
  int m_flags;
};

}  // namespace krModeling
