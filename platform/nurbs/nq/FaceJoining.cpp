#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/TrimLoops.h"

// Joining faces along edges that lie on each other.

namespace {

// A stretch that two curves share, in the parameters of both; y < x in the second one when they run
// against each other.
struct Shared {
  double a[2], b[2];
};

struct Curve3 {
  explicit Curve3(const nq_tedge* edge) : c(nq_edge_of_te(edge)) {
    valid = c && c->dim == 3 && nq_domain(c, d) == 0;
  }
  void point(double t, double* P) const { nq_eval1_0(t, c, P); }
  // The closest parameter when it lies within tol.
  bool find(const double* P, double tol, double* t) const {
    double Q[3];
    if (!nq_box_pt_eps2(nq_box(c), P, tol * tol) || rma_clspt_crv(c, P, 0, t) != 0) return false;
    point(*t, Q);
    return nq_v_dist(P, Q, 3) <= tol;
  }
  // An end of the domain that lies within tol of t, else t itself.
  double snap(double t, double tol) const {
    double P[3], Q[3];
    point(t, P);
    for (const double end : d) {
      point(end, Q);
      if (std::abs(t - end) <= 0.5 * (d[1] - d[0]) && nq_v_dist(P, Q, 3) <= tol) return end;
    }
    return t;
  }

  bool isWhole(double from, double to) const {
    return std::abs(to - from) >= d[1] - d[0] - NQ_tol_knot;
  }

