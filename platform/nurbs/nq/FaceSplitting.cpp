#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/TrimGraph.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/splines/SplineArrays.h"

// Cutting a face along curves in its parameter plane.
//
// The boundary's edges and the cutting curves, divided where they meet, are the arcs of a graph.
// The loops of the new faces follow from it by turning left as sharply as possible at every node.
// Nothing is changed before all loops are known.

namespace {

using nqi::Owned;
using nqi::Periods;
using nqi::Ring;
using nqi::Side;
using Graph = nqi::TrimGraph;
using Arc = Graph::Arc;
using Strand = Graph::Strand;

// ---- Edges along cutting curves

// Arcs of one cutting curve that follow each other without a branch: one edge.
struct Run {
  const nq_spline* spline;
  double t[2];
  int node[2];
};

// `runOf` receives the run of each arc. A node for which `branches` is true ends runs.
template <class F>
std::vector<Run> runsOf(const Graph& graph, const std::vector<Arc>& arcs, F branches,
                        std::vector<int>* runOf = nullptr) {
  std::vector<Run> runs;
  for (const Arc& arc : arcs) {
    const nq_spline* spline = graph.strands()[arc.strand].spline;
    if (!runs.empty() && runs.back().spline == spline && runs.back().node[1] == arc.node[0] &&
        std::abs(runs.back().t[1] - arc.t[0]) <= 10 * NQ_tol_knot && !branches(arc.node[0])) {
      runs.back().t[1] = arc.t[1];
      runs.back().node[1] = arc.node[1];
    } else {
      runs.push_back({spline, {arc.t[0], arc.t[1]}, {arc.node[0], arc.node[1]}});
    }
    if (runOf) runOf->push_back(int(runs.size()) - 1);
  }
  return runs;
}

// An edge with both curves; null when the run has no length.
nq_tedge* edgeOf(const Graph& graph, const Run& run, const nq_surface* s, double tol) {
  nq_spline* uv = nq_bs_trim(run.t[0], run.t[1], run.spline);
  if (!uv) return nullptr;
  nq_bs_mek(uv, 0);  // a whole ring may be periodic
  // The new edge ends exactly where the edges do that it meets.
  const Periods periods(s);
  for (const int end : {0, 1}) {
    double* P = end ? nq_cnd_bs_right(uv)->crd : uv->first->crd;
    double at[2];
    graph.nodeUV(run.node[end], at);
    for (int c : {0, 1})
      P[c] = periods.of[c] > 0 ? P[c] + std::remainder(at[c] - P[c], periods.of[c]) : at[c];
  }
  nq_boxdel(uv);
  int err = 0;
  nq_curve* crv = nq_crv_fit_bs_uv(uv, s, 0.5 * tol, 0, &err);
  return nq_bld_te(nullptr, nullptr, nullptr, crv, tol, 0, -1, crv == nullptr, nq_crv_bs(uv), tol,
                   nullptr);
}

// ---- Loops

// Half an arc: 2 i runs along arc i, 2 i + 1 against it. The face lies to its left.
using Loop = std::vector<int>;

class Loops {
 public:
  explicit Loops(const Graph& graph)
      : m_graph(graph), m_edges(graph.edgeArcs()), m_inner(graph.innerArcs(false)) {}

  // False when the arcs make no sense together. Leaves no inner arcs when nothing is divided.
  bool find() {
    for (;;) {
      prune();
      if (!trace()) return false;
      // An arc with the same loop on both sides divides nothing.
      const auto isBridge = [&](size_t i) {
        const int half = 2 * int(m_edges.size() + i);
        return m_loopOf[half] == m_loopOf[half + 1];
      };
      std::vector<Arc> kept;
      for (size_t i = 0; i < m_inner.size(); ++i)
        if (!isBridge(i)) kept.push_back(m_inner[i]);
      if (kept.size() == m_inner.size()) return true;
      m_inner = std::move(kept);
    }
  }

