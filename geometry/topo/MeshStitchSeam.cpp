// Two cursors walk along the boundaries side by side, one step an edge. Where a vertex has one
// across, within the tolerance, it moves there; else the edge across is cut at its place.
// Afterwards both have the same edges, which are merged one after the other.

#include "geometry/topo/MeshStitchSeam.h"

#include <algorithm>
#include <numbers>

#include "kr/unordered_map.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using Edges = kr::vector<TopoMeshEdge>;

// The boundary half-edge that goes on from the end of this one, or leads to its start. Null where
// the winding changes.
TopoMeshEdge nextOnBoundary(TopoMeshEdge e) {
  const TopoMeshEdge next = TopoMeshBoundaryIterator(e).nextEdge();
  return next.firstVertex() == e.secondVertex() ? next : TopoMeshEdge();
}
TopoMeshEdge previousOnBoundary(TopoMeshEdge e) {
  const TopoMeshEdge previous = TopoMeshBoundaryIterator(e).prevEdge();
  return previous.secondVertex() == e.firstVertex() ? previous : TopoMeshEdge();
}

// Leaves out the rounds that a run makes where holes touch at a vertex.
Edges withoutRounds(const Edges& run) {
  kr::unordered_map<TopoMeshVertex, int> lastFrom;
  for (int i = 0; i < run.size(); ++i) lastFrom[run[i].firstVertex()] = i;
  Edges direct;
  for (int i = 0; i < run.size(); ++i) {
    i = lastFrom[run[i].firstVertex()];
    direct.append(run[i]);
  }
  return direct;
}

// The boundaries from one vertex to the other, all around if they are the same. Several can pass a
// vertex.
kr::vector<Edges> findRuns(TopoMeshVertex from, TopoMeshVertex to, bool forward, bool direct) {
  kr::vector<Edges> runs;
  for (TopoMeshEdgeVertexIterator it(from); it.valid(); it.next()) {
    if (it.edge().twin()) continue;
    const TopoMeshEdge first = forward ? it.edge() : previousOnBoundary(it.edge());
    Edges run;
    // On a broken surface the walk may go round without coming back to its start. So it looks out
    // for an edge on its way, each time twice as far along.
    TopoMeshEdge seen;
    for (TopoMeshEdge e = first; e && e != seen;) {
      if ((run.size() & (run.size() - 1)) == 0) seen = e;
      run.append(e);
      if ((forward ? e.secondVertex() : e.firstVertex()) == to) {
        if (!forward) std::reverse(run.begin(), run.end());
        if (direct) run = withoutRounds(run);
        if (!forward) std::reverse(run.begin(), run.end());
        runs.append(std::move(run));
        break;
      }
      e = forward ? nextOnBoundary(e) : previousOnBoundary(e);
    }
  }
  return runs;
}

bool haveCommonEdge(const Edges& a, const Edges& b) {
  kr::unordered_set<TopoMeshEdge> edges;
  for (const TopoMeshEdge e : a) edges.insert(e);
  return std::any_of(b.begin(), b.end(), [&](TopoMeshEdge e) { return edges.contains(e); });
}

struct PlaceOnRun {
  TopoMeshEdge edge;
  double t, distance2 = HUGE_VAL;
};

PlaceOnRun findClosest(const Edges& run, const Point& p) {
  PlaceOnRun closest{run[0], 0};
  for (const TopoMeshEdge e : run) {
    const krLinear::ParamLine line(e.firstVertex().point(), e.vector());
    const double t = std::clamp(projectParam(p, line), 0.0, 1.0), d2 = distance2(p, line.eval(t));
    if (d2 < closest.distance2) closest = {e, t, d2};
  }
  return closest;
}

