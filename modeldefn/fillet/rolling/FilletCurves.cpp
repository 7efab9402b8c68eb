/*
 * Derives curves from a fitted fillet surface: its two long borders, the line where the tangents
 * of its sections would meet, and a single arc of a wanted size. Borders are read from the surface
 * and cut to the range of the sections. For a fillet that is clipped, a plain one is first built
 * on the same sides and rail, and its borders are taken instead. The arc is scaled about a point
 * of a given curve, which has to be the corner of the section there, as the tangent line supplies
 * it.
 */
#include "modeldefn/fillet/rolling/FilletCurves.h"

#include <cstdio>

#include "krNQ/Owned.h"
#include "krNQ/SplineBasis.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "nq/nq_curve.h"

using namespace msf;
using krNQ::OwnedSpline;

namespace {

Interval rangeOfSections(const zs_msf_header* header) {
  return {header->xsections->first->u, header->xsections->last()->u};
}

// Joins the border curves of the surfaces in ring order. The result is empty if one is lacking, a
// merge fails or the surfaces end short of the sections.
OwnedSpline boundaryRail(const zs_msf_header* header, int side) {
  OwnedSpline rail;
  for (const nq_srfs* member : nqi::Ring(header->filSrf->first)) {
    OwnedSpline edge(nq_bs_srf_v(surfaceDomainOf(member->srf).v.at(side), member->srf, nullptr));
    if (!edge || (rail && nq_bs_tmerge(rail, edge.address()) != 0)) return {};
    if (!rail) rail = std::move(edge);
  }
  const Interval fitted = uRangeOf(header->filSrf), wanted = rangeOfSections(header);
  // How far the surfaces reach beyond the sections at either end; negative where they fall short.
  // Fitted 0 to 10 and wanted 1 to 10 give 1 and 0, so the first tenth is cut off.
  const double excess[] = {wanted.t0 - fitted.t0, fitted.t1 - wanted.t1};
  if (std::min(excess[0], excess[1]) <= -NQ_tol_knot) return {};
  nq_bs_chv_ln(rail, fitted.t0, fitted.t1);
  if (std::max(excess[0], excess[1]) > NQ_tol_knot)
    rail.reset(nq_bs_trim(wanted.t0, wanted.t1, rail));
  // Removes the remaining difference within the knot tolerance, so that both rails have exactly
  // the sections' range.
  nq_bs_chv_ln(rail, wanted.t0, wanted.t1);
  return rail;
}

int zs_msf_filSrf_boundary_rails(const zs_msf_header* header, nq_spline** rail0,
                                 nq_spline** rail1) {
  if (!header->xsections || !header->filSrf) return -1;
  // Both are made before an output is written, so a failure of one frees the other and leaves the
  // outputs untouched.
  OwnedSpline rails[] = {boundaryRail(header, 0), boundaryRail(header, 1)};
  if (!rails[0] || !rails[1]) return -1;
  *rail0 = rails[0].release();
  *rail1 = rails[1].release();
  return 0;
}

int railsOfUnclipped(const zs_msf_header* header, nq_spline** rail0, nq_spline** rail1) {
  const double centralK[] = {0.5, 0.5};
  const OwnedHeader plain(
      zs_msf_header_bld(kCentreRail, header->dist_tol, std::numbers::pi, 0, centralK, 0));
  // The sides, rail and law are lent, not copied. These guards are declared after `plain`, so they
  // end first, before `plain` is freed.
  const ScopedValue side0(plain->multiSrf[0], header->multiSrf[0]);
  const ScopedValue side1(plain->multiSrf[1], header->multiSrf[1]);
  const ScopedValue rail(plain->cenRail, header->cenRail);
  const ScopedValue law(plain->radius_law, header->radius_law);
  plain->chordType = header->chordType;
  plain->chord = header->chord;
  plain->radius = header->radius;
  if (header->xsect_mode != kUnshaped &&
      header->xsect_mode_opt == kByRadius) {  // the shape decides the contacts
    plain->xsect_mode = header->xsect_mode;
    plain->xsect_mode_opt = header->xsect_mode_opt;
    plain->xsectType = header->xsectType;
    std::ranges::copy(header->centralK, plain->centralK);
  }
  const FitOptions options{
      kSplitIntoPieces, 2, header->dist_tol, header->fit_pass_max, header->fit_u_max, 3, 0};
  if (buildSections(plain.get(), -1) != 0 || fitSurfaces(plain.get(), options, false, nullptr) != 1)
    return -1;
  const int result = zs_msf_filSrf_boundary_rails(plain.get(), rail0, rail1);
  std::printf("extracting rails from simple fillet = %d\n", result);
  return result;
}

// How many times the leg from A leads to the point on its line that is equally far from A and Z.
std::optional<double> apexShare(const Vector& A, const Vector& leg, const Vector& Z) {
  // A point A + s * leg is equally far from A and Z when s = |Z - A|^2 / (2 (Z - A) * leg). For A
  // = (1, 0), Z = (0, 1) and a leg of (0, 0.5) this is 2 / (2 * 0.5) = 2, which leads to the
  // corner (1, 1). A leg across the chord never gets there.
  const double along = (Z - A) * leg;
  if (!(std::abs(along) > NQ_tol_mach10 * leg.length())) return std::nullopt;
  return (Z - A).length2() / (2 * along);
}

// The share is that of the surface's own section. A bend pushes the control points outwards, and
// their chords grow with it; the places on the legs stay.
nq_spline* zs_msf_filSrf_theoretical_bs(const nq_surface* srf) {
  const SurfaceDomain domain = surfaceDomainOf(srf);
  nq_spline* edge = nq_bs_srf_v(domain.v.t0, srf, nullptr);
  if (!edge) return nullptr;
  const krNQ::SplineBasis basis(edge);
  const nq_snd* row = srf->first;
  int i = 0;
  // The border curve has one control point for each row of the surface, so both are walked
  // together. The section at the point's Greville abscissa gives the share, which is then applied
  // to the row's own leg. Without a share the middle of the row's ends is taken.
  for (nq_cnd* node = edge->first; node; node = node->next, row = row->nu, ++i) {
    const OwnedSpline section(nq_bs_srf_u(domain.u.clamp(basis.greville(i)), srf, nullptr));
    const Vector A(section->first->crd), leg = Vector(section->first->next->crd) - A;
    const auto share = apexShare(A, leg, Vector(nq_cnd_bs_right(section)->crd));
    const nq_snd* last = row;
    while (last->nv) last = last->nv;
    const Vector start(row->crd);
    store(
        start + (share ? *share * (Vector(row->nv->crd) - start) : (Vector(last->crd) - start) / 2),
        node->crd);
  }
  // The control points were overwritten in place, so what was stored about the old shape has to
  // go.
  nq_set_form_bs_invalid(edge);
  nq_boxdel(edge);
  return edge;
}

// The size of the section between A and B, seen in its plane; 0 when it has none.
double sizeOfSection(int chordType, const SurfacePoint& A, const SurfacePoint& B) {
  // The mean direction along the fillet at both borders. Taking its part out of the chord and the
  // tangent leaves them in the plane of the section.
  Vector axis = unit(A.Su) + unit(B.Su);
  if (!makeUnit(axis)) return 0;
  const Vector chord = across(B.P - A.P, axis), T = unit(across(A.Sv, axis));
  const double half = chord.length() / 2, cosine = T * unit(chord);
  if (2 * half < NQ_tol_dist || cosine < NQ_tol_mach10) return 0;
  // The section is taken as symmetric, with its corner above the middle of the chord. A quarter
  // circle of radius 2 has half = 1.414, toApex = 2 and height = 1.414. That gives the radius 2 *
  // 1.414 / 1.414 = 2, the chord 2.83 and the setback 2.
  const double toApex = half / cosine, height = toApex * sineBetween(T, unit(chord));
  if (chordType == kBallRadius || chordType == kSymmetricRail)
    return height < NQ_tol_dist ? 0 : toApex * half / height;
  const int chordClass = zs_msf_is_chordType_chordal(chordType);
  return chordClass == 1 ? 2 * half : chordClass == 2 ? toApex : 0;
}

}  // namespace

