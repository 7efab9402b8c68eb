#include "modeldefn/fillet/services/CornerPatch.h"

#include <array>

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

// The longest arc, from A to B, is turned about an axis along its chord until it reaches the third
// corner C. Between fillets of one radius that gives the sphere. Otherwise each turned arc is
// moved, linearly in its parameter, onto the two other arcs, and a surface is fitted through them
// all.

using namespace msf;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

constexpr int kSectionSteps = 100, kFirstSpans = 4, kEdgeSteps = 32;
// Crossings nearer than this in a section's parameter tell no slope.
constexpr double kLeastSpread = 1e-3;

struct Arc {
  OwnedSpline curve;  // over [0, 1]
  int fillet;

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
  double chord() const { return distance(at(0), at(1)); }
};
using Arcs = std::array<Arc, 3>;  // A to B, B to C, C to A

std::optional<Arcs> endArcs(const double* u, nq_surface* const* srf, const int* rev) {
  Arcs arcs;
  for (int i = 0; i < 3; ++i) {
    arcs[i] = {OwnedSpline(nq_bs_srf_u(u[i], srf[i], nullptr)), i};
    if (!arcs[i].curve || arcs[i].curve->dim != 3) return std::nullopt;
    if (rev[i]) nq_bs_rev_dir(arcs[i].curve);
    nq_bs_chv_ln01(arcs[i].curve);
  }
  for (int i = 0; i < 3; ++i)
    if (!(distance(arcs[i].at(1), arcs[(i + 1) % 3].at(0)) < arcs[i].chord() / 2))
      return std::nullopt;
  std::ranges::rotate(arcs, std::ranges::max_element(arcs, {}, &Arc::chord));
  return arcs;
}

// With u for the turn and v along the arc, both from 0 to 1.
struct Reference {
  OwnedSurface srf;
  Interval arc{0, 1};  // the part of v that the first arc itself covers
};

// Where a corner is wider than a right angle, the arc beside it swings out beyond that corner. So
// the first arc is continued at both ends until its circle reaches as far along the axis.
OwnedSpline lengthened(const Arcs& arcs, const Vector& centre, const Vector& alongChord,
                       Interval* own) {
  constexpr double kMargin = 0.01, kMost = 0.5;  // as shares of the arc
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

Reference revolve(const Arcs& arcs, double tol) {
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
  Reference reference;
  const OwnedSpline arc = lengthened(arcs, centre, unit(B - A), &reference.arc);
  reference.srf.reset(
      nq_srf_rev_seg_fit(arc, Triple(centre), Triple(axis), 0, -turn, 0, tol, &error));
  if (!reference.srf) return {};
  nq_srf_trns(reference.srf);
  nq_srf_chv_lnu(reference.srf, 0, 1);
  nq_srf_chv_lnv(reference.srf, 0, 1);
  return reference;
}

// Where a section passes an arc: its parameter, and the way from there to the arc.
struct Passage {
  double s;
  Vector offset;
};

// Follows the passage from one section to the next, starting at the arc's parameter *w.
std::optional<Passage> zs_msf_sph_tri_x_bs_bs(const Arc& section, const Arc& arc, double* w) {
  double s = 0;
  rma_clspt_crv(section.curve, Triple(arc.at(*w)), 0, &s);
  if (nq_extr_bs_bs_it(section.curve, arc.curve, &s, w) < 0) return std::nullopt;
  const Vector offset = arc.at(*w) - section.at(s);
  return offset.length() < section.chord() / 2 ? std::optional(Passage{s, offset}) : std::nullopt;
}

// Gives the header its sections, and tells at which v the last one passes C.
std::optional<double> addSections(zs_msf_header* header, const nq_surface* reference,
                                  const Arcs& arcs) {
  double w[] = {0, 1}, apex = 0;
  Vector slope;
  for (int i = 0; i <= kSectionSteps; ++i) {
    const double u = double(i) / kSectionSteps;
    double cvs[3 * kMostSectionPoints];
    const int points = zs_msf_srf_iso_u_cvs(reference, u, cvs);
    const Arc section{OwnedSpline(nq_bs_srf_u(u, reference, nullptr)), -1};
    const auto a = zs_msf_sph_tri_x_bs_bs(section, arcs[1], &w[0]);
    const auto b = zs_msf_sph_tri_x_bs_bs(section, arcs[2], &w[1]);
    if (!points || !a || !b) return std::nullopt;
    if (std::abs(b->s - a->s) > kLeastSpread) slope = (b->offset - a->offset) / (b->s - a->s);
    for (int k = 0; k < points; ++k)
      put(pointOf(cvs, k) + a->offset + (double(k) / (points - 1) - a->s) * slope, cvs + 3 * k);
    addSectionOn(header, u, 0, 1, cvs);
    apex = a->s;
  }
  return apex;
}

void measure(const nq_surface* patch, const double* u, nq_surface* const* srf, double* max_dist,
             double* max_sin) {
  *max_dist = *max_sin = 0;
  for (int j = 0; j < 3; ++j)
    for (int i = 0; i <= kEdgeSteps; ++i) {
      Triple P, Q, M, N;
      double uv[2] = {};
      nq_eval2_0normal(u[j], surfaceDomainOf(srf[j]).v.at(double(i) / kEdgeSteps), srf[j], 1, P, N);
      rma_clspt_srf(patch, P, 0, uv);
      nq_eval2_0normal(uv[0], uv[1], patch, 1, Q, M);
      *max_dist = std::max(*max_dist, nq_v_dist(P, Q, 3));
      *max_sin = std::max(*max_sin, sineBetween(Vector(M.xyz), Vector(N.xyz)));
    }
}

// The arc in the patch's (u, v), with its own parameter, between two given corners.
nq_curve* pullBack(const Arc& arc, const nq_surface* patch, const double* from, const double* to) {
  constexpr int kFreeEnd = 3, kOwnParameters = 3;
  const krNQ::Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 2));
  for (int i = 0; i <= kEdgeSteps; ++i) {
    const double t = double(i) / kEdgeSteps;
    double uv[2] = {};
    rma_clspt_srf(patch, Triple(arc.at(t)), 0, uv);
    nq_cpl_app_pt(points, i == 0 ? from : i == kEdgeSteps ? to : uv);
    points->last->t = t;
  }
  int error = 0;
  nq_spline* curve =
      nq_bs_cub_intp_cpl(points, nullptr, kFreeEnd, nullptr, kFreeEnd, kOwnParameters, &error);
  if (!curve) return nullptr;
  for (nq_cnd* node = curve->first; node; node = node->next)
    for (int c : {0, 1}) node->crd[c] = std::clamp(node->crd[c], 0.0, 1.0);
  nq_boxdel(curve);
  return nq_crv_bs(curve);
}

