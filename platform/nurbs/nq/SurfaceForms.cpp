#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_vector.h"
#include "nqInternal/splines/SurfaceArrays.h"

// What a surface's edges look like: clamped, closed, collapsed.

namespace {

int classify(const nq_surface* s, int dir, double epsk, double eps) {
  if (!s || !s->first) return -1;
  const nqi::SurfaceArrays b = nqi::load(s);
  return nqi::classify(b.along(dir), b.dim, b.rat, epsk, eps);
}

bool clamped(const nq_surface* s, int dir) {
  if (!s || !s->first) return false;
  const nqi::SurfaceArrays b = nqi::load(s);
  return b.knot(dir, 0) - b.t[dir].front() <= NQ_tol_knot &&
         b.t[dir].back() - b.knot(dir, b.n[dir]) <= NQ_tol_knot;
}

int closed(const nq_surface* s, int dir, double eps) {
  const int form = classify(s, dir, NQ_tol_knot, eps);
  return form < 1 ? 0 : clamped(s, dir) ? 1 : -2;
}

// Two points of an edge tell this for nearly all, without a copy of the net.
bool plainlyLong(const nq_surface* s, int edge) {
  double d[4], P[2][3];
  if (nq_domain(s, d) != 0) return false;
  for (int i : {0, 1}) {
    const double along = i * 0.4, across = edge == 1 || edge == 2;
    nq_eval2_0(std::lerp(d[0], d[2], edge % 2 ? across : along),
               std::lerp(d[1], d[3], edge % 2 ? along : across), s, P[i]);
  }
  return nq_v_dist(P[0], P[1], 3) > 2 * NQ_tol_dist;
}

}  // namespace

int nq_set_formuv(nq_surface* s) {
  if (!s || !s->first) return -1;
  s->formu = classify(s, 0, NQ_tol_knot, NQ_tol_dist);
  s->formv = classify(s, 1, NQ_tol_knot, NQ_tol_dist);
  return 0;
}

int nq_set_poleuv(nq_surface* s) {
  if (!s || !s->first) return -1;
  s->poleu = nq_q_srf_sing(s, 3) + 2 * nq_q_srf_sing(s, 1);
  s->polev = nq_q_srf_sing(s, 0) + 2 * nq_q_srf_sing(s, 2);
  return 0;
}

int nq_q_srf_mek_u(const nq_surface* s) { return clamped(s, 0); }
int nq_q_srf_mek_v(const nq_surface* s) { return clamped(s, 1); }
int nq_q_srf_clsd_u_eps(const nq_surface* s, double eps) { return closed(s, 0, eps); }
int nq_q_srf_clsd_v_eps(const nq_surface* s, double eps) { return closed(s, 1, eps); }
int nq_q_srf_clsd_u(const nq_surface* s) { return closed(s, 0, NQ_tol_dist); }
int nq_q_srf_clsd_v(const nq_surface* s) { return closed(s, 1, NQ_tol_dist); }

int nq_q_srf_sing(const nq_surface* s, int edge) {
  if (!s || !s->first || edge < 0 || edge > 3) return 0;
  const bool alongU = edge == 0 || edge == 2;
  if (s->dim == 3 && plainlyLong(s, edge)) return 0;
  const nqi::SurfaceArrays b = nqi::load(s);
  // The edge's control points; an open end without full multiplicity has its own row at the edge.
  nqi::SplineArrays across = b.along(alongU ? 1 : 0);
  std::vector<double> row(across.stride());
  const bool atEnd = edge == 1 || edge == 2;
  nqi::eval(across, atEnd ? across.end() : across.start(), atEnd ? -1 : 1, 0, row.data());
  const auto coordinate = [&](int i, int c) {
    const double* P = &row[size_t(i) * b.stride()];
    return b.rat ? P[c] / P[b.dim] : P[c];
  };
  for (int i = 1; i < b.points(alongU ? 0 : 1); ++i) {
    double d2 = 0;
    for (int c = 0; c < b.dim; ++c) d2 += nq_pow(coordinate(i, c) - coordinate(0, c), 2);
    if (!(d2 <= NQ_tol_dist2)) return 0;
  }
  return 1;
}