  const std::vector<Loop>& loops() const { return m_loops; }
  const std::vector<Arc>& inner() const { return m_inner; }
  int numEdgeArcs() const { return int(m_edges.size()); }
  const Arc& arc(int half) const {
    const size_t i = half / 2;
    return i < m_edges.size() ? m_edges[i] : m_inner[i - m_edges.size()];
  }
  bool isInner(int half) const { return half / 2 >= int(m_edges.size()); }
  // More or less than two inner arcs meet there, or an edge.
  bool branches(int node) const { return m_onEdge[node] || m_degree[node] != 2; }
  bool meetsInner(int node) const { return m_degree[node] > 0; }

 private:
  // Drops arcs with an open end.
  void prune() {
    m_onEdge.assign(m_graph.numNodes(), false);
    for (const Arc& arc : m_edges) m_onEdge[arc.node[0]] = m_onEdge[arc.node[1]] = true;
    for (size_t before = m_inner.size() + 1; before != m_inner.size();) {
      before = m_inner.size();
      m_degree.assign(m_graph.numNodes(), 0);
      for (const Arc& arc : m_inner) ++m_degree[arc.node[0]], ++m_degree[arc.node[1]];
      std::erase_if(m_inner, [&](const Arc& arc) {
        return std::ranges::any_of(arc.node,
                                   [&](int n) { return m_degree[n] == 1 && !m_onEdge[n]; });
      });
    }
  }

  int startOf(int half) const { return arc(half).node[half % 2]; }
  int endOf(int half) const { return arc(half).node[1 - half % 2]; }

  bool trace() {
    const int numHalves = 2 * int(m_edges.size() + m_inner.size());
    const auto exists = [&](int half) { return isInner(half) || half % 2 == 0; };
    std::vector<std::vector<int>> leaving(m_graph.numNodes());
    for (int half = 0; half < numHalves; ++half)
      if (exists(half)) leaving[startOf(half)].push_back(half);

    m_loops.clear();
    m_loopOf.assign(numHalves, -1);
    for (int first = 0; first < numHalves; ++first) {
      if (!exists(first) || m_loopOf[first] >= 0) continue;
      Loop loop;
      for (int half = first;;) {
        if (m_loopOf[half] >= 0) return false;  // a loop must come back to where it began
        m_loopOf[half] = int(m_loops.size());
        loop.push_back(half);
        half = next(half, leaving[endOf(half)]);
        if (half < 0) return false;
        if (half == first) break;
      }
      m_loops.push_back(std::move(loop));
    }
    return true;
  }

  // The sharpest turn to the left.
  int next(int half, const std::vector<int>& leaving) const {
    if (leaving.size() == 1) return leaving[0];
    double reach = m_graph.reach(arc(half), 1 - half % 2);
    for (const int other : leaving) reach = std::min(reach, m_graph.reach(arc(other), other % 2));
    reach *= 0.2;
    const double back = m_graph.angle(arc(half), 1 - half % 2, reach);
    int best = -1;
    double least = HUGE_VAL;
    for (const int other : leaving) {
      double turn = back - m_graph.angle(arc(other), other % 2, reach);
      turn -= std::floor(turn / (2 * M_PI)) * 2 * M_PI;
      if (other == (half ^ 1)) turn = 2 * M_PI;
      if (turn < least) least = turn, best = other;
    }
    return best;
  }

  const Graph& m_graph;
  std::vector<Arc> m_edges, m_inner;
  std::vector<bool> m_onEdge;
  std::vector<int> m_degree, m_loopOf;
  std::vector<Loop> m_loops;
};

// Moves a curve by whole periods to where the one before ended.
void follow(nq_curve* uv, const double* last, const Periods& periods) {
  double start[2], by[3] = {};
  nq_set_pt_soe_crv(uv, 0, start);
  for (int c : {0, 1})
    if (periods.of[c] > 0 && std::abs(last[c] - start[c]) > 0.75 * periods.of[c])
      by[c] = std::round((last[c] - start[c]) / periods.of[c]) * periods.of[c];
  if (by[0] != 0 || by[1] != 0) nq_translate(uv, by);
}

// ---- Which loops belong to one face

class Grouping {
 public:
  Grouping(const Graph& graph, const Loops& loops, nq_face* face) : m_face(face) {
    for (const Loop& loop : loops.loops()) {
      m_bounds.emplace_back(boundary(graph, loops, loop));
      m_loops.push_back(&loop);
    }
  }

