#include "modeldefn/fillet/services/CornerPatch.h"

#include <array>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// The longest arc, from A to B, is turned about an axis along its chord until it reaches the third
// corner C. Between fillets of one radius that gives the sphere. The surface is then bent to pass
// through the arcs and touch the fillets there, and as little as possible elsewhere. Where the
// sphere is too far off for that, the plane through the corners is bent in its place.

using namespace msf;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

constexpr int kEdgeSteps = 32;  // with 12 the test ClosesTheCornerAndTellsHowWell fails

struct Arc {
  OwnedSpline curve;  // over [0, 1]
  int fillet;
  const nq_surface* srf;
  double u;
  bool reversed;

  Vector at(double t) const {
    Triple P;
    nq_eval1_0(t, curve, P);
    return Vector(P.xyz);
  }
  Vector tangentAt(double t) const {
    Triple D;
    nq_eval1_1(t, curve, nullptr, D);
    return unit(Vector(D.xyz));
  }
  SurfacePoint onFillet(double t) const {
    const double uv[] = {u, surfaceDomainOf(srf).v.at(reversed ? 1 - t : t)};
    return evalSurface(srf, uv, 1).value_or(SurfacePoint{});
  }
  Vector normalAt(double t) const {
    const SurfacePoint S = onFillet(t);
    return unit(cross(unit(S.Su), unit(S.Sv)));
  }
  double chord() const { return distance(at(0), at(1)); }
};
using Arcs = std::array<Arc, 3>;  // A to B, B to C, C to A

// The mean of the knots that a control point belongs to. Points that are moved in proportion to it
// move a polynomial curve in proportion to its parameter, and a rational one about so.
double grevilleOf(const nq_cnd* point, int degree) {
  double sum = 0;
  for (int i = 0; i < degree; ++i, point = point->prev) sum += *point->kn;
  return sum / degree;
}

// The ends of fillets of unequal radii lie apart, and are led to the middle between them.
void letMeet(Arcs& arcs) {
  Vector gaps[3];  // in front of each arc
  for (int i = 0; i < 3; ++i) gaps[i] = arcs[i].at(0) - arcs[(i + 2) % 3].at(1);
  for (int i = 0; i < 3; ++i) {
    nq_spline* const curve = arcs[i].curve;
    for (nq_cnd* point = curve->first; point; point = point->next) {
      const double share = grevilleOf(point, curve->deg);
      store(Vector(point->crd) - 0.5 * (1 - share) * gaps[i] + 0.5 * share * gaps[(i + 1) % 3],
            point->crd);
    }
    nq_boxdel(curve);
  }
}

std::optional<Arcs> endArcs(const double* u, nq_surface* const* srf, const int* rev) {
  Arcs arcs;
  for (int i = 0; i < 3; ++i) {
    arcs[i] = {OwnedSpline(nq_bs_srf_u(u[i], srf[i], nullptr)), i, srf[i], u[i], rev[i] != 0};
    if (!arcs[i].curve || arcs[i].curve->dim != 3) return std::nullopt;
    if (rev[i]) nq_bs_rev_dir(arcs[i].curve);
    nq_bs_chv_ln01(arcs[i].curve);
  }
  for (int i = 0; i < 3; ++i)
    if (!(distance(arcs[i].at(1), arcs[(i + 1) % 3].at(0)) < arcs[i].chord() / 2))
      return std::nullopt;
  letMeet(arcs);
  std::ranges::rotate(arcs, std::ranges::max_element(arcs, {}, &Arc::chord));
  return arcs;
}

