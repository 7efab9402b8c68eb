/*
 * Builds surfaces from points, curves and other surfaces, along with offset records, point sets
 * and lists of surfaces. Curves are loaded into SplineArrays, combined into the knots and net of a
 * SurfaceArrays, and nqi::make turns that into a linked record for the caller. Where the shape is
 * known only from the points, finish also sets the form and pole flags. Builders of surfaces
 * answer unusable arguments with null.
 */
#include <algorithm>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SurfaceArrays.h"

using nqi::SplineArrays;
using nqi::SurfaceArrays;

namespace {

nq_surface* finish(const SurfaceArrays& b) {
  nq_surface* s = nqi::make(b);
  nq_set_formuv(s);
  nq_set_poleuv(s);
  return s;
}

// Knots run 0, 1, 2 and so on up to the number of spans, with each end repeated as often as the
// degree. Degree 2 with 3 spans has 5 points, so i goes from -1 to 4 and gives 0, 0, 1, 2, 3, 3.
// Points are zero and weights one.
SurfaceArrays blank(int dim, int nsu, int nsv, int degu, int degv, int rat) {
  SurfaceArrays b;
  b.dim = dim;
  b.rat = rat ? 1 : 0;
  b.n[0] = nsu, b.n[1] = nsv;
  b.deg[0] = degu, b.deg[1] = degv;
  for (int dir : {0, 1})
    for (int i = 1 - b.deg[dir]; i < b.points(dir); ++i)
      b.t[dir].push_back(std::clamp(i, 0, b.n[dir]));
  b.P.resize(size_t(b.points(0)) * b.points(1) * b.stride());
  if (b.rat)
    for (size_t i = dim; i < b.P.size(); i += dim + 1) b.P[i] = 1;
  return b;
}

// Two curves of space with common knots on the first one's interval. Knots that all but agree are
// made one: across the slivers between them curvature would be mere noise, at which intersections
// with an offset of the surface give up. The second curve moves by less than this share of its
// length.
bool compatible(const nq_spline* a, const nq_spline* b, SplineArrays& A, SplineArrays& B) {
  if (!a || !b || !a->first || !b->first || a->dim != b->dim) return false;
  A = nqi::load(a);
  B = nqi::load(b);
  // Written as negations so that knots that are not a number fail as well.
  if (!(A.start() < A.end()) || !(B.start() < B.end())) return false;
  constexpr double kSameKnot = 2e-7;  // of the interval
  // The tolerance grows with the interval of the first curve: over a length of 10 knots merge
  // within 2e-6, but never within less than NQ_tol_knot.
  nqi::makeCompatible(A, B, std::max(NQ_tol_knot, kSameKnot * (A.end() - A.start())));
  return true;
}

}  // namespace

// The points are all zero; the caller fills them in.
nq_surface* nq_bld_srf(int dim, int nsu, int nsv, int degu, int degv, int rat) {
  if (dim < 1 || nsu < 1 || nsv < 1 || degu < 1 || degv < 1) return nullptr;
  return nqi::make(blank(dim, nsu, nsv, degu, degv, rat));
}

nq_surface* nq_get_bi_Bez(int degu, int degv, int ratu, int ratv, int dim) {
  // There is one switch for weights in the net, so a request for either direction makes the whole
  // surface rational.
  return nq_bld_srf(dim, 1, 1, degu, degv, ratu || ratv);
}

// The net has the size, knots and forms that a gives for u and b for v, but its points stay zero.
// The forms are copied because such points could not show whether the surface is closed.
nq_surface* nq_bld_srf_uv_bs(int dim, const nq_spline* a, const nq_spline* b) {
  if (dim < 1 || !a || !b || !a->first || !b->first) return nullptr;
  SurfaceArrays s = blank(dim, a->n, b->n, a->deg, b->deg, a->rat || b->rat);
  s.t[0] = nqi::load(a).t;
  s.t[1] = nqi::load(b).t;
  s.form[0] = a->form;
  s.form[1] = b->form;
  return nqi::make(s);
}

namespace {

// Neighbours with equal knots share a cell, across the whole net.
void joinKnots(nq_surface* s, nq_snd* nq_snd::*next, nq_snd* nq_snd::*prev, nq_snd* nq_snd::*across,
               nq_snd* nq_snd::*back, double* nq_snd::*kn) {
  if (!s || !s->first) return;
  // The given first node need not be the corner: the walk goes back in both directions, as joining
  // must start with the lowest knot and reach whole lines.
  nq_snd* line = s->first;
  while (line->*prev) line = line->*prev;
  while (line->*back) line = line->*back;
  for (line = line->*next; line; line = line->*next) {
    // The line before may already have been joined, so a run of equal knots ends up in the cell of
    // its first. Each is measured against that cell and not its neighbour: at 0, 0.8 and 1.6
    // tolerances the second joins the first, but the third keeps its own.
    double* before = line->*prev->*kn;
    if (*(line->*kn) - *before > NQ_tol_knot) continue;
    for (nq_snd* node = line; node; node = node->*across) node->*kn = before;
  }
}

}  // namespace

