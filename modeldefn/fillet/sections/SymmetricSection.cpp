/*
 * Finds, for a fixed contact on side 0, the ball that also touches side 1. The contact and its
 * normal come from the rail's piece at the asked parameter; the surfaces of side 1 are then tried
 * one by one and the smallest ball is kept. The trials share one section record as scratch, so a
 * success is copied out before the next trial and copied back at the end. The search for a
 * starting section repeats this over an interval and may flip side 1 in the header.
 */
#include "modeldefn/fillet/sections/SymmetricSection.h"

#include <limits>

#include "modeldefn/fillet/rails/ClosedRail.h"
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
    // The centre must lie r above the other tangent plane, so r * (1 - cosine of the normals) is
    // the height of the own point over that plane. With normals at right angles a height of 2
    // gives r = 2; with parallel ones no finite r fits.
    const double opening = 1 - own.normal() * other.normal();
    if (opening < NQ_tol_machsqrt) return false;
    x->r = (own.point() - other.point()) * other.normal() / opening;
    const Vector centre = own.point() + x->r * own.normal();
    store(centre, x->centre);
    // The plane only stands in for the surface, so the step counts once the other side's own
    // offset point meets the centre. A negative radius is a ball behind the surfaces.
    if (distance(centre, other.point() + x->r * other.normal()) <
        finest(other.data(), contactTolerance()))
      return x->r > 0;
    if (!zs_msf_osrf_eval(other.data(), other.data()->sign * x->r) ||
        !stepTowards(other.data(), centre))
      return false;
  }
  return false;
}

// Where on the surface, among a grid of points, a ball that grows on its contact gets first.
bool firstTouch(const Walker& own, const nq_surface* srf, double* uv) {
  constexpr int kSteps = 12;
  const SurfaceDomain domain = surfaceDomainOf(srf);
  double least = std::numeric_limits<double>::infinity();
  for (int i = 0; i <= kSteps; ++i)
    for (int j = 0; j <= kSteps; ++j) {
      const double at[] = {domain.u.at(double(i) / kSteps), domain.v.at(double(j) / kSteps)};
      const auto S = evalSurface(srf, at, 0);
      const Vector way = S ? S->P - own.point() : Vector();
      // The sphere through both points, centred on the normal, has this diameter: 3 sideways and 4
      // up give 25 / 4 = 6.25. Points level with the contact or behind it are skipped, as are
      // those without an evaluation, whose height is 0.
      const double height = way * own.normal(), diameter = way.length2() / height;
      if (!(height > 0) || !(diameter < least)) continue;
      least = diameter;
      std::ranges::copy(at, uv);
    }
  return std::isfinite(least);
}

enum class Start { kNearest, kFirstTouch };

// `heading` is the unit direction in which the ball has to roll, or zero for any.
bool zs_msf_symm_xse_on_srf(double tol, const Walker& own, const Vector& heading, Start start,
                            zs_msf_xsection* x) {
  nq_face* face;
  nq_surface* srf;
  const int sign = zs_msf_get_fsrf(x->srf1, &face, &srf);
  if (!sign || !(start == Start::kNearest ? rma_clspt_srf(srf, Triple(own.point()), 0, x->uv1) == 0
                                          : firstTouch(own, srf, x->uv1)))
    return false;
  Walker other(srf, sign, x->uv1);
  if (!zs_msf_symm_ball_it(own, other, x)) return false;
  store(own.point(), x->point(0));
  store(other.point(), x->point(1));
  Vector axis = cross(other.normal(), own.normal());
  if (heading.length2() > 0 && makeUnit(axis, NQ_tol_machsqrt) && axis * heading < kLeastAxisCosine)
    return false;
  return !face || zs_msf_f_uv_act(face, x->uv1, tol);
}

// At a joint the earlier piece in the list wins.
const zs_msf_cenRail_piece* pieceHolding(const zs_msf_cenRail* rail, double u) {
  for (const zs_msf_cenRail_piece* piece : *rail)
    if (std::abs(domainOf(piece->crv).clamp(u) - u) <= NQ_tol_knot) return piece;
  return nullptr;
}

}  // namespace

int zs_msf_xse_calc_u_symm_rail(zs_msf_header* header, double u, zs_msf_xsection** xse,
                                int checkSide) {
  *xse = nullptr;
  const double place = header->cenRail ? placeOnRail(header, u) : u;
  const zs_msf_cenRail_piece* piece =
      header->cenRail ? pieceHolding(header->cenRail, place) : nullptr;
  OwnedSection x = newSection(header, u);
  double uv[3], duv[3];
  // The place may lie a knot tolerance past the piece's end, hence the clamp.
  if (!piece || !x || !header->multiSrf[1] ||
      nq_eval1_1(domainOf(piece->uv_crv0).clamp(place), piece->uv_crv0, uv, duv) != 0)
    return 0;
  x->srf0 = piece->srf0;
  std::copy_n(uv, 2, x->uv0);
  Walker own(surfaceOf(x->srf0), zs_msf_get_fsrf(x->srf0, nullptr, nullptr), x->uv0);
  if (!own.evaluate()) return 0;
  // The chain rule carries the curve's rates in (u, v) into space, with the derivatives that
  // evaluate() has just supplied.
  Vector tangent = duv[0] * Vector(own.data()->sp->Pu) + duv[1] * Vector(own.data()->sp->Pv);
  if (!makeUnit(tangent)) return 0;
  const int kind = checkSide ? header->cenRail->kind : kPlainRail;
  const Vector heading = kind == kSymmetric           ? tangent
                         : kind == kSymmetricReversed ? -tangent
                                                      : Vector();
  // A larger ball would run through the surface that the smallest touches. The nearest point is a
  // poor start where the side bends round the rail.
  std::optional<zs_msf_xsection> smallest;
  for (Start start : {Start::kNearest, Start::kFirstTouch})
    for (zs_msf_multiSrf_srf* entry : *header->multiSrf[1]) {
      // The second start is a fallback for side 1 as a whole, used only if the first gave no
      // section on any surface.
      if (smallest && start == Start::kFirstTouch) break;
      x->srf1 = entry;
      if (zs_msf_symm_xse_on_srf(header->dist_tol, own, heading, start, x.get()) &&
          (!smallest || x->r < smallest->r))
        smallest = *x;
    }
  if (!smallest) return 0;
  *x = *smallest;
  x->next = x->prev = x.get();
  if (!shapeSection(header, x.get())) return 0;
  *xse = x.release();
  return 1;
}

int zs_msf_symm_rail_find_starting_xse(zs_msf_header* header, double u0, double u1, int flipMode,
                                       zs_msf_xsection** xse) {
  constexpr int kParts = 32;
  for (int i = 1; i < kParts; ++i) {
    // Over [0, 1] this gives 0.5, 0.46875, 0.53125 and so on to 0.03125 and 0.96875; the ends
    // themselves are not tried.
    const double u = Interval{u0, u1}.at(0.5 + double(i % 2 ? i / 2 : -i / 2) / kParts);
    if (zs_msf_xse_calc_u_symm_rail(header, u, xse, !flipMode)) return 0;
    if (!flipMode) continue;
    // Flipping is a toggle, so the second call below restores side 1 before the next parameter.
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