  // False when a hole has no face around it.
  bool run(std::vector<std::vector<int>>& groups) {
    const int n = int(m_bounds.size());
    const Periods periods(m_face->srf);
    std::vector<int> holes, around;
    int wrap = -1;
    for (int i = 0; i < n; ++i) {
      if (const int dir = nqi::wrapDirection(m_bounds[i].get(), periods); dir >= 0)
        around.push_back(i), wrap = dir;
      else if (nq_get_bnd_dir(m_bounds[i].get()) > 0)
        groups.push_back({i});
      else
        holes.push_back(i);
    }
    const size_t outers = groups.size();
    if (!around.empty()) pairUp(around, wrap, periods, groups);
    for (const int hole : holes) {
      int best = -1;
      double least = HUGE_VAL;
      for (size_t g = 0; g < groups.size(); ++g) {
        const int outer = groups[g][0];
        if (g >= outers) {
          if (best < 0 && holds(groups[g], hole)) best = int(g);
        } else if (const double area = areaOf(outer);
                   area < least && !touches(hole, outer) &&
                   nq_q_bnd_ins_bnd(m_bounds[hole].get(), m_bounds[outer].get())) {
          least = area, best = int(g);
        }
      }
      if (best < 0) return false;
      groups[best].push_back(hole);
    }
    return true;
  }

 private:
  nq_boundary* boundary(const Graph& graph, const Loops& loops, const Loop& loop) const {
    nq_boundary* bnd = nq_bld_bnd(nullptr, nullptr, m_face, 0, nullptr);
    nq_tedge* edge = nullptr;
    double last[2];
    const Periods periods(m_face->srf);
    for (const int half : loop) {
      const Arc& arc = loops.arc(half);
      const Strand& s = graph.strands()[arc.strand];
      nq_curve* uv = s.edge ? nq_crv_trim(arc.t[0], arc.t[1], s.edge->pcrv)
                            : nq_crv_bs(nq_bs_trim(arc.t[0], arc.t[1], s.spline));
      if (!uv) continue;
      if (half % 2) nq_crv_rev_dir(uv);
      if (edge) follow(uv, last, periods);
      nq_set_pt_soe_crv(uv, 1, last);
      edge = nq_bld_te(nullptr, edge, bnd, nullptr, 0, 0, -1, 0, uv, 0, nullptr);
      if (!bnd->te) bnd->te = edge;
    }
    return bnd;
  }

  // Loops around the surface: what lies between two neighbours is a face.
  void pairUp(const std::vector<int>& around, int dir, const Periods& periods,
              std::vector<std::vector<int>>& groups) const {
    struct Place {
      double at;
      bool opens;  // the face lies at greater values
      int loop;
    };
    std::vector<Place> places;
    const double period = periods.of[dir],
                 value = nq_box(m_bounds[around[0]].get())->min[dir] + 0.3819 * period;
    for (const int i : around) {
      std::vector<nqi::LineHit> hits;
      const nq_mmbox* box = nq_box(m_bounds[i].get());
      const double x = value + std::ceil((box->min[dir] - value) / period) * period;
      nqi::crossLine(m_bounds[i].get(), dir, x, hits);
      if (hits.empty()) continue;
      places.push_back({hits[0].at, (hits[0].way > 0) == (dir == 0), i});
    }
    std::ranges::sort(places, {}, &Place::at);
    // Both sides of a cut lie at one place: the face before it ends there, then the next one
    // begins.
    for (size_t i = 0; i + 1 < places.size(); ++i)
      if (places[i].opens && !places[i + 1].opens && places[i + 1].at - places[i].at <= 1e-9)
        std::swap(places[i], places[i + 1]);
    if (periods.of[1 - dir] > 0 && !places.empty() && !places[0].opens)
      std::ranges::rotate(places, places.begin() + 1);
    for (size_t i = 0; i < places.size(); ++i) {
      groups.push_back({places[i].loop});
      if (places[i].opens && i + 1 < places.size() && !places[i + 1].opens)
        groups.back().push_back(places[++i].loop);
    }
  }

  bool holds(const std::vector<int>& group, int hole) {
    nq_face face = *m_face;
    face.bnd = nullptr;
    for (const int i : group) {
      nqi::unlink(m_bounds[i].get());
      nqi::append(face.bnd, m_bounds[i].get());
    }
    double d[2], uv[2];
    const nq_curve* c = m_bounds[hole]->te->pcrv;
    nq_domain(c, d);
    nq_eval1_0(0.5 * (d[0] + d[1]), c, uv);
    return nqi::locate(&face, uv) == Side::kInside;
  }

