#include "platform/graphics/library/JoinLines.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <numbers>
#include <numeric>

namespace QVR::Graphics {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kMostTurn = 0.795f;  // 45 degrees, and half a one for octagons that are rounded

// The ends of lines that no stroke has taken yet, by their places and there by the directions of
// their lines. So the straightest way on is one of the two beside the stroke's own direction, and n
// lines take O(n log n), also those of a large assembly that is seen from afar, which all end in a
// few pixels.
class OpenEnds {
 public:
  explicit OpenEnds(const std::vector<vec2<float>>& ends) : m_ends(ends), m_positions(ends.size()) {
    m_order.reserve(ends.size() + 2);
    m_order.push_back({LONG_MIN, LONG_MIN, -4 * kPi, -1});
    m_order.push_back({LONG_MAX, LONG_MAX, 4 * kPi, -1});
    for (int i = 0; i < int(ends.size()); ++i)
      m_order.push_back(EndAt(ends[i], ends[i ^ 1] - ends[i], i));
    std::ranges::sort(m_order);
    for (int i = 1; i <= int(ends.size()); ++i) m_positions[m_order[i].index] = i;
    m_before.resize(m_order.size());
    std::iota(m_before.begin(), m_before.end(), 0);
    m_after = m_before;
  }

  // Takes the line of an end, unless a stroke has it already.
  bool Take(int end) {
    if (m_after[m_positions[end]] != m_positions[end]) return false;
    for (const int position : {m_positions[end], m_positions[end ^ 1]}) {
      m_before[position] = position - 1;
      m_after[position] = position + 1;
    }
    return true;
  }

  // Takes the line that goes on where a stroke ends, and returns its other end; -1 without one.
  int TakeNext(int end) {
    const End onwards = EndAt(m_ends[end], m_ends[end] - m_ends[end ^ 1], -1);
    float least = kMostTurn;
    int next = -1;
    const auto look = [&](const End& open) {
      if (open.x != onwards.x || open.y != onwards.y) return;
      const float turn = std::abs(std::remainder(open.direction - onwards.direction, 2 * kPi));
      if (turn < least) least = turn, next = open.index;
    };
    // Directions begin anew at half a turn, so what is beside one may be at the other end of them.
    for (const float round : {0.0f, onwards.direction > 0 ? -2 * kPi : 2 * kPi}) {
      const End sought{onwards.x, onwards.y, onwards.direction + round, -1};
      const int position = int(std::ranges::lower_bound(m_order, sought) - m_order.begin());
      look(m_order[NearestOpen(m_after, position)]);
      look(m_order[NearestOpen(m_before, position - 1)]);
    }
    return next >= 0 && Take(next) ? next ^ 1 : -1;
  }

 private:
  struct End {
    long x, y;        // quarters of a pixel
    float direction;  // radians from -pi to pi
    int index;
    auto operator<=>(const End&) const = default;
  };

  static End EndAt(const vec2<float>& place, const vec2<float>& way, int index) {
    return {std::lround(place.x * 4), std::lround(place.y * 4), std::atan2(way.y, way.x), index};
  }

  // Links lead from what is taken towards what is open, and each walk halves their way
  // (union-find).
  static int NearestOpen(std::vector<int>& links, int position) {
    while (links[position] != position) position = links[position] = links[links[position]];
    return position;
  }

  const std::vector<vec2<float>>& m_ends;
  std::vector<End> m_order;      // between two that are nowhere
  std::vector<int> m_positions;  // of each end
  std::vector<int> m_before, m_after;
};

}  // namespace

std::vector<Polyline> joinLines(const std::vector<vec2<float>>& ends) {
  OpenEnds open(ends);
  std::vector<Polyline> all;
  for (int first = 0; first < int(ends.size()); first += 2) {
    if (!open.Take(first)) continue;
    Polyline line{ends[first], ends[first + 1]};
    for (const int side : {1, 0}) {
      for (int end = first + side; (end = open.TakeNext(end)) >= 0;) line.push_back(ends[end]);
      if (side) std::ranges::reverse(line);
    }
    all.push_back(std::move(line));
  }
  return all;
}

}  // namespace QVR::Graphics
