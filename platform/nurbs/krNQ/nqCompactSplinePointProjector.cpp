#include "krNQ/nqCompactSplinePointProjector.h"

#include <vector>

#include "krLinear/operations.h"
#include "krNQ/NQShared.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/search/SpanSearch.h"
#include "nqInternal/splines/Bernstein.h"

// Branch and bound over a binary tree of boxes around the spans' Bezier points. Building is linear
// in the spans; a search is logarithmic unless many spans are about equally near.

namespace krNQ {

using krLinear::Point;
using krLinear::Range3d;

class nqCompactSplinePointProjector::Tree {
 public:
  explicit Tree(const nq_spline* s) : m_spline(nqi::load(s)) {
    for (int k = 0; k < m_spline.n; ++k)
      if (m_spline.knot(k) < m_spline.knot(k + 1)) m_spans.push_back(k);
    if (m_spans.empty()) return;
    m_boxes.resize(2 * m_spans.size() - 1);
    build(root());
  }

  nqi::NearestOnCurve nearest(Point P) const {
    nqi::NearestOnCurve best;
    if (m_spline.dim < 3) P.z = 0;
    if (!m_spans.empty()) search(root(), P, best);
    return best;
  }

 private:
  // A box and the spans in it. The boxes lie in preorder.
  struct Node {
    int box, first, count;
    Node lower() const { return {box + 1, first, count / 2}; }
    Node upper() const { return {box + 2 * (count / 2), first + count / 2, count - count / 2}; }
  };

  Node root() const { return {0, 0, int(m_spans.size())}; }

  Range3d spanBox(int k) const {
    const int dim = m_spline.dim, width = m_spline.stride();
    nqi::Scratch<64> points((m_spline.deg + 1) * width);
    nqi::bezierSpan(m_spline, k, points);
    Range3d box;
    for (int i = 0; i <= m_spline.deg; ++i) {
      const double* Q = points + i * width;
      Point p;
      for (int c = 0; c < dim; ++c) p[c] = m_spline.rat ? Q[c] / Q[dim] : Q[c];
      box.unite(Range3d(p));
    }
    return box;
  }

  const Range3d& build(const Node& node) {
    Range3d& box = m_boxes[node.box];
    if (node.count == 1) return box = spanBox(m_spans[node.first]);
    box = build(node.lower());
    box.unite(build(node.upper()));
    return box;
  }

  void search(const Node& node, const Point& P, nqi::NearestOnCurve& best) const {
    if (node.count == 1) return nqi::searchSpan(m_spline, m_spans[node.first], &P.x, best);
    Node near = node.lower(), far = node.upper();
    double toNear = distance2(P, m_boxes[near.box]), toFar = distance2(P, m_boxes[far.box]);
    if (toFar < toNear) std::swap(near, far), std::swap(toNear, toFar);
    if (toNear < best.d2) search(near, P, best);
    if (toFar < best.d2) search(far, P, best);
  }

  const nqi::SplineArrays m_spline;
  std::vector<int> m_spans;  // those that are not empty
  std::vector<Range3d> m_boxes;
};

nqCompactSplinePointProjector::nqCompactSplinePointProjector(const nqCompactSpline& s) {
  const NQSharedHandle<nq_spline> spline(s.toNQ());
  if (spline && s.dim <= 3) m_tree = std::make_unique<Tree>(spline.get());
}
nqCompactSplinePointProjector::~nqCompactSplinePointProjector() = default;

bool nqCompactSplinePointProjector::project(const Point& P, double& t) const {
  if (!m_tree || !std::isfinite(P.x + P.y + P.z)) return false;
  const nqi::NearestOnCurve best = m_tree->nearest(P);
  t = best.t;
  return best.d2 < HUGE_VAL;
}

}  // namespace krNQ
