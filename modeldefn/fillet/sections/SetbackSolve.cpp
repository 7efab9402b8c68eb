#include "modeldefn/fillet/sections/SetbackSolve.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"

using namespace msf;

namespace {

// Over [0, 1], with `spoke` from the apex to its middle.
krNQ::OwnedCurve arcAbout(const Vector& apex, const Vector& axis, const Vector& spoke) {
  krNQ::OwnedCurve arc(nq_crv_carc_ang(Triple(apex), Triple(axis), spoke.length(),
                                       Triple(apex + spoke), -30 * kDegree, 30 * kDegree, 3));
  nq_crv_chv_ln(arc, 0, 1);
  return arc;
}

// Near the side's present (u, v), else anywhere on the side.
bool zs_msf_xse_setback_arc_x_srf(const zs_msf_header* header, int side, nq_curve* arc, double tol,
                                  zs_msf_xsection* x) {
  nq_face* face;
  nq_surface* srf;
  const auto inFace = [&](const double* uv) {
    return !face || zs_msf_f_uv_act(face, uv, header->dist_tol);
  };
  zs_msf_get_fsrf(x->srf(side), &face, &srf);
  double t = 0.5;
  if (zs_msf_crv_srf_it(arc, srf, &t, x->uv(side), tol, 0.25, 10) && inFace(x->uv(side)))
    return true;

  for (zs_msf_multiSrf_srf* entry : nqi::Ring(x->srf(side))) {
    zs_msf_get_fsrf(entry, &face, &srf);
    nq_csxh hits{{NQ_K_CSXH}, arc, srf, NQ_tol_dist, 0, nullptr};
    nq_x_crv_srf_eps(&hits);
    bool found = false;
    for (const nq_csx* hit : nqi::Ring(hits.first)) {
      found = hit->d < tol && inFace(hit->uv);
      if (!found) continue;
      x->srf(side) = entry;
      std::ranges::copy(hit->uv, x->uv(side));
      break;
    }
    nq_db_csxdl_eps(&hits.first);
    if (found) return true;
  }
  return false;
}

Vector contactOf(const zs_msf_xsection* x, int side) {
  return evalSurface(x->srf(side)->srf, x->uv(side), 0).value_or(SurfacePoint{}).P;
}

}  // namespace

int zs_msf_xse_calc_setback(const zs_msf_header* header, double r, const double* rail_point,
                            const double* unit_tangent, double tol, zs_msf_xsection* x) {
  const Vector Q(rail_point), T(unit_tangent);
  Vector N[2];
  for (int side : {0, 1}) {
    if (!zs_msf_pt_to_multiSrf(header, side, rail_point, std::max(0.1 * r, NQ_tol_dist), r, 0,
                               &x->srf(side), x->uv(side)))
      return 0;
    N[side] = orientedNormal(x->srf(side), x->uv(side)).value_or(Vector());
  }
  const Vector mean = unit(across(N[0] + N[1], T));
  if (std::abs(mean * N[0]) < NQ_tol_mach10) return 0;
  const Vector apex = Q + (contactOf(x, 0) - Q) * N[0] / (mean * N[0]) * mean;
  for (int side : {0, 1}) {
    Vector outwards = side ? cross(T, N[1]) : cross(N[0], T);
    if (!makeUnit(outwards)) return 0;
    const krNQ::OwnedCurve arc = arcAbout(apex, T, r * outwards);
    if (!arc || !zs_msf_xse_setback_arc_x_srf(header, side, arc, tol, x)) return 0;
    put(contactOf(x, side), x->point(side));
  }
  put(T, x->centre);
  return 1;
}
