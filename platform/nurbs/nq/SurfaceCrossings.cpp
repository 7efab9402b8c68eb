/*
 * Finds where a ray, a whole line or a curve meets a surface and returns the crossings as a ring
 * of records that the caller frees with nq_db_csxdl_eps. Both searches get a tree of patches from
 * treeFor, pass it to nqi::meet, flatten the answer with hitsOf, sort it and let append build the
 * ring. A tree handed in by the caller is filled on first use and stays with the caller; otherwise
 * a tree of the call's own is deleted before it returns.
 */
#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nqInternal/intersection/CurveSurface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/search/SpatialTree.h"

// Rays and curves against a surface.

namespace {

using nqi::Crossing;
using nqi::PatchTree;

// The caller's tree, built when it is not there yet.
PatchTree& treeFor(const nq_surface* s, nq_spa_tr** tree) {
  // The surface is used only while the patches are built, so a tree must be passed again with the
  // same surface only.
  if (!*tree) *tree = nqi::create<nq_spa_tr>(NQ_K_SPATR);
  if (!(*tree)->patches) (*tree)->patches = new PatchTree(s);
  return *(*tree)->patches;
}

// A stretch where both run together is reduced to two hits, its first and last crossing.
std::vector<Crossing> hitsOf(nqi::Crossings found) {
  std::vector<Crossing> hits = std::move(found.single);
  for (const nqi::Stretch& along : found.along) {
    hits.push_back(along.front());
    hits.push_back(along.back());
  }
  return hits;
}

int append(const std::vector<Crossing>& hits, const nq_ob* c, nq_csx** ring) {
  for (const Crossing& found : hits) {
    auto* hit = nqi::allocate<nq_csx>();
    hit->t = found.t;
    hit->uv[0] = found.uv[0], hit->uv[1] = found.uv[1];
    hit->d = found.d;
    nq_eval1_0(found.t, c, hit->P);
    nqi::append(*ring, hit);
  }
  return int(hits.size());
}

// Where the line O + t D passes the box; false when it does not.
bool clip(const double* O, const double* D, const nq_mmbox& box, double& from, double& to) {
  // Narrows the range that the caller puts into from and to. With O = -1, D = 2 and a box from 0
  // to 1, one axis leaves t between 0.5 and 1.
  for (int c = 0; c < 3; ++c) {
    // A line parallel to these two sides is either between them for all t or for none, and
    // dividing by 0 is avoided.
    if (D[c] == 0) {
      if (O[c] < box.min[c] || O[c] > box.max[c]) return false;
      continue;
    }
    const double x = (box.min[c] - O[c]) / D[c], y = (box.max[c] - O[c]) / D[c];
    from = std::max(from, std::min(x, y));
    to = std::min(to, std::max(x, y));
  }
  return from < to;
}

}  // namespace

void nq_db_csxdl_eps(nq_csx** hits) {
  if (!hits) return;
  // The head moves on before the record is unlinked; a record that is its own successor is the
  // last one.
  while (nq_csx* hit = *hits) {
    *hits = hit->next == hit ? nullptr : hit->next;
    nqi::unlink(hit);
    nqi::release(hit);
  }
}

void nq_spa_tr_del(nq_spa_tr* tree) { nq_delete(&tree); }

int nq_x_ray_srf_eps(const double* O, const double* D, const nq_surface* s, int line, double eps,
                     nq_spa_tr** tree, nq_ob**, nq_csx** hits) {
  if (!hits) return -1;
  *hits = nullptr;
  if (!O || !D || !s || !s->first || s->dim != 3) return -1;
  const double length = nq_v_len(D, 3);
  // The negated comparison also turns away a length that is NaN.
  if (!(length > 0) || !std::isfinite(length + nq_v_len(O, 3))) return -1;
  if (!(eps > 0)) eps = NQ_tol_dist;

  nq_spa_tr* own = nullptr;
  PatchTree& patches = treeFor(s, tree ? tree : &own);
  if (patches.empty()) {
    nq_delete(&own);
    return -1;
  }
  // The line begins and ends clear of the surface, so that it crosses what it meets.
  nq_mmbox box = patches[0].box;
  const double margin = 2 * eps + 0.01 * nq_v_dist(box.min, box.max, 3);
  for (int c = 0; c < 3; ++c) box.min[c] -= margin, box.max[c] += margin;
  // A ray starts eps before O, measured in space, so that a surface through O itself is still
  // found.
  double from = line ? -HUGE_VAL : -eps / length, to = HUGE_VAL;
  if (clip(O, D, box, from, to)) {
    double A[3], B[3];
    nq_V_ApbB(O, from, D, A, 3);
    nq_V_ApbB(O, to, D, B, 3);
    // The spline runs over from to to, so its parameter is the t of O + t D.
    nq_spline* ray = nq_bs_line_t2pt(from, to, A, B, 3);
    std::vector<Crossing> found = hitsOf(nqi::meet(ray, s, patches, eps, true));
    for (Crossing& hit : found)
      if (std::abs(hit.t) * length <= eps) hit.t = 0;
    // Nearest to O first, on either side of it: a whole line may give 1, -2, 3, -4.
    std::ranges::stable_sort(found, {}, [](const Crossing& x) { return std::abs(x.t); });
    append(found, ray, hits);
    nq_delete(&ray);
  }
  nq_delete(&own);
  return 0;
}

int nq_x_crv_srf_dat(nq_csxh* h, nq_spa_tr** tree) {
  if (!h) return -1;
  // Hits of an earlier call are freed here, so first must be null or a valid ring on entry.
  nq_db_csxdl_eps(&h->first);
  h->n = 0;
  double d[2];
  const int kind = nq_id_object(h->crv);
  if ((kind != NQ_K_BS && kind != NQ_K_CRV) || nq_domain(h->crv, d) != 0) return -1;
  const nq_spline* first = kind == NQ_K_BS ? static_cast<const nq_spline*>(h->crv)
                                           : static_cast<const nq_curve*>(h->crv)->first;
  if (first->dim != 3 || !h->srf || !h->srf->first || h->srf->dim != 3) return -1;

  nq_spa_tr* own = nullptr;
  PatchTree& patches = treeFor(h->srf, tree ? tree : &own);
  std::vector<Crossing> found =
      hitsOf(nqi::meet(h->crv, h->srf, patches, h->eps > 0 ? h->eps : NQ_tol_dist));
  std::ranges::stable_sort(found, {}, &Crossing::t);
  h->n = append(found, h->crv, &h->first);
  nq_delete(&own);
  return 0;
}

int nq_x_crv_srf_eps(nq_csxh* h) { return nq_x_crv_srf_dat(h, nullptr); }
