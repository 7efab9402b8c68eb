/*
 * Decides whether a fillet's rail comes back to its start, and carries a u beyond the ends of such
 * a ring back onto the rail. One test, `closes`, serves both: it takes the end points from
 * pointOfRail, which hides the difference between free and centre rails, and allows a gap that may
 * grow with the kink between the end directions.
 */
#include "modeldefn/fillet/rails/ClosedRail.h"

#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"

using namespace msf;

namespace {

std::optional<RailPoint> pointOfRail(const zs_msf_header* header, int side, double u) {
  if (header->rail_mode == kFreeRails) return railPointAt(header, side, u);
  Triple P, dP;
  if (!zs_msf_find_railpiece_u(header, u, P, dP, nullptr)) return std::nullopt;
  return RailPoint{Vector(P.xyz), Vector(dP.xyz)};
}

bool closes(const zs_msf_header* header, int side, Interval range) {
  auto a = pointOfRail(header, side, range.t0), b = pointOfRail(header, side, range.t1);
  if (!a || !b || !makeUnit(a->dP) || !makeUnit(b->dP) || a->dP * b->dP < 0) return false;
  // The sine is as small for opposite directions as for equal ones, hence the sign test above.
  const double kink = sineBetween(a->dP, b->dP);
  return kink <= kGreatestKink && distance(a->P, b->P) <= closedGap(header, kink);
}

// A law that cannot be evaluated at both ends gives 3, like one that closes smoothly.
int howRadiusCloses(const nq_spline* law) {
  const auto a = evalLaw(law, 0, {0, 1}), b = evalLaw(law, 1, {0, 1});
  if (!a || !b) return 3;
  if (std::abs(a->value.x - b->value.x) > NQ_tol_dist) return 1;
  return std::abs(a->slope.x - b->slope.x) > NQ_tol_dist ? 2 : 3;
}

}  // namespace

int zs_msf_q_closed(const zs_msf_header* header) {
  if (!header) return 0;
  if (header->rail_mode == kCentreRail) {
    const bool clipped =
        header->clip && header->clip_range[1] - header->clip_range[0] < 1 - NQ_tol_knot;
    if (clipped || !closes(header, 0, railDomain(header))) return 0;
  } else {
    if (!header->freeRail) return 0;
    const Interval range{header->freeRail->u0, header->freeRail->u1};
    if (!closes(header, 0, range)) return 0;
    if (header->fillet_kind == kPlain || header->fillet_kind == kProfile)
      return followsOneRail(header) || closes(header, 1, range) ? 3 : 0;
  }
  return howRadiusCloses(header->radius_law);
}

double msf::closedGap(const zs_msf_header* header, double sine) {
  double r = 0;
  // Free rails leave r at 0. With r = 10, a tolerance of 0.001 and a sine of 0.0175, the gap is
  // 0.01 + 0.175 = 0.185.
  if (header->rail_mode == kCentreRail) zs_msf_get_r(header, railDomain(header).t0, &r, nullptr);
  return kClosedGap * header->dist_tol + r * sine;
}

bool msf::isRing(const zs_msf_header* header) {
  return header->rail_mode == kCentreRail && header->cenRail &&
         closes(header, 0, railDomain(header));
}

double msf::placeOnRail(const zs_msf_header* header, double u) {
  const Interval rail = railDomain(header);
  // A u at an end stays as it is, so the two ends remain distinct. On a ring over [0, 4], 4 stays
  // 4, 5 becomes 1 and -1 becomes 3.
  if (std::abs(rail.clamp(u) - u) <= NQ_tol_knot || !isRing(header)) return u;
  return u - std::floor((u - rail.t0) / rail.length()) * rail.length();
}

double msf::placeOnLaw(const zs_msf_header* header, double u) {
  return howRadiusCloses(header->radius_law) != 1 ? placeOnRail(header, u) : u;
}

std::vector<double> msf::turnsRoundRail(const zs_msf_header* header) {
  if (!isRing(header)) return {0};
  const double turn = railDomain(header).length();
  return {-turn, 0, turn};
}
