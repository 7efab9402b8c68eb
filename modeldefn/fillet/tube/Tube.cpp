/*
 * Sweeps an arc of a circle along a rail to make a tube. tubeSections sets up the header from the
 * rail, settles the arc's angles and spans, stores the profile in the header and builds the
 * sections. The full tube then goes through the stages shared with other fillets, while the
 * primary tube stops at its sections. Failures are negative codes; the header is freed when the
 * rail cannot be set up, and later failures leave it to the caller.
 */
#include "modeldefn/fillet/tube/Tube.h"

#include <array>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "modeldefn/fillet/tube/TubeProfile.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"

namespace msf {
namespace {

constexpr double kSpareDegrees = 10;

// The angles from -N, in degrees, at which the tube's circles cross the surfaces: [0] towards B,
// [1] on the other side. An interval that is upside down has none.
using Crossings = std::array<Interval, 2>;

// Widens the crossings by those of the circle at u. Where there is no rail frame or no positive
// radius, they stay as they are.
void zs_msf_tube_circle_srf_angles(const zs_msf_header* header, const TubeShape& shape, double u,
                                   Crossings& crossings) {
  const auto rail = railFrameAt(header, 0, u);
  double r;
  if (!rail || zs_msf_get_r(header, u, &r, nullptr) != 0 || !(r > 0)) return;
  const Vector down = -rail->N, B = rail->binormal();
  // Subtracting down adds the normal: with w0 = 1 and w1 = 0 the centre is P + r N, and the circle
  // touches the surface at the rail.
  const Vector centre =
      rail->P + r * (std::clamp(shape.w1, -1.0, 1.0) * B - std::clamp(shape.w0, -1.0, 1.0) * down);
  const krNQ::OwnedCurve circle(nq_crv_carc_ang(Triple(centre), Triple(cross(down, B)), r,
                                                Triple(centre + r * down), 0, 360 * kDegree, 3));
  bool found[2] = {};
  for (const zs_msf_multiSrf_srf* entry : *header->multiSrf[0]) {
    nq_face* face;
    nq_csxh hits{{NQ_K_CSXH}, circle, nullptr, NQ_tol_dist, 0, nullptr};
    zs_msf_get_fsrf(entry, &face, &hits.srf);
    nq_x_crv_srf_eps(&hits);
    for (const nq_csx* hit : nqi::Ring(hits.first)) {
      const Vector spoke = unit(Vector(hit->P) - centre);
      const int side = spoke * B <= 0;
      // Only the first hit on each side counts. A hit outside the trimmed face is passed over, but
      // a surface without a face has no such limits.
      if (found[side] || (face && !zs_msf_f_uv_act(face, hit->uv, header->dist_tol))) continue;
      found[side] = true;
      // Between 0 and 180 on either side, so angles away from B are positive too. The caller gives
      // them their sign.
      const double degrees = radiansBetween(spoke, down) / kDegree;
      crossings[side] = {std::min(crossings[side].t0, degrees),
                         std::max(crossings[side].t1, degrees)};
    }
    nq_db_csxdl_eps(&hits.first);
    if (found[0] && found[1]) return;
  }
}

// False when the circles do not cross on both sides.
bool zs_msf_tube_auto_arc(const zs_msf_header* header, TubeShape& shape) {
  constexpr int kSteps = 40;
  if (shape.auto_arc != 1 && shape.auto_arc != 2) return true;
  // Upside down, so that the first hit sets both ends: 80 turns {180, 0} into {80, 80}.
  Crossings crossings{{{180, 0}, {180, 0}}};
  for (int i = 0; i <= kSteps; ++i)
    zs_msf_tube_circle_srf_angles(header, shape, railDomain(header).at(double(i) / kSteps),
                                  crossings);
  const auto& [alpha, beta] = crossings;
  if (alpha.length() < 0 || beta.length() < 0) return false;
  const bool above = shape.auto_arc == 1;
  // The widest arc wins, so that it reaches the surfaces all along the rail. With alpha 80 to 90
  // and beta 85 to 95, the part above runs from 70 to 285 and the part below from -105 to 100.
  shape.start_angle = (above ? alpha.t0 : -beta.t1) - kSpareDegrees;
  shape.end_angle = (above ? 360 - beta.t0 : alpha.t1) + kSpareDegrees;
  return true;
}

// The largest angle between the rail and the surface's direction in u, at the start or the end.
double zs_msf_tube_end_angle(const zs_msf_header* header, int end) {
  constexpr int kSteps = 20;
  const double u = railDomain(header).at(end);
  Triple P, T;
  zs_msf_eval_freeRail(header, u, 0, P, T);
  const nq_srfs* first = header->filSrf->first;
  // The list is a ring, so the one before the first is the last.
  const nq_surface* srf = (end ? first->prev : first)->srf;
  const SurfaceDomain domain = surfaceDomainOf(srf);
  double largest = 0;
  for (int j = 0; j <= kSteps; ++j) {
    const double uv[] = {domain.u.clamp(u), domain.v.at(double(j) / kSteps)};
    auto S = evalSurface(srf, uv, 1);
    // A surface without a direction in u gives the largest possible angle, so its end is not
    // extended.
    if (!S || !makeUnit(S->Su)) return std::numbers::pi;
    largest = std::max(largest, radiansBetween(S->Su, Vector(T.xyz)));
  }
  return largest;
}

// An end that flares out like a trumpet would not get along the rail.
int endsThatRunOn(const zs_msf_header* header) {
  // Asked only for ends that are to be extended, since the test evaluates the surface all across.
  const auto runsOn = [&](int end) { return zs_msf_tube_end_angle(header, end) <= 60 * kDegree; };
  return endsCode(includesStart(header->extended_ends) && runsOn(0),
                  includesEnd(header->extended_ends) && runsOn(1));
}

// The least spans of a round arc, since with fewer it is more than 1 % off. A profile of degree 1
// is meant to have corners.
int spansOfRoundArc(const TubeShape& shape) {
  // For degrees 2, 3, 4 and from 5 on. An arc of 200 degrees in degree 3 needs 200 / 90, rounded
  // up to 3 spans.
  constexpr double kDegreesPerSpan[] = {60, 90, 180, 360};
  if (shape.degree < 2) return 1;
  const double degrees = std::clamp(shape.end_angle - shape.start_angle, 0.0, 360.0);
  return int(std::ceil(degrees / kDegreesPerSpan[std::min(shape.degree, 5) - 2]));
}

// Clears the sections and the profile, so none from an earlier run stay in the header. An abort
// takes precedence over the given failure.
int withoutProfile(zs_msf_header* header, int failure) {
  dropSections(header);
  zs_msf_tube_data_dbl(header);
  return zs_msf_check_abort() ? kAborted : failure;
}

// 0 when the header has its sections, else the failure.
int tubeSections(const OneRailInput& input, const TubeShape& asked, zs_msf_header** address,
                 int n_init = 40, int max_depth = 10) {
  // An abort left over from an earlier call would otherwise stop this one at once.
  zs_msf_check_abort_set_false();
  // The result is tested first, because the header may only be looked into once the setup has
  // succeeded.
  if (initOneRail(input, address) < 0 || (*address)->freeRail->count0 == 0 ||
      zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  zs_msf_header* header = *address;
  TubeShape shape = asked;
  if (!zs_msf_tube_auto_arc(header, shape)) return withoutProfile(header, -8);
  // Raised first and capped last, so the limit on points wins over roundness. The degree has not
  // been checked yet and may be negative here.
  const int spans = std::min(std::max(shape.spans, spansOfRoundArc(shape)),
                             kMostSectionPoints - std::max(shape.degree, 0));
  if (!zs_msf_update_tube_data(header, shape.w0, shape.w1, shape.degree, spans, shape.start_angle,
                               shape.end_angle))
    return withoutProfile(header, -2);
  return buildSections(header, -3, n_init, max_depth);
}

}  // namespace

int tube(const OneRailInput& input, const TubeShape& shape, zs_msf_header** address) {
  // Read before tubeSections, which sets up the header anew and may change it.
  const int endsBefore = address && *address ? (*address)->extended_ends : kNoEnd;
  if (const int failure = tubeSections(input, shape, address)) return failure;
  zs_msf_header* header = *address;
  double coarser;
  // The coarser tolerance holds only while the stages run. The header gets its own back when this
  // goes out of scope.
  const ScopedValue tol(header->dist_tol,
                        zs_msf_non_tan_tube_fit_tol(header, &coarser) ? coarser : header->dist_tol);
  return runStages(header, {.sectionsFailed = -3,
                            .fitFailed = -4,
                            .extensionFailed = -5,
                            .railsCross = 0,
                            .atSpanLimit = 1,
                            .endsBefore = endsBefore,
                            .extension = {.type = 1, .worthwhileEnds = endsThatRunOn}});
}

}  // namespace msf

int zs_msf_tube(int nSrfs, nq_ob* const* srfs, const int* flags, int nRails, const int* railSrfIdx,
                const nq_curve* const* rails, int reset, double dist_tol, double angle_tol,
                int crv_opt, int auto_arc, double w0, double w1, int degree, int spans,
                double start_angle, double end_angle, double radius, const nq_spline* radius_law,
                int fit_split_mode, int fit_split_side, double fit_split_dist, int fit_pass_max,
                int fit_u_max, int fit_u_degree, int fit_join_mode, int bez_spans,
                int extended_ends, zs_msf_header** header) {
  // Filled by position, so the order here must follow the members of OneRailInput.
  const msf::OneRailInput input{msf::kTube,
                                {nSrfs, srfs, flags, nRails, railSrfIdx, rails},
                                reset,
                                dist_tol,
                                angle_tol,
                                crv_opt,
                                radius,
                                radius_law,
                                {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max,
                                 fit_u_max, fit_u_degree, fit_join_mode, bez_spans},
                                extended_ends};
  return msf::tube(input, {auto_arc, w0, w1, degree, spans, start_angle, end_angle}, header);
}

int zs_msf_primary_tube(int nSrfs, nq_ob* const* srfs, const int* flags, int nRails,
                        const int* railSrfIdx, const nq_curve* const* rails, int reset,
                        double dist_tol, double angle_tol, int crv_opt, int second_half,
                        double radius, const nq_spline* radius_law, zs_msf_header** header) {
  const msf::OneRailInput input{
      msf::kTube,
      {nSrfs, srfs, flags, nRails, railSrfIdx, rails},
      reset,
      dist_tol,
      angle_tol,
      crv_opt,
      radius,
      radius_law,
      {msf::kSplitIntoPieces, 0, 10 * nqv::usualTolerance(), 1, 10, 3, 0, 0}};
  const double start = second_half ? 180 : 0;
  // The circle touches the surface at the rail, where its angles begin. One span of degree 5 is
  // enough for 180 degrees, so the spans are not raised. It starts with 10 sections and a depth of
  // 1, in place of 40 and 10.
  const int failure = msf::tubeSections(input, {0, 1, 0, 5, 1, start, start + 180}, header, 10, 1);
  return failure ? failure : 1;
}