int zs_msf_get_default_fillet_rails(const zs_msf_header* header, nq_spline** rail0,
                                    nq_spline** rail1) {
  if (!rail0 || !rail1) return -1;
  *rail0 = *rail1 = nullptr;
  if (!header || header->rail_mode != kCentreRail || !header->filSrf) return -1;
  const auto [lo, hi] = header->clip_range;
  // The clip range is in fractions of the whole. One that reaches from 0 to 1 cuts nothing off, so
  // the borders of the fillet itself will do.
  if (header->clip && (lo >= NQ_tol_knot || hi <= 1 - NQ_tol_knot))
    return railsOfUnclipped(header, rail0, rail1);
  return zs_msf_filSrf_boundary_rails(header, rail0, rail1);
}

nq_curve* zs_msf_fillet_theoretical(const zs_msf_header* header, int normalise) {
  if (!header || !header->filSrf || !header->xsections) return nullptr;
  const Interval range = rangeOfSections(header);
  if (range.length() < NQ_tol_knot) return nullptr;
  nq_curve* curve = nullptr;
  for (const nq_srfs* member : nqi::Ring(header->filSrf->first)) {
    nq_spline* piece = zs_msf_filSrf_theoretical_bs(member->srf);
    if (!piece) continue;
    const Interval own = domainOf(piece);
    // Scaled by the range of all sections, not by the piece's own: with sections from 0 to 20, a
    // piece from 5 to 10 gets 0.25 to 0.5, and the pieces still follow each other.
    if (normalise) nq_bs_chv_ln(piece, range.fractionOf(own.t0), range.fractionOf(own.t1));
    if (curve)
      nq_crv_app_bs(curve, piece);
    else
      curve = nq_crv_bs(piece);
  }
  return curve;
}