  const nq_curve* c;
  double d[2];
  bool valid;
};

// A stretch can only end where one of the curves ends. A short one, which lies on all that pass
// nearby, only counts where it is the whole of both.
bool findShared(const Curve3& a, const Curve3& b, double tol, int n, bool withShort,
                Shared& found) {
  constexpr double kShort = 2, kShortest = 0.9;  // tolerances
  std::vector<double> cuts = {a.d[0], a.d[1]};
  double P[3], t;
  for (const double end : b.d) {
    b.point(end, P);
    if (a.find(P, tol, &t)) cuts.push_back(a.snap(t, tol));
  }
  std::ranges::sort(cuts);
  for (size_t i = 0; i + 1 < cuts.size(); ++i) {
    const double x = cuts[i], y = cuts[i + 1];
    if (!(y - x > NQ_tol_knot)) continue;
    std::vector<double> on(n + 1);
    double first[3], reach = 0;
    bool shared = true;
    for (int k = 0; k <= n && shared; ++k) {
      a.point(x + k * (y - x) / n, P);
      if (k == 0) nq_V_copy(P, first, 3);
      reach = std::max(reach, nq_v_dist(P, first, 3));
      shared = b.find(P, k == 0 || k == n ? 2 * tol : tol, &on[k]);  // ends were snapped
    }
    const bool isShort = !(reach > kShort * tol);
    if (!shared || (isShort && !(withShort && reach > kShortest * tol))) continue;
    // Inner points tell the direction; at a closed curve's joint the ends could be either one.
    const bool rising = on[n / 2 + 1 <= n - 1 ? n / 2 + 1 : n - 1] > on[1];
    double ends[2] = {b.snap(on[0], tol), b.snap(on[n], tol)};
    for (int k : {0, 1}) {
      const double inner = on[k ? n - 1 : 1];
      const bool wrong = (k == 0) == rising ? ends[k] > inner : ends[k] < inner;
      if (wrong) ends[k] = ends[k] == b.d[0] ? b.d[1] : ends[k] == b.d[1] ? b.d[0] : ends[k];
    }
    if (!(std::abs(ends[1] - ends[0]) > NQ_tol_knot) || (ends[1] > ends[0]) != rising) continue;
    if (isShort && !(a.isWhole(x, y) && b.isWhole(ends[0], ends[1]))) continue;
    found = {{x, y}, {ends[0], ends[1]}};
    return true;
  }
  return false;
}

// Cuts the edge so that one part has [x, y] of its curve. The other parts go to `rest`.
nq_tedge* isolate(nq_tedge* edge, double x, double y, std::vector<nq_tedge*>& rest) {
  for (const int end : {0, 1}) {
    const double t = end ? y : x;
    double P[3];
    nq_eval1_0(t, nq_edge_of_te(edge), P);
    if (nq_te_div_at_pt(t, edge, P) != 0) continue;  // at an end already
    nq_tedge* other = edge->next;
    if ((end == 1) == (edge->rev != 0)) std::swap(edge, other);
    rest.push_back(other);
  }
  return edge;
}

// ---- One curve for both

struct Reparameterisation {
  const nq_curve *uv, *from, *to;
  bool reversed;      // the (u, v) curve runs against `from`
  double begin, end;  // on `from`, where `to` begins and ends
  double t0, t1;      // the domain of `to`
};

int follow(double t, void* data, double* P, double* T) {
  const auto& r = *static_cast<const Reparameterisation*>(data);
  double Q[3], at = r.begin + (t - r.t0) / (r.t1 - r.t0) * (r.end - r.begin);
  nq_eval1_0(t, r.to, Q);
  if (t > r.t0 && t < r.t1 && rma_clspt_crv(r.from, Q, 20, &at) != 0)
    rma_clspt_crv(r.from, Q, 0, &at);
  P[2] = 0;
  nq_eval1_0(r.reversed ? -at : at, r.uv, P);
  if (T) nq_V_zero(T, 3);
  return 0;
}

// Gives the edge the curve of its twin; its (u, v) curve then has to keep step with that one.
void adoptCurve(nq_tedge* edge, const nq_tedge* twin, bool opposite, double tol) {
  const nq_curve* to = nq_edge_of_te(twin);
  nq_curve* from = edge->crv;
  double d[2], own[2];
  nq_domain(to, d);
  nq_domain(from, own);
  const int rev = opposite ? !edge->rev : edge->rev;
  const nq_surface* s = nq_srf_of_face(nq_face_of_te(edge));

  // A linear change will do unless points then lie apart.
  nq_curve* uv = nq_copy(edge->pcrv);
  nq_crv_chv_ln(uv, rev ? -d[1] : d[0], rev ? -d[0] : d[1]);
  double worst = 0, speed = 0;
  for (int i = 1; i < 8; ++i) {
    const double t = d[0] + i * (d[1] - d[0]) / 8;
    double x[2], P[3], Q[3], Su[3], Sv[3];
    nq_eval1_0(rev ? -t : t, uv, x);
    nq_eval2_1(x[0], x[1], s, P, Su, Sv);
    nq_eval1_0(t, to, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 3));
    speed = std::max({speed, nq_v_len(Su, 3), nq_v_len(Sv, 3)});
  }
  if (worst > 2 * tol && speed > 0) {
    Reparameterisation r{edge->pcrv,
                         from,
                         to,
                         edge->rev != 0,
                         opposite ? own[1] : own[0],
                         opposite ? own[0] : own[1],
                         d[0],
                         d[1]};
    int status = 0;
    nq_spline* fitted = nq_bs_fit_pcrv(d[0], d[1], follow, &r, 0.5 * tol / speed, &status);
    if (fitted) {
      nq_bs_dim_down(fitted, 2);
      if (rev) nq_bs_rev_dir(fitted);
      nq_delete(&uv);
      uv = nq_crv_bs(fitted);
    }
  }
  nq_delete(&edge->pcrv);
  edge->pcrv = uv;
  edge->rev = rev;
  nq_delete(&edge->crv);
  nq_boxdel(edge);
  nq_boxdel(edge->bnd);
}

void makeTwins(nq_tedge* edge, nq_tedge* twin, bool opposite, double tol) {
  adoptCurve(edge, twin, opposite, tol);
  edge->twin = twin;
  twin->twin = edge;
  // Samples may miss what the curve that it took over is off by.
  edge->tol = std::max({edge->tol, twin->tol, 1.1 * nqi::edgeGap(edge)});
}

// Whether the edge's curve runs clockwise round its face, seen from the face's normal. Neighbours
// run along their edge in opposite directions.
bool isClockwise(const nq_tedge* edge) { return !edge->rev != !nq_face_of_te(edge)->rev; }

void addOpenEdges(const nq_face* face, std::vector<nq_tedge*>& edges) {
  for (const nq_boundary* bnd : nqi::Ring(face->bnd))
    for (nq_tedge* edge : nqi::Ring(bnd->te))
      if (!edge->twin && edge->crv && edge->pcrv && face->srf) edges.push_back(edge);
}

// The open edges around a hole of the shell, from a given one on; none if there are more than
// `most`.
std::vector<nq_tedge*> rimFrom(nq_tedge* first, size_t most) {
  std::vector<nq_tedge*> rim;
  nq_tedge* at = first;
  bool startsThere = true;  // `at`, at the corner that was reached
  do {
    if (rim.size() == most || !at->crv) return {};
    rim.push_back(at);
    at = startsThere ? at->next : at->prev;
    while (at->twin) {  // around the corner at the far end
      if (at->rev != at->twin->rev) startsThere = !startsThere;
      at = startsThere ? at->twin->prev : at->twin->next;
      startsThere = !startsThere;
    }
  } while (at != first);
  return startsThere ? rim : std::vector<nq_tedge*>();
}

