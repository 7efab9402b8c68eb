/*
 * Reads, writes and compares rows of control points that run along a surface edge, counted by
 * depth from that edge. Edges 0 and 2 run along u, 1 and 3 along v; 0 and 3 lie at the start of
 * the other direction. A pair of calls turns a surface so that a given edge becomes edge 0, and
 * back again. The remaining functions combine or clear control points, drop weights, tell surfaces
 * from faces and prepare end derivatives.
 */
#include "modeldefn/surfalign/rows/ControlPointRows.h"

#include "modeldefn/surfalign/Values.h"

using namespace surfalign;

namespace {

// The rows across number degree plus spans: degree 3 with 2 spans has depths 0 to 4.
bool hasRow(const nq_surface* srf, int edge, int depth) {
  if (!srf || !srf->first || srf->dim < 3 || !isEdge(edge) || depth < 0) return false;
  return depth < (directionOf(edge) == 0 ? srf->degv + srf->nsv : srf->degu + srf->nsu);
}

// The value of the parameter that is constant along an edge.
double levelOf(const nq_surface* srf, int edge) {
  const Interval across = domainOf(srf, 1 - directionOf(edge));
  return edge == 0 || edge == 3 ? across.t0 : across.t1;
}

nq_spline* edgeCurve(const nq_surface* srf, int edge) {
  return nq_bs_srf_u_v(1 - directionOf(edge), levelOf(srf, edge), srf, nullptr);
}

}  // namespace

nq_spline* zs_get_CV_row_from_srf(const nq_surface* srf, int edgeNo, int depth) {
  if (!hasRow(srf, edgeNo, depth)) return nullptr;
  // The edge curve brings the knots that the rows share; for a deeper row only its points are
  // replaced. The caller owns the result.
  nq_spline* row = edgeCurve(srf, edgeNo);
  if (!row || depth == 0) return row;
  const ControlNet net(srf);
  std::vector<Vec> points;
  for (int k = 0; k < net.count(directionOf(edgeNo)); ++k)
    points.emplace_back(net.inRow(edgeNo, depth, k));
  setControlPoints(row, points);
  return row;
}

void zs_set_srf_CV_row_from_bs(nq_surface* srf, const nq_spline* row, int edgeNo, int depth) {
  if (!row || !hasRow(srf, edgeNo, depth)) return;
  nq_srf_crv_knots(srf, row, directionOf(edgeNo));
  // The net is built after the call on the knots, so that it describes the surface as that leaves
  // it.
  const ControlNet net(srf);
  const std::vector<Vec> points = controlPoints(row);
  const int count = std::min(int(points.size()), net.count(directionOf(edgeNo)));
  for (int k = 0; k < count; ++k) store(points[k], net.inRow(edgeNo, depth, k));
  nq_boxdel(srf);
}

double zs_srf_measure_CV_movment(const nq_surface* a, const nq_surface* b, int edgeNo, int depth) {
  const OwnedSpline rowA(zs_get_CV_row_from_srf(a, edgeNo, depth));
  const OwnedSpline rowB(zs_get_CV_row_from_srf(b, edgeNo, depth));
  // 0 also stands for rows that are missing or differ in size, so it does not prove that they
  // agree.
  if (!rowA || !rowB || pointCount(rowA) != pointCount(rowB) || rowA->dim != rowB->dim) return 0;
  double largest = 0;
  for (const nq_cnd *p = rowA->first, *q = rowB->first; p; p = p->next, q = q->next)
    largest = std::max(largest, nq_v_dist(p->crd, q->crd, rowA->dim));
  return largest;
}

void zs_srf_map_edgeNo_to_edge0(int edgeNo, nq_surface* srf) {
  // Transposing makes edge 1 run along u at the end of v, and the reversal then brings it to the
  // start.
  if (edgeNo == 1 || edgeNo == 3) nq_srf_trns(srf);
  if (edgeNo == 1 || edgeNo == 2) nq_srf_rev_dir_v(srf);
}

void zs_srf_undo_map_edgeNo_to_edge0(int edgeNo, nq_surface* srf) {
  // The steps of the mapping in reverse order; for edge 1 the other order would reverse the wrong
  // direction.
  if (edgeNo == 1 || edgeNo == 2) nq_srf_rev_dir_v(srf);
  if (edgeNo == 1 || edgeNo == 3) nq_srf_trns(srf);
}

nq_surface* zs_srf_edge_interval_to_edge_0(const nq_surface* srf, const nq_surface* reference,
                                           int edgeNo, double t0, double t1) {
  if (!srf || !reference) return nullptr;
  OwnedSurface before(nq_srf_copy(srf)), piece, behind;
  zs_srf_map_edgeNo_to_edge0(edgeNo, before);
  // Reversing u negates its parameters: 0.8 to 0.2 becomes -0.8 to -0.2, which rises as the cuts
  // need.
  if (t1 < t0) {
    nq_srf_rev_dir_u(before);
    t0 = -t0;
    t1 = -t1;
  }
  // The first cut leaves in `piece` what lies behind t0, the second takes away what lies behind
  // t1.
  if (nq_srf_div(t0, 1, before.address(), piece.address()) != 0 ||
      nq_srf_div(t1, 1, piece.address(), behind.address()) != 0)
    return nullptr;
  const Interval u = domainOf(reference, 0);
  nq_srf_chv_lnu(piece, u.t0, u.t1);
  return piece.release();
}

