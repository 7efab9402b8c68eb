#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"
#include "nqInternal/faces/TrimLoops.h"

// Orientation, tolerances and size of faces and shells.

namespace {

// Calls f with every edge.
template <class F>
void forEdges(const nq_face* face, F f) {
  for (nq_boundary* bnd : nqi::Ring(face->bnd))
    for (nq_tedge* edge : nqi::Ring(bnd->te)) f(edge);
}

}  // namespace

int nq_sh_flipnrm(nq_shell* shell) {
  if (!shell) return -1;
  for (nq_face* face : nqi::Ring(shell->face)) face->rev = !face->rev;
  shell->type = -shell->type;
  return 0;
}

int nq_bnd_dir_rev(nq_boundary* bnd) {
  if (!bnd) return -1;
  std::vector<nq_tedge*> edges;
  for (nq_tedge* edge : nqi::Ring(bnd->te)) edges.push_back(edge);
  const size_t n = edges.size();
  for (size_t i = 0; i < n; ++i) {
    nq_tedge* edge = edges[i];
    edge->next = edges[(i + n - 1) % n];
    edge->prev = edges[(i + 1) % n];
    edge->rev = !edge->rev;
    if (edge->pcrv) nq_crv_rev_dir(edge->pcrv);
  }
  return 0;
}

int nq_sh_set_outer(nq_shell* shell) {
  if (!shell) return -1;
  shell->type = 0;
  if (!shell->face || nq_n_sh_null_twin(shell, 0) > 0) return 0;
  shell->type = nqi::volumeSign(shell);
  return 0;
}

int nq_n_sh_null_twin(const nq_shell* shell, int) {
  int open = 0;
  if (shell)
    for (const nq_face* face : nqi::Ring(shell->face))
      forEdges(face, [&](const nq_tedge* edge) { open += !edge->twin && !edge->sing; });
  return open;
}

int nq_set_bnd_mono(nq_boundary* bnd, int* status) {
  if (!bnd) {
    if (status) *status = 1;
    return -1;
  }
  for (nq_tedge* edge : nqi::Ring(bnd->te))
    if (edge->pcrv) {
      for (nq_spline* s : nqi::Ring(edge->pcrv->first)) nq_boxdel(s);
      nq_boxdel(edge->pcrv);
    }
  nq_boxdel(bnd);
  nq_box(bnd);
  return 0;
}

namespace {

int subTrim(nq_face* face, bool exactU, bool exactV) {
  double lo[2], hi[2];
  if (!face || !face->srf || !nqi::trimBox(face, lo, hi)) return -1;
  const bool exact[2] = {exactU, exactV};
  const nqi::Periods periods(face->srf);
  for (int dir : {0, 1})
    if (const double low = periods.low[dir], high = low + periods.of[dir];
        high > low && (lo[dir] < low - NQ_tol_knot || hi[dir] > high + NQ_tol_knot)) {
      lo[dir] = low, hi[dir] = high;  // the face passes the seam
    } else if (!exact[dir]) {
      lo[dir] = nq_adjust_trim_srf_knot_down(lo[dir], dir, face->srf);
      hi[dir] = nq_adjust_trim_srf_knot_up(hi[dir], dir, face->srf);
    }
  nq_boxdel(face);
  return nq_srf_sub_trim(lo, hi, face->srf);
}

}  // namespace

int nq_face_sub_trim(nq_face* face) { return subTrim(face, true, true); }
int nq_face_sub_trim_natural(nq_face* face, int uFree, int vFree) {
  return subTrim(face, uFree, vFree);
}

double nqi::edgeGap(const nq_tedge* edge) {
  const nq_surface* s = nq_srf_of_face(nq_face_of_te(edge));
  const nq_curve* c = nq_edge_of_te(edge);
  double d[2], uvd[2], worst = 0;
  if (!s || s->dim != 3 || !c || c->dim != 3 || nq_domain(c, d) != 0 ||
      nq_domain(edge->pcrv, uvd) != 0)
    return 0;
  const nqi::Periods periods(s);
  const int spans = std::max(nq_n_sp_in_crv(c), nq_n_sp_in_crv(edge->pcrv));
  const int samples = 8 * std::clamp(spans, 1, 1000);
  for (int i = 0; i <= samples; ++i) {
    const double f = double(i) / samples, g = edge->rev ? 1 - f : f;
    double P[3], Q[3], uv[2];
    nq_eval1_0(d[0] + f * (d[1] - d[0]), c, P);
    nq_eval1_0(uvd[0] + g * (uvd[1] - uvd[0]), edge->pcrv, uv);
    periods.bringInside(uv);
    nq_eval2_0(uv[0], uv[1], s, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 3));
  }
  return worst;
}

double nq_face_calc_tolerance(const nq_face* face, double least) {
  if (face) forEdges(face, [&](const nq_tedge* e) { least = std::max(least, nqi::edgeGap(e)); });
  return least;
}

void nq_set_face_tol(nq_face* face, double tol, double ptol) {
  if (!face) return;
  forEdges(face, [&](nq_tedge* edge) { edge->tol = tol, edge->ptol = ptol; });
}