// The Hausdorff distance, judged from the middles of some edges: a wrong run is wrong nearly all
// along, and this way the time is linear.
double gapBetween(const Edges& a, const Edges& b) {
  constexpr int kSamples = 16;
  double largest2 = 0;
  for (const auto& [run, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    for (int i = 0; i < run->size(); i += 1 + run->size() / kSamples) {
      const Point middle =
          combine((*run)[i].firstVertex().point(), (*run)[i].secondVertex().point());
      largest2 = std::max(largest2, findClosest(*other, middle).distance2);
    }
  }
  return std::sqrt(largest2);
}

// The runs from a0 forward to a1 and from b0 backward to b1 that lie nearest to each other. Empty
// when there are none within the gap.
std::pair<Edges, Edges> findSeam(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                                 TopoMeshVertex b1, double largestGap) {
  std::pair<Edges, Edges> best;
  for (const bool direct : {true, false}) {
    const kr::vector<Edges> runsB = findRuns(b0, b1, false, direct);
    for (const Edges& a : findRuns(a0, a1, true, direct)) {
      for (const Edges& b : runsB) {
        const double gap = gapBetween(a, b);
        if (!(gap < largestGap) || haveCommonEdge(a, b)) continue;
        best = {a, b};
        largestGap = gap;
      }
    }
    if (!best.first.isEmpty()) break;
  }
  return best;
}

// Walks along run a, which goes forward and keeps its shape, and run b, which goes backward and is
// moved onto it. Of each it knows the edge between the current vertex and the one before.
class SeamCursor {
 public:
  SeamCursor(TopoMesh& mesh, const Edges& a, const Edges& b, double largestGap)
      : m_mesh(mesh),
        m_largestGap(largestGap),
        m_edgeA(a[0]),
        m_edgeB(b[0]),
        m_a0(a[0].firstVertex()),
        m_a1(a.back().secondVertex()),
        m_b0(b[0].secondVertex()),
        m_b1(b.back().firstVertex()),
        m_maxSteps(a.size() + b.size()) {
    for (int i = 1; i < a.size(); ++i) {
      if (a[i] != nextOnBoundary(a[i - 1])) m_turnsOfA[a[i].firstVertex()] = a[i].secondVertex();
    }
    for (int i = 1; i < b.size(); ++i) {
      if (b[i] != previousOnBoundary(b[i - 1]))
        m_turnsOfB[b[i].secondVertex()] = b[i].firstVertex();
    }
  }

  // Each step leaves an edge of one run behind.
  void match(double tolerance) {
    m_mesh.setPoint(m_b0, m_a0.point());
    m_mesh.setPoint(m_b1, m_a1.point());
    for (int step = 0; step < m_maxSteps && m_edgeA && m_edgeB; ++step) {
      const bool isEndOfA = a() == m_a1, isEndOfB = b() == m_b1;
      if (isEndOfA && isEndOfB) return;
      if (isEndOfA)
        placeB(onA(isWithinGap(onA(0.5)) ? 0.5 : parameterOfB()));
      else if (isEndOfB)
        placeA();
      else if (!contract())
        project(tolerance);
    }
  }

 private:
  TopoMeshVertex a() const { return m_edgeA.secondVertex(); }
  TopoMeshVertex b() const { return m_edgeB.firstVertex(); }
  void advanceA() {
    const auto turn = m_turnsOfA.find(a());
    m_edgeA =
        turn == m_turnsOfA.end() ? nextOnBoundary(m_edgeA) : TopoMesh::findEdge(a(), turn.value());
  }
  void advanceB() {
    const auto turn = m_turnsOfB.find(b());
    m_edgeB = turn == m_turnsOfB.end() ? previousOnBoundary(m_edgeB)
                                       : TopoMesh::findEdge(turn.value(), b());
  }
  bool isWithinGap(const Point& p) const { return distance(p, b().point()) <= m_largestGap; }
  double parameterOfB() const {
    return projectParam(b().point() - m_edgeA.firstVertex().point(), m_edgeA.vector());
  }
  // A new place on a's edge, kept off its ends by a part of the gap.
  Point onA(double t) const {
    const double margin = std::min(0.5, m_largestGap / 16 / m_edgeA.vector().length());
    if (!(t > 0 && t < 1)) t = std::clamp(t, margin, 1 - margin);
    return m_edgeA.firstVertex().point() + m_edgeA.vector() * t;
  }

  // Gives b's vertex a partner on a.
  void placeB(const Point& p) {
    splitBoundaryEdge(m_mesh, m_edgeA, p);
    advanceA();  // to the second half
    m_mesh.setPoint(b(), p);
    advanceB();
  }
  // Gives a's vertex a partner on b.
  void placeA() {
    splitBoundaryEdge(m_mesh, m_edgeB, a().point());
    advanceA();
  }

  // Where the runs turn apart, the shorter edge goes, with the vertex at hand and its triangle,
  // which can have the edge before as well. False when it must stay.
  bool contract() {
    constexpr double kRightAngle = std::numbers::pi / 2, kMargin = 5 * std::numbers::pi / 180;
    const krLinear::Vector alongA = m_edgeA.vector(), alongB = -m_edgeB.vector();
    if (!(angle(Normal(alongA), Normal(alongB)) + kMargin > kRightAngle)) return false;
    if (std::min(alongA.length(), alongB.length()) > m_largestGap) return false;
    if (alongB.length2() > alongA.length2()) {
      const TopoMeshVertex start = m_edgeA.firstVertex(), merged = a();
      const TopoMeshEdge previous = previousOnBoundary(m_edgeA), next = nextOnBoundary(m_edgeA);
      const bool isPreviousGone = m_edgeA.prev() == previous;
      if (start == m_a0 || !m_mesh.contractEdge(m_edgeA)) return false;
      m_mesh.setPoint(merged, start.point());
      m_edgeA = isPreviousGone ? next : nextOnBoundary(previous);
    } else {
      const TopoMeshEdge before = nextOnBoundary(m_edgeB), after = previousOnBoundary(m_edgeB);
      const bool isBeforeGone = m_edgeB.next() == before;
      if (m_edgeB.secondVertex() == m_b0 || !m_mesh.contractEdge(m_edgeB)) return false;
      m_edgeB = isBeforeGone ? after : previousOnBoundary(before);
    }
    return true;
  }

  void project(double tolerance) {
    const double t = parameterOfB();
    if (std::abs(t - 1) < tolerance && isWithinGap(a().point())) {
      m_mesh.setPoint(b(), a().point());
      advanceA();
      advanceB();
    } else if (t >= 1) {
      placeA();
    } else {
      placeB(onA(t < tolerance && isWithinGap(onA(0.5)) ? 0.5 : t));
    }
  }

  TopoMesh& m_mesh;
  const double m_largestGap;
  TopoMeshEdge m_edgeA, m_edgeB;
  const TopoMeshVertex m_a0, m_a1, m_b0, m_b1;
  const int m_maxSteps;
  // Where a run leaves out a round: the vertex that it goes on to.
  kr::unordered_map<TopoMeshVertex, TopoMeshVertex> m_turnsOfA, m_turnsOfB;
};

// The vertex of the loop that is nearest to p, other than `taken`. If that would have to move much
// farther than the gap is wide, a new one at the loop's nearest point.
TopoMeshVertex partnerOn(TopoMesh& mesh, const Edges& loop, const Point& p, TopoMeshVertex taken,
                         double tolerance, double largestGap) {
  const auto [e, t, gap2] = findClosest(loop, p);
  const TopoMeshVertex end = t < 0.5 ? e.firstVertex() : e.secondVertex();
  const double along = std::min(t, 1 - t), slip = along * e.vector().length();
  if (end != taken && (slip * slip <= gap2 || (along < tolerance && slip < largestGap))) return end;
  return splitBoundaryEdge(mesh, e, e.firstVertex().point() + e.vector() * (along > 0 ? t : 0.5));
}

bool areJoined(TopoMeshVertex a, TopoMeshVertex b) {
  return a != b && (TopoMesh::findEdge(a, b) || TopoMesh::findEdge(b, a));
}

}  // namespace