void zs_srf_edge_uv_ends(const nq_surface* srf, int edgeNo, double t0, double t1, double uv0[2],
                         double uv1[2]) {
  if (!srf || !isEdge(edgeNo)) return;
  const int along = directionOf(edgeNo);
  uv0[along] = t0;
  uv1[along] = t1;
  uv0[1 - along] = uv1[1 - along] = levelOf(srf, edgeNo);
}

void zs_srf_add_or_sub_srf(nq_surface* a, const nq_surface* b, int sign) {
  if (!a || !b) return;
  const ControlNet sum(a), term(b);
  // Points of b beyond the size of a are ignored, but a b that is smaller in either direction
  // changes nothing.
  if (term.count(0) < sum.count(0) || term.count(1) < sum.count(1)) return;
  // At most three coordinates take part, so a weight behind them stays. A sign of 0 subtracts
  // here, but adds in zs_bs_add_or_sub_bs().
  const int dim = std::min({a->dim, b->dim, 3});
  for (int i = 0; i < sum.count(0); ++i)
    for (int j = 0; j < sum.count(1); ++j)
      nq_V_peq(sign > 0 ? 1 : -1, term.at(i, j), sum.at(i, j), dim);
}

void zs_bs_add_or_sub_bs(nq_spline* a, const nq_spline* b, int sign) {
  if (!a || !b || a->dim != b->dim || pointCount(a) != pointCount(b)) return;
  for (const nq_cnd *sum = a->first, *term = b->first; sum; sum = sum->next, term = term->next)
    nq_V_peq(sign < 0 ? -1 : 1, term->crd, sum->crd, a->dim);
}

void zs_srf_zero_CVs(nq_surface* srf) {
  if (!srf) return;
  for (nq_snd* column = srf->first; column; column = column->nu)
    for (nq_snd* node = column; node; node = node->nv) nq_V_zero(node->crd, std::min(srf->dim, 3));
  nq_boxdel(srf);
}

void zs_bs_drop_rational(nq_spline* bs) {
  if (!bs || !bs->rat) return;
  bs->rat = 0;  // the weight is now one coordinate more
  // The old dimension is the index of the weight: with dim 3, coordinate 3 goes. The others stay
  // as stored, so the shape changes where the weights differ.
  const int dim = bs->dim++;
  nq_bs_dim_down(bs, dim);
}

nq_surface* zs_srf_drop_rational(const nq_surface* srf) {
  if (!srf) return nullptr;
  if (!srf->ratu && !srf->ratv) return nq_srf_copy(srf);
  // The two edge curves supply only degrees and knots; the points built from them are overwritten
  // below.
  const OwnedSpline alongU(edgeCurve(srf, 0)), alongV(edgeCurve(srf, 3));
  zs_bs_drop_rational(alongU);
  zs_bs_drop_rational(alongV);
  nq_surface* result = nq_bld_srf_uv_bs(srf->dim, alongU, alongV);
  if (!result) return nullptr;
  const ControlNet from(srf), to(result);
  for (int i = 0; i < to.count(0); ++i)
    for (int j = 0; j < to.count(1); ++j) nq_V_copy(from.at(i, j), to.at(i, j), srf->dim);
  reclassify(result);
  return result;
}

int zs_srfobj_face_and_srf(const nq_ob* object, nq_face** face, nq_surface** srf) {
  *face = nullptr;
  *srf = nullptr;
  // Face and surface are borrowed from the object, not copied, so the caller must not free them.
  nq_ob* borrowed = const_cast<nq_ob*>(object);
  switch (nq_id_object(object)) {
    case NQ_K_SRF:
      *srf = static_cast<nq_surface*>(borrowed);
      return 1;
    case NQ_K_FACE:
      *face = static_cast<nq_face*>(borrowed);
      *srf = (*face)->srf;
      return (*face)->rev ? -1 : 1;
    default:
      return 0;
  }
}

// The factors belong to the first three derivatives: 3, 6, 6 for degree 3 and 1, 0, 0 for degree
// 1. The distances lead from the first node's knot to those of the next three nodes, and are 0
// once the nodes run out.
void zs_bs_start_deriv_factors(const nq_spline* bs, int* m, int* m2, int* m3, double* d1,
                               double* d2, double* d3) {
  *m = bs->deg;
  *m2 = *m * (*m - 1);
  *m3 = *m2 * (*m - 2);
  const nq_cnd* node = bs->first;
  for (double* distance : {d1, d2, d3}) {
    if (node) node = node->next;
    *distance = node ? *node->kn - *bs->first->kn : 0;
  }
}