  // A face that has the other side of one of the hole's arcs lies inside the hole.
  bool touches(int hole, int outer) const {
    return std::ranges::any_of(*m_loops[hole], [&](int half) {
      return std::ranges::find(*m_loops[outer], half ^ 1) != m_loops[outer]->end();
    });
  }
  double areaOf(int i) const {
    double area = 0;
    for (const nq_tedge* edge : Ring(m_bounds[i]->te)) area += nq_get_te_delta_area(edge->pcrv, 5);
    return std::abs(area);
  }

  nq_face* m_face;
  std::vector<Owned<nq_boundary>> m_bounds;
  std::vector<const Loop*> m_loops;
};

// ---- Making the faces

class Splitter {
 public:
  Splitter(nq_face* face, const Graph& graph, const Loops& loops, double tol)
      : m_face(face), m_graph(graph), m_loops(loops), m_tol(tol) {}

  // Edges get vertices where the new ones meet them. That changes no shape, so it may fail.
  bool divideEdges() {
    bool good = true;
    for (int i = 0; i < m_graph.numEdges(); ++i)
      for (const Strand::Mark& mark : m_graph.strands()[i].marks)
        if (m_loops.meetsInner(mark.node))
          forParts(i, [&](nq_tedge* edge) {
            double d[2];
            nq_domain(edge->pcrv, d);
            if (mark.t <= d[0] + NQ_tol_knot || mark.t >= d[1] - NQ_tol_knot) return false;
            good &= divide(edge, (mark.t - d[0]) / (d[1] - d[0]));
            return true;
          });
    return good;
  }

  // The first group stays with the face, the others become faces behind it.
  void run(const std::vector<std::vector<int>>& groups) {
    buildInnerEdges();
    std::vector<std::vector<nq_tedge*>> rings;
    for (const Loop& loop : m_loops.loops()) rings.push_back(edgesOf(loop));
    while (nq_boundary* old = m_face->bnd) {
      m_face->bnd = old->next == old ? nullptr : old->next;
      old->te = nullptr;
      nq_delete(&old);
    }
    nq_face* face = m_face;
    for (const std::vector<int>& group : groups) {
      if (&group != &groups[0])
        face = nq_bld_face(nullptr, face, m_face->sh, nq_copy(m_face->srf), m_face->rev,
                           m_face->act, nullptr);
      for (const int i : group) {
        nq_boundary* bnd = nq_bld_bnd(nullptr, nullptr, face, i != group[0], nullptr);
        link(rings[i], bnd);
        nqi::append(face->bnd, bnd);
      }
      nq_boxdel(face);
    }
  }

 private:
  // The parts of what was one edge, in order; a twin in this face may have divided it further.
  // Stops when f returns true.
  template <class F>
  void forParts(int strand, F f) const {
    nq_tedge* const first = m_graph.strands()[strand].edge;
    nq_tedge* behind = first->bnd->te;  // the edge that followed
    if (strand + 1 < m_graph.numEdges() && m_graph.strands()[strand + 1].edge->bnd == first->bnd)
      behind = m_graph.strands()[strand + 1].edge;
    nq_tedge* edge = first;
    do {
      nq_tedge* next = edge->next;
      if (f(edge)) return;
      edge = next;
    } while (edge != behind && edge != first);
  }

  // Divides the edge at a fraction of its (u, v) curve.
  static bool divide(nq_tedge* edge, double f) {
    const nq_curve* c = nq_edge_of_te(edge);
    double d[2], P[3] = {};
    if (!c) {  // a pole counts by its (u, v) curve
      nq_domain(edge->pcrv, d);
      const double t = d[0] + f * (d[1] - d[0]);
      return nq_te_div_at_pt(edge->rev ? -t : t, edge, P) == 0;
    }
    nq_domain(c, d);
    const double t = d[0] + (edge->rev ? 1 - f : f) * (d[1] - d[0]);
    nq_eval1_0(t, c, P);
    return nq_te_div_at_pt(t, edge, P) == 0;
  }

