// Curves in space for edges that are known only in (u, v). They are made on the pcurve's own
// surface and later projected like any other, since a patch need not run at that surface's speed.
#include "modeldefn/brepfit/brep_project_edge_loop.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/curves/surface_curve.h"
#include "modeldefn/fit/pcurve_spline.h"

namespace krModelDefn::impl {
namespace {

bool lacksCurve(const edge_info& info) {
  return info.surfaceCurve && !info.curve && !info.pointSized && !info.isUnfitted;
}

// Exact wherever it can be: an error in (u, v) grows with the surface.
curve_fitter auxCurveFitter() {
  const kr::Reference table = new tolerance_table;
  table->setFitTolerance(1e-6);  // the least that a table takes
  table->setAllowRationalCurves(true);
  table->setAllowPeriodicCurves(false);
  curve_fitter fitter(table.get());
  fitter.scaleTolerance(0.01);
  return fitter;
}

// The edge's curve in (u, v), from its start to its end; null if it can't be fitted.
kr::Reference<b_spline_curve> uvCurveOf(const edge_info& info, const pcurve& onSurface) {
  const auto& input = static_cast<const edge_curve&>(*info.edge);
  const edge_curve measured(input.getEdgeStart(), input.getEdgeEnd(),
                            const_cast<pcurve*>(&onSurface), input.getSameSense());
  return fitEdgeStretch(auxCurveFitter(), onSurface.getCurve2d(), measured);
}

// The loop's curves in (u, v), in walking order and direction; none unless every edge has one.
spline_list collectLoopPCurves(const face_bound_info& bound) {
  spline_list uvCurves;
  for (const oriented_edge_info& use : bound.orientedEdges) {
    const auto uv = use.pcurve ? uvCurveOf(*use.edgeInfo, *use.pcurve) : nullptr;
    if (!uv) return {};
    uvCurves.push_back(sameOrientation(bound, use) ? uv : reversedCopy(*uv));
  }
  return uvCurves;
}

void restoreEdgeDirections(const face_bound_info& bound, spline_list& uvCurves) {
  for (std::size_t i = 0; i < uvCurves.size(); ++i)
    if (!sameOrientation(bound, bound.orientedEdges[i])) uvCurves[i] = reversedCopy(*uvCurves[i]);
}

void createEdgeCurveFromPCurve(brep_fitter_impl& fitter, edge_info& info,
                               const kr::Reference<b_spline_curve>& uv, surface* basis) {
  const double tolerance = fitter.getFitTolerance() / 10;
  const auto image = uv ? fit_pcurve_spline(uv->getSpline(), basis, tolerance) : nullptr;
  if (image)
    info.curve = curveOf(krNQ::nqCompactSpline(image.get()));
  else if (uv && is_pcurve_singular(uv, basis))
    info.pointSized = true;
  else
    fitter.giveUp(info);
}

// Where a whole loop is known in (u, v), its gaps are closed there first.
void createLoopCurves(brep_fitter_impl& fitter, surface* basis, const face_bound_info& bound) {
  const auto lacks = [](const oriented_edge_info& use) { return lacksCurve(*use.edgeInfo); };
  if (!basis || std::ranges::none_of(bound.orientedEdges, lacks)) return;
  spline_list uvCurves = collectLoopPCurves(bound);
  brep_project_edge_loop::cleanupPCurveLoop(*basis, uvCurves);
  restoreEdgeDirections(bound, uvCurves);
  for (std::size_t i = 0; i < uvCurves.size(); ++i)
    if (lacks(bound.orientedEdges[i]))
      createEdgeCurveFromPCurve(fitter, *bound.orientedEdges[i].edgeInfo, uvCurves[i], basis);
}

void createLoneCurve(brep_fitter_impl& fitter, edge_info& info) {
  const pcurve* onSurface = info.surfaceCurve->getAssociatedGeometry1();
  if (!onSurface) onSurface = info.surfaceCurve->getAssociatedGeometry2();
  if (onSurface)
    createEdgeCurveFromPCurve(fitter, info, uvCurveOf(info, *onSurface),
                              onSurface->getBasisSurface());
  else
    fitter.giveUp(info);
}

}  // namespace

void createEdgeCurvesFromPCurves(brep_fitter_impl& fitter) {
  if (std::ranges::none_of(fitter.edgeInfos, lacksCurve)) return;
  for (const face_info& info : fitter.faceInfos)
    for (const face_bound_info& bound : info.bounds)
      createLoopCurves(fitter, info.face->getFaceGeometry(), bound);
  for (edge_info& info : fitter.edgeInfos)
    if (lacksCurve(info)) createLoneCurve(fitter, info);
}

void dropFacesOfUnfittedEdges(brep_fitter_impl& fitter) {
  for (const edge_info& info : fitter.edgeInfos)
    for (const edge_use& use : info.uses) use.face->invalidBoundary |= info.isUnfitted;
}

}  // namespace krModelDefn::impl