TopoMeshVertex splitBoundaryEdge(TopoMesh& mesh, TopoMeshEdge e, const Point& p) {
  const TopoMeshVertex opposite = e.prev().firstVertex();
  const TopoMeshVertex v = mesh.subdivideEdge(e, p);
  mesh.subdivideFace(e.face(), v, opposite);
  return v;
}

bool wouldOverlap(TopoMeshEdge a, TopoMeshEdge b) {
  const auto merged = [&](TopoMeshVertex v) {
    return v == b.secondVertex() ? a.firstVertex() : v == b.firstVertex() ? a.secondVertex() : v;
  };
  if (merged(a.prev().firstVertex()) == merged(b.prev().firstVertex())) return true;
  for (const auto& [kept, gone] : {std::pair(a.firstVertex(), b.secondVertex()),
                                   std::pair(a.secondVertex(), b.firstVertex())}) {
    if (kept == gone) continue;
    kr::unordered_set<TopoMeshVertex> ends, starts;
    for (const TopoMeshVertex v : {kept, gone}) {
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        if (!ends.insert(merged(it.edge().secondVertex())).second ||
            !starts.insert(merged(it.edge().prev().firstVertex())).second) {
          return true;
        }
      }
    }
  }
  return false;
}

void MeshStitchSeam::stitch(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                            TopoMeshVertex b1, double tolerance, bool merge) {
  auto [runA, runB] = findSeam(a0, a1, b0, b1, m_largestGap);
  if ((a0 == a1 && b0 == b1) || runA.isEmpty()) return;
  m_preservedA = runB.size() <= runA.size();
  if (!m_preservedA) {  // each the other way round
    std::swap(a0, b1);
    std::swap(a1, b0);
    std::reverse(runA.begin(), runA.end());
    std::reverse(runB.begin(), runB.end());
    runA.swap(runB);
  }
  SeamCursor(m_mesh, runA, runB, m_largestGap).match(tolerance);
  if (merge) mergeSeam(a0, a1, b0, b1);
  notify();
}