// Where a corner is wider than a right angle, the arc beside it swings out beyond that corner. So
// the first arc is continued at both ends until its circle reaches as far along the axis.
OwnedSpline lengthened(const Arcs& arcs, const Vector& centre, const Vector& alongChord,
                       Interval* own) {
  // As shares of the arc. The corners of the tests need less than a tenth.
  constexpr double kMargin = 0.01, kMost = 0.5;
  const Vector ends[] = {arcs[0].at(0) - centre, arcs[0].at(1) - centre};
  double added[2];
  for (int end : {0, 1}) {
    const Vector outwards = (end ? 1 : -1) * alongChord;
    const double r = ends[end].length(), height = ends[end] * outwards;
    double most = height;
    for (const Arc* arc : {&arcs[1], &arcs[2]})
      for (int i = 0; i <= kEdgeSteps; ++i)
        most = std::max(most, (arc->at(double(i) / kEdgeSteps) - centre) * outwards);
    Triple D;
    nq_eval1_1(end, arcs[0].curve, nullptr, D);
    const double turn = std::asin(std::min(most / r, 1.0)) - std::asin(height / r);
    added[end] =
        turn > NQ_tol_machsqrt ? std::min(turn * r / Vector(D.xyz).length() + kMargin, kMost) : 0;
  }
  OwnedSpline curve(nq_bs_copy(arcs[0].curve));
  if (added[0] > 0) nq_bs_xtd_left(curve, -added[0]);
  if (added[1] > 0) nq_bs_xtd_right(curve, 1 + added[1]);
  nq_bs_chv_ln01(curve);
  const double whole = 1 + added[0] + added[1];
  *own = {added[0] / whole, (1 + added[0]) / whole};
  return curve;
}

// A surface of revolution with u for the turn and v along the arc, of which `own` is the part that
// it covers itself.
OwnedSurface revolve(const Arcs& arcs, double tol, Interval* own) {
  const Vector A = arcs[0].at(0), B = arcs[0].at(1), C = arcs[1].at(1);
  const Vector normalA = unit(cross(arcs[0].tangentAt(0), arcs[2].tangentAt(1)));
  const Vector normalB = unit(cross(arcs[1].tangentAt(0), arcs[0].tangentAt(1)));
  const Vector common = cross(normalA, normalB);
  if (common.length() < NQ_tol_machsqrt) return {};
  const Vector centre = (A + cross(B - A, normalB) * common / common.length2() * normalA + B +
                         cross(B - A, normalA) * common / common.length2() * normalB) /
                        2;
  Vector axis = unit(B - A);
  const Vector V = unit(across(A - centre, axis));
  if ((C - centre) * cross(axis, V) < 0) axis = -axis;
  const double turn = std::atan2((C - centre) * cross(axis, V), (C - centre) * V);
  int error = 0;
  const OwnedSpline arc = lengthened(arcs, centre, unit(B - A), own);
  OwnedSurface srf(nq_srf_rev_seg_fit(arc, Triple(centre), Triple(axis), 0, -turn, 0, tol, &error));
  if (srf) nq_srf_trns(srf);
  return srf;
}

// A surface over [0, 1] with the place of each arc in its (u, v).
struct Patch {
  OwnedSurface srf;
  int order = 0;             // of the derivatives that a displacement must keep small
  double size[2] = {};       // in chords of the longest arc
  OwnedCurve edges[3] = {};  // with the arcs' parameters
  double gap = 0, sine = 0;  // to the fillets, along the edges
};

// The edge of the patch along an arc, between two given corners.
OwnedCurve pullBack(const Arc& arc, const nq_surface* srf, const double* from, const double* to) {
  constexpr int kFreeEnd = 3, kOwnParameters = 3;
  const krNQ::Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 2));
  for (int i = 0; i <= kEdgeSteps; ++i) {
    const double t = double(i) / kEdgeSteps;
    double uv[2] = {};
    rma_clspt_srf(srf, Triple(arc.at(t)), 0, uv);
    nq_cpl_app_pt(points, i == 0 ? from : i == kEdgeSteps ? to : uv);
    points->last->t = t;
  }
  int error = 0;
  nq_spline* curve =
      nq_bs_cub_intp_cpl(points, nullptr, kFreeEnd, nullptr, kFreeEnd, kOwnParameters, &error);
  if (!curve) return {};
  for (nq_cnd* node = curve->first; node; node = node->next)
    for (int c : {0, 1}) node->crd[c] = std::clamp(node->crd[c], 0.0, 1.0);
  nq_boxdel(curve);
  return OwnedCurve(nq_crv_bs(curve));
}

Patch roundPatch(const Arcs& arcs, double tol) {
  Interval own{0, 1};
  Patch patch{revolve(arcs, tol, &own), 2};
  if (!patch.srf) return {};
  nq_srf_chv_lnu(patch.srf, 0, 1);
  nq_srf_chv_lnv(patch.srf, 0, 1);
  patch.size[0] = lengthOf(patch.srf) / arcs[0].chord();
  patch.size[1] = widthOf(patch.srf) / arcs[0].chord();
  double corners[][2] = {{0, own.t0}, {0, own.t1}, {}};
  rma_clspt_srf(patch.srf, Triple(arcs[2].at(0)), 0, corners[2]);
  for (int i = 0; i < 3; ++i) {
    patch.edges[i] = pullBack(arcs[i], patch.srf, corners[i], corners[(i + 1) % 3]);
    if (!patch.edges[i]) return {};
  }
  return patch;
}

