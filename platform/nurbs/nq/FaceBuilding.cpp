#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/fitting/PrincipalAxes.h"
#include "nqInternal/records/Allocation.h"

// Building faces and shells, and taking them apart.

nq_shell* nq_bld_sh(nq_shell* next, nq_shell* prev, nq_ob* owner, int type, nq_face* faces) {
  auto* shell = nqi::create<nq_shell>(NQ_K_SH);
  nqi::link(shell, next, prev);
  shell->owner = owner;
  shell->type = type;
  shell->face = faces;
  for (nq_face* face : nqi::Ring(faces)) face->sh = shell;
  return shell;
}

nq_face* nq_bld_face(nq_face* next, nq_face* prev, nq_shell* shell, nq_surface* s, int rev, int act,
                     nq_boundary* bnd) {
  auto* face = nqi::create<nq_face>(NQ_K_FACE);
  nqi::link(face, next, prev);
  face->sh = shell;
  face->srf = s;
  face->rev = rev;
  face->act = act;
  face->bnd = bnd;
  for (nq_boundary* b : nqi::Ring(bnd)) b->face = face;
  return face;
}

nq_boundary* nq_bld_bnd(nq_boundary* next, nq_boundary* prev, nq_face* face, int hole,
                        nq_tedge* edges) {
  auto* bnd = nqi::create<nq_boundary>(NQ_K_BND);
  nqi::link(bnd, next, prev);
  bnd->face = face;
  bnd->hole = hole;
  bnd->te = edges;
  for (nq_tedge* edge : nqi::Ring(edges)) edge->bnd = bnd;
  return bnd;
}

nq_tedge* nq_bld_te(nq_tedge* next, nq_tedge* prev, nq_boundary* bnd, nq_curve* crv, double tol,
                    int rev, int mate, int sing, nq_curve* pcrv, double ptol, nq_tedge* twin) {
  auto* edge = nqi::create<nq_tedge>(NQ_K_TE);
  nqi::link(edge, next, prev);
  edge->bnd = bnd;
  edge->crv = crv;
  edge->tol = tol;
  edge->rev = rev;
  edge->mate = mate;
  edge->sing = sing;
  edge->pcrv = pcrv;
  edge->ptol = ptol;
  if (twin && !twin->twin) {
    edge->twin = twin;
    twin->twin = edge;
    if (crv && twin->crv) {  // one curve serves both
      edge->crv = nullptr;
      if (crv != twin->crv) nq_delete(&crv);
    }
  } else if (twin && !crv) {
    edge->crv = nq_copy(nq_edge_of_te(twin));
  }
  return edge;
}

nq_face* nq_face_srf(nq_surface* s) {
  double d[4];
  if (nq_domain(s, d) != 0) return nullptr;
  nq_face* face = nq_bld_face(nullptr, nullptr, nullptr, s, 0, 0, nullptr);
  face->bnd = nq_bld_bnd(nullptr, nullptr, face, 0, nullptr);
  const bool closed[2] = {nq_q_srf_clsd_u(s) != 0, nq_q_srf_clsd_v(s) != 0};
  nq_tedge* edges[4] = {};
  for (int i = 0; i < 4; ++i) {
    const bool pole = nq_q_srf_sing(s, i);
    // The sides u = umin and v = vmax run against the curve of their twin.
    nq_tedge* twin = i >= 2 && closed[i == 3 ? 0 : 1] && !pole ? edges[i == 3 ? 1 : 0] : nullptr;
    if (twin && twin->sing) twin = nullptr;
    nq_curve* crv = twin || pole ? nullptr : nq_crv_srf_e(s, i);
    edges[i] = nq_bld_te(nullptr, i ? edges[i - 1] : nullptr, face->bnd, crv, NQ_tol_dist,
                         twin != nullptr, -1, pole, nq_crv_srf_uv_e(s, i), NQ_tol_dist, twin);
  }
  face->bnd->te = edges[0];
  return face;
}

nq_shell* nq_sh_face(nq_face* faces) {
  nq_shell* shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr);
  shell->face = faces;
  return shell;
}

