#include "nqInternal/faces/TrimGraph.h"

#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/splines/Bernstein.h"

// A planar arrangement: each cutting curve is intersected with the edges and with the other cutting
// curves, hits within the tolerance become one node, and the stretches between nodes are the arcs.
// It takes one curve intersection for each such pair.

namespace nqi {

TrimGraph::TrimGraph(const nq_face* face, const nq_curve* cutting, double tol)
    : m_face(face), m_tol(std::max(tol, 10 * NQ_tol_knot)), m_periods(face->srf) {
  measure();
  addEdges();
  m_cutting.reset(nq_bld_crv(2));
  for (const nq_spline* s : Ring(cutting->first)) addWithinSeams(s);
  for (const nq_spline* s : Ring(m_cutting->first)) addCutting(s);
  const int n = int(m_strands.size());
  for (int i = m_numEdges; i < n; ++i)
    for (int j = 0; j < i; ++j) meet(i, j);
  for (int i = m_numEdges; i < n; ++i)
    for (const double t : m_strands[i].d) mark(i, t, nodeAt(m_strands[i], t));
  for (Strand& s : m_strands) tidyMarks(s);
}

void TrimGraph::nodeUV(int node, double* uv) const {
  for (int c : {0, 1}) uv[c] = m_nodes[node].P[c] / m_scale[c];
}

std::vector<TrimGraph::Arc> TrimGraph::edgeArcs() const {
  std::vector<Arc> arcs;
  for (int i = 0; i < m_numEdges; ++i) addArcs(i, arcs);
  return arcs;
}

std::vector<TrimGraph::Arc> TrimGraph::innerArcs(bool alongEdges) const {
  std::vector<Arc> arcs, all;
  for (int i = m_numEdges; i < int(m_strands.size()); ++i) addArcs(i, all);
  for (const Arc& arc : all)
    if (liesInside(arc, alongEdges) && !repeats(arc, arcs)) arcs.push_back(arc);
  return arcs;
}

double TrimGraph::angle(const Arc& arc, int end, double reach) const {
  const Strand& s = m_strands[arc.strand];
  const double from = arc.t[end], to = arc.t[1 - end];
  double A[2], B[2], near = 0, far = 1;
  s.eval(from, A);
  for (double f = 1 / 64.0; f < 1; f *= 2) {
    s.eval(from + f * (to - from), B);
    if (nq_v_dist(A, B, 2) >= reach) {
      far = f;
      break;
    }
    near = f;
  }
  for (int i = 0; i < 30; ++i) {
    const double f = 0.5 * (near + far);
    s.eval(from + f * (to - from), B);
    (nq_v_dist(A, B, 2) >= reach ? far : near) = f;
  }
  s.eval(from + far * (to - from), B);
  return std::atan2(B[1] - A[1], B[0] - A[0]);
}

double TrimGraph::reach(const Arc& arc, int end) const {
  const Strand& s = m_strands[arc.strand];
  double A[2], B[2], farthest = 0;
  s.eval(arc.t[end], A);
  for (const double f : {0.25, 0.5, 0.75, 1.0}) {
    s.eval(arc.t[end] + f * (arc.t[1 - end] - arc.t[end]), B);
    farthest = std::max(farthest, nq_v_dist(A, B, 2));
  }
  return farthest;
}

void TrimGraph::measure() {
  double lo[2], hi[2], sum[2] = {};
  trimBox(m_face, lo, hi);
  for (int i = 0; i < 25; ++i) {  // the mean speeds over a grid of 5 x 5
    double uv[2] = {lo[0] + (i % 5 + 0.5) / 5 * (hi[0] - lo[0]),
                    lo[1] + (i / 5 + 0.5) / 5 * (hi[1] - lo[1])};
    double P[3], S[2][3];
    m_periods.bringInside(uv);
    nq_eval2_1(uv[0], uv[1], m_face->srf, P, S[0], S[1]);
    for (int c : {0, 1}) sum[c] += nq_v_len(S[c], 3) / 25;
  }
  for (int c : {0, 1}) m_scale[c] = sum[c] > 0 && std::isfinite(sum[c]) ? sum[c] : 1;
  for (const nq_boundary* bnd : Ring(m_face->bnd))
    if (const int wrap = wrapDirection(bnd, m_periods); wrap >= 0)
      m_around[wrap] = m_periods.of[wrap] * m_scale[wrap];
}

TrimGraph::Strand TrimGraph::strand(nq_tedge* edge, const nq_spline* spline, nq_curve* uv) const {
  const double m[3][4] = {{m_scale[0]}, {0, m_scale[1]}, {0, 0, 1}};
  nq_transform(uv, m);
  Strand s{edge, spline, Owned<nq_curve>(uv), {}, {}};
  nq_domain(uv, s.d);
  return s;
}

// Joints between edges are nodes whatever gap they leave.
void TrimGraph::addEdges() {
  for (const nq_boundary* bnd : Ring(m_face->bnd)) {
    const int first = int(m_strands.size()), firstNode = int(m_nodes.size());
    for (nq_tedge* edge : Ring(bnd->te))
      m_strands.push_back(strand(edge, nullptr, nq_copy(edge->pcrv)));
    const int n = int(m_strands.size()) - first;
    for (int i = 0; i < n; ++i) {
      Strand& s = m_strands[first + i];
      Node node;
      s.eval(s.d[0], node.P);
      m_nodes.push_back(node);
      s.marks = {{s.d[0], firstNode + i}, {s.d[1], firstNode + (i + 1) % n}};
    }
  }
  m_numEdges = int(m_strands.size());
}

// On a closed surface a curve may pass its seams and lie periods away: each part moves into the
// domain.
void TrimGraph::addWithinSeams(const nq_spline* s) {
  double d[2];
  const nq_mmbox* box = nq_box(s);
  if (s->dim != 2 || nq_domain(s, d) != 0 || !box) return;
  std::vector<double> cuts = {d[0], d[1]};
  const SplineArrays b = load(s);
  for (int c : {0, 1}) {
    const double period = m_periods.of[c], D[2] = {1.0 - c, double(c)};
    if (!(period > 0)) continue;
    const double first = std::ceil((box->min[c] - m_periods.low[c]) / period);
    for (int k = 0; k < 10;
         ++k) {  // turns about the surface; a bound for input that makes no sense
      const double value = m_periods.low[c] + (first + k) * period;
      if (!(value <= box->max[c])) break;
      for (const double t : crossings(b, D, value)) cuts.push_back(t);
    }
  }
  std::ranges::sort(cuts);
  for (size_t i = 0; i + 1 < cuts.size(); ++i) {
    nq_spline* part = nq_bs_trim(cuts[i], cuts[i + 1], s);
    if (!part) continue;
    double P[2], by[3] = {};
    nq_eval1_0(0.5 * (cuts[i] + cuts[i + 1]), part, P);
    for (int c : {0, 1}) by[c] = -P[c];
    m_periods.bringInside(P);
    for (int c : {0, 1}) by[c] += P[c];
    if (by[0] != 0 || by[1] != 0) nq_translate(part, by);
    append(m_cutting->first, part);
    ++m_cutting->n;
  }
}

// In pieces that rise or fall in u, which can't cross themselves. They do so by more than the
// tolerance: rounding turns a straight cut back and forth, and would break it into several edges.
void TrimGraph::addCutting(const nq_spline* s) {
  double d[2];
  if (s->dim != 2 || nq_domain(s, d) != 0) return;
  std::vector<double> cuts = {d[0]};
  const auto isPiece = [&](double from, double to) {
    double A[2], B[2];
    nq_eval1_0(from, s, A);
    nq_eval1_0(to, s, B);
    return to - from > 100 * NQ_tol_knot && std::abs(B[0] - A[0]) * m_scale[0] > m_tol;
  };
  if (s->deg > 1) {
    const double U[2] = {1, 0};
    nq_bs_pt* turns = nullptr;
    nq_ext_dir_bs(U, s, &turns, nullptr);
    for (const nq_bs_pt* turn : Ring(turns))
      if (isPiece(cuts.back(), turn->t)) cuts.push_back(turn->t);
    nq_db_bs_pt(turns);
  }
  if (cuts.size() > 1 && !isPiece(cuts.back(), d[1])) cuts.pop_back();
  cuts.push_back(d[1]);
  for (size_t i = 0; i + 1 < cuts.size(); ++i)
    if (nq_spline* part = nq_bs_trim(cuts[i], cuts[i + 1], s))
      m_strands.push_back(strand(nullptr, s, nq_crv_bs(part)));
}

void TrimGraph::meet(int i, int j) {
  // Where loops run around the surface, a curve may meet them a period away.
  for (int k : {0, -1, 1})
    for (int l : {0, -1, 1}) {
      if ((k && !(m_around[0] > 0)) || (l && !(m_around[1] > 0))) continue;
      const double by[3] = {k * m_around[0], l * m_around[1], 0};
      Owned<nq_curve> moved;
      nq_curve* c = m_strands[i].flat.get();
      if (k || l) {
        moved.reset(c = nq_copy(c));
        nq_translate(c, by);
      }
      nq_curve* other = m_strands[j].flat.get();
      if (!nq_box_Xover(nq_box(c), nq_box(other), m_tol, 2)) continue;
      Owned<nq_ccxh> hits(nq_bld_ccxh_eps(c, other, m_tol, 0));
      nq_x_crv_crv_eps(hits.get());
      for (const nq_ccx* hit : Ring(hits->first)) {
        const int node = nodeAt(m_strands[j], hit->t2);
        mark(i, hit->t1, node);
        mark(j, hit->t2, node);
      }
    }
}

int TrimGraph::nodeAt(const Strand& s, double t) {
  Node node;
  s.eval(t, node.P);
  for (const Strand::Mark& mark : s.marks)  // an end of an edge, whatever lies near it
    if (distance(m_nodes[mark.node].P, node.P) <= m_tol) return mark.node;
  for (size_t i = 0; i < m_nodes.size(); ++i)
    if (distance(m_nodes[i].P, node.P) <= m_tol) return int(i);
  m_nodes.push_back(node);
  return int(m_nodes.size()) - 1;
}

double TrimGraph::distance(const double* A, const double* B) const {
  double d[2];
  for (int c : {0, 1}) {
    d[c] = std::abs(A[c] - B[c]);
    if (m_around[c] > 0) d[c] = std::abs(std::remainder(d[c], m_around[c]));
  }
  return std::hypot(d[0], d[1]);
}

// Rising, and one mark where a strand stays near its node.
void TrimGraph::tidyMarks(Strand& s) const {
  std::ranges::stable_sort(s.marks, {}, &Strand::Mark::t);
  std::vector<Strand::Mark> kept;
  for (const Strand::Mark& mark : s.marks) {
    if (!kept.empty() && kept.back().node == mark.node && staysNear(s, kept.back(), mark)) {
      if (mark.t == s.d[1] && kept.size() > 1) kept.back() = mark;
      continue;
    }
    if (!kept.empty() && mark.t - kept.back().t <= 10 * NQ_tol_knot) continue;
    kept.push_back(mark);
  }
  s.marks = std::move(kept);
}

bool TrimGraph::staysNear(const Strand& s, const Strand::Mark& a, const Strand::Mark& b) const {
  for (const double f : {0.25, 0.5, 0.75}) {
    double P[2];
    s.eval(a.t + f * (b.t - a.t), P);
    if (distance(P, m_nodes[a.node].P) > 2 * m_tol) return false;
  }
  return true;
}

void TrimGraph::addArcs(int strand, std::vector<Arc>& arcs) const {
  const std::vector<Strand::Mark>& marks = m_strands[strand].marks;
  for (size_t i = 0; i + 1 < marks.size(); ++i)
    arcs.push_back({strand, {marks[i].t, marks[i + 1].t}, {marks[i].node, marks[i + 1].node}});
}

bool TrimGraph::near(int strand, const double* P) const {
  const Strand& s = m_strands[strand];
  double t, Q[2];
  const double P3[3] = {P[0], P[1], 0};
  if (!nq_box_pt_eps2(nq_box(s.flat.get()), P3, m_tol * m_tol) ||
      rma_clspt_crv(s.flat.get(), P, 0, &t) != 0)
    return false;
  s.eval(t, Q);
  return nq_v_dist(P, Q, 2) <= m_tol;
}

bool TrimGraph::isOnEdge(int node) const {
  return std::any_of(m_strands.begin(), m_strands.begin() + m_numEdges, [&](const Strand& edge) {
    return std::ranges::find(edge.marks, node, &Strand::Mark::node) != edge.marks.end();
  });
}

// What lies near edges runs along them if it ends on them, too. Else it is a short way off an edge,
// without which the cut would have a gap.
bool TrimGraph::liesInside(const Arc& arc, bool alongEdges) const {
  for (const double f : {0.5, 0.27, 0.71}) {  // uneven, so that not all fall on touching points
    double P[2];
    m_strands[arc.strand].eval(arc.t[0] + f * (arc.t[1] - arc.t[0]), P);
    bool nearEdge = false;
    for (int i = 0; i < m_numEdges && !nearEdge; ++i) nearEdge = near(i, P);
    const double uv[2] = {P[0] / m_scale[0], P[1] / m_scale[1]};
    if (!nearEdge) return locate(m_face, uv) != Side::kOutside;
  }
  return alongEdges || !isOnEdge(arc.node[0]) || !isOnEdge(arc.node[1]);
}

// True when an arc between the same nodes runs the same way.
bool TrimGraph::repeats(const Arc& arc, const std::vector<Arc>& arcs) const {
  double P[2];
  m_strands[arc.strand].eval(0.5 * (arc.t[0] + arc.t[1]), P);
  return std::ranges::any_of(arcs, [&](const Arc& other) {
    return other.strand != arc.strand &&
           std::minmax(arc.node[0], arc.node[1]) == std::minmax(other.node[0], other.node[1]) &&
           near(other.strand, P);
  });
}

}  // namespace nqi