Patch flatPatch(const Arcs& arcs) {
  const Vector A = arcs[0].at(0), AB = arcs[1].at(0) - A, AC = arcs[2].at(0) - A;
  const Vector height = across(AC, unit(AB));
  if (!(height.length() > NQ_tol_dist)) return {};
  Patch patch{OwnedSurface(nq_srf_pln(Triple(A), Triple(A + height), Triple(A + AB))),
              3,
              {height.length() / AB.length(), 1}};
  nq_srf_chv_lnu(patch.srf, 0, 1);
  nq_srf_chv_lnv(patch.srf, 0, 1);
  const double corners[][2] = {{0, 0}, {0, 1}, {1, AC * AB / AB.length2()}};
  for (int i = 0; i < 3; ++i)
    patch.edges[i].reset(nq_crv_line_t2pt(0, 1, corners[i], corners[(i + 1) % 3], 2));
  return patch;
}

void measure(Patch& patch, const Arcs& arcs) {
  patch.gap = patch.sine = 0;
  for (int k = 0; k < 3; ++k)
    for (int i = 0; i <= 2 * kEdgeSteps; ++i) {  // also between the places that were asked for
      const double t = i / (2.0 * kEdgeSteps);
      double uv[3];
      Triple P, N;
      nq_eval1_0(t, patch.edges[k], uv);
      nq_eval2_0normal(uv[0], uv[1], patch.srf, 1, P, N);
      patch.gap = std::max(patch.gap, distance(Vector(P.xyz), arcs[k].onFillet(t).P));
      patch.sine = std::max(patch.sine, sineBetween(Vector(N.xyz), arcs[k].normalAt(t)));
    }
}

// What is then bent to the fillets: a round patch, or a flat one where that is too far off. From
// such a sphere the fillets' tangents would dent the patch.
Patch startOf(const Arcs& arcs, double tol) {
  constexpr double kNearlyRound = 1 * kDegree;
  Patch round = roundPatch(arcs, tol);
  if (round.srf) measure(round, arcs);
  return round.srf && round.sine < kNearlyRound ? std::move(round) : flatPatch(arcs);
}

// Gives the surface room for a displacement.
void refine(nq_surface* srf, int spans) {
  constexpr int kDegree = 5;
  for (int degree = srf->degu; degree < kDegree; ++degree) nq_srf_deg_up_u(srf);
  for (int degree = srf->degv; degree < kDegree; ++degree) nq_srf_deg_up_v(srf);
  for (int k = 1; k < spans; ++k) {
    nq_srf_add_knu(double(k) / spans, 1, srf, NQ_tol_knot);
    nq_srf_add_knv(double(k) / spans, 1, srf, NQ_tol_knot);
  }
}

template <class Work>
void forEachPoint(const nq_surface* srf, Work work) {
  for (nq_snd* row = srf->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv) work(node->crd);
}