nq_face* nq_face_copy(const nq_face* face) { return nq_copy(face); }

int NQI_createPlanarTrimSurface(const nq_curve* loop, nq_face** result, int) {
  if (!result) return -1;
  *result = nullptr;
  if (!loop || !loop->first || loop->dim != 3) return -1;
  std::vector<double> points;
  double ends[2][3], last[3];
  for (const nq_spline* s : nqi::Ring(loop->first)) {
    if (!s->first || s->dim != 3) return -1;
    double start[3];
    nq_set_pt_soe_bs(s, 0, start);
    if (!points.empty() && !(nq_v_dist(last, start, 3) <= 10 * NQ_tol_dist)) return -1;
    nq_set_pt_soe_bs(s, 1, last);
    const nq_cnd* node = s->first;
    for (int i = 0; i < s->n + s->deg && node; ++i, node = node->next)
      points.insert(points.end(), node->crd, node->crd + 3);
  }
  nq_set_pt_soe_crv(loop, 0, ends[0]);
  nq_set_pt_soe_crv(loop, 1, ends[1]);
  const nqi::PrincipalAxes plane = nqi::principalAxes(points);
  const double size = 2 * std::max(plane.reach[0], plane.reach[1]);
  if (!(nq_v_dist(ends[0], ends[1], 3) <= 10 * NQ_tol_dist) || !(plane.reach[1] > NQ_tol_dist) ||
      !(plane.reach[2] <= std::max(10 * NQ_tol_dist, 0.001 * size)))
    return -1;

  // Seen from the normal the loop runs counter-clockwise.
  double axes[3][3];
  for (int i = 0; i < 3; ++i) nq_V_copy(plane.axes[i], axes[i], 3);
  nq_curve* uv = nq_crv_proj_pln(loop, plane.middle, axes[2], axes[0], axes[1]);
  double area = 0;
  int status = 0;
  if (uv) nq_signed_area_crv(uv, 0, 1e-6 * size * size, &area, &status);
  if (area < 0) {
    nq_delete(&uv);
    nq_V_neg(axes[1], axes[1], 3);
    nq_V_neg(axes[2], axes[2], 3);
    uv = nq_crv_proj_pln(loop, plane.middle, axes[2], axes[0], axes[1]);
  }
  if (!uv || area == 0) {
    nq_delete(&uv);
    return -1;
  }

  const double a = 1.05 * plane.reach[0], b = 1.05 * plane.reach[1];
  double corners[3][3];
  nq_V_ApbBpcC(plane.middle, -a, axes[0], -b, axes[1], corners[0], 3);
  nq_V_ApbB(corners[0], 2 * a, axes[0], corners[1], 3);
  nq_V_ApbB(corners[0], 2 * b, axes[1], corners[2], 3);
  nq_surface* s = nq_srf_pln(corners[0], corners[1], corners[2]);
  nq_srf_chv_lnu(s, -a, a);
  nq_srf_chv_lnv(s, -b, b);
  nq_face* face = nq_bld_face(nullptr, nullptr, nullptr, s, 0, 0, nullptr);
  face->bnd = nq_bld_bnd(nullptr, nullptr, face, 0, nullptr);
  nq_tedge* edge = nullptr;
  const nq_spline* piece = uv->first;
  for (const nq_spline* c : nqi::Ring(loop->first)) {
    edge = nq_bld_te(nullptr, edge, face->bnd, nq_crv_bs(nq_copy(c)), NQ_tol_dist, 0, -1, 0,
                     nq_crv_bs(nq_copy(piece)), NQ_tol_dist, nullptr);
    if (!face->bnd->te) face->bnd->te = edge;
    piece = piece->next;
  }
  nq_delete(&uv);
  *result = face;
  return 0;
}

