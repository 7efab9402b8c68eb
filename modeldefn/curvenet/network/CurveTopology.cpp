/*
 * Keeps the network of curves and vertices, and derives new networks from it. Each reference
 * stands in two lists, its curve's and its vertex's, and both must change together, so references
 * are made and deleted only through the topology. Curves keep theirs sorted by parameter, which
 * lets partitionCurvesIntoSegments take neighbours in the list as the ends of a stretch. It and
 * extrude build a separate topology, map the old vertices to new ones and hand the result to the
 * caller.
 */
#include "modeldefn/curvenet/network/CurveTopology.h"

#include <memory>
#include <vector>

#include "krNQ/functions.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling::CNetCrvTopo {
namespace {

using namespace nqv;
using SplineHandle = krNQ::NQSharedHandle<nq_spline>;

// The reference must be in the list, as the result of the search is erased unchecked.
void remove(kr::vector<VertexRef*>& refs, VertexRef* ref) {
  refs.erase(std::ranges::find(refs, ref));
}

// Gathered before anything is deleted, because deleting changes the set that is walked here.
template <class T>
std::vector<T*> danglingOf(const kr::set<T*, ById>& all) {
  std::vector<T*> dangling;
  for (T* item : all)
    if (item->refs.size() < 2) dangling.push_back(item);
  return dangling;
}

// What of a closed curve lies behind its last reference and before its first; else nothing.
OwnedSpline stretchAcrossSeam(const Curve& curve) {
  const nq_spline* spline = curve.spline.get();
  if (nq_q_bs_clsd(spline) != 1) return {};
  const Interval domain = domainOf(spline);
  OwnedSpline tail(nq_bs_trim(curve.refs.back()->param, domain.t1, spline));
  OwnedSpline head(nq_bs_trim(domain.t0, curve.refs.front()->param, spline));
  if (!tail) return head;
  if (head) {
    // Moves the head to where the tail stops. On a domain from 0 to 1 with references from 0.25 to
    // 0.75, the tail covers 0.75 to 1 and the head becomes 1 to 1.25, so the piece runs from 0.75
    // to 1.25.
    nq_bs_re_par(head, domain.t1);
    nq_bs_merge(tail, head.address());
  }
  return tail;
}

// An empty topology passes too, and its prism is empty.
bool isClosedLoops(const Topology& topology) {
  const auto isWhole = [](const Curve* curve) {
    return curve->spline && curve->refs.size() == 2 && !curve->hasInternalVertices();
  };
  const auto joinsTwo = [](const Vertex* vertex) { return vertex->refs.size() == 2; };
  return std::all_of(topology.getCurves().begin(), topology.getCurves().end(), isWhole) &&
         std::all_of(topology.getVertices().begin(), topology.getVertices().end(), joinsTwo);
}

// A curve like `source` between the vertices that stand for its own.
void copyCurve(Topology& topology, const Curve& source, SplineHandle spline,
               kr::map<Vertex*, Vertex*>& copies) {
  Curve* curve = topology.createCurve(std::move(spline));
  for (const VertexRef* ref : source.refs)
    topology.createVertexRef(curve, copies[ref->vertex], ref->param);
}

}  // namespace

bool VertexRef::isEnd() const {
  const Interval domain = domainOf(curve->spline.get());
  return std::abs(param - domain.t0) < krLinear::epsilonTol ||
         std::abs(param - domain.t1) < krLinear::epsilonTol;
}

// Compares without the tolerance of isEnd, so a reference a hair inside the domain counts as
// internal and the curve is cut there. The spline must not be empty; callers test that first.
bool Curve::hasInternalVertices() const {
  const Interval domain = domainOf(spline.get());
  return std::ranges::any_of(
      refs, [&](const VertexRef* ref) { return domain.t0 < ref->param && ref->param < domain.t1; });
}

Topology::~Topology() {
  for (Curve* curve : m_curves) {
    // Each reference is in exactly one curve's list, so going through the curves frees it once,
    // and the vertices need only be deleted themselves.
    for (VertexRef* ref : curve->refs) delete ref;
    delete curve;
  }
  for (Vertex* vertex : m_vertices) delete vertex;
}

Vertex* Topology::createVertex(const krLinear::Point& position) {
  // Ids only rise and are not used again after a deletion, so the newest always belongs at the end
  // of the set.
  return *m_vertices.insert(m_vertices.end(), new Vertex{position, {}, m_nextVertexId++});
}

Curve* Topology::createCurve(SplineHandle spline) {
  return *m_curves.insert(m_curves.end(), new Curve{std::move(spline), {}, m_nextCurveId++});
}

Curve* Topology::createCurve(SplineHandle spline, Vertex* start, Vertex* end) {
  // Read before the spline is moved away.
  const Interval domain = domainOf(spline.get());
  Curve* curve = createCurve(std::move(spline));
  createVertexRef(curve, start, domain.t0);
  createVertexRef(curve, end, domain.t1);
  return curve;
}

