/*
 * Casts square fans of rays from the eye and turns their hits into steering data. Both queries go
 * through the same render step, which fills a fan's list of hits anew: one looks straight down and
 * averages the hits to a floor height, the other looks along the heading and sums up a push away
 * from what it meets. Each query has a fan of its own, so their hits don't mix.
 */
#include "viewing/smartnav/NavCubeMaps.h"

#include <algorithm>
#include <cmath>

namespace krViewing {
namespace {

using krLinear::Normal;
using krLinear::Vector;

// Level; for a heading straight up or down any level direction will do.
Vector rightOf(const Vector& heading) {
  const Normal right(cross(heading, Vector::zAxis));
  return right.isValid() ? right : Normal::xAxis;
}

// A Gaussian whose deviation is a quarter of the range.
double repulsion(double distance, double range) {
  // At a quarter of the range this is exp(-0.5), about 0.61; at the full range it is about 0.0003,
  // so things fade out before they drop out of reach.
  return std::exp(-8 * distance * distance / (range * range));
}

}  // namespace

void NavPartialCubeMap::render(const NavSurroundings& around, const Vector& forward,
                               const Vector& right) {
  const Vector up = cross(right, forward);
  const auto place = [&](int i) { return m_extent * (2.0 * i / m_size - 1); };
  const int count = int(around.objects.size());
  NavSceneObject* const objects = around.objects.data();
  NavIntersector intersector(around.eye, around.range);
  int tests = 0;
  m_hits.clear();
  for (int row = 0; row < m_size; ++row)
    for (int column = 0; column < m_size; ++column) {
      const krLinear::Line ray(around.eye, forward + right * place(column) + up * place(row));
      const double distance =
          around.boxesOnly ? intersector.intersectBboxes(ray, count, objects, tests, tests)
                           : intersector.intersectObjects(ray, count, objects, tests, tests, tests);
      if (distance != NavIntersector::kNoHit) m_hits.push_back({ray.direction, distance});
    }
}

std::optional<NavCubeMaps::Floor> NavCubeMaps::findFloor(const NavSurroundings& around,
                                                         const Vector& heading, double tolerance) {
  m_floor.render(around, -Vector::zAxis, rightOf(heading));
  const auto hits = m_floor.hits();
  if (hits.empty()) return std::nullopt;
  const auto height = [&](const auto& hit) {
    return around.eye.z + hit.direction.z * hit.distance;
  };
  double mean = 0;
  for (const auto& hit : hits) mean += height(hit) / hits.size();
  const auto level = std::ranges::count_if(
      hits, [&](const auto& hit) { return std::abs(height(hit) - mean) < tolerance; });
  // Heights of 0, 0, 0 and 1 with a tolerance of 0.3 give a mean of 0.25 and a weight of 0.75, as
  // the last one is 0.75 off.
  return Floor{mean, double(level) / hits.size()};
}

Vector NavCubeMaps::findAvoidance(const NavSurroundings& around, const Vector& heading,
                                  double nearClip) {
  m_avoidance.render(around, heading, rightOf(heading));
  const auto hits = m_avoidance.hits();
  Vector mean;
  // Divided by the number of hits, not of rays, so a lone hit counts in full however many rays
  // missed.
  for (const auto& hit : hits)
    mean -= hit.direction * (repulsion(hit.distance - nearClip, around.range) / hits.size());
  return mean;
}

}  // namespace krViewing
