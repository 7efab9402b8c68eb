#include <algorithm>
#include <array>

#include "krLinear/operations.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Shares the edges out among the matches, greedily: the closest match first, each later one gets
// what is still free on both its edges.

namespace krTess {
namespace {

using krLinear::Range1d;

constexpr double kLeastHole = 1e-6;  // of parameters; smaller ones do not divide a stretch
constexpr double kTouching = 1e-10;

// What one match may still claim. Its edges are sides 0 and 1.
class FreeStretches {
 public:
  explicit FreeStretches(const AutoStitchProjection& match)
      : m_match(match),
        m_edges{match.first, match.second},
        m_whole{match.firstRange, match.secondRange},
        m_free{m_whole} {}

  void subtractClaims(int side) {
    for (const EdgeClaim& claim : m_edges[side]->claims) {
      m_rest.clear();
      for (const Stretch& stretch : m_free) keepRest(stretch, side, claim.range);
      m_free.swap(m_rest);
    }
  }

  void commit() const {
    for (const Stretch& stretch : m_free) {
      if (isShort(stretch, 0) || isShort(stretch, 1)) continue;
      for (const int side : {0, 1}) {
        std::vector<EdgeClaim>& claims = m_edges[side]->claims;
        const auto place = std::ranges::lower_bound(
            claims, stretch[side].min, {}, [](const EdgeClaim& claim) { return claim.range.min; });
        claims.insert(place, {&m_match, side == 0, stretch[side]});
      }
    }
  }

 private:
  using Stretch = std::array<Range1d, 2>;  // on both sides

  void keepRest(const Stretch& stretch, int side, const Range1d& claimed) {
    const Range1d &own = stretch[side], &other = stretch[1 - side];
    const Range1d taken(std::max(own.min, claimed.min), std::min(own.max, claimed.max));
    if (!(taken.size() > 0)) return m_rest.push_back(stretch);
    if (taken == own) return;
    const Range1d opposite = mapToOtherSide(taken, side);
    const bool leavesBelow = taken.min > own.min, leavesAbove = taken.max < own.max;
    const bool hole = leavesBelow && leavesAbove;
    if (hole && ((taken.size() < kLeastHole && opposite.size() < kLeastHole) || other.size() == 0))
      return m_rest.push_back(stretch);

    Range1d otherBelow = other, otherAbove = other;
    if (hole || other.intersects(opposite, kTouching)) {
      otherBelow.max = std::clamp(opposite.min, other.min, other.max);
      otherAbove.min = std::clamp(opposite.max, other.min, other.max);
    }
    if (m_match.reversed) std::swap(otherBelow, otherAbove);
    if (leavesBelow) keep(side, {own.min, taken.min}, otherBelow);
    if (leavesAbove) keep(side, {taken.max, own.max}, otherAbove);
  }

  void keep(int side, const Range1d& own, const Range1d& other) {
    m_rest.push_back(side == 0 ? Stretch{own, other} : Stretch{other, own});
  }

  // Ends of the match go to its ends, all else to the nearest point.
  Range1d mapToOtherSide(const Range1d& range, int side) const {
    const Range1d &source = m_whole[side], &target = m_whole[1 - side];
    const krGeom::PolylineProjectPt projector(m_edges[1 - side]->polyline);
    const auto map = [&](double t, double sourceEnd, bool toLowEnd) {
      if (std::abs(t - sourceEnd) < krLinear::epsilonTol) return toLowEnd ? target.min : target.max;
      return std::clamp(projector.project(m_edges[side]->polyline.eval(t)), target.min, target.max);
    };
    double low = map(range.min, source.min, !m_match.reversed);
    double high = map(range.max, source.max, m_match.reversed);
    if (m_match.reversed) std::swap(low, high);
    return {std::min(low, high), high};
  }

  bool isShort(const Stretch& stretch, int side) const {
    const AutoStitchEdge& edge = *m_edges[side];
    return edge.polyline.getLength(stretch[side].min, stretch[side].max) < edge.matchTolerance;
  }

  const AutoStitchProjection& m_match;
  const std::array<AutoStitchEdge*, 2> m_edges;
  const Stretch m_whole;
  std::vector<Stretch> m_free, m_rest;
};

void closeGaps(AutoStitchEdge& edge) {
  for (size_t i = 1; i < edge.claims.size(); ++i) {
    double &end = edge.claims[i - 1].range.max, &start = edge.claims[i].range.min;
    if (distance(edge.polyline.eval(end), edge.polyline.eval(start)) < edge.matchTolerance)
      end = start = (end + start) / 2;
  }
}

}  // namespace

void matchEdges(AutoStitchImpl& stitcher) {
  std::ranges::stable_sort(stitcher.matches, {}, &AutoStitchProjection::score);
  for (const AutoStitchProjection& match : stitcher.matches) {
    FreeStretches stretches(match);
    stretches.subtractClaims(0);
    stretches.subtractClaims(1);
    stretches.commit();
  }
  for (AutoStitchEdge& edge : stitcher.edges) closeGaps(edge);
}

}  // namespace krTess