// Least squares, with all derivatives by the length in space: one by (u, v) is larger by the size
// in each direction, and its square by that twice.
bool bendToFillets(Patch& patch, const Arcs& arcs, int spans, double stiffness) {
  // The weight of a sine against a gap in chords. With more, the gaps use up more of their
  // tolerance, with less, the angles do. The corners of the tests close with ten times as much or
  // as little.
  constexpr double kNormalWeight = 0.1;
  const int grid = 3 * spans;  // of places where the stiffness counts
  constexpr int kFirst[][2] = {{1, 0}, {0, 1}};
  const auto weightOf = [&](const int* order) {
    return std::pow(patch.size[0], -2 * order[0]) * std::pow(patch.size[1], -2 * order[1]);
  };
  refine(patch.srf, spans);
  const OwnedSurface displacement(nq_srf_copy(patch.srf));
  forEachPoint(displacement, [](double* crd) { store(Vector(), crd); });
  int status = 0;
  nq_mvls* system = nq_mvls_ob(displacement, 0, &status);
  for (int k = 0; k < 3; ++k)
    for (int i = 0; i <= kEdgeSteps; ++i) {
      const double t = double(i) / kEdgeSteps;
      double uv[3];
      nq_eval1_0(t, patch.edges[k], uv);
      const SurfacePoint S = evalSurface(patch.srf, uv, 1).value_or(SurfacePoint{});
      const Vector N = across(arcs[k].normalAt(t), arcs[k].tangentAt(t));
      nq_mvls_at_pt_s(system, 0, uv, nullptr, Triple(arcs[k].at(t) - S.P), 1, &status);
      for (const int* d : kFirst)
        nq_mvls_dot_s(system, 0, uv, d, Triple(N), -((d[0] ? S.Su : S.Sv) * N),
                      kNormalWeight * weightOf(d), &status);
    }
  for (int i = 0; i < grid * grid; ++i) {
    const double uv[] = {(i / grid + 0.5) / grid, (i % grid + 0.5) / grid};
    for (int k = 0; k <= patch.order; ++k) {
      const int d[] = {k, patch.order - k};
      const int ways = d[0] && d[1] ? patch.order : 1;  // to take these one after the other
      nq_mvls_sc_dp(system, 0, 1, uv, d, nullptr, ways * stiffness * weightOf(d), &status);
    }
  }
  nq_mvls_solve(system, &status);
  nq_mvls_db(&system);
  if (status > 0) return false;
  std::vector<Vector> moves;
  forEachPoint(displacement, [&](const double* crd) { moves.emplace_back(crd); });
  auto move = moves.begin();
  forEachPoint(patch.srf, [&](double* crd) { store(Vector(crd) + *move++, crd); });
  nq_boxdel(patch.srf);
  return true;
}

// A patch as stiff as the tolerances allow. Where the fillets' ends don't fit together, a soft
// patch would get ripples for little gain. Without a surface on failure.
Patch patchBetween(const Arcs& arcs, double tol, double ang_tol) {
  constexpr struct {
    int spans;
    double stiffness;
  } kTrials[] = {{4, 1e-8}, {4, 1e-11}, {8, 1e-14}};
  Patch best;
  double least = INFINITY;
  for (const auto& trial : kTrials) {
    Patch patch = startOf(arcs, tol);
    if (!patch.srf || !bendToFillets(patch, arcs, trial.spans, trial.stiffness)) break;
    measure(patch, arcs);
    const double miss = std::max(patch.gap / tol, patch.sine / ang_tol);
    if (!(miss < least / 2)) break;
    best = std::move(patch);
    least = miss;
    if (miss < 1) break;
  }
  return best;
}

// The boundary is made from the arcs themselves, as cutting the surface would have to start
// tangent to its edges. It runs against them: A, C, B.
nq_face* trimToArcs(Patch patch, const Arcs& arcs, double tol, int* edge_srf) {
  tol = std::max(tol, patch.gap);
  nq_tedge* edges = nullptr;
  for (int i : {2, 1, 0}) {
    if (nq_crv_rev_dir(patch.edges[i]) != 0) return nullptr;
    nq_curve* curve = nq_crv_bs(nq_bs_copy(arcs[i].curve));
    nq_tedge* edge = nq_bld_te(edges, nullptr, nullptr, curve, tol, 1, -1, 0,
                               patch.edges[i].release(), tol, nullptr);
    if (!edges) edges = edge;
    *edge_srf++ = arcs[i].fillet;
  }
  return nq_bld_face(nullptr, nullptr, nullptr, patch.srf.release(), 0, 0,
                     nq_bld_bnd(nullptr, nullptr, nullptr, 0, edges));
}

}  // namespace

nq_face* zs_msf_sph_tri(const double* u, nq_surface* const* srf, const int* rev, double tol,
                        double ang_tol, double* max_dist, double* max_sin, int* edge_srf,
                        int* status) {
  *max_dist = *max_sin = 0;
  std::fill_n(edge_srf, 3, -1);
  *status = 0;
  const auto arcs = u && srf && rev && tol > 0 ? endArcs(u, srf, rev) : std::nullopt;
  if (!arcs) return nullptr;
  Patch patch = patchBetween(*arcs, tol, ang_tol);
  if (!patch.srf) return nullptr;
  *max_dist = patch.gap;
  *max_sin = patch.sine;
  return trimToArcs(std::move(patch), *arcs, tol, edge_srf);
}
