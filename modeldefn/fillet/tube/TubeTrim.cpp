/*
 * Handles tubes that cut through their surfaces: a coarser tolerance for the fit, the side on
 * which a point of a section lies, and points inside the tube on the surfaces of side 0. For those
 * points the rail is sampled at the middle of each piece, each sample becomes a TubeSlice, and the
 * slice is held against each surface in turn. The tube's w0 and w1 place its centre in units of
 * the radius, along the rail's normal and binormal; it comes to touch as w1 nears 0 and |w0| nears
 * 1.
 */
#include "modeldefn/fillet/tube/TubeTrim.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

using nqv::Interval;
using nqv::Triple;
using nqv::Vector;

namespace {

// The tube where it passes one point of its rail.
struct TubeSlice {
  msf::RailFrame rail;
  double w0, w1, r;
  Vector centre;

  // The centre lies r * hypot(w0, w1) from the rail, so below 1 the rail itself is inside the
  // tube. In the second case the rail is on the tube's wall and the centre in the tangent plane,
  // so the surface runs into the tube on one side.
  bool cutsAtRail() const {
    return std::hypot(w0, w1) < 1 ||
           (std::abs(w0) < NQ_tol_dist && std::abs(std::abs(w1) - 1) < NQ_tol_dist);
  }
  void addIfInside(const nq_surface* srf, const double* uv, nq_cpl* points) const {
    const auto S = nqv::evalSurface(srf, uv, 0);
    if (S && nqv::distance(S->P, centre) < r) nq_cpl_app_pt(points, uv);
  }
};

// The values of parameter `free` that lie in the face together with uv; no more than uv's own
// when that lies outside.
Interval stretchThrough(const nq_face* face, const nq_surface* srf, const double* uv, int free) {
  if (!face) return free ? nqv::surfaceDomainOf(srf).v : nqv::surfaceDomainOf(srf).u;
  int n = 0;
  double* crossings = nullptr;
  (free ? nq_x_bnd_rayu : nq_x_bnd_rayv)(uv[1 - free], face, NQ_tol_knot, &n, &crossings);
  // Starts empty, so that a uv outside the face leaves no room on either side.
  Interval stretch{uv[free], uv[free]};
  for (int i = 0; i + 1 < n; i += 2)
    if (crossings[i] - NQ_tol_knot <= uv[free] && uv[free] <= crossings[i + 1] + NQ_tol_knot)
      stretch = {crossings[i], crossings[i + 1]};
  nq_dal_dbl(&crossings, n);
  return stretch;
}

// False when the surface cannot be evaluated.
bool zs_msf_tube_trim_pts_srf(const TubeSlice& tube, const zs_msf_multiSrf_srf* entry,
                              nq_cpl* points) {
  nq_face* face;
  nq_surface* srf;
  if (!zs_msf_get_fsrf(entry, &face, &srf)) return false;
  double uv[] = {tube.rail.uv[0], tube.rail.uv[1]}, duv[] = {tube.rail.duv[0], tube.rail.duv[1]};
  // With the rail outside the tube, the place tried is the surface's nearest to the centre. Having
  // no face adds nothing but is no failure.
  if (!tube.cutsAtRail()) {
    if (!face) return true;
    if (rma_clspt_srf(srf, Triple(tube.centre), 0, uv) != 0) return false;
    if (zs_msf_f_uv_act(face, uv, NQ_tol_dist)) tube.addIfInside(srf, uv, points);
    return true;
  }
  // The rail's uv and duv belong to its own surface only; on another one the nearest point
  // replaces uv and stepFor gets duv from the rail's dP.
  const bool ownSurface = entry == tube.rail.piece->srf_entry;
  if (!ownSurface && rma_clspt_srf(srf, Triple(tube.rail.P), 0, uv) != 0) return false;
  const auto S = nqv::evalSurface(srf, uv, 1);
  if (!S) return false;
  if (!ownSurface) S->stepFor(tube.rail.dP, duv);

  // Along the iso-line across the rail, half way to the tube's wall or to the boundary.
  const int free = std::abs(duv[0]) > std::abs(duv[1]);
  const Interval stretch = stretchThrough(face, srf, uv, free);
  const Vector D = free ? S->Sv : S->Su;
  const double shift = D * tube.rail.binormal() > 0 ? tube.w1 : -tube.w1;
  for (int sense : {1, -1}) {
    const double room = sense > 0 ? stretch.t1 - uv[free] : uv[free] - stretch.t0;
    // The tangent plane cuts the tube in a chord of half length r * sqrt(1 - w0 * w0), its middle
    // r * w1 from the rail. With w0 = 0.6, w1 = 0.3 and r = 5 the wall is 5.5 away on one side and
    // 2.5 on the other, so the points go 2.75 and 1.25 out.
    const double toWall = (std::sqrt(1 - tube.w0 * tube.w0) + sense * shift) * tube.r;
    const double length = std::min(room * D.length(), toWall) / 2;
    // Written so that NaN is skipped too, as is a D of length 0 before the division by it.
    if (!(length > NQ_tol_dist)) continue;
    double inside[] = {uv[0], uv[1]};
    inside[free] += sense * length / D.length();
    tube.addIfInside(srf, inside, points);
  }
  return true;
}

}  // namespace

