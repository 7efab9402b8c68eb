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

// The boundary from one vertex to the other, all around if they are the same. Empty when none leads
// there. Several boundaries can pass a vertex.
Edges findRun(TopoMeshVertex from, TopoMeshVertex to, bool forward) {
  for (TopoMeshEdgeVertexIterator it(from); it.valid(); it.next()) {
    if (it.edge().twin()) continue;
    const TopoMeshEdge first = forward ? it.edge() : previousOnBoundary(it.edge());
    Edges run;
    TopoMeshEdge e = first;
    do {
      if (!e) break;
      run.append(e);
      if ((forward ? e.secondVertex() : e.firstVertex()) == to) return run;
      e = forward ? nextOnBoundary(e) : previousOnBoundary(e);
    } while (e != first);
  }
  return {};
}

// Walks along run a, which goes forward and keeps its shape, and run b, which goes backward and is
// moved onto it. Of each it knows the edge between the current vertex and the one before.
class SeamCursor {
 public:
  SeamCursor(TopoMesh& mesh, const Edges& a, const Edges& b)
      : m_mesh(mesh),
        m_edgeA(a[0]),
        m_edgeB(b[0]),
        m_a0(a[0].firstVertex()),
        m_a1(a.back().secondVertex()),
        m_b0(b[0].secondVertex()),
        m_b1(b.back().firstVertex()),
        m_maxSteps(a.size() + b.size()) {}

  // Each step leaves an edge of one run behind.
  void match(double tolerance) {
    m_mesh.setPoint(m_b0, m_a0.point());
    m_mesh.setPoint(m_b1, m_a1.point());
    for (int step = 0; step < m_maxSteps && m_edgeA && m_edgeB; ++step) {
      const bool isEndOfA = a() == m_a1, isEndOfB = b() == m_b1;
      if (isEndOfA && isEndOfB) return;
      if (isEndOfA)
        placeB(middleOfA());
      else if (isEndOfB)
        placeA();
      else if (!contract())
        project(tolerance);
    }
  }

 private:
  TopoMeshVertex a() const { return m_edgeA.secondVertex(); }
  TopoMeshVertex b() const { return m_edgeB.firstVertex(); }
  void advanceA() { m_edgeA = nextOnBoundary(m_edgeA); }
  void advanceB() { m_edgeB = previousOnBoundary(m_edgeB); }
  Point middleOfA() const { return m_edgeA.firstVertex().point() + m_edgeA.vector() / 2; }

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

  // Where the runs turn apart, the shorter edge goes, with the vertex at hand. False when it must
  // stay.
  bool contract() {
    constexpr double kRightAngle = std::numbers::pi / 2, kMargin = 5 * std::numbers::pi / 180;
    const krLinear::Vector alongA = m_edgeA.vector(), alongB = -m_edgeB.vector();
    if (!(angle(Normal(alongA), Normal(alongB)) + kMargin > kRightAngle)) return false;
    if (alongB.length2() > alongA.length2()) {
      const TopoMeshVertex start = m_edgeA.firstVertex(), merged = a();
      const TopoMeshEdge previous = previousOnBoundary(m_edgeA);
      if (start == m_a0 || !m_mesh.contractEdge(m_edgeA)) return false;
      m_mesh.setPoint(merged, start.point());
      m_edgeA = nextOnBoundary(previous);
    } else {
      const TopoMeshEdge before = nextOnBoundary(m_edgeB);
      if (m_edgeB.secondVertex() == m_b0 || !m_mesh.contractEdge(m_edgeB)) return false;
      m_edgeB = previousOnBoundary(before);
    }
    return true;
  }

  void project(double tolerance) {
    const krLinear::ParamLine line(m_edgeA.firstVertex().point(), m_edgeA.vector());
    const double t = krLinear::projectParam(b().point(), line);
    if (std::abs(t - 1) < tolerance) {
      m_mesh.setPoint(b(), a().point());
      advanceA();
      advanceB();
    } else if (t >= 1) {
      placeA();
    } else {
      placeB(t < tolerance ? middleOfA() : line.eval(t));
    }
  }

