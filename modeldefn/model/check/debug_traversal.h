#pragma once

#include "krNQ/NQShared.h"
#include "modeldefn/brepfit/brep_fitter.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/model/check/obj_type_select.h"
#include "modeldefn/presentation/model_definition.h"
#include "modeldefn/presentation/traversal.h"
#include "modeldefn/surfaces/b_spline_surface.h"

namespace krModelDefn {

// Hands the selected curves, surfaces and shells of a definition to a derived class: as NURBS, in
// world space, once for each instance. Faces give their fitted shell if shells are selected, else
// their surfaces, else their edges. It doesn't look into the leaves of hierarchical trees. What
// can't be fitted is passed by.
class debug_traversal : public traversal {
 public:
  using ShellHandle = krNQ::NQSharedHandle<nq_shell>;

  explicit debug_traversal(const obj_type_select& selection);

  // Loads all of the model, and has it fitted if shells are selected. Nothing for null.
  void start(const kr::Reference<model_definition>& definition);

  bool curveSelected() const { return m_selection.curveSelected(); }
  bool surfaceSelected() const { return m_selection.surfaceSelected(); }
  bool shellSelected() const { return m_selection.shellSelected(); }

  kr::Reference<brep_fitter> create_brep_fitter(entity* faces);  // one for each entity

  virtual void handleSpline(krNQ::nqCompactSpline& spline) = 0;
  virtual void handleSurface(krNQ::nqCompactSurface& patch) = 0;
  virtual void handleShell(ShellHandle& shell) = 0;  // may be empty, or the model's own

  // The functions named transform... place a copy and hand it on.
  virtual void transformSpline(const kr::Reference<b_spline_curve>& spline);
  virtual void transformSurface(const kr::Reference<b_spline_surface>& patch);
  virtual void transformShell(ShellHandle shell);
  // For all edges or surfaces of a shell at once. False has them handed on one by one.
  virtual bool transformSplines(const kr::vector<kr::Reference<b_spline_curve>>&) { return false; }
  virtual bool transformSurfaces(const kr::vector<kr::Reference<b_spline_surface>>&) {
    return false;
  }

 protected:
  class entity_spline_fit* getFitOfVisited() const;  // null for none

 private:
  void visit_bspline_curve(entity* visited);
  void visit_bspline_surface(entity* visited);
  void visit_curve(entity* visited);
  void visit_brep(entity* visited);
  void handOnShell();
  void handOnSurfaces(brep_fitter& fitter);
  void handOnEdges(brep_fitter& fitter);
  kr::Reference<tolerance_table> createFitTable() const;

  kr::Reference<model_definition> m_definition;
  const obj_type_select m_selection;
  kr::unordered_map<const entity*, kr::Reference<brep_fitter>> m_fitters;
};

}  // namespace krModelDefn
