// Each profile is placed by the feet of its ends on the rails. Sorted along these, the profiles
// become Beziers of one degree, so that sections between two of them are plain blends, and the
// rails are mapped to pass each at one parameter.

#include "modeldefn/fillet/profile/ProfileSync.h"

#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/rails/PairedRails.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "nq/nq_curve.h"

using namespace msf;
using krNQ::OwnedSpline;

namespace {

struct PlacedProfile {
  // Borrowed from the header's `profile`; storePrepared makes the copies.
  const nq_curve* crv;
  double u[2];  // on each side
};

bool closesSmoothly(const zs_msf_header* header, int side) {
  const auto start = railPointAt(header, side, header->freeRail->u0);
  const auto end = railPointAt(header, side, header->freeRail->u1);
  return start && end && distance(start->P, end->P) < NQ_tol_dist &&
         radiansBetween(unit(start->dP), unit(end->dP)) < 0.1 * kDegree;
}

std::optional<PlacedProfile> locate(const zs_msf_header* header, int sides, const nq_curve* crv) {
  PlacedProfile placed{crv, {}};
  for (int side = 0; side < sides; ++side) {
    double P[3], distance;
    // `side` doubles as the parameter, since the oriented profiles run over [0, 1] from side 0.
    nq_set_pt_soe_crv(crv, side, P);
    if (!zs_msf_freeRail_close_pt(header, side, P, nullptr, &placed.u[side], &distance))
      return std::nullopt;
  }
  return placed;
}

// The first profile decides which way side 1 runs and where closed rails start.
bool turnRailsToFirstProfile(zs_msf_header* header, int sides) {
  const nq_curve* crv = header->profile_data->profile->first->crv;
  auto first = locate(header, sides, crv);
  if (first && sides == 2) {
    const auto on0 = railPointAt(header, 0, first->u[0]), on1 = railPointAt(header, 1, first->u[1]);
    // A negative product means that the rails run against each other at this profile. Reversing
    // rail 1 changes its u, so the feet are sought again.
    if (on0 && on1 && on0->dP * on1->dP < 0) {
      zs_msf_freeRail_reverse(header, 1);
      first = locate(header, sides, crv);
    }
  }
  // Only closed rails get a new start. This outdates `first`, so placeAll locates the other
  // profiles afresh.
  for (int side = 0; first && header->profile_data->profile_state && side < sides; ++side)
    if (zs_msf_freeRail_set_start(header, side, first->u[side]) != 0) return false;
  return first.has_value();
}

// The profiles on the rail by rising u; none on failure.
std::vector<PlacedProfile> placeAll(const zs_msf_header* header, int sides) {
  const zs_msf_profile_data* data = header->profile_data;
  std::vector<PlacedProfile> all;
  for (const nq_crvs* member : members(data->profile)) {
    // On closed rails the first profile stands at both ends. It is entered without a search, whose
    // foot could fall at either end of the rail.
    if (data->profile_state && all.empty()) {
      for (double u : {header->freeRail->u0, header->freeRail->u1})
        all.push_back({member->crv, {u, u}});
      continue;
    }
    const auto placed = locate(header, sides, member->crv);
    if (!placed) return {};
    all.push_back(*placed);
  }
  std::ranges::stable_sort(all, {}, [](const PlacedProfile& profile) { return profile.u[0]; });
  // After sorting by side 0 only neighbours need comparing: feet at 0.2, 0.5 and 0.5 are refused.
  // On closed rails this also refuses a second profile at the place of the first.
  for (size_t i = 1; i < all.size(); ++i)
    if (all[i].u[0] - all[i - 1].u[0] < NQ_tol_knot) return {};
  return all;
}

// Enough control points for the conditions at both ends and for every profile's own, if a section
// can hold as many.
int commonDegree(const zs_msf_profile_data* data) {
  // A fixed angle counts like G1.
  const auto order = [](int cont) { return cont < 0 ? 1 : std::min(cont, 3); };
  // An end of order k takes k + 1 control points, and both ends get as many as the stricter one
  // needs: G2 against G0 gives degree 5, so six points.
  int degree = 2 * std::max(order(data->cont0), order(data->cont1)) + 1;
  // A spline has deg + n control points, so a cubic with n = 4 asks for degree 3 + 4 - 1 = 6.
  for (const nq_crvs* member : members(data->profile))
    degree = std::max(degree, member->crv->first->deg + member->crv->first->n - 1);
  return std::min(degree, kMostSectionPoints - 1);
}

// The old lists are deleted only once all profiles are refitted, so a failure leaves them whole.
// The new curves and places share one order: the i-th place holds both u of the i-th profile.
bool storePrepared(zs_msf_profile_data* data, const std::vector<PlacedProfile>& all) {
  const OwnedSpline bezier(nq_Bez_get(commonDegree(data), 0, 0, 3));
  OwnedCurveList prepared;
  krNQ::Owned<nq_cpl> places(nq_bld_cpl(nullptr, nullptr, 0, 1));
  for (const PlacedProfile& profile : all) {
    nq_spline* refit = zs_msf_bs_refit_to_Bez(profile.crv->first, bezier);
    if (!refit) return false;
    zs_msf_crvl_add(prepared.address(), nq_crv_bs(refit));
    nq_cpl_app_pt(places, profile.u);
  }
  nq_delete(&data->profile_list);
  nq_delete(&data->profile_obj_a);
  data->profile_list = prepared.release();
  data->profile_obj_a = places.release();
  return true;
}

bool zs_msf_freeRail_pair_profiles(zs_msf_header* header, int sides) {
  if (!header) return false;
  zs_msf_freeRail* rails = header->freeRail;
  zs_msf_profile_data* data = header->profile_data;
  if (!rails || !rails->first0 || !rails->first(sides - 1) || !data || !data->profile ||
      !data->profile->first)
    return false;
  layOutFromZero(rails);
  // Set before the next two steps, which both read it. With one side the same rail is tested
  // twice.
  if (closesSmoothly(header, 0) && closesSmoothly(header, sides - 1)) data->profile_state = 1;
  if (!turnRailsToFirstProfile(header, sides)) return false;
  const std::vector<PlacedProfile> all = placeAll(header, sides);
  if (all.empty() || !storePrepared(data, all)) return false;
  // A single rail has no partner to be matched with, so no pairs are mapped.
  if (sides == 1) return true;
  std::vector<UPair> pairs;
  for (const PlacedProfile& profile : all) pairs.push_back({profile.u[0], profile.u[1]});
  const auto range = mapToPairs(header, pairs);
  return range && meetRangeOfSide1(header, *range);
}

}  // namespace