void NQI_joinKnotPointersInU(nq_surface* s) {
  joinKnots(s, &nq_snd::nu, &nq_snd::pu, &nq_snd::nv, &nq_snd::pv, &nq_snd::ku);
}
void NQI_joinKnotPointersInV(nq_surface* s) {
  joinKnots(s, &nq_snd::nv, &nq_snd::pv, &nq_snd::nu, &nq_snd::pu, &nq_snd::kv);
}

// P0 to P1 is the u direction and P0 to P2 the v direction, each from 0 to 1. The fourth corner
// completes the parallelogram, without which the bilinear patch would be warped.
nq_surface* nq_srf_pln(const double* P0, const double* P1, const double* P2) {
  if (!P0 || !P1 || !P2) return nullptr;
  SurfaceArrays b = blank(3, 1, 1, 1, 1, 0);
  for (int i = 0; i < 3; ++i) {
    b.point(0, 0)[i] = P0[i];
    b.point(1, 0)[i] = P1[i];
    b.point(0, 1)[i] = P2[i];
    b.point(1, 1)[i] = P1[i] + P2[i] - P0[i];
  }
  return nqi::make(b);
}

// Gives the part of the plane through P across N that covers the shadow of the box along N.
nq_surface* nq_srf_ipl(const double* P, const double* N, const nq_mmbox* box) {
  double axes[3][3];
  if (!P || !N || !box || !nq_V_unit(N, axes[2], 3)) return nullptr;
  nq_V_basis_3d(axes[2], axes[0], axes[1]);
  double lo[2] = {HUGE_VAL, HUGE_VAL}, hi[2] = {-HUGE_VAL, -HUGE_VAL};
  for (int corner = 0; corner < 8; ++corner) {
    const double* from[2] = {box->min, box->max};
    // The bits of `corner` choose between min and max for x, y and z: 5 is max x, min y, max z.
    const double Q[3] = {from[corner & 1][0], from[corner >> 1 & 1][1], from[corner >> 2][2]};
    for (int i : {0, 1}) {
      const double x = nq_v_difdot(Q, P, axes[i], 3);
      lo[i] = std::min(lo[i], x);
      hi[i] = std::max(hi[i], x);
    }
  }
  for (int i : {0, 1}) {
    // The larger extent counts for both directions, so a box seen edge-on still gives a patch with
    // some width, and the tolerance does the same for a box that is a point. The second pass sees
    // the first already widened: 100 by 10 gets margins of 1 and 1.02.
    const double margin = std::max(0.01 * std::max(hi[0] - lo[0], hi[1] - lo[1]), NQ_tol_dist);
    lo[i] -= margin;
    hi[i] += margin;
  }
  double C[3][3];
  for (int i = 0; i < 3; ++i) {
    C[0][i] = P[i] + lo[0] * axes[0][i] + lo[1] * axes[1][i];
    C[1][i] = P[i] + hi[0] * axes[0][i] + lo[1] * axes[1][i];
    C[2][i] = P[i] + lo[0] * axes[0][i] + hi[1] * axes[1][i];
  }
  return nq_srf_pln(C[0], C[1], C[2]);
}

// The curves run along u and the ruling from a at s0 to b at s1 along v; dir 0 swaps the two. b is
// followed over the parameter interval of a.
nq_surface* nq_srf_rule(const nq_spline* a, const nq_spline* b, double s0, double s1, int dir) {
  SplineArrays A, B;
  if (!(s0 < s1) || !compatible(a, b, A, B)) return nullptr;
  SurfaceArrays s;
  s.dim = A.dim;
  s.rat = A.rat;
  s.deg[0] = A.deg, s.deg[1] = 1;
  s.n[0] = A.n, s.n[1] = 1;
  s.t[0] = A.t;
  s.t[1] = {s0, s1};
  // The v index runs fastest, so the point of a and that of b go in as neighbours, weight
  // included.
  for (int i = 0; i < A.points(); ++i)
    for (const SplineArrays* side : {&A, &B})
      s.P.insert(s.P.end(), side->point(i), side->point(i) + side->stride());
  nq_surface* ruled = finish(s);
  if (dir == 0) nq_srf_trns(ruled);
  return ruled;
}

