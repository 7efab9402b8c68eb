/*
 * Chains segments into polylines by looking up nearby endpoints in a tree. merge goes through the
 * segments in input order, lets Merger grow a chain from each one not yet used, and turns the
 * chain into a Polyline. Chains consist of endpoint numbers, from which points and ids are looked
 * up. The used bits, shared by all chains, keep a segment from being taken twice. The two public
 * operators differ in the veto and in whether ids are collected.
 */
#include "geometry/curves/MergeSegments.h"

#include <algorithm>
#include <memory>

#include "krGeom/BitVector.h"
#include "krGeom/KDTree.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::PointFlt;
using krLinear::Vector;

// End 0 or 1 of segment i is endpoint 2 i or 2 i + 1.
class Merger {
 public:
  using Veto = MergeSegments::VertexMergeVeTol;

  // Keeps a reference to the segments, which must outlive the object. m_points never changes after
  // the constructor, as the tree's searches are given its coordinates.
  Merger(const std::deque<Segment>& segments, float tol)
      : m_segments(segments),
        m_tol(tol),
        m_points(2 * int(segments.size())),
        m_tree(m_points.size()),
        m_used(int(segments.size())) {
    for (int e = 0; e < m_points.size(); ++e) {
      const Segment& segment = segments[e / 2];
      m_points[e] = PointFlt(e % 2 ? segment.end : segment.start);
    }
    for (int e = 0; e < m_points.size(); ++e) m_tree.insert(e, &m_points[0].x);
  }

  bool isUsed(int segment) const { return m_used.isBitSet(segment); }

  // The endpoints along the polyline that holds the segment.
  std::deque<int> grow(int segment, const Veto* veto) {
    // Marked before the search, so that the chain can't find its own first segment.
    m_used.setBit(segment);
    // Two endpoints for the first segment and one for each further one, so n segments make n + 1
    // vertices. The front is extended as far as possible before the back.
    std::deque<int> chain{2 * segment, 2 * segment + 1};
    int next;
    while ((next = findNext(chain[0], chain[1], veto)) >= 0) chain.push_front(next);
    while ((next = findNext(chain.back(), chain[chain.size() - 2], veto)) >= 0) {
      chain.push_back(next);
    }
    return chain;
  }

  // Chains that come back to their start do so by a rounding only.
  bool isRing(const std::deque<int>& chain, const Veto* veto) const {
    // Three segments, that is four endpoints, are the least that can form a ring. The veto has its
    // say on this joint as well.
    const int first = chain.front(), last = chain.back();
    return chain.size() > 3 && distance(m_points[first], m_points[last]) <= m_tol &&
           (!veto || veto->allowMerge(id(first), id(last)));
  }

  bool hasLength(const std::deque<int>& chain) const {
    return std::ranges::any_of(chain,
                               [&](int e) { return m_points[e] != m_points[chain.front()]; });
  }

  PointFlt point(int endpoint) const { return m_points[endpoint]; }
  int id(int endpoint) const {
    const Segment& segment = m_segments[endpoint / 2];
    return endpoint % 2 ? segment.endId : segment.startId;
  }

 private:
  // Flips the lowest bit, so 6 and 7 are each other's ends.
  static int otherEnd(int endpoint) { return endpoint ^ 1; }

