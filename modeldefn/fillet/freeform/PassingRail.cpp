#include "modeldefn/fillet/freeform/PassingRail.h"

#include <vector>

#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"

namespace msf {
namespace {

// Some in each piece of a rail, among them its ends: the other rail may pass only near a corner.
std::vector<double> placesAlong(const zs_msf_header* header) {
  constexpr int kSteps = 16;
  constexpr double kInside = 1e-3;
  std::vector<double> places;
  for (int side : {0, 1})
    for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side))
      for (int i = 0; i <= kSteps; ++i)
        places.push_back(
            domainOf(piece->uv_crv).at(std::clamp(double(i) / kSteps, kInside, 1 - kInside)));
  std::ranges::sort(places);
  return places;
}

bool hasCorners(const zs_msf_header* header, int side) {
  constexpr double kCosFiveDegrees = 0.9961946980917455;
  const zs_msf_freeRail_piece* last = header->freeRail->first(side)->prev;
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side)) {
    const auto end = piecePointAt(piece, domainOf(piece->uv_crv).t1);
    const auto next = piecePointAt(piece->next, domainOf(piece->next->uv_crv).t0);
    if (piece != last && end && next && unit(end->dP) * unit(next->dP) < kCosFiveDegrees)
      return true;
  }
  return false;
}

}  // namespace

// The sections leave at right angles, which the faces' normals tell if they agree. At a corner
// these would turn all at once and cross each other inside it; there one direction serves the whole
// rail, unless that turns too far: then the sections run towards the other one, after all.
PassingRail passingRail(const zs_msf_header* header, int side, Passing passing) {
  if (passing == Passing::kIgnored) return {};
  constexpr int kInOneDirection = 6;
  constexpr double kLeastSine = 0.35;  // between the rail and that direction: about 20 degrees
  std::vector<RailFrame> frames;       // with normals that agree
  Interval reach{0, 0};                // of the other rail, along the binormal
  double sum = 0;
  bool turned = false;
  for (double u : placesAlong(header)) {
    auto own = railFrameAt(header, side, u);
    const auto other = railFrameAt(header, !side, u);
    if (!own || !other || own->beyond || other->beyond) continue;
    if (!frames.empty() && own->N * frames.back().N < 0) own->N = -own->N, turned = true;
    const double offset = (other->P - own->P) * own->binormal();
    reach = {std::min(reach.t0, offset), std::max(reach.t1, offset)};
    sum += offset;
    frames.push_back(*own);
  }
  const bool seen = std::min(-reach.t0, reach.t1) > header->dist_tol;
  if (frames.empty() || (!seen && passing == Passing::kWhereSeen)) return {};

  const int sign = sum > 0 ? 1 : -1;
  if (!turned && !hasCorners(header, side)) return {sum > 0 ? 1 : 2, {}};
  Vector away;
  for (const RailFrame& rail : frames) away += sign * rail.binormal();
  const bool serves = std::ranges::all_of(frames, [&](const RailFrame& rail) {
    return unit(across(away, rail.N)) * rail.binormal() * sign > kLeastSine;
  });
  return serves ? PassingRail{kInOneDirection, unit(away)} : PassingRail{};
}

}  // namespace msf
