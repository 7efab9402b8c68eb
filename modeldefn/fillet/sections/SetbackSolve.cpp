/*
 * Finds the two contacts of a cross-section whose setback, the distance r from an apex to each
 * contact, is given instead of a ball. Both entry points first put the feet of a rail point on the
 * two sides into the section, then share one solver. It builds the apex from the feet and cuts
 * each side with an arc about it. The surfaces and parameters in the section are thus first guess
 * and then result, so a failure can leave them half updated.
 */
#include "modeldefn/fillet/sections/SetbackSolve.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

using namespace msf;

namespace {

// An arc over [0, 1], with `spoke` from the apex to its middle.
krNQ::OwnedCurve arcAbout(const Vector& apex, const Vector& axis, const Vector& spoke) {
  krNQ::OwnedCurve arc(nq_crv_carc_ang(Triple(apex), Triple(axis), spoke.length(),
                                       Triple(apex + spoke), -30 * kDegree, 30 * kDegree, 3));
  // With the domain 0 to 1 the spoke lies at 0.5, where the iteration on the side starts.
  nq_crv_chv_ln(arc, 0, 1);
  return arc;
}

// Near the side's present (u, v), else anywhere on the side.
bool zs_msf_xse_setback_arc_x_srf(const zs_msf_header* header, int side, nq_curve* arc, double tol,
                                  bool trimmed, zs_msf_xsection* x) {
  nq_face* face;
  nq_surface* srf;
  const auto inFace = [&](const double* uv) {
    return !trimmed || !face || zs_msf_f_uv_act(face, uv, header->dist_tol);
  };
  zs_msf_get_fsrf(x->srf(side), &face, &srf);
  double t = 0.5;
  if (zs_msf_crv_srf_it(arc, srf, &t, x->uv(side), tol, 0.25, 10) && inFace(x->uv(side)))
    return true;

  for (zs_msf_multiSrf_srf* entry : nqi::Ring(x->srf(side))) {
    // Also switches the face that inFace tests to this entry's.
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
    // The hits are freed on both outcomes, so this must precede the return.
    nq_db_csxdl_eps(&hits.first);
    if (found) return true;
  }
  return false;
}

Vector contactOf(const zs_msf_xsection* x, int side) {
  return evalSurface(x->srf(side)->srf, x->uv(side), 0).value_or(SurfacePoint{}).P;
}

// Solves from the feet of the rail's point Q, which x holds.
bool solveFromFeet(const zs_msf_header* header, double r, const Vector& Q, const Vector& T,
                   double tol, bool trimmed, zs_msf_xsection* x) {
  const Vector N[] = {orientedNormal(x->srf0, x->uv0).value_or(Vector()),
                      orientedNormal(x->srf1, x->uv1).value_or(Vector())};
  const Vector mean = unit(across(N[0] + N[1], T));
  if (std::abs(mean * N[0]) < NQ_tol_mach10) return false;
  // Slides Q along the mean normal into the tangent plane of side 0. With Q (1,0,1), foot (1,0,0)
  // and normals z and x, the apex is the origin; r = 2 then seeks contacts near (2,0,0) and
  // (0,0,2).
  const Vector apex = Q + (contactOf(x, 0) - Q) * N[0] / (mean * N[0]) * mean;
  for (int side : {0, 1}) {
    Vector outwards = side ? cross(T, N[1]) : cross(N[0], T);
    if (!makeUnit(outwards)) return false;
    const krNQ::OwnedCurve arc = arcAbout(apex, T, r * outwards);
    if (!arc || !zs_msf_xse_setback_arc_x_srf(header, side, arc, tol, trimmed, x)) return false;
    store(contactOf(x, side), x->point(side));
  }
  // Here the centre field holds the rail's unit tangent, not a point.
  store(T, x->centre);
  return true;
}

}  // namespace

int zs_msf_xse_calc_setback(const zs_msf_header* header, double r, const double* rail_point,
                            const double* unit_tangent, double tol, zs_msf_xsection* x) {
  for (int side : {0, 1}) {
    const auto finds = [&](double reach) {
      return zs_msf_pt_to_multiSrf(header, side, rail_point, reach, r, 0, &x->srf(side),
                                   x->uv(side));
    };
    // The true foot comes first: the edge of a neighbouring surface would make the section jump.
    if (!finds(header->dist_tol) && !finds(std::max(0.1 * r, NQ_tol_dist))) return 0;
  }
  return solveFromFeet(header, r, Vector(rail_point), Vector(unit_tangent), tol, true, x);
}

// Stays on the surfaces of the section before and ignores their trimming; x->r must be set
// beforehand.
bool msf::bridgeSetback(const zs_msf_header* header, const Vector& Q, const Vector& T,
                        const zs_msf_xsection* before, zs_msf_xsection* x) {
  for (int side : {0, 1}) {
    x->srf(side) = before->srf(side);
    if (rma_clspt_srf(surfaceOf(x->srf(side)), Triple(Q), 0, x->uv(side)) != 0) return false;
  }
  return solveFromFeet(header, x->r, Q, T, contactTolerance(), false, x);
}