void MeshStitchSeam::stitchCircular(TopoMeshVertex a, TopoMeshVertex b, double tolerance,
                                    bool merge) {
  auto [loopA, loopB] = findSeam(a, a, b, b, m_largestGap);
  if (loopA.size() < 2 || loopB.size() < 2) return;
  std::reverse(loopB.begin(), loopB.end());
  m_preservedA = loopB.size() <= loopA.size();
  if (!m_preservedA) {
    std::swap(a, b);
    loopA.swap(loopB);
  }
  const TopoMeshVertex aMiddle = loopA[loopA.size() / 2].firstVertex();
  const auto partnerOf = [&](TopoMeshVertex v, TopoMeshVertex taken) {
    const TopoMeshVertex partner =
        partnerOn(m_mesh, loopB, v.point(), taken, tolerance, m_largestGap);
    for (int i = 0; i < loopB.size(); ++i) {  // the second half of an edge that was split
      if (loopB[i].secondVertex() == partner &&
          loopB[(i + 1) % loopB.size()].firstVertex() != partner) {
        loopB.insert(loopB.begin() + i + 1, nextOnBoundary(loopB[i]));
      }
    }
    return partner;
  };
  const TopoMeshVertex bStart = partnerOf(a, {}), bMiddle = partnerOf(aMiddle, bStart);
  const auto match = [&](TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                         TopoMeshVertex b1) {
    const auto [runA, runB] = findSeam(a0, a1, b0, b1, m_largestGap);
    if (!runA.isEmpty()) SeamCursor(m_mesh, runA, runB, m_largestGap).match(tolerance);
  };
  match(a, aMiddle, bStart, bMiddle);
  match(bStart, bMiddle, a, aMiddle);
  if (merge) {
    mergeSeam(a, aMiddle, bStart, bMiddle);
    mergeSeam(aMiddle, a, survivorOf(bMiddle), survivorOf(bStart));
  }
  notify();
}

// The runs lie on each other by now. Vertices stay apart where the mesh would be no surface else.
void MeshStitchSeam::mergeSeam(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                               TopoMeshVertex b1) {
  const auto [runA, runB] = findSeam(a0, a1, b0, b1, m_largestGap);
  for (int i = 0; i < runA.size() && i < runB.size(); ++i) {
    const TopoMeshVertex x = runA[i].firstVertex(), y = runA[i].secondVertex();
    const TopoMeshVertex otherX = runB[i].secondVertex(), otherY = runB[i].firstVertex();
    if (x.point() != otherX.point() || y.point() != otherY.point()) continue;
    if (areJoined(x, otherX) || areJoined(y, otherY) || wouldOverlap(runA[i], runB[i])) continue;
    for (const auto& [gone, kept] : {std::pair(otherX, x), std::pair(otherY, y)}) {
      if (gone == kept) continue;
      send(gone);
      m_mergedInto[gone] = kept;
    }
    m_mesh.mergeVertices(runA[i], runB[i]);
  }
}

TopoMeshVertex MeshStitchSeam::survivorOf(TopoMeshVertex v) const {
  for (auto it = m_mergedInto.find(v); it != m_mergedInto.end(); it = m_mergedInto.find(v)) {
    v = it.value();
  }
  return v;
}

void MeshStitchSeam::notify() {
  TopoMeshModification modification(&m_mesh, TopoMeshModification::kContentChanged);
  m_mesh.modified(modification);
}

}  // namespace krGeom