// A face that is joined to the open edges of others.
struct FaceJoining {
  void joinEdges(bool withShort);

  nq_face* face;
  double tol;
  int n;  // steps along a stretch to be compared
  std::vector<nq_tedge*> own = {}, others = {};
  int joined = 0;
};

// Parts of divided edges come behind and are looked at in turn.
void FaceJoining::joinEdges(bool withShort) {
  for (size_t i = 0; i < own.size(); ++i)
    for (size_t j = 0; j < others.size() && !own[i]->twin; ++j) {
      const Curve3 a(own[i]), b(others[j]);
      Shared shared;
      if (others[j]->twin || !a.valid || !b.valid ||
          !nq_box_Xover(nq_box(a.c), nq_box(b.c), tol, 3) ||
          !findShared(a, b, tol, n, withShort, shared))
        continue;
      const bool opposite = shared.b[1] < shared.b[0];
      const bool rev = ((own[i]->rev != 0) != opposite) == isClockwise(others[j]);
      if (joined > 0 && rev != (face->rev != 0)) continue;
      face->rev = rev;
      if (opposite) std::swap(shared.b[0], shared.b[1]);
      nq_tedge* mine = isolate(own[i], shared.a[0], shared.a[1], own);
      nq_tedge* other = isolate(others[j], shared.b[0], shared.b[1], others);
      makeTwins(mine, other, opposite, tol);
      ++joined;
      break;
    }
}

// As around a pinhole, which is no gap at a corner.
bool isRing(const nq_tedge* edge, double length) {
  double ends[2][3];
  for (int i : {0, 1}) nq_set_pt_soe_crv(edge->crv, i, ends[i]);
  return 2 * nq_v_dist(ends[0], ends[1], 3) < length;
}

// Each edge that was joined at a corner may be off by the tolerance, so the corners of all faces
// there lie farther apart, and short pieces of one or two edges may be left around a hole that no
// other face can come to. Two neighbours share them, and what one face has alone goes.
void closeCorners(const nq_shell* shell, double tol) {
  constexpr double kLongest = 4;  // tolerances, for a corner with as many joined edges
  std::vector<nq_tedge*> open;
  for (const nq_face* face : nqi::Ring(shell->face)) addOpenEdges(face, open);
  while (!open.empty()) {
    const std::vector<nq_tedge*> rim = rimFrom(open.back(), 2);
    open.pop_back();
    double length = 0;
    bool isGap = !rim.empty();
    for (const nq_tedge* edge : rim) {
      const double own = nq_len_crv(edge->crv, 0);
      length += own;
      isGap = isGap && !isRing(edge, own) && nqi::length(edge->bnd->te) > int(rim.size());
    }
    if (!isGap || !(length <= kLongest * tol)) continue;
    if (rim.size() == 2 && rim[0]->next != rim[1] && rim[1]->next != rim[0]) {
      std::erase(open, rim[1]);
      makeTwins(rim[0], rim[1], isClockwise(rim[0]) == isClockwise(rim[1]), tol);
      continue;
    }
    for (nq_tedge* edge : rim) {
      for (nq_tedge* neighbour : {edge->prev, edge->next})
        neighbour->tol = std::max(neighbour->tol, length);
      std::erase(open, edge);
      edge->bnd->te = edge->next;
      nq_db_te(edge);
    }
  }
}

}  // namespace

int nq_sh_join_face_e(nq_shell* shell, nq_face* face, double tol, double, int, int n) {
  if (!shell || !shell->face || !face || !(tol > 0)) return 0;
  FaceJoining joining{face, tol, std::clamp(n, 3, 1000)};
  for (const nq_face* member : nqi::Ring(shell->face)) {
    if (member == face) return 0;
    addOpenEdges(member, joining.others);
  }
  addOpenEdges(face, joining.own);
  joining.joinEdges(false);
  joining.joinEdges(true);  // also what the first round left of divided edges
  if (joining.joined == 0) return 0;
  nqi::append(shell->face, face);
  face->sh = shell;
  nq_boxdel(shell);
  closeCorners(shell, tol);
  return joining.joined;
}
