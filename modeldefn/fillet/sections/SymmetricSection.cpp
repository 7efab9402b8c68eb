#include "modeldefn/fillet/sections/SymmetricSection.h"

#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "nq/nq_curve.h"

using namespace msf;

namespace {

// Each step takes the ball that touches the other side's tangent plane, and moves that side's
// offset point towards its centre. Sets radius and centre.
bool zs_msf_symm_ball_it(const Walker& own, Walker& other, zs_msf_xsection* x) {
  constexpr int kMostSteps = 31;
  for (int step = 0; step < kMostSteps && other.evaluate(); ++step) {
    const double opening = 1 - own.normal() * other.normal();
    if (opening < NQ_tol_machsqrt) return false;
    x->r = (own.point() - other.point()) * other.normal() / opening;
    const Vector centre = own.point() + x->r * own.normal();
    put(centre, x->centre);
    if (distance(centre, other.point() + x->r * other.normal()) <
        finest(other.data(), contactTolerance()))
      return x->r > 0;
    if (!zs_msf_osrf_eval(other.data(), other.data()->sign * x->r) ||
        !stepTowards(other.data(), centre))
      return false;
  }
  return false;
}

// `heading` is the unit direction in which the ball has to roll, or zero for any.
bool zs_msf_symm_xse_on_srf(double tol, const Walker& own, const Vector& heading,
                            zs_msf_xsection* x) {
  nq_face* face;
  nq_surface* srf;
  const int sign = zs_msf_get_fsrf(x->srf1, &face, &srf);
  if (!sign || rma_clspt_srf(srf, Triple(own.point()), 0, x->uv1) != 0) return false;
  Walker other(srf, sign, x->uv1);
  if (!zs_msf_symm_ball_it(own, other, x)) return false;
  put(own.point(), x->point(0));
  put(other.point(), x->point(1));
  Vector axis = cross(other.normal(), own.normal());
  if (heading.length2() > 0 && makeUnit(axis, NQ_tol_machsqrt) && axis * heading < kLeastAxisCosine)
    return false;
  return !face || zs_msf_f_uv_act(face, x->uv1, tol);
}

const zs_msf_cenRail_piece* pieceHolding(const zs_msf_cenRail* rail, double u) {
  for (const zs_msf_cenRail_piece* piece : *rail)
    if (std::abs(domainOf(piece->crv).clamp(u) - u) <= NQ_tol_knot) return piece;
  return nullptr;
}

}  // namespace

int zs_msf_xse_calc_u_symm_rail(zs_msf_header* header, double u, zs_msf_xsection** xse,
                                int checkSide) {
  *xse = nullptr;
  const zs_msf_cenRail_piece* piece = header->cenRail ? pieceHolding(header->cenRail, u) : nullptr;
  OwnedSection x = newSection(header, u);
  double uv[3], duv[3];
  if (!piece || !x || !header->multiSrf[1] ||
      nq_eval1_1(domainOf(piece->uv_crv0).clamp(u), piece->uv_crv0, uv, duv) != 0)
    return 0;
  x->srf0 = piece->srf0;
  std::copy_n(uv, 2, x->uv0);
  Walker own(surfaceOf(x->srf0), zs_msf_get_fsrf(x->srf0, nullptr, nullptr), x->uv0);
  if (!own.evaluate()) return 0;
  Vector tangent = duv[0] * Vector(own.data()->sp->Pu) + duv[1] * Vector(own.data()->sp->Pv);
  if (!makeUnit(tangent)) return 0;
  const int kind = checkSide ? header->cenRail->kind : 0;
  const Vector heading = kind == 3 ? tangent : kind == 4 ? -tangent : Vector();
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[1]) {
    x->srf1 = entry;
    if (zs_msf_symm_xse_on_srf(header->dist_tol, own, heading, x.get()) &&
        shapeSection(header, x.get())) {
      *xse = x.release();
      return 1;
    }
  }
  return 0;
}

int zs_msf_symm_rail_find_starting_xse(zs_msf_header* header, double u0, double u1, int flipMode,
                                       zs_msf_xsection** xse) {
  constexpr int kParts = 32;
  for (int i = 1; i < kParts; ++i) {
    const double u = Interval{u0, u1}.at(0.5 + double(i % 2 ? i / 2 : -i / 2) / kParts);
    if (zs_msf_xse_calc_u_symm_rail(header, u, xse, !flipMode)) return 0;
    if (!flipMode) continue;
    zs_msf_flip_side1_srfs(header);
    if (zs_msf_xse_calc_u_symm_rail(header, u, xse, 0)) return 1;
    zs_msf_flip_side1_srfs(header);
  }
  return -1;
}

void zs_msf_flip_side1_srfs(zs_msf_header* header) {
  if (!header->multiSrf[1]) return;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[1]) entry->flip = !entry->flip;
}