VertexRef* Topology::createVertexRef(Curve* curve, Vertex* vertex, double param) {
  auto* ref = new VertexRef{curve, param, vertex};
  vertex->refs.append(ref);
  curve->refs.insert(std::ranges::lower_bound(curve->refs, param, {}, &VertexRef::param), ref);
  return ref;
}

void Topology::deleteVertexRef(VertexRef* ref) {
  remove(ref->curve->refs, ref);
  remove(ref->vertex->refs, ref);
  delete ref;
}

void Topology::deleteCurve(Curve* curve) {
  while (!curve->refs.isEmpty()) deleteVertexRef(curve->refs.front());
  // The set is ordered by id, so the curve leaves it while it can still be read.
  m_curves.eraseMatching(curve);
  delete curve;
}

// The curves that passed here stay, each with fewer references, and may dangle from then on.
void Topology::deleteVertex(Vertex* vertex) {
  while (!vertex->refs.isEmpty()) deleteVertexRef(vertex->refs.front());
  m_vertices.eraseMatching(vertex);
  delete vertex;
}

bool Topology::removeDanglingVertices() {
  const std::vector<Vertex*> dangling = danglingOf(m_vertices);
  for (Vertex* vertex : dangling) deleteVertex(vertex);
  return !dangling.empty();
}

bool Topology::removeDanglingCurves() {
  const std::vector<Curve*> dangling = danglingOf(m_curves);
  for (Curve* curve : dangling) deleteCurve(curve);
  return !dangling.empty();
}

bool Topology::removeDanglingGeomtry() {
  for (bool removed = false;; removed = true) {
    // Both run in every pass, since each can leave work for the other. In a chain A-B-C that hangs
    // on a loop at A, the first pass takes C and the curve BC. That leaves B with one reference,
    // so the second takes B and AB, and the third finds nothing.
    const bool vertices = removeDanglingVertices(), curves = removeDanglingCurves();
    if (!vertices && !curves) return removed;
  }
}

Topology* Topology::partitionCurvesIntoSegments(kr::map<Curve*, SegmentSource>& segments) const {
  auto result = std::make_unique<Topology>();
  kr::map<Vertex*, Vertex*> copies;
  for (Vertex* vertex : m_vertices) copies[vertex] = result->createVertex(vertex->position);

  for (Curve* curve : m_curves) {
    const kr::vector<VertexRef*>& refs = curve->refs;
    const int count = refs.size();
    if (!curve->spline || count < 2) continue;
    // Two references at one parameter must not pass for a whole curve, hence the comparison.
    if (count == 2 && !curve->hasInternalVertices() && refs[0]->param < refs[1]->param) {
      copyCurve(*result, *curve, curve->spline, copies);
      continue;
    }
    // The last round leads from the last reference back to the first, and yields a piece only on a
    // closed curve. Left-out stretches still count, so the indices in `segments` can have gaps.
    for (int k = 0; k < count; ++k) {
      const VertexRef *from = refs[k], *to = refs[(k + 1) % count];
      const SplineHandle piece = k + 1 < count
                                     ? nq_bs_trim(from->param, to->param, curve->spline.get())
                                     : stretchAcrossSeam(*curve).release();
      if (!piece) continue;
      segments[result->createCurve(piece, copies[from->vertex], copies[to->vertex])] = {curve, k};
    }
  }
  return result.release();
}

// Every vertex becomes an upright line and every curve two copies: a square of 4 curves gives 4 +
// 2 * 4 = 12 curves and 8 vertices. The splines are copied, so the prism shares none with the
// loops.
Topology* extrude(const Topology& loops, const krLinear::Vector& direction) {
  if (!isClosedLoops(loops)) return nullptr;
  auto prism = std::make_unique<Topology>();
  kr::map<Vertex*, Vertex*> bottom, top;
  for (Vertex* vertex : loops.getVertices()) {
    bottom[vertex] = prism->createVertex(vertex->position);
    top[vertex] = prism->createVertex(vertex->position + direction);
    double from[3], to[3];
    store(bottom[vertex]->position.asVector(), from);
    store(top[vertex]->position.asVector(), to);
    const SplineHandle line = nq_bs_line_2pt(from, to, 3);
    if (!line) return nullptr;
    prism->createCurve(line, bottom[vertex], top[vertex]);
  }
  krLinear::AffineMatrix shift(1.0);
  shift.translate(direction);
  for (const Curve* curve : loops.getCurves()) {
    copyCurve(*prism, *curve, krNQ::copySpline(curve->spline), bottom);
    copyCurve(*prism, *curve, krNQ::copySpline(curve->spline, shift), top);
  }
  return prism.release();
}

}  // namespace krModeling::CNetCrvTopo