int zs_msf_non_tan_tube_fit_tol(const zs_msf_header* header, double* tol) {
  *tol = 0;
  const zs_msf_tube_data* tube = header->tube_data;
  if (!tube || tube->tangent() || !header->xsections || !header->xsections->first) return 0;
  double thinnest = header->xsections->first->r, length = 0;
  for (const zs_msf_xsection* x : *header->xsections) {
    thinnest = std::min(thinnest, x->r);
    if (x != header->xsections->first) length += nq_v_dist(x->ctl, x->prev->ctl, 3);
  }
  // One part in a hundred of how far the tube is from touching.
  const double coarse = 0.01 * std::hypot(tube->w1, 1 - std::abs(tube->w0)) * thinnest;
  // For w0 = 0.6, w1 = 0 and a least radius of 5, `coarse` is 0.01 * 0.4 * 5 = 0.02.
  if (length <= thinnest || coarse <= header->dist_tol) return 0;
  *tol = coarse;
  return 1;
}

int zs_msf_non_tan_tube_pt_LR(const zs_msf_header* header, const double* ut, const nq_ob* section) {
  const auto rail = msf::railFrameAt(header, 0, ut[0]);
  if (!rail) return -1;
  const Interval domain = nqv::domainOf(section);
  double P[4][3] = {}, D[2][3] = {};
  nq_eval1_1(domain.at(0.4), section, P[0], D[0]);
  nq_eval1_1(domain.at(0.6), section, P[1], D[1]);
  nq_eval1_0(domain.middle(), section, P[2]);
  nq_eval1_0(ut[1], section, P[3]);
  // The centre of the circle that the middle fifth follows.
  Vector T0(D[0]), T1(D[1]), inwards = (Vector(P[0]) + Vector(P[1])) / 2 - Vector(P[2]);
  if (!nqv::makeUnit(T0) || !nqv::makeUnit(T1) || !nqv::makeUnit(inwards)) return -1;
  // For unit tangents an angle a apart this is 2 sin(a / 2), and the chord from P[0] to P[1] is 2R
  // sin(a / 2), so their quotient below is the radius R.
  const double turn = nqv::distance(T0, T1);
  if (!(turn > NQ_tol_mach10)) return -1;
  const Vector centre = Vector(P[2]) + nq_v_dist(P[0], P[1], 3) / turn * inwards;
  return (Vector(P[3]) - centre) * rail->binormal() > 0 ? 0 : 1;
}

int zs_msf_tube_trim_pts(const zs_msf_header* header, nq_cpll** lists) {
  *lists = nullptr;
  const zs_msf_tube_data* tube = header->tube_data;
  if (header->rail_mode != msf::kFreeRails || header->fillet_kind != msf::kTube || !tube ||
      !header->multiSrf[0] || !header->freeRail || !header->freeRail->first0)
    return -1;
  if (std::abs(tube->w1) < NQ_tol_dist && std::abs(tube->w0) > 1 - NQ_tol_dist) return -1;

  krNQ::Owned<nq_cpll> all(nq_bld_cpl_l());
  // Each surface gets a list even if it stays empty, since a list is matched to its surface by
  // position alone.
  for (; all->n < header->multiSrf[0]->count; ++all->n) {
    auto* member = static_cast<nq_cpls*>(nq_al_mem(sizeof(nq_cpls)));
    member->cpl = nq_bld_cpl(nullptr, nullptr, 0, 2);
    nqi::append(all->first, member);
  }
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(0)) {
    const double u = nqv::domainOf(piece->uv_crv).middle();
    const auto rail = msf::railFrameAt(header, 0, u);
    double r, dr;
    // One failure gives up the whole result: `all` still owns the lists here and *lists is still
    // null.
    if (!rail || zs_msf_get_r(header, u, &r, &dr) != 0) return -1;
    const TubeSlice slice{*rail, tube->w0, tube->w1, r,
                          rail->P + r * (tube->w0 * rail->N + tube->w1 * rail->binormal())};
    const nq_cpls* member = all->first;
    for (const zs_msf_multiSrf_srf* entry : *header->multiSrf[0]) {
      if (!zs_msf_tube_trim_pts_srf(slice, entry, member->cpl)) return -1;
      member = member->next;
    }
  }
  *lists = all.release();
  return 0;
}
