/*
 * Tells where a (u, v) point lies in a trimmed face, where lines of constant u or v cross its
 * boundaries, and what area and direction a boundary has. Containment rests on nqi::locate, with
 * points on a boundary counted as inside. Line crossings come from nqi::crossLine; the ray
 * functions return them and nq_uv_f_act searches them for an inner point. The area integral along
 * a (u, v) curve serves both the direction of a loop and the test for an untrimmed face.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/TrimLoops.h"
#include "nqInternal/fitting/GaussRule.h"

// Points, lines, areas and containment in faces and boundaries.

using nqi::Side;

// Returns 3 inside, 2 on or near an edge, -2 outside but within tol of an edge, and -3 farther out
// or for unusable input. Being near is measured in space, being inside in (u, v). `t` is written
// only together with an edge that was found.
int nq_act_pt_face(const nq_face* face, const double* uv, double tol, nq_tedge** edge, double* t) {
  if (edge) *edge = nullptr;
  double P[3];
  if (!face || !face->srf || !uv || face->srf->dim != 3) return -3;
  const Side side = nqi::locate(face, uv);
  // The surface is evaluated within its own period, so a point some turns away still gets its
  // place in space.
  double x[2] = {uv[0], uv[1]};
  nqi::Periods(face->srf).bringInside(x);
  nq_eval2_0(x[0], x[1], face->srf, P);
  // A squared distance that is both the limit and the best so far. It shrinks with each nearer
  // edge, so the box test below rejects more and more.
  double best = tol * tol;
  bool near = false;
  for (const nq_boundary* bnd : nqi::Ring(face->bnd))
    for (nq_tedge* candidate : nqi::Ring(bnd->te)) {
      // A pole has no curve of its own, but its neighbours end there.
      const nq_curve* c = nq_edge_of_te(candidate);
      double at, Q[3];
      if (!c || c->dim != 3 || !nq_box_pt_eps2(nq_box(c), P, best) ||
          rma_clspt_crv(c, P, 0, &at) != 0)
        continue;
      nq_eval1_0(at, c, Q);
      const double d2 = nq_v_dist2(P, Q, 3);
      // The first edge may lie at exactly tol; after that an equal distance does not replace the
      // edge that was found. Written so that NaN is refused too.
      if (!(d2 <= best) || (near && d2 == best)) continue;
      near = true;
      best = d2;
      if (edge) *edge = candidate;
      if (t) *t = at;
    }
  if (side == Side::kOutside) return near ? -2 : -3;
  // A point that lies on the boundary in (u, v) gives 2 even if no curve in space was near, and
  // then `edge` stays null.
  return near || side == Side::kOn ? 2 : 3;
}

int nq_q_f_uv_act(const nq_face* face, const double* uv, int* status) {
  const bool valid = face && face->srf && uv;
  const bool inside = valid && nqi::locate(face, uv) != Side::kOutside;
  // -1 for missing input, 0 inside, 1 outside.
  if (status) *status = !valid ? -1 : !inside;
  return inside;
}

int nq_bnd_active(const double* uv, const nq_boundary* bnd) {
  return uv && bnd && nqi::locate(bnd, uv) != Side::kOutside;
}

// One point settles the answer, so it holds only for boundaries that do not cross. The middle of
// each edge is tried first, then two uneven places; if all lie on b the answer is 0.
int nq_q_bnd_ins_bnd(const nq_boundary* a, const nq_boundary* b) {
  if (!a || !b || a == b) return 0;
  // The first point that does not lie on b decides.
  for (const double f : {0.5, 0.21, 0.83})
    for (const nq_tedge* edge : nqi::Ring(a->te)) {
      double d[2], uv[2];
      if (!edge->pcrv || edge->pcrv->dim != 2 || nq_domain(edge->pcrv, d) != 0) continue;
      nq_eval1_0(d[0] + f * (d[1] - d[0]), edge->pcrv, uv);
      const Side side = nqi::locate(b, uv);
      if (side != Side::kOn) return side == Side::kInside;
    }
  return 0;
}

// ---- Lines across a face

namespace {

// Where the boundaries cross a line of constant u (dir 0) or v (dir 1).
std::vector<double> crossings(const nq_face* face, int dir, double value) {
  // The hits come boundary by boundary, so callers that need an order have to sort them.
  std::vector<nqi::LineHit> hits;
  for (const nq_boundary* bnd : nqi::Ring(face->bnd)) nqi::crossLine(bnd, dir, value, hits);
  std::vector<double> at;
  for (const nqi::LineHit& hit : hits) at.push_back(hit.at);
  return at;
}

// Without a hit the result is still 0, with *n = 0 and *out null. Otherwise the caller gets the
// array and frees it with nq_dal_dbl.
int crossFace(int dir, double value, const nq_face* face, double tol, int* n, double** out) {
  if (n) *n = 0;
  if (out) *out = nullptr;
  if (!face || !n || !out) return -1;
  std::vector<double> at = crossings(face, dir, value);
  std::ranges::sort(at);
  // Two hits at one place are a touching corner.
  std::vector<double> kept;
  for (const double x : at) {
    // Equal hits cancel in pairs, which keeps the count's parity: 0.2, 0.5, 0.5, 0.8 becomes 0.2,
    // 0.8, while three at one place leave one. The limit never exceeds NQ_tol_knot, so a generous
    // tol cannot swallow a narrow stretch.
    if (!kept.empty() && x - kept.back() <= std::min(tol, NQ_tol_knot))
      kept.pop_back();
    else
      kept.push_back(x);
  }
  if (kept.empty()) return 0;
  *n = int(kept.size());
  *out = nq_al_dbl(*n);
  std::ranges::copy(kept, *out);
  return 0;
}

// The way along u from a point to the nearest edge, also round a closed surface.
double wayToEdge(const nq_face* face, const double* uv) {
  const double period = nqi::Periods(face->srf).of[0];
  double way = HUGE_VAL;
  for (const double u : crossings(face, 1, uv[1])) {
    const double direct = u - uv[0];
    // With a period of 1, an edge at 0.95 is 0.1 away from a point at 0.05, not 0.9. Without any
    // crossing the way stays infinite and limits nothing.
    way = std::min(way, std::abs(period > 0 ? std::remainder(direct, period) : direct));
  }
  return way;
}

}  // namespace

int nq_x_bnd_rayu(double u, const nq_face* face, double tol, int* n, double** v) {
  return crossFace(0, u, face, tol, n, v);
}
int nq_x_bnd_rayv(double v, const nq_face* face, double tol, int* n, double** u) {
  return crossFace(1, v, face, tol, n, u);
}

// Returns 1 with a point well inside the face in `uv`, or 0 with *err = 1 when none was found.
int nq_uv_f_act(const nq_face* face, double step, double* uv, int* err) {
  double d[4], lo[2], hi[2];
  if (err) *err = 0;
  if (!face || !uv || nq_domain(face->srf, d) != 0) {
    if (err) *err = 1;
    return 0;
  }
  // The domain is ordered as least u, least v, greatest u, greatest v.
  if (!nqi::trimBox(face, lo, hi)) lo[0] = d[0], lo[1] = d[1], hi[0] = d[2], hi[1] = d[3];
  // Also replaces 0, negative steps and NaN, with which the loop over f would not work.
  if (!(step > 0 && step < 1)) step = 0.1;
  const double width = hi[0] - lo[0], height = hi[1] - lo[1];
  // Lines ever closer until one passes through the face. The middle of a long stretch may lie right
  // beside an edge that its line all but touches, so the way to the edges across counts as well.
  for (int finer = 0; finer < 6; ++finer, step /= 3) {
    double mostRoom = 0;  // in shares of the width or the height
    // The small margin keeps summed steps such as ten times 0.1 from landing on the far side by
    // rounding.
    for (double f = step; f < 1 - 1e-9; f += step) {
      const double u = lo[0] + f * width;
      std::vector<double> at = crossings(face, 0, u);
      // The surface's own ends close the stretches where no boundary does, as with a single loop
      // around a tube.
      at.insert(at.end(), {d[1], d[3]});
      std::ranges::sort(at);
      for (size_t i = 0; i + 1 < at.size(); ++i) {
        const double middle[2] = {u, 0.5 * (at[i] + at[i + 1])};
        double room = 0.5 * (at[i + 1] - at[i]) / height;
        // The way to the edges can only lessen the room, so a stretch that is already no better is
        // dropped before the costlier tests.
        if (at[i + 1] - at[i] <= NQ_tol_knot || room <= mostRoom ||
            nqi::locate(face, middle) != Side::kInside)
          continue;
        room = std::min(room, wayToEdge(face, middle) / width);
        if (room <= mostRoom) continue;
        mostRoom = room;
        nq_V_copy(middle, uv, 2);
      }
    }
    // The best point of the first step width that gives any; finer lines are not tried for a
    // roomier one.
    if (mostRoom > 0) return 1;
  }
  if (err) *err = 1;
  return 0;
}

// ---- Areas

double nq_get_te_delta_area(const nq_curve* uv, int n) {
  // Half the integral of u dv - v du, taken span by span because the curve is smooth between
  // knots. One curve gives the area swept from the origin, so only the sum over a closed loop is
  // the area inside, positive when anticlockwise. A line from (1, 0) to (1, 1) gives 0.5.
  if (!uv || uv->dim != 2) return 0;
  const nqi::GaussRule& rule = nqi::gaussRule(std::clamp(n, 1, 64));
  double sum = 0;
  for (const nq_spline* s : nqi::Ring(uv->first))
    for (const nq_cnd* node = s->first; node && node != s->end; node = node->next) {
      const double a = *node->kn, b = *node->next->kn;
      if (!(a < b)) continue;
      for (size_t i = 0; i < rule.x.size(); ++i) {
        double P[2], D[2];
        nq_eval1_1(a + rule.x[i] * (b - a), s, P, D);
        // The 0.5 belongs to the area formula; the rule's places and weights are for an interval
        // of length 1.
        sum += 0.5 * (b - a) * rule.w[i] * (P[0] * D[1] - P[1] * D[0]);
      }
    }
  return sum;
}

// 1 for anticlockwise, -1 for clockwise, 0 if that cannot be told, as for a loop that runs around
// a closed surface. The (u, v) curves already follow the loop, so `rev` plays no part.
int nq_get_bnd_dir(const nq_boundary* bnd) {
  const nq_mmbox* box = bnd ? nq_box(bnd) : nullptr;
  if (!box || nqi::wrapDirection(bnd, nqi::Periods(bnd->face ? bnd->face->srf : nullptr)) >= 0)
    return 0;
  // Areas against the box's corner, gaps closed by lines.
  double area = 0, first[2] = {}, last[2] = {};
  bool any = false;
  const auto line = [&](const double* A, const double* B) {
    area += 0.5 * ((A[0] - box->min[0]) * (B[1] - box->min[1]) -
                   (A[1] - box->min[1]) * (B[0] - box->min[0]));
  };
  for (const nq_tedge* edge : nqi::Ring(bnd->te)) {
    if (!edge->pcrv || edge->pcrv->dim != 2 || !edge->pcrv->first) continue;
    double ends[2][2];
    nq_set_pt_soe_crv(edge->pcrv, 0, ends[0]);
    nq_set_pt_soe_crv(edge->pcrv, 1, ends[1]);
    if (any)
      line(last, ends[0]);
    else
      nq_V_copy(ends[0], first, 2);
    any = true;
    area += nq_get_te_delta_area(edge->pcrv, 5);
    // Moves the edge's share from the origin to the box's corner, which the gap lines use as well;
    // the sum is an area only with one common reference. With the corner at (2, 3), an edge from
    // there to (4, 3) has -3 about the origin, and taking off -3 leaves 0.
    area -=
        0.5 * (box->min[0] * (ends[1][1] - ends[0][1]) - box->min[1] * (ends[1][0] - ends[0][0]));
    nq_V_copy(ends[1], last, 2);
  }
  if (any) line(last, first);
  // A loop this thin for its box has no direction that could be relied on.
  const double least = 1e-8 * (box->max[0] - box->min[0]) * (box->max[1] - box->min[1]);
  return area > least ? 1 : area < -least ? -1 : 0;
}

int nq_q_bnd_type_x(const nq_boundary* bnd, int* err) {
  const int dir = nq_get_bnd_dir(bnd);
  if (err) *err = dir == 0;
  // 0 for an outer boundary, 1 for a hole, -1 together with *err = 1 when the direction is
  // unknown.
  return dir > 0 ? 0 : dir < 0 ? 1 : -1;
}

// ---- Edges of faces

int nq_q_te_sing(const nq_tedge* edge, int, int) {
  // Whether the edge stays at one point in space, as at a pole. Without a 3-D curve its (u, v)
  // curve is followed on the surface instead.
  if (!edge) return 0;
  const nq_surface* s = nq_srf_of_face(nq_face_of_te(edge));
  const nq_curve* c = nq_edge_of_te(edge);
  const bool mapped = !c && s && s->dim == 3 && edge->pcrv && edge->pcrv->dim == 2;
  const nq_ob* along = mapped ? edge->pcrv : c;
  double d[2], first[3] = {}, P[3] = {};
  if (!along || (c && c->dim != 3) || nq_domain(along, d) != 0) return 0;
  for (int i = 0; i <= 16; ++i) {
    const double t = d[0] + i * (d[1] - d[0]) / 16;
    if (mapped) {
      double uv[2];
      nq_eval1_0(t, along, uv);
      nq_eval2_0(uv[0], uv[1], s, P);
    } else {
      nq_eval1_0(t, along, P);
    }
    if (i == 0) nq_V_copy(P, first, 3);
    // Measured from the first sample, not the one before, so that a slow drift adds up.
    if (!(nq_v_dist2(P, first, 3) <= NQ_tol_dist2)) return 0;
  }
  return 1;
}

int nq_q_f_bnd_eq_srf(const nq_face* face) {
  double d[4];
  if (!face || nq_domain(face->srf, d) != 0) return 0;
  if (!face->bnd) return 1;
  if (nqi::length(face->bnd) != 1) return 0;
  // Relative to each side of the domain, as u and v may have very different ranges.
  const double tol[2] = {1e-6 * (d[2] - d[0]), 1e-6 * (d[3] - d[1])};
  double area = 0;
  for (const nq_tedge* edge : nqi::Ring(face->bnd->te)) {
    double t[2], uv[2];
    if (!edge->pcrv || edge->pcrv->dim != 2 || nq_domain(edge->pcrv, t) != 0) return 0;
    area += nq_get_te_delta_area(edge->pcrv, 5);
    for (int i = 0; i <= 8; ++i) {
      nq_eval1_0(t[0] + i * (t[1] - t[0]) / 8, edge->pcrv, uv);
      bool onSide = false;
      for (int c : {0, 1})
        onSide |= std::min(std::abs(uv[c] - d[c]), std::abs(uv[c] - d[2 + c])) <= tol[c];
      if (!onSide) return 0;
    }
  }
  // Samples on the sides alone would also fit a loop that goes out and back along one of them; its
  // area is 0 and not the whole. Either direction is accepted.
  const double whole = (d[2] - d[0]) * (d[3] - d[1]);
  return std::abs(std::abs(area) - whole) <= 1e-5 * whole;
}
