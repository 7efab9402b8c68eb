#include "modeldefn/surfalign/engine/ArmReach.h"

// Two arms that lean towards each other meet at the distance 1 / c, where c is how much nearer
// their tips come for each unit of their length, over the way between them. On a round hole that is
// its radius, whichever two are taken, and on an edge that only waves, with parallel arms, nothing
// meets. Neighbours tell it for most edges; in a slot the arms of opposite sides meet first.

namespace surfalign {
namespace {

// The rest is for what the fit leaves. With 1, 28 of 240 random slaves on round edges bend more
// sharply, and 17 less; with 0.5 the test AligningAgainToARoundEdgeMovesNothing fails.
constexpr double kShareOfMeeting = 0.8;
// The longest arms, as shares of the radius across the edge. With twice the first, or no limit for
// a whole column, the test ArmsEndBeforeTheyMeetAndWithinTheRadius fails. The second matters
// little: with twice as much, 4 of 120 random flanges on round edges change.
constexpr double kFirstArm = 1, kFirstArmOfThirdOrder = 0.5, kWholeColumn = 2;
// By so much of the way along the edge the arms may grow behind a sharp place, which so shortens
// only those around it. If they may grow at once, two of 200 random slaves more miss their edge.
constexpr double kGrowth = 0.5;

bool isFree(const AlignJob& job) {
  return job.continuity > 0 && job.mode != kAlongDirection && job.options->tanArmMode == 0 &&
         job.options->kArmMode == 0;
}

// How far the column leads from the edge within the tangent plane.
double reachOf(const AlignJob& job, const Station& station, bool withLeg) {
  const Column& column = station.column;
  double reach = column.tangentLength();
  if (job.continuity > 1) reach = std::max(reach, across(column.arm(2), station.normal).length());
  return withLeg ? reach + station.leg : reach;
}

struct Ray {
  Vec start, direction;
};

double meetingDistance(const Ray& a, const Ray& b) {
  const Vec way = b.start - a.start;
  const double closing = (a.direction - b.direction) * way;
  return closing > 0 ? way * way / closing : HUGE_VAL;
}

// For each arm the distance at which it meets another one. Two that begin at one place, as at the
// seam of a pointed outline, don't count.
std::vector<double> meetingDistances(const AlignJob& job, std::span<const Station> stations) {
  std::vector<Ray> rays;
  for (const Station& station : stations)
    rays.push_back({station.column[0], unit(station.column.arm(1))});
  std::vector<double> distances;
  for (size_t i = 0; i < rays.size(); ++i)
    distances.push_back(
        meetingDistance(rays[i == 0 ? 0 : i - 1], rays[std::min(i + 1, rays.size() - 1)]));
  for (size_t i = 0; i < rays.size(); ++i)
    for (size_t j = 0; j < i; ++j) {
      if (rays[i].direction * rays[j].direction >= 0) continue;
      const double distance = meetingDistance(rays[i], rays[j]);
      if (distance <= std::max(job.distTol, NQ_tol_dist)) continue;
      distances[i] = std::min(distances[i], distance);
      distances[j] = std::min(distances[j], distance);
    }
  return distances;
}

void shorten(Station& station, double scale) {
  Column& column = station.column;
  const Vec even = station.evenSpeed * column.arm(1);
  column[2] = column[0] + scale * even + scale * scale * (column.arm(2) - even);
  column[1] = column[0] + scale * column.arm(1);
}

}  // namespace

void limitArms(const AlignJob& job, const nq_surface* slave, std::span<Station> stations) {
  if (!isFree(job)) return;
  const bool withLeg = job.thirdOrder && !hasFarEdgeInFourthRow(slave);
  const double firstArm = withLeg ? kFirstArmOfThirdOrder : kFirstArm;
  std::vector<double> reach, longest = meetingDistances(job, stations);
  for (size_t i = 0; i < stations.size(); ++i) {
    const double first = stations[i].column.tangentLength(), bend = stations[i].curvature;
    reach.push_back(reachOf(job, stations[i], withLeg));
    longest[i] *= kShareOfMeeting;
    if (first * bend > firstArm)
      longest[i] = std::min(longest[i], firstArm / (first * bend) * reach[i]);
  }
  const auto growFrom = [&](size_t from, size_t to) {
    const Vec way = stations[to].column[0] - stations[from].column[0];
    longest[to] = std::min(longest[to], longest[from] + kGrowth * way.length());
  };
  for (size_t i = 1; i < stations.size(); ++i) growFrom(i - 1, i);
  for (size_t i = stations.size() - 1; i > 0; --i) growFrom(i, i - 1);
  for (size_t i = 0; i < stations.size(); ++i)
    if (reach[i] > longest[i]) shorten(stations[i], longest[i] / reach[i]);
}

bool hasRoomForThirdOrder(const AlignJob& job, std::span<const Station> stations) {
  if (!isFree(job)) return true;
  const std::vector<double> meeting = meetingDistances(job, stations);
  for (size_t i = 0; i < stations.size(); ++i) {
    const double reach = reachOf(job, stations[i], true);
    if (reach > kShareOfMeeting * meeting[i] || reach * stations[i].curvature > kWholeColumn)
      return false;
  }
  return true;
}

}  // namespace surfalign
