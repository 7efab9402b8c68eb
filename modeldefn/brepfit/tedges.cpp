#include "modeldefn/brepfit/tedges.h"

#include <set>

#include "modeldefn/brepfit/geometry.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"

namespace krModelDefn::impl {
namespace {

void addEdgeTEdge(const face_ground& ground, const oriented_edge_info& use, bool reversed,
                  nq_spline* uv, nq_boundary* boundary) {
  edge_info& record = *use.edgeInfo;
  const auto [from, to] = record.curve->domain().getRange();
  nq_bs_mek(uv, 0);  // gaps are closed by moving the outer control points
  nq_bs_chv_ln(uv, reversed ? -to : from, reversed ? -from : to);
  nq_curve* inSpace = nullptr;
  if (!record.owner) {
    nq_spline* spline = record.curve->getSpline().toNQ();
    nq_set_form_bs(spline);
    inSpace = nq_crv_bs(spline);
  }
  nq_tedge* added = appendTEdge(boundary, inSpace, splitAtFullMultiplicityKnots(uv), reversed,
                                record.owner, ground.tolerance);
  if (!record.owner) record.owner = added;
}

void addClosingTEdge(const face_ground& ground, const b_spline_curve& uv, nq_boundary* boundary) {
  const b_spline_surface& patch = *ground.info.surface;
  nq_curve* inSpace = nullptr;
  if (!(polesAt(patch, startOf(uv)) & polesAt(patch, endOf(uv)))) {
    const krNQ::OwnedCurve line(nq_crv_bs(uv.getSpline().toNQ()));
    int status = 0;
    inSpace = nq_crv_srf_xyz_uv(ground.kernelSurface, line, ground.tolerance, &status);
  }
  appendTEdge(boundary, inSpace, uv.getSpline().toNQ(), false, nullptr, ground.tolerance);
}

}  // namespace

nq_tedge* appendTEdge(nq_boundary* boundary, nq_curve* inSpace, nq_spline* uv, bool reversed,
                      nq_tedge* twin, double tolerance) {
  nq_tedge* last = boundary->te ? boundary->te->prev : nullptr;
  const bool isPole = !inSpace && !twin;
  nq_tedge* added = nq_bld_te(nullptr, last, boundary, inSpace, tolerance, reversed, -1, isPole,
                              nq_crv_bs(uv), tolerance, twin);
  if (!boundary->te) boundary->te = added;
  return added;
}

void addBoundTEdges(const face_ground& ground, const face_bound_info& bound,
                    nq_boundary* boundary) {
  for (std::size_t i = 0; i < bound.uvCurves.size(); ++i) {
    if (bound.uvEdgeIndex[i] < 0) {
      addClosingTEdge(ground, *bound.uvCurves[i], boundary);
      continue;
    }
    const oriented_edge_info& use = bound.orientedEdges[bound.uvEdgeIndex[i]];
    addEdgeTEdge(ground, use, !sameOrientation(bound, use), bound.uvCurves[i]->getSpline().toNQ(),
                 boundary);
  }
}

void releaseBoundTwins(const face_info& info, std::vector<owned_boundary>& boundaries) {
  std::set<const nq_tedge*> going;
  for (const owned_boundary& boundary : boundaries)
    for (nq_tedge* tedge : nqi::Ring(boundary->te)) {
      going.insert(tedge);
      if (tedge->twin) std::exchange(tedge->twin, nullptr)->twin = nullptr;
    }
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (going.contains(use.edgeInfo->owner)) use.edgeInfo->owner = nullptr;
  boundaries.clear();
}

nq_spline* splitAtFullMultiplicityKnots(nq_spline* spline) {
  if (!spline || spline->deg == 1 || (spline->next && spline->next != spline)) return spline;
  std::vector<double> corners;
  for (const nq_cnd* node = spline->first->next; node != spline->end; node = node->next) {
    if (node->kn == node->prev->kn || node->kn == spline->end->kn) continue;
    int multiplicity = 1;
    for (const nq_cnd* same = node->next; same->kn == node->kn; same = same->next) ++multiplicity;
    if (multiplicity == spline->deg && !nq_mono_poly_multi_internal_knot(node, spline))
      corners.push_back(*node->kn);
  }
  nq_spline* first = spline;  // which keeps the last piece
  for (double t : corners) {
    nq_spline* before = nq_bs_div(t, spline);
    if (before && first == spline) first = before;
  }
  return first;
}

}  // namespace krModelDefn::impl