nq_curve* nq_edge_of_te(const nq_tedge* edge) {
  if (!edge) return nullptr;
  return edge->crv || !edge->twin ? edge->crv : edge->twin->crv;
}
nq_face* nq_face_of_te(const nq_tedge* edge) {
  return edge && edge->bnd ? edge->bnd->face : nullptr;
}
nq_surface* nq_srf_of_face(const nq_face* face) { return face ? face->srf : nullptr; }

void nq_db_te(nq_tedge* edge) { nq_delete(&edge); }
void nq_db_bnd(nq_boundary* bnd) { nq_delete(&bnd); }
void nq_db_face(nq_face* face) { nq_delete(&face); }
void nq_db_tedl(nq_tedge** edges) {
  if (!edges || !*edges) return;
  nq_boundary* holder = nq_bld_bnd(nullptr, nullptr, nullptr, 0, *edges);
  *edges = nullptr;
  nq_delete(&holder);
}

// ---- Dividing edges

namespace {

void setEnd(nq_curve* c, bool atEnd, const double* P) {
  if (!c || !c->first) return;
  nq_spline* s = c->first;
  if (atEnd)
    for (nq_spline* last : nqi::Ring(c->first)) s = last;
  nq_V_copy(P, atEnd ? nq_cnd_bs_right(s)->crd : s->first->crd, std::min(s->dim, 3));
  nq_boxdel(s);
  nq_boxdel(c);
}

// Cuts one side of an edge at the parameter f (a fraction along the boundary); the new edge behind
// it has no 3-D curve and no twin yet.
nq_tedge* divideSide(nq_tedge* edge, double f) {
  nq_curve* rest = edge->pcrv;
  double d[2];
  if (rest && nq_domain(rest, d) == 0) {
    nq_curve* begin = nq_crv_div(d[0] + f * (d[1] - d[0]), rest);
    if (begin && begin != rest) edge->pcrv = begin;
  }
  if (edge->pcrv == rest) rest = nq_copy(rest);
  nq_boxdel(edge);
  nq_boxdel(edge->bnd);
  return nq_bld_te(nullptr, edge, edge->bnd, nullptr, edge->tol, edge->rev, edge->mate, edge->sing,
                   rest, edge->ptol, nullptr);
}

void joinTwins(nq_tedge* a, nq_tedge* b) {
  a->twin = b;
  b->twin = a;
}

}  // namespace

int nq_te_div_at_pt(double t, nq_tedge* edge, const double* P) {
  double d[2];
  if (edge && !nq_edge_of_te(edge) && nq_domain(edge->pcrv, d) == 0) {  // a pole
    const double f = ((edge->rev ? -t : t) - d[0]) / (d[1] - d[0]);
    if (edge->twin || !(f * (d[1] - d[0]) > NQ_tol_knot && (1 - f) * (d[1] - d[0]) > NQ_tol_knot))
      return 1;
    divideSide(edge, f);
    return 0;
  }
  nq_tedge* const twin = edge ? edge->twin : nullptr;
  nq_tedge* const owner = edge && !edge->crv && twin ? twin : edge;
  if (!owner || !owner->crv || !P || nq_domain(owner->crv, d) != 0) return -1;
  if (!(t > d[0] + NQ_tol_knot && t < d[1] - NQ_tol_knot)) return 1;
  nq_curve* high = owner->crv;
  nq_curve* low = nq_crv_div(t, high);
  if (!low || low == high) return 1;
  setEnd(low, true, P);
  setEnd(high, false, P);

  const double f = (t - d[0]) / (d[1] - d[0]);
  nq_tedge* rest = divideSide(edge, edge->rev ? 1 - f : f);
  nq_tedge* twinRest = twin ? divideSide(twin, twin->rev ? 1 - f : f) : nullptr;
  nq_tedge* ownerRest = owner == edge ? rest : twinRest;
  owner->crv = owner->rev ? high : low;
  ownerRest->crv = owner->rev ? low : high;
  if (twin) {
    const bool crossed =
        !edge->rev != !twin->rev;  // the first part of one is the last of the other
    joinTwins(edge, crossed ? twinRest : twin);
    joinTwins(rest, crossed ? twin : twinRest);
  }
  return 0;
}