nq_surface* nq_srf_extr_bs(const nq_spline* c, const double* D, double len, double v0, double v1) {
  if (!c || !c->first || !D || c->dim != 3 || !(v0 < v1)) return nullptr;
  nq_spline* moved = nq_bs_copy(c);
  // D is not normalised: the height is len times its length.
  const double by[3] = {len * D[0], len * D[1], len * D[2]};
  nq_translate(moved, by);
  nq_surface* s = nq_srf_rule(c, moved, v0, v1, 1);
  nq_delete(&moved);
  return s;
}

nq_surface* nq_srf_sum(const nq_spline* a, const nq_spline* b) {
  if (!a || !b || !a->first || !b->first || a->dim != b->dim) return nullptr;
  SplineArrays A = nqi::load(a), B = nqi::load(b);
  const int dim = A.dim, rat = A.rat || B.rat;
  // One rational curve makes both so, as the products below need a weight from each.
  if (rat) {
    nqi::makeRational(A);
    nqi::makeRational(B);
  }
  std::vector<double> start(dim);
  nq_set_pt_soe_bs(b, 0, start.data());
  SurfaceArrays s = blank(dim, A.n, B.n, A.deg, B.deg, rat);
  s.t[0] = A.t;
  s.t[1] = B.t;
  for (int i = 0; i < A.points(); ++i)
    for (int j = 0; j < B.points(); ++j) {
      // Homogeneous: wa wb (a + b - b0), each of the first two already holds its own weight.
      const double wa = rat ? A.point(i)[dim] : 1, wb = rat ? B.point(j)[dim] : 1;
      double* P = s.point(i, j);
      // With a = 5 at weight 2 and b = 7 at weight 3, starting at 4, the stored values are 10 and
      // 21: 3 * 10 + 2 * (21 - 12) = 48, and over the weight 6 that is 8 = 5 + 7 - 4. So a itself
      // appears where b starts.
      for (int c = 0; c < dim; ++c)
        P[c] = wb * A.point(i)[c] + wa * (B.point(j)[c] - wb * start[c]);
      if (rat) P[dim] = wa * wb;
    }
  return finish(s);
}

// Only records the distance beside a copy of the base; no offset geometry is computed.
nq_osrf* nq_srf_prc_off(const nq_surface* s, double d) {
  if (!s) return nullptr;
  auto* offset = nqi::create<nq_osrf>(NQ_K_OSRF);
  offset->base = nq_copy(s);
  offset->d = d;
  return offset;
}

nq_ob* nq_bld_pnt_set(int n, const double* P, const double* N, const double* uv, double w0,
                      double w1, double w2, double w3) {
  if (n < 1 || !P) return nullptr;
  auto* set = nqi::create<nq_pset>(NQ_K_PSET);
  set->n = n;
  // Arrays that are not given stay null in the set; the others are copied, so the caller keeps its
  // own.
  const auto copy = [](const double* from, int count) {
    double* to = from ? nq_al_dbl(count) : nullptr;
    if (to) std::copy_n(from, count, to);
    return to;
  };
  set->P = copy(P, 3 * n);
  set->N = copy(N, 3 * n);
  set->uv = copy(uv, 2 * n);
  const double w[4] = {w0, w1, w2, w3};
  std::copy_n(w, 4, set->w);
  return set;
}

nq_surface* nq_srf_copy(const nq_surface* s) { return nq_copy(s); }

// ---- Lists

nq_srfs* nq_bld_srfs(nq_srfs* next, nq_srfs* prev, nq_surface* s) {
  auto* member = nqi::allocate<nq_srfs>();
  // The member holds the pointer itself, and nq_db_srfs deletes the surface with it.
  member->srf = s;
  nqi::link(member, next, prev);
  return member;
}
nq_srfl* nq_bld_srfl(nq_surface* s) {
  auto* list = nqi::create<nq_srfl>(NQ_K_SRFL);
  nq_srfl_app_srf(list, s);
  return list;
}
int nq_srfl_app_srf(nq_srfl* list, nq_surface* s) {
  if (!list) return -1;
  nqi::append(list->first, nq_bld_srfs(nullptr, nullptr, s));
  ++list->n;
  return 0;
}
// Only the member is known here, so `first` and `n` of a list that holds it are left as they are
// and need care from the caller.
void nq_db_srfs(nq_srfs* member) {
  if (!member) return;
  nq_delete(&member->srf);
  nqi::unlink(member);
  nqi::release(member);
}