int zs_msf_approx_fillet_arc(const nq_srfl* filSrf, const nq_curve* crv, int chordType, double u,
                             double len, nq_spline** arc) {
  if (!arc) return -1;
  *arc = nullptr;
  const Interval own = domainOf(crv);
  if (!filSrf || !filSrf->first || !(len >= NQ_tol_dist) || !std::isfinite(u + len) ||
      own.length() < NQ_tol_knot)
    return -1;
  // The curve and the surfaces may have different ranges, so u is carried over as a fraction. A u
  // outside the curve is moved to its nearest end.
  const double s = uRangeOf(filSrf).at(own.fractionOf(own.clamp(u)));
  const nq_srfs* member = filSrf->first;
  // Stops at the last surface, even if s lies a little beyond it; the clamp below then brings s
  // back into its domain.
  while (member->next != filSrf->first && surfaceDomainOf(member->srf).u.t1 + NQ_tol_knot < s)
    member = member->next;
  const SurfaceDomain domain = surfaceDomainOf(member->srf);
  const double uv[2][2] = {{domain.u.clamp(s), domain.v.t0}, {domain.u.clamp(s), domain.v.t1}};
  const auto A = evalSurface(member->srf, uv[0], 1), B = evalSurface(member->srf, uv[1], 1);
  Triple corner;
  nq_eval1_0(own.clamp(u), crv, corner);
  const double size = A && B ? sizeOfSection(chordType, *A, *B) : 0;
  if (size < NQ_tol_dist) return -1;

  // Shrinks or stretches the section about its corner until its size is len. A section of radius 2
  // and a len of 3 give the factor 1.5, and the tangents keep their directions.
  const Vector C(corner.xyz), P0 = C + len / size * (A->P - C), P3 = C + len / size * (B->P - C);
  Vector T0 = C - A->P, T3 = C - B->P;
  if (!makeUnit(T0) || !makeUnit(T3)) return -1;
  // For an arc of the radius r and the angle a this is 4/3 r tan(a/4), the usual cubic for it.
  const double arm = 2.0 / 3 * distance(P0, P3) / (T0 * unit(P3 - P0) + 1);
  // For a right angle and a radius of 2 the chord is 2.83 and the cosine 0.707, so the arm is 2/3
  // * 2.83 / 1.707 = 1.10.
  double points[12];
  store(P0, points), store(P0 + arm * T0, points + 3), store(P3 + arm * T3, points + 6);
  store(P3, points + 9);
  *arc = nq_Bez_get(3, 0, 0, 3);
  loadPoints(*arc, points);
  return 0;
}