  TopoMesh& m_mesh;
  TopoMeshEdge m_edgeA, m_edgeB;
  const TopoMeshVertex m_a0, m_a1, m_b0, m_b1;
  const int m_maxSteps;
};

TopoMeshVertex findClosest(const Edges& loop, int first, const Point& p) {
  TopoMeshVertex closest = loop[first].firstVertex();
  for (int i = first; i < loop.size(); ++i) {
    const TopoMeshVertex v = loop[i].firstVertex();
    if (distance2(v.point(), p) < distance2(closest.point(), p)) closest = v;
  }
  return closest;
}

bool haveCommonEdge(const Edges& a, const Edges& b) {
  kr::unordered_set<TopoMeshEdge> edges;
  for (const TopoMeshEdge e : a) edges.insert(e);
  return std::any_of(b.begin(), b.end(), [&](TopoMeshEdge e) { return edges.contains(e); });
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

void MeshStitchSeam::stitch(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                            TopoMeshVertex b1, double tolerance, bool merge) {
  Edges runA = findRun(a0, a1, true), runB = findRun(b0, b1, false);
  if (a0 == a1 || b0 == b1 || runA.isEmpty() || runB.isEmpty() || haveCommonEdge(runA, runB))
    return;
  m_preservedA = runB.size() <= runA.size();
  if (!m_preservedA) {  // each the other way round
    std::swap(a0, b1);
    std::swap(a1, b0);
    std::reverse(runA.begin(), runA.end());
    std::reverse(runB.begin(), runB.end());
    runA.swap(runB);
  }
  SeamCursor(m_mesh, runA, runB).match(tolerance);
  if (merge) mergeSeam(a0, a1, b0, b1);
  notify();
}

void MeshStitchSeam::stitchCircular(TopoMeshVertex a, TopoMeshVertex b, double tolerance,
                                    bool merge) {
  Edges loopA = findRun(a, a, true), loopB = findRun(b, b, true);
  if (loopA.size() < 2 || loopB.size() < 2 || haveCommonEdge(loopA, loopB)) return;
  m_preservedA = loopB.size() <= loopA.size();
  if (!m_preservedA) {
    std::swap(a, b);
    loopA.swap(loopB);
  }
  const TopoMeshVertex aMiddle = loopA[loopA.size() / 2].firstVertex();
  const TopoMeshVertex bStart = findClosest(loopB, 0, a.point());
  const Edges fromStart = findRun(bStart, bStart, true);
  const TopoMeshVertex bMiddle = findClosest(fromStart, 1, aMiddle.point());
  const auto match = [&](TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                         TopoMeshVertex b1) {
    const Edges runA = findRun(a0, a1, true), runB = findRun(b0, b1, false);
    if (!runA.isEmpty() && !runB.isEmpty()) SeamCursor(m_mesh, runA, runB).match(tolerance);
  };
  match(a, aMiddle, bStart, bMiddle);
  match(bStart, bMiddle, a, aMiddle);
  if (merge) {
    mergeSeam(a, aMiddle, bStart, bMiddle);
    mergeSeam(aMiddle, a, aMiddle, a);
  }
  notify();
}

// The runs have equally many edges by now. Vertices with an edge between them stay apart.
void MeshStitchSeam::mergeSeam(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                               TopoMeshVertex b1) {
  const Edges runA = findRun(a0, a1, true), runB = findRun(b0, b1, false);
  for (int i = 0; i < runA.size() && i < runB.size(); ++i) {
    const TopoMeshVertex x = runA[i].firstVertex(), y = runA[i].secondVertex();
    const TopoMeshVertex otherX = runB[i].secondVertex(), otherY = runB[i].firstVertex();
    if (areJoined(x, otherX) || areJoined(y, otherY)) continue;
    if (otherX != x) send(otherX);
    if (otherY != y) send(otherY);
    m_mesh.mergeVertices(runA[i], runB[i]);
  }
}

void MeshStitchSeam::notify() {
  TopoMeshModification modification(&m_mesh, TopoMeshModification::kContentChanged);
  m_mesh.modified(modification);
}

}  // namespace krGeom