int zs_msf_freeRail_sync_to_profiles(zs_msf_header* header) {
  return zs_msf_freeRail_pair_profiles(header, 2) ? 0 : -1;
}

int zs_msf_freeRail_sync_to_profiles_1rail(zs_msf_header* header) {
  return zs_msf_freeRail_pair_profiles(header, 1) ? 0 : -1;
}

nq_spline* zs_msf_bs_refit_to_Bez(const nq_spline* bs, const nq_spline* bezier) {
  if (!bs || !bezier || bs->dim != 3) return nullptr;
  const Interval from = domainOf(bs), to = domainOf(bezier);
  if (bs->n == 1 && bs->deg <= bezier->deg && !bs->rat && nq_q_bs_mek(bs)) {  // it is one already
    // No fit is needed here, as raising the degree keeps the shape: a cubic is raised twice for a
    // template of degree 5.
    nq_spline* same = nq_bs_copy(bs);
    nq_bs_chv_ln(same, to.t0, to.t1);
    while (same->deg < bezier->deg) nq_bs_Bez_up_deg(same);
    return same;
  }
  // Ten samples for each span, within bounds: 3 spans give 100, 20 give 200 and 80 give 500.
  const int n = std::clamp(10 * nq_n_sp_in_bs(bs), 100, 500);
  std::vector<Vector> points;
  std::vector<double> parameters;
  surfalign::PointFitOptions options{.smoothing = surfalign::kLightSmoothing};
  for (int i = 0; i < n; ++i) {
    Triple P, D;
    nq_eval1_1(from.at(i / (n - 1.0)), bs, P, D);
    points.emplace_back(P.xyz);
    parameters.push_back(to.at(i / (n - 1.0)));
    // Only directions are passed on, not the lengths of the end tangents.
    if (i == 0 || i == n - 1) options.endDirections[i > 0] = unit(Vector(D.xyz));
  }
  // A copy, as storePrepared uses the same template for each profile.
  OwnedSpline fitted(nq_bs_copy(bezier));
  return surfalign::fitToPoints(fitted, points, parameters, options) ? fitted.release() : nullptr;
}