  void buildInnerEdges() {
    std::vector<int> runOf;
    const auto branches = [&](int node) { return m_loops.branches(node); };
    std::vector<nq_tedge*> made;
    for (const Run& run : runsOf(m_graph, m_loops.inner(), branches, &runOf)) {
      nq_tedge* edge = edgeOf(m_graph, run, m_face->srf, m_tol);
      made.push_back(edge);
      made.push_back(edge ? reversed(edge) : nullptr);
    }
    for (const int run : runOf)
      for (int dir : {0, 1}) m_inner.push_back(made[2 * run + dir]);
  }
  static nq_tedge* reversed(nq_tedge* edge) {
    nq_curve* uv = nq_copy(edge->pcrv);
    nq_crv_rev_dir(uv);
    return nq_bld_te(nullptr, nullptr, nullptr, nullptr, edge->tol, 1, -1, edge->sing, uv,
                     edge->ptol, edge);
  }

  std::vector<nq_tedge*> edgesOf(const Loop& loop) const {
    std::vector<nq_tedge*> edges;
    const auto add = [&](nq_tedge* edge) {
      if (edge && std::ranges::find(edges, edge) == edges.end()) edges.push_back(edge);
    };
    for (const int half : loop) {
      if (m_loops.isInner(half)) {
        add(m_inner[half - 2 * m_loops.numEdgeArcs()]);
        continue;
      }
      const Arc& arc = m_loops.arc(half);
      forParts(arc.strand, [&](nq_tedge* edge) {
        double d[2];
        nq_domain(edge->pcrv, d);
        const double middle = 0.5 * (d[0] + d[1]);
        if (middle >= arc.t[0] && middle <= arc.t[1]) add(edge);
        return false;
      });
    }
    return edges;
  }

  void link(const std::vector<nq_tedge*>& edges, nq_boundary* bnd) const {
    const Periods periods(m_face->srf);
    const size_t n = edges.size();
    double last[2];
    for (size_t i = 0; i < n; ++i) {
      edges[i]->next = edges[(i + 1) % n];
      edges[i]->prev = edges[(i + n - 1) % n];
      edges[i]->bnd = bnd;
      if (i) follow(edges[i]->pcrv, last, periods);
      nq_set_pt_soe_crv(edges[i]->pcrv, 1, last);
    }
    bnd->te = n ? edges[0] : nullptr;
  }