  // The far end of the segment that goes on from `end`, whose neighbour in the chain is `inner`.
  int findNext(int end, int inner, const Veto* veto) {
    const PointFlt p = m_points[end], q = m_points[inner];
    m_hits.clear();
    m_tree.searchAll(BoundingBox(p, m_tol), &m_points[0].x, m_hits);
    int best = -1;
    // A squared distance. With a tolerance of 10 the limit is 100, so a gap of 8, squared 64, is
    // joined.
    float best2 = std::max(2 * m_tol, m_tol * m_tol);
    for (int e : m_hits) {
      if (isUsed(e / 2)) continue;
      // Both ends of a short segment may be hits; either way the one nearer to p is considered.
      if (distance2(p, m_points[e]) > distance2(p, m_points[otherEnd(e)])) e = otherEnd(e);
      // A repeated segment is marked without being joined, so it can't start a polyline of its own
      // later.
      if (repeats(p, q, m_points[e], m_points[otherEnd(e)])) {
        m_used.setBit(e / 2);
        continue;
      }
      // Take a chain that starts with the segment from (1.02, 0) to (1, 0), and another one ending
      // at (1, 0). Seen from 1.02, that end is nearer to the neighbour and is refused; it is
      // joined when the chain's other end is extended.
      const float d2 = distance2(p, m_points[e]);
      // What lies nearer to the neighbour goes on from there, if the last segment is a short one.
      if (!(d2 < best2) || d2 > distance2(q, m_points[e])) continue;
      // Asked before best2 shrinks, so a refused endpoint doesn't shut out an allowed one farther
      // away.
      if (veto && !veto->allowMerge(id(end), id(e))) continue;
      best2 = d2;
      best = e;
    }
    if (best < 0) return -1;
    // Only the chosen segment is marked; the other candidates remain for later chains.
    m_used.setBit(best / 2);
    // The near end is left out of the chain, so the joint keeps the position and id that the chain
    // already has there.
    return otherEnd(best);
  }

  // Whether the segment from `near` to `far` is the chain's last one, from p back to q.
  static bool repeats(const PointFlt& p, const PointFlt& q, const PointFlt& near,
                      const PointFlt& far) {
    // p - q points along the chain and far - near along the candidate, so only opposite directions
    // pass. Written as a negation, it also turns away a product that is zero or NaN.
    if (!(krLinear::Normal(Vector(p - q)) * krLinear::Normal(Vector(far - near)) < 0)) return false;
    // One hundredth of the shorter length: segments of lengths 1 and 2 must agree within 0.01,
    // whatever the merging tolerance.
    const float tol = 0.01f * std::min(distance(p, q), distance(far, near));
    return krLinear::equivalent(p, near, tol) && krLinear::equivalent(q, far, tol);
  }

  const std::deque<Segment>& m_segments;
  float m_tol;
  Array<PointFlt> m_points;
  KDTree m_tree;
  BitVector m_used;
  kr::vector<int> m_hits;
};

// Calls take(merger, chain) for every polyline.
template <class Take>
void merge(kr::vector<kr::Reference<Polyline>>& out, const std::deque<Segment>& segments, float tol,
           const MergeSegments::VertexMergeVeTol* veto, const Take& take) {
  out.clear();
  if (segments.empty()) return;
  Merger merger(segments, tol);
  for (int i = 0; i < int(segments.size()); ++i) {
    if (merger.isUsed(i)) continue;
    const std::deque<int> chain = merger.grow(i, veto);
    // The segments of a skipped chain stay marked as used, so they don't come up again.
    if (!merger.hasLength(chain)) continue;
    kr::vector<Polyline::vertex> vertices(int(chain.size()));
    for (int k = 0; k < vertices.size(); ++k) {
      vertices[k] = {krLinear::Point(merger.point(chain[k])), double(k)};
    }
    // The last vertex is moved onto the first, not added, so the number of vertices still matches
    // the chain.
    if (merger.isRing(chain, veto)) vertices.back().point = vertices[0].point;
    out.append(new Polyline(vertices.size(), vertices.data()));
    // Called only for chains that made a polyline, and in the same order.
    take(merger, chain);
  }
}

}  // namespace

void MergeSegments::operator()(kr::vector<kr::Reference<Polyline>>& out,
                               const std::deque<Segment>& segments, float tol) const {
  merge(out, segments, tol, nullptr, [](const Merger&, const std::deque<int>&) {});
}

// Unlike `out`, `runs` isn't cleared: new entries go behind those it holds.
void MergeSegments::operator()(kr::vector<kr::Reference<Polyline>>& out,
                               std::deque<std::deque<int>*>& runs, const VertexMergeVeTol* veto,
                               const std::deque<Segment>& segments, float tol) const {
  merge(out, segments, tol, veto, [&](const Merger& merger, const std::deque<int>& chain) {
    auto run = std::make_unique<std::deque<int>>();
    for (const int endpoint : chain) run->push_back(merger.id(endpoint));
    // The unique_ptr gives up the run only after the push, so an exception there doesn't leak it.
    runs.push_back(run.get());
    run.release();
  });
}

}  // namespace krGeom