// How far the patch is from the arc along the curve pulled back.
double gapAlong(const Arc& arc, const nq_surface* patch, const nq_curve* uv) {
  double gap = 0;
  for (int i = 0; i <= 2 * kEdgeSteps; ++i) {  // also between the curve's own points
    const double t = i / (2.0 * kEdgeSteps);
    double at[2];
    Triple P;
    nq_eval1_0(t, uv, at);
    nq_eval2_0(at[0], at[1], patch, P);
    gap = std::max(gap, distance(Vector(P.xyz), arc.at(t)));
  }
  return gap;
}

// The boundary is made from the arcs themselves, as cutting the surface would have to start
// tangent to its edges. It runs against them: A, C, B.
nq_face* trimToArcs(OwnedSurface patch, const Arcs& arcs, Interval firstArc, double apex,
                    double tol, double* max_dist, int* edge_srf) {
  const double corners[][2] = {{0, firstArc.lo}, {0, firstArc.hi}, {1, apex}};
  krNQ::OwnedCurve uv[3];
  for (int i = 0; i < 3; ++i) {
    uv[i].reset(pullBack(arcs[i], patch, corners[i], corners[(i + 1) % 3]));
    if (!uv[i]) return nullptr;
    *max_dist = std::max(*max_dist, gapAlong(arcs[i], patch, uv[i]));
    if (nq_crv_rev_dir(uv[i]) != 0) return nullptr;
  }
  tol = std::max(tol, *max_dist);
  nq_tedge* edges = nullptr;
  for (int i : {2, 1, 0}) {
    nq_curve* curve = nq_crv_bs(nq_bs_copy(arcs[i].curve));
    nq_tedge* edge =
        nq_bld_te(edges, nullptr, nullptr, curve, tol, 1, -1, 0, uv[i].release(), tol, nullptr);
    if (!edges) edges = edge;
    *edge_srf++ = arcs[i].fillet;
  }
  return nq_bld_face(nullptr, nullptr, nullptr, patch.release(), 0, 0,
                     nq_bld_bnd(nullptr, nullptr, nullptr, 0, edges));
}

}  // namespace

nq_face* zs_msf_sph_tri(const double* u, nq_surface* const* srf, const int* rev, double tol, double,
                        double* max_dist, double* max_sin, int* edge_srf, int* status) {
  *max_dist = *max_sin = 0;
  std::fill_n(edge_srf, 3, -1);
  *status = 0;
  const auto arcs = u && srf && rev && tol > 0 ? endArcs(u, srf, rev) : std::nullopt;
  const auto [reference, firstArc] = arcs ? revolve(*arcs, tol) : Reference();
  if (!reference || reference->nsv != 1) return nullptr;
  // Sections that have been moved do not have the normals of the reference.
  const OwnedHeader header = headerForSections(reference->degv, reference, tol, kAnyAngle);
  const auto apex = addSections(header.get(), reference, *arcs);
  if (!apex) return nullptr;
  OwnedSurface patch;
  for (int spans : {kFirstSpans, 2 * kFirstSpans}) {
    fitSurfaces(header.get(), {kSplitEvenly, spans, 0, 1, 50, 3}, false, nullptr);
    patch = takeSurface(header.get());
    if (!patch) return nullptr;
    measure(patch, u, srf, max_dist, max_sin);
    if (*max_dist < tol) break;
  }
  return trimToArcs(std::move(patch), *arcs, firstArc, *apex, tol, max_dist, edge_srf);
}