  nq_face* m_face;
  const Graph& m_graph;
  const Loops& m_loops;
  const double m_tol;
  std::vector<nq_tedge*> m_inner;  // by half arc
};

// ---- Curves in space

struct Stretch {
  double from, to;
};

// Where a curve lies on the surface, given its feet there at the same parameters. Points that it
// merely touches or passes don't count, so a stretch takes two neighbouring samples, and no
// polynomial of a usual degree leaves and comes back between these.
std::vector<Stretch> stretchesOn(const nq_surface* s, const nq_spline* c, const nq_spline* feet,
                                 double tol) {
  constexpr int kSteps = 8;  // for each span
  const Periods periods(s);
  const auto liesOn = [&](double t) {
    double P[3], foot[2], d2 = HUGE_VAL;
    nq_eval1_0(t, c, P);
    nq_eval1_0(t, feet, foot);
    periods.bringInside(foot);
    nqi::searchNear(s, P, 20, foot, &d2);
    return d2 <= tol * tol;
  };
  const auto lastOn = [&](double on, double off) {
    for (int halving = 0; halving < 30; ++halving) {
      const double middle = std::midpoint(on, off);
      (liesOn(middle) ? on : off) = middle;
    }
    return on;
  };

  double d[2];
  nq_domain(c, d);
  std::vector<double> knots{d[0], d[1]}, samples{d[0]};
  for (const nq_spline* spline : {c, feet})
    for (const nqi::KnotRun& run : nqi::knotRuns(nqi::load(spline)))
      if (run.t > d[0] && run.t < d[1]) knots.push_back(run.t);
  std::ranges::sort(knots);
  for (size_t i = 1; i < knots.size(); ++i)
    if (knots[i] - knots[i - 1] > NQ_tol_knot)
      for (int step = 1; step <= kSteps; ++step)
        samples.push_back(std::lerp(knots[i - 1], knots[i], double(step) / kSteps));

  std::vector<Stretch> stretches;
  const size_t n = samples.size();
  for (size_t i = 0, end; i < n; i = end + 1) {
    for (end = i; end < n && liesOn(samples[end]);) ++end;
    if (end < i + 2) continue;
    stretches.push_back({i > 0 ? lastOn(samples[i], samples[i - 1]) : d[0],
                         end < n ? lastOn(samples[end - 1], samples[end]) : d[1]});
  }
  return stretches;
}

// What of a curve in space lies on the surface, as curves in its parameter plane; null when one
// can't be found.
Owned<nq_curve> imageOn(const nq_surface* s, const nq_curve* c, double tol) {
  Owned<nq_curve> image(nq_bld_crv(2));
  for (const nq_spline* piece : Ring(c->first)) {
    const auto pulledBack = [&](double from, double to) {
      nq_spline* uv = nullptr;
      rma_pullback(s, piece, from, nullptr, nullptr, to, nullptr, nullptr, tol, 10, &uv);
      return Owned<nq_spline>(uv);
    };
    double d[2];
    if (nq_domain(piece, d) != 0) return {};
    Owned<nq_spline> feet = pulledBack(d[0], d[1]);
    if (!feet) return {};
    for (const auto& [from, to] : stretchesOn(s, piece, feet.get(), tol)) {
      // Where the curve is off the surface its feet have kinks, which are not met exactly.
      Owned<nq_spline> part = from > d[0] || to < d[1] ? pulledBack(from, to) : std::move(feet);
      if (!part) return {};
      nqi::append(image->first, part.release());
      ++image->n;
    }
  }
  return image;
}

bool canBeCut(const nq_face* face, const nq_curve* uv) {
  if (!face || !face->srf || !face->srf->first || face->srf->dim != 3 || !face->bnd || !uv ||
      !uv->first || uv->dim != 2)
    return false;
  for (const nq_boundary* bnd : Ring(face->bnd)) {
    if (!bnd->te) return false;
    double d[2];
    for (const nq_tedge* edge : Ring(bnd->te))
      if (!edge->pcrv || edge->pcrv->dim != 2 || nq_domain(edge->pcrv, d) != 0) return false;
  }
  return true;
}

}  // namespace

int nq_f_split_t(nq_face* face, nq_ob*, const nq_curve* uv, int, double tol, int, int* added,
                 int* e1, int* e2) {
  for (int* out : {added, e1, e2})
    if (out) *out = 0;
  const auto fail = [](int* e) {
    if (e) *e = 1;
    return -1;
  };
  if (!canBeCut(face, uv)) return fail(e1);
  const Graph graph(face, uv, tol);
  Loops loops(graph);
  if (!loops.find()) return fail(e1);
  if (loops.inner().empty()) return 0;
  std::vector<std::vector<int>> groups;
  if (!Grouping(graph, loops, face).run(groups)) return fail(e2);
  if (groups.size() < 2) return 0;
  // The face goes on with the loop that its first edge is in.
  for (std::vector<int>& group : groups)
    if (std::ranges::find(group, 0) != group.end()) std::swap(group, groups[0]);
  Splitter splitter(face, graph, loops, tol);
  if (!splitter.divideEdges()) return fail(e2);
  splitter.run(groups);
  if (added) *added = int(groups.size()) - 1;
  return 0;
}

nq_tedge* nq_pcrv_or_crv_to_tedls(const nq_face* face, const nq_curve* c, int is3d, double tol,
                                  int* status) {
  if (status && *status > 0) return nullptr;
  Owned<nq_curve> image;
  if (is3d && face && face->srf && c && c->first && c->dim == 3) {
    image = imageOn(face->srf, c, tol);
    if (image && !image->first) return nullptr;  // nowhere on it
    c = image.get();
  }
  if (!canBeCut(face, c)) {
    if (status) *status = 1;
    return nullptr;
  }
  const Graph graph(face, c, tol);
  nq_tedge* edges = nullptr;
  for (const Run& run : runsOf(graph, graph.innerArcs(true), [](int) { return false; }))
    if (nq_tedge* edge = edgeOf(graph, run, face->srf, tol)) nqi::append(edges, edge);
  return edges;
}
