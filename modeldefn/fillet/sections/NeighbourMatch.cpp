/*
 * Reshapes the inner points of a section whose contacts and end tangents are already there. For
 * each side, the neighbour's iso-curve nearest to the contact is fetched as a control polygon.
 * Then either its reaches are laid off along the section's own tangents, or both polygons are
 * blended and corrected at the ends. Each route works on a copy first, so a failed lookup leaves
 * the section untouched.
 */
#include "modeldefn/fillet/sections/NeighbourMatch.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/G2Sections.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

// The neighbour's iso-curve that ends nearest to a contact.
struct Template {
  zs_msf_xsection curve;
  Vector crosswise;  // unit, in the neighbour and at right angles to its rail
};

std::optional<Template> templateAt(const zs_msf_freeRail* rails, const zs_msf_xsection* x,
                                   int side) {
  double uv[2];
  nq_surface* srf = nullptr;
  zs_msf_clspt_to_filSrf_rail(side, rails->src_rail0, rails->src_rail1, rails->src_filSrf,
                              x->point(side), uv, &srf);
  // The iso-curve must have exactly deg + 1 points, since they are copied one for one below:
  // degree 5 takes 6, as a single span of degree 5 gives (1 + 5).
  if (!srf || srf->nsv + srf->degv != x->deg + 1) return std::nullopt;
  const auto S = evalSurface(srf, uv, 1);
  const krNQ::OwnedSpline iso(nq_bs_srf_u(uv[0], srf, nullptr));
  if (!S || !iso) return std::nullopt;
  Template found{{}, unit(across(S->Sv, unit(S->Su)))};
  found.curve.deg = x->deg;
  double* point = found.curve.ctl;
  for (const nq_cnd* node = iso->first; node; node = node->next, point += 3)
    store(Vector(node->crd), point);
  return found;
}

// Puts the first `count` inner points of each side on its tangent, level with the neighbour's.
bool matchReaches(const zs_msf_header* header, zs_msf_xsection* x, int count) {
  zs_msf_xsection matched = *x;
  for (int side : {0, 1}) {
    const auto like = templateAt(header->freeRail, x, side);
    const Vector contact = cv(x, side), T = unit(cv(x, side, 1) - contact);
    if (!like || std::abs(T * like->crosswise) < NQ_tol_mach10) return false;
    for (int k = 1; k <= count; ++k) {
      const double reach = (cv(&like->curve, side, k) - contact) * like->crosswise;
      // Dividing by the cosine makes the reach across the rail agree, not the length: at a cosine
      // of 0.5, a reach of 2 lies 4 along T. The sign of `crosswise` cancels out.
      store(contact + reach / (T * like->crosswise) * T, matched.point(side, k));
    }
  }
  std::ranges::copy(matched.ctl, x->ctl);
  return true;
}

// A section that goes over from a at side 0 to b at side 1, by the length of their control
// polygons.
zs_msf_xsection blend(const zs_msf_xsection& a, const zs_msf_xsection& b) {
  double lengths[kMostSectionPoints] = {};
  // Sums the legs of both polygons, so that one parameter serves both: summed legs of 2, 2 and 4
  // give s = 0.25, 0.5 and 1.
  for (int i = 1; i <= a.deg; ++i)
    lengths[i] = lengths[i - 1] + distance(cv(&a, 0, i), cv(&a, 0, i - 1)) +
                 distance(cv(&b, 0, i), cv(&b, 0, i - 1));
  zs_msf_xsection mixed = a;
  for (int i = 1; i <= a.deg && lengths[a.deg] > 0; ++i) {
    const double s = lengths[i] / lengths[a.deg];
    store((1 - s) * cv(&a, 0, i) + s * cv(&b, 0, i), mixed.point(0, i));
  }
  return mixed;
}

}  // namespace

// Must hold before the functions below are called, as they use the free rails unchecked.
bool continuesNeighbour(const zs_msf_header* header) {
  const zs_msf_freeRail* rails = header->freeRail;
  return header->rail_mode == kFreeRails && rails && rails->has_ext_opt && rails->src_filSrf &&
         rails->src_rail0 && rails->src_rail1;
}

void zs_msf_xse_match_filSrf_tangents(const zs_msf_header* header, zs_msf_xsection* x) {
  matchReaches(header, x, 1);
}

void zs_msf_xse_blend_filSrf_isos(const zs_msf_header* header, zs_msf_xsection* x) {
  const auto start = templateAt(header->freeRail, x, 0), end = templateAt(header->freeRail, x, 1);
  if (!start || !end) return;
  const zs_msf_xsection mixed = blend(start->curve, end->curve);
  // A cubic correction carries the blend's ends onto the contacts and its arms onto the tangents.
  const int n = x->deg;
  zs_msf_xsection correction;
  correction.deg = 3;
  for (int side : {0, 1}) {
    const Vector T = unit(cv(x, side, 1) - cv(x, side));
    if (T.length2() == 0) return;
    const Vector shift = cv(x, side) - cv(&mixed, side);
    const Vector arm = cv(&mixed, side, 1) - cv(&mixed, side);
    store(shift, correction.point(side));
    // Raising the degree from 3 to n shortens the end arms to 3/n, hence the factor n/3. With n =
    // 6 it doubles the arm, which is then halved, and exactly the part off the tangent goes.
    store(shift - n / 3.0 * across(arm, T), correction.point(side, 1));
  }
  zs_msf_xse_Bez_raise_deg(&correction, n);
  for (int i = 1; i < n; ++i) store(cv(&mixed, 0, i) + cv(&correction, 0, i), x->point(0, i));
}

void zs_msf_xse_match_filSrf_G2(const zs_msf_header* header, double a, int selection,
                                zs_msf_xsection* x, const SectionFrame& frame) {
  if (header->xsectType == kQuinticArc || header->xsectType == kSexticArc)
    return zs_msf_xse_blend_filSrf_isos(header, x);
  if (!matchReaches(header, x, 2)) return;
  // Follows the reaches, which leave the first three points of each side in line and so without
  // curvature. The middle comes last because it continues the finished legs.
  for (int side : {0, 1}) imposeCurvature(x, side, frame.ends[side]);
  continueLegsToMiddle(selection, x, a);
}

}  // namespace msf
