#include "modeldefn/fillet/tube/TubeFromCurve.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/fillet/tube/Tube.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// A bare curve has no normal, so it is made the edge of a narrow strip that does not twist, and the
// tube is built on that.

using namespace msf;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

constexpr double kStripWidth = 0.05;  // of the curve's length
constexpr double kAngleTolerance = 0.001745;
constexpr int kFirstGaps = 40;

// The strip's edge in (u, v), in one piece or in those of the curve.
std::vector<OwnedCurve> railOn(const nq_surface* strip, const nq_curve* curve, bool byPieces) {
  const auto [u, v] = surfaceDomainOf(strip);
  std::vector<OwnedCurve> rail;
  double from[] = {u.lo, v.lo}, to[] = {u.lo, v.lo};
  for (const nq_spline* piece : nqi::Ring(curve->first)) {
    const bool last = piece->next == curve->first;
    to[0] = last ? u.hi : to[0] + domainOf(piece).length();
    if (!last && !byPieces) continue;
    rail.emplace_back(nq_crv_line_t2pt(from[0], to[0], from, to, 2));
    from[0] = to[0];
  }
  return rail;
}

// The sections get the circle's distinct control points, and are fitted as if these were one span.
void zs_msf_tube_closed_xses(zs_msf_header* header, const nq_spline* circle) {
  const int points = circle->n;
  double plane[3 * kMostSectionPoints] = {};
  const nq_cnd* node = circle->first;
  for (int i = 0; i < points; ++i, node = node->next) put(Vector(node->crd), plane + 3 * i);
  zs_msf_tube_data* tube = header->tube_data;
  tube->tube_n0 = points - 1;
  tube->tube_n1 = 1;
  tube->end_angle = tube->start_angle + (points - 1) * 360.0 / points;
  nq_delete(&tube->tube_crv);
  tube->tube_crv = nq_Bez_get(points - 1, 0, 0, 3);
  loadPoints(tube->tube_crv, plane);
  for (int i = 0; i < points; ++i) {  // it starts at 90 degrees
    tube->tube_coef[2 * i] = -plane[3 * i + 1];
    tube->tube_coef[2 * i + 1] = plane[3 * i];
  }
  zs_msf_xse_Bez_coeffs_all(header);
}

// With the circle's knots across, and its first points once more.
nq_surface* zs_msf_srf_close_v(const nq_surface* open, const nq_spline* circle) {
  const OwnedSpline along(nq_bs_srf_v(surfaceDomainOf(open).v.lo, open, nullptr));
  nq_surface* closed = nq_bld_srf_uv_bs(3, along, circle);
  const nq_snd* sourceRow = open->first;
  for (nq_snd* row = closed->first; row; row = row->nu, sourceRow = sourceRow->nu) {
    const nq_snd* source = sourceRow;
    for (nq_snd* node = row; node; node = node->nv, source = source->nv ? source->nv : sourceRow)
      put(Vector(source->crd), node->crd);
  }
  nq_set_formuv(closed);
  nq_boxdel(closed);
  return closed;
}

void buildPeriodicTube(const OneRailInput& input, int degree, int spans, zs_msf_header** address) {
  const OwnedSpline circle(zs_approx_circle_periodic(3, std::clamp(degree, 2, kMostSectionPoints),
                                                     std::min(spans, kMostSectionPoints), 1));
  if (!circle || tubeSections(input, {0, 0, 0, 3, 5, 90, 450}, address) != 0) return;
  zs_msf_tube_closed_xses(*address, circle);
  if (runStages(*address, {.railsCross = 0}) < 0) return;
  for (nq_srfs* member : nqi::Ring((*address)->filSrf->first)) {
    const OwnedSurface open(member->srf);
    member->srf = zs_msf_srf_close_v(open, circle);
  }
}

// Nobody gets to see the sections, so they need be no denser than the coarse fit asks for.
void buildOpenTube(const OneRailInput& input, int degree, int spans, zs_msf_header** address) {
  const TubeShape shape{0, 0, 0, degree <= 3 ? 3 : degree < 7 ? 5 : 7, spans, 90, 450};
  if (tubeSections(input, shape, address, kFirstGaps, 1) != 0) return;
  double coarser;
  const double tol = zs_msf_non_tan_tube_fit_tol(*address, &coarser) ? coarser : input.dist_tol;
  zs_msf_xse_densify(*address, 0, 0.1 * tol, 10);
  fitTube(*address);
}

}  // namespace

nq_srfl* zs_tube_from_crv(const nq_curve* crv, double radius, const nq_spline* radius_law,
                          int fit_u_degree, int split_count, int bezier, int by_pieces, int closed,
                          double dist_tol, int degree, int spans, int carrier_opt0,
                          int carrier_opt1) {
  if (nq_id_object(crv) != NQ_K_CRV) return nullptr;
  OneRailInput input;
  zs_msf_verify_tolerances(dist_tol, kAngleTolerance, &input.dist_tol, &input.angle_tol);
  const OwnedCurve spine(nq_crv_bs(nq_bs_crv(crv)));
  const double length = nq_len_crv(spine, input.dist_tol);
  if (!spine || spine->n != 1 || !(length > NQ_tol_dist) || !std::isfinite(length)) return nullptr;
  const OwnedSurface strip(
      nq_srf_parallel_ruled_srf(spine->first, kStripWidth * length, carrier_opt0, carrier_opt1));
  if (!strip) return nullptr;

  const std::vector<OwnedCurve> rail = railOn(strip, crv, bezier || by_pieces);
  const std::vector<const nq_curve*> pieces(rail.begin(), rail.end());
  const std::vector<int> zeros(rail.size());
  nq_ob* const carrier = strip;
  const OwnedSpline law(nq_bs_copy(radius_law));
  if (law) nq_bs_chv_ln01(law);
  input.side = {1, &carrier, zeros.data(), int(rail.size()), zeros.data(), pieces.data()};
  input.radius = radius;
  input.radius_law = law;
  input.fit = {kSplitAutomatic, 0, 0.01, 10, 100, fit_u_degree, 0, 0};
  if (split_count >= 1) {
    input.fit.split_mode = kSplitEvenly;
    input.fit.split_side = split_count;
  } else if (bezier || by_pieces) {
    input.fit.split_mode = kSplitIntoPieces;
    input.fit.split_side = 3;
    input.fit.bez_spans = bezier;
  }

  zs_msf_header* header = nullptr;
  if (closed)
    buildPeriodicTube(input, degree, spans, &header);
  else
    buildOpenTube(input, degree, spans, &header);
  const OwnedHeader owner(header);
  if (!header) return nullptr;
  zs_msf_rev_filSrf_in_u(header);
  zs_msf_filSrf_to_bezSrfsU(header);
  return std::exchange(header->filSrf, nullptr);
}
