/*
 * Turns matches into claims in two phases. sortMatches groups faces that are already twinned into
 * sheets, lets krGeom::fitSheets find which sheets to turn and how wide each gap is, and sorts the
 * matches by that. matchEdges then builds a FreeStretches for each match, cuts out what earlier
 * claims took on either edge, and commits the rest to both edges. Claims point into
 * stitcher.matches, so that list must not be sorted or grow once claiming has begun.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/space/TouchingSheets.h"
#include "krLinear/operations.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Shares the edges out among the matches, greedily: the closest match first, each later one gets
// what is still free on both its edges. Matches that would need a face turned against its other
// neighbours wait until the end.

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

  // Each claim is cut from what the previous one left: keepRest collects the remains in m_rest,
  // which then becomes the new free list.
  void subtractClaims(int side) {
    for (const EdgeClaim& claim : m_edges[side]->claims) {
      m_rest.clear();
      for (const Stretch& stretch : m_free) keepRest(stretch, side, claim.range);
      m_free.swap(m_rest);
    }
  }

  // An exact comparison works because keepRest passes on a stretch unchanged when nothing is taken
  // from it.
  bool isWhole() const { return m_free == std::vector{m_whole}; }

  void commit() const {
    for (const Stretch& stretch : m_free) {
      // A piece too short on one side is dropped on both, so claims always come in pairs.
      if (isShort(stretch, 0) || isShort(stretch, 1)) continue;
      for (const int side : {0, 1}) {
        std::vector<EdgeClaim>& claims = m_edges[side]->claims;
        // Keeps the claims sorted by their start, which closeGaps relies on when it compares
        // neighbours.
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
    // Ranges that are apart or merely touch take nothing away.
    if (!(taken.size() > 0)) return m_rest.push_back(stretch);
    if (taken == own) return;
    const Range1d opposite = mapToOtherSide(taken, side);
    const bool leavesBelow = taken.min > own.min, leavesAbove = taken.max < own.max;
    const bool hole = leavesBelow && leavesAbove;
    // A hole is ignored if it is tiny on both sides, or if the other side has no extent left to
    // divide.
    if (hole && ((taken.size() < kLeastHole && opposite.size() < kLeastHole) || other.size() == 0))
      return m_rest.push_back(stretch);

    Range1d otherBelow = other, otherAbove = other;
    // A claim that only trims an end, and whose image misses the other stretch, leaves that other
    // stretch whole.
    if (hole || other.intersects(opposite, kTouching)) {
      otherBelow.max = std::clamp(opposite.min, other.min, other.max);
      otherAbove.min = std::clamp(opposite.max, other.min, other.max);
    }
    // On a reversed match the low part of one side lies opposite the high part of the other. With
    // both sides 0 to 10, a claim on 2 to 4 maps to 6 to 8: 0 to 2 then keeps 8 to 10, and 4 to 10
    // keeps 0 to 6.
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
    // Projected points can come out in the wrong order; this keeps the range from being inverted.
    return {std::min(low, high), high};
  }

  // Measured as length along the polyline, since parameters say nothing about distance.
  bool isShort(const Stretch& stretch, int side) const {
    const AutoStitchEdge& edge = *m_edges[side];
    return edge.polyline.getLength(stretch[side].min, stretch[side].max) < edge.matchTolerance;
  }

  const AutoStitchProjection& m_match;
  const std::array<AutoStitchEdge*, 2> m_edges;
  const Stretch m_whole;
  std::vector<Stretch> m_free, m_rest;
};

// Neighbouring claims whose ends are nearly one point are made to meet halfway, so no sliver stays
// between them: an end at 0.50 and a start at 0.52 both become 0.51. Only this edge's ranges
// change, not those of the partners.
void closeGaps(AutoStitchEdge& edge) {
  for (size_t i = 1; i < edge.claims.size(); ++i) {
    double &end = edge.claims[i - 1].range.max, &start = edge.claims[i].range.min;
    if (distance(edge.polyline.eval(end), edge.polyline.eval(start)) < edge.matchTolerance)
      end = start = (end + start) / 2;
  }
}

// Open edges all run with the boundary of their surface.
bool isWoundAlike(const AutoStitchProjection& match) {
  // Two faces that are both reversed, or both not, agree when their edges run against each other;
  // if just one is reversed, they agree when the edges run the same way.
  return match.reversed == (match.first->face->reversed == match.second->face->reversed);
}

double lengthUpTo(const AutoStitchEdge& edge, double t) {
  return edge.polyline.getLength(edge.polyline.getDomain().min, t);
}

// The inverse of lengthUpTo: bisects for the segment that holds the length, then interpolates
// within it. With vertices at t = 0, 1, 3 and lengths 0, 2, 6, a length of 4 gives t = 2. Lengths
// beyond the ends are clamped to them.
double parameterAt(const AutoStitchEdge& edge, double length) {
  const krGeom::Polyline& line = edge.polyline;
  const auto tAt = [&](int vertex) { return line.getVertex(vertex).t; };
  int start = 0, end = line.getNumVertices() - 1;
  while (end - start > 1) {
    const int middle = (start + end) / 2;
    (lengthUpTo(edge, tAt(middle)) <= length ? start : end) = middle;
  }
  const double from = lengthUpTo(edge, tAt(start)), to = lengthUpTo(edge, tAt(end));
  const double part = to > from ? (length - from) / (to - from) : 0;
  return std::lerp(tAt(start), tAt(end), std::clamp(part, 0.0, 1.0));
}

// A boundary has its face on the left, as seen in (u, v).
krGeom::SheetPlace placeAt(const AutoStitchEdge& edge, double length) {
  double uv[3] = {}, ahead[3] = {}, point[3], alongU[3], alongV[3];
  nq_eval1_1(parameterAt(edge, length), edge.tedge->pcrv, uv, ahead);
  nq_eval2_1(uv[0], uv[1], edge.face->nqFace->srf, point, alongU, alongV);
  const krLinear::Vector u(alongU), v(alongV), along = u * ahead[0] + v * ahead[1];
  // The second vector is the direction of travel turned left in (u, v), so it points into the
  // face: an edge running along u yields v. It does not depend on `reversed`; only the direction
  // of travel does.
  return {krLinear::Point(point), edge.face->reversed ? -along : along,
          v * ahead[0] - u * ahead[1]};
}

krGeom::SheetFit fitFaces(const AutoStitchImpl& stitcher, const std::vector<int>& sheets) {
  std::vector<krGeom::SheetEdge> edges;
  for (const AutoStitchEdge& e : stitcher.edges)
    edges.push_back({sheets[e.face->index], e.index, 0, e.length});
  std::vector<krGeom::SheetContact> contacts;
  for (const AutoStitchProjection& match : stitcher.matches) {
    const AutoStitchEdge &first = *match.first, &second = *match.second;
    krGeom::SheetContact c{first.index,
                           second.index,
                           lengthUpTo(first, match.firstRange.min),
                           lengthUpTo(first, match.firstRange.max),
                           lengthUpTo(second, match.secondRange.min),
                           lengthUpTo(second, match.secondRange.max),
                           match.score,
                           isWoundAlike(match)};
    // Makes otherFrom the point opposite the start on the first edge, even when the edges run
    // against each other.
    if (match.reversed) std::swap(c.otherFrom, c.otherTo);
    contacts.push_back(c);
  }
  // One entry per face is enough, as there cannot be more sheets than faces.
  std::vector<double> sizes(sheets.size());  // in faces
  for (const int sheet : sheets) ++sizes[sheet];
  return krGeom::fitSheets(edges, contacts, sizes, stitcher.tolerance,
                           [&](int e, double at) { return placeAt(stitcher.edges[e], at); });
}

// The best come first.
void sortMatches(AutoStitchImpl& stitcher) {
  const std::vector<int> sheets = findTwinnedSets(stitcher);
  const krGeom::SheetFit fit = fitFaces(stitcher, sheets);
  // With preserved normals every isTurned stays false, so a match suits its faces just when they
  // are wound alike already.
  if (!stitcher.preserveSurfaceNormal)
    for (AutoStitchFace& face : stitcher.faces) face.isTurned = fit.isTurned[sheets[face.index]];
  for (std::size_t i = 0; i < stitcher.matches.size(); ++i) {
    AutoStitchProjection& match = stitcher.matches[i];
    const bool areBoth = match.first->face->isTurned == match.second->face->isTurned;
    // Turning one of the two faces reverses the verdict, turning both or neither keeps it.
    match.suitsFaces = isWoundAlike(match) == areBoth;
    // The gaps follow the order of the matches as they were passed in, so they have to be read
    // before the sort.
    match.rank = fit.gaps[i];
  }
  // All matches that suit their faces come before those that do not, and within each group the
  // smallest gap leads. Equal ones keep their order.
  std::ranges::stable_sort(stitcher.matches, {}, [](const AutoStitchProjection& match) {
    return std::pair(!match.suitsFaces, match.rank);
  });
}

}  // namespace

void matchEdges(AutoStitchImpl& stitcher) {
  sortMatches(stitcher);
  for (const AutoStitchProjection& match : stitcher.matches) {
    FreeStretches stretches(match);
    stretches.subtractClaims(0);
    stretches.subtractClaims(1);
    // A face is not turned for what others have left.
    if (match.suitsFaces || stretches.isWhole()) stretches.commit();
  }
  for (AutoStitchEdge& edge : stitcher.edges) closeGaps(edge);
}

}  // namespace krTess
