#include "modeldefn/model/check/debug_traversal.h"

#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/model.h"
#include "modelbase/nurbs/transform.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/top_shape.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/model/algorithms/fitter_for_faces.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/topology/shell.h"

namespace krModelDefn {

debug_traversal::debug_traversal(const obj_type_select& selection) : m_selection(selection) {
  xform.enable();
  container.enable();
  assembly.enable();
  if (curveSelected()) {
    connect(callback.type(typeid(b_spline_curve)), &debug_traversal::visit_bspline_curve);
    connect(callback.type(typeid(composite_curve)), &debug_traversal::visit_curve);
    connect(callback.type(typeid(trimmed_curve)), &debug_traversal::visit_curve);
  }
  if (surfaceSelected()) {
    connect(callback.type(typeid(b_spline_surface)), &debug_traversal::visit_bspline_surface);
    connect(callback.type(typeid(curve_bounded_surface)), &debug_traversal::visit_brep);
  }
  for (const std::type_info* kind :
       {&typeid(face_surface), &typeid(oriented_face), &typeid(open_shell), &typeid(closed_shell),
        &typeid(oriented_open_shell), &typeid(oriented_closed_shell)})
    connect(callback.type(*kind), &debug_traversal::visit_brep);
}

void debug_traversal::start(const kr::Reference<model_definition>& definition) {
  if (!definition) return;
  m_definition = definition;
  model& owner = definition->base();
  if (shellSelected()) owner.splineFit.create(true, true, true, true);
  owner.unload.loadEverything();
  kr::vector<kr::Reference<shape_definition_representation>> tops;
  find_top_shape_definition_representations(&owner, tops);
  for (const auto& top : tops) traverse(top.get());
}

entity_spline_fit* debug_traversal::getFitOfVisited() const {
  if (!m_definition || !getPath()) return nullptr;
  const auto* const handle = m_definition->base().persistent.getPersistent(getPath()->getItem());
  return handle ? handle->getEntitySplineFit() : nullptr;
}

kr::Reference<tolerance_table> debug_traversal::createFitTable() const {
  const kr::Reference table = new tolerance_table(*getToleranceTable(true));
  table->setAllowRationalCurves(true);
  table->setAllowRationalSurfaces(true);
  table->setAllowPeriodicCurves(false);
  table->setAllowPeriodicSurfaces(false);
  return table;
}

kr::Reference<brep_fitter> debug_traversal::create_brep_fitter(entity* faces) {
  kr::Reference<brep_fitter>& fitter = m_fitters[faces];
  if (fitter) return fitter;
  const kr::Reference<tolerance_table> table = createFitTable();
  fitter = create_fitter_for_faces(faces, *table, brep.isClosedShellOuter());
  if (!fitter) fitter = new brep_fitter(curve_fitter(table.get()), surface_fitter(table.get()), {});
  return fitter;
}

void debug_traversal::visit_bspline_curve(entity* visited) {
  transformSpline(dynamic_cast<b_spline_curve*>(visited));
}

void debug_traversal::visit_bspline_surface(entity* visited) {
  transformSurface(dynamic_cast<b_spline_surface*>(visited));
}

void debug_traversal::visit_curve(entity* visited) {
  curve_fitter fitter(createFitTable().get());
  if (!fitter.fitCurve(dynamic_cast<curve*>(visited))) return;
  for (int i = 0; i < fitter.getNumCurves(); ++i) transformSpline(fitter.getCurve(i));
}

void debug_traversal::visit_brep(entity* visited) {
  if (shellSelected())
    handOnShell();
  else if (surfaceSelected())
    handOnSurfaces(*create_brep_fitter(visited));
  else if (curveSelected())
    handOnEdges(*create_brep_fitter(visited));
}

void debug_traversal::handOnShell() {
  entity_spline_fit* const fit = getFitOfVisited();
  if (!fit) return;
  const temporary_load load(*fit);
  transformShell(fit->getShell());
}

void debug_traversal::handOnSurfaces(brep_fitter& fitter) {
  if (fitter.getNumSurfaces() == 0 && !fitter.fitSurfaces()) return;
  kr::vector<kr::Reference<b_spline_surface>> patches;
  fitter.getSurfaces(patches);
  if (transformSurfaces(patches)) return;
  for (const auto& patch : patches)
    if (patch) transformSurface(patch);
}

void debug_traversal::handOnEdges(brep_fitter& fitter) {
  if (fitter.getNumEdges() == 0 && !fitter.fitEdges()) return;
  kr::vector<kr::Reference<b_spline_curve>> edges;
  fitter.getEdges(edges);
  if (transformSplines(edges)) return;
  for (const auto& spline : edges)
    if (spline) transformSpline(spline);
}

void debug_traversal::transformSpline(const kr::Reference<b_spline_curve>& spline) {
  krNQ::nqCompactSpline copy = spline->getSpline();
  if (const auto& toWorld = xform.getTransform(-1); !toWorld.isIdentity())
    transform(copy, toWorld.getMatrix());
  handleSpline(copy);
}

void debug_traversal::transformSurface(const kr::Reference<b_spline_surface>& patch) {
  krNQ::nqCompactSurface copy = patch->getSurface();
  if (const auto& toWorld = xform.getTransform(-1); !toWorld.isIdentity())
    transform(copy, toWorld.getMatrix());
  handleSurface(copy);
}

void debug_traversal::transformShell(ShellHandle shell) {
  if (const auto& toWorld = xform.getTransform(-1); shell && !toWorld.isIdentity()) {
    shell = nq_copy(shell.get());
    transform(shell.get(), toWorld.getMatrix());
  }
  handleShell(shell);
}

}  // namespace krModelDefn
