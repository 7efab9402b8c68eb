#include "geometry/topo/MeshStitchSeam.h"

#include <numbers>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using Edges = kr::vector<TopoMeshEdge>;

// The boundary half-edges that leave and enter a vertex.
TopoMeshEdge edgeFrom(TopoMeshVertex v) {
  TopoMeshBoundaryIterator it;
  it.reset(v, true);
  return it.edge();
}
TopoMeshEdge edgeTo(TopoMeshVertex v) {
  TopoMeshBoundaryIterator it;
  it.reset(v, true);
  return it.prevEdge();
}

// The boundary from one vertex to the other, all around if they are the same. Empty when it does
// not lead there.
Edges findRun(TopoMeshVertex from, TopoMeshVertex to, bool forward) {
  Edges run;
  TopoMeshVertex v = from;
  do {
    const TopoMeshEdge e = forward ? edgeFrom(v) : edgeTo(v);
    if (!e || (v == from && !run.isEmpty())) return {};
    run.append(e);
    v = forward ? e.secondVertex() : e.firstVertex();
  } while (v != to);
  return run;
}

void splitEdge(TopoMesh& mesh, TopoMeshEdge e, const Point& p) {
  const TopoMeshVertex opposite = e.prev().firstVertex();
  const TopoMeshVertex v = mesh.subdivideEdge(e, p);
  mesh.subdivideFace(e.face(), v, opposite);
}

// Walks along run a, which goes forward and keeps its shape, and run b, which goes backward and is
// moved onto it.
class SeamCursor {
 public:
  SeamCursor(TopoMesh& mesh, TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
             TopoMeshVertex b1)
      : m_mesh(mesh), m_a0(a0), m_a1(a1), m_b0(b0), m_b1(b1), m_a(a0), m_b(b0) {}

  void match(double tolerance) {
    m_mesh.setPoint(m_b0, m_a0.point());
    m_mesh.setPoint(m_b1, m_a1.point());
    advanceA();
    advanceB();
    while (m_a != m_a1 || m_b != m_b1) {
      if (m_a == m_a1)
        placeB(middleOfA());
      else if (m_b == m_b1)
        placeA();
      else if (!contract())
        project(tolerance);
    }
  }

 private:
  TopoMeshEdge edgeA() const { return edgeTo(m_a); }    // from the vertex before
  TopoMeshEdge edgeB() const { return edgeFrom(m_b); }  // to the vertex before
  void advanceA() { m_a = edgeFrom(m_a).secondVertex(); }
  void advanceB() { m_b = edgeTo(m_b).firstVertex(); }
  Point middleOfA() const {
    const TopoMeshEdge e = edgeA();
    return e.firstVertex().point() + e.vector() / 2;
  }

  // Gives b's vertex a partner on a.
  void placeB(const Point& p) {
    splitEdge(m_mesh, edgeA(), p);
    m_mesh.setPoint(m_b, p);
    advanceB();
  }
  // Gives a's vertex a partner on b.
  void placeA() {
    splitEdge(m_mesh, edgeB(), m_a.point());
    advanceA();
  }

  // Where the runs turn apart, the shorter edge goes, with the vertex at hand. False when it must
  // stay.
  bool contract() {
    constexpr double kRightAngle = std::numbers::pi / 2, kMargin = 5 * std::numbers::pi / 180;
    const TopoMeshEdge a = edgeA(), b = edgeB();
    const krLinear::Vector alongA = a.vector(), alongB = -b.vector();
    if (!(angle(Normal(alongA), Normal(alongB)) + kMargin > kRightAngle)) return false;
    if (alongB.length2() > alongA.length2()) {
      const Point start = a.firstVertex().point();
      if (a.firstVertex() == m_a0 || !m_mesh.contractEdge(a)) return false;
      m_mesh.setPoint(m_a, start);
      advanceA();
    } else {
      const TopoMeshVertex before = b.secondVertex();
      if (before == m_b0 || !m_mesh.contractEdge(b)) return false;
      m_b = before;
      advanceB();
    }
    return true;
  }

  void project(double tolerance) {
    const TopoMeshEdge a = edgeA();
    const krLinear::ParamLine line(a.firstVertex().point(), a.vector());
    const double t = line.vector.length2() > 0 ? krLinear::projectParam(m_b.point(), line) : 0;
    if (std::abs(t - 1) < tolerance) {
      m_mesh.setPoint(m_b, m_a.point());
      advanceA();
      advanceB();
    } else if (t >= 1) {
      placeA();
    } else {
      placeB(t < tolerance ? middleOfA() : line.eval(t));
    }
  }

  TopoMesh& m_mesh;
  const TopoMeshVertex m_a0, m_a1, m_b0, m_b1;
  TopoMeshVertex m_a, m_b;
};

TopoMeshVertex findClosest(const Edges& loop, int first, const Point& p) {
  TopoMeshVertex closest = loop[first].firstVertex();
  for (int i = first; i < loop.size(); ++i) {
    const TopoMeshVertex v = loop[i].firstVertex();
    if (distance2(v.point(), p) < distance2(closest.point(), p)) closest = v;
  }
  return closest;
}

bool areJoined(TopoMeshVertex a, TopoMeshVertex b) {
  return a != b && (TopoMesh::findEdge(a, b) || TopoMesh::findEdge(b, a));
}

}  // namespace

void MeshStitchSeam::stitch(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0,
                            TopoMeshVertex b1, double tolerance, bool merge) {
  const int numA = findRun(a0, a1, true).size(), numB = findRun(b0, b1, false).size();
  if (a0 == a1 || b0 == b1 || numA == 0 || numB == 0) return;
  m_preservedA = numB <= numA;
  if (!m_preservedA) {
    std::swap(a0, b1);
    std::swap(a1, b0);
  }
  SeamCursor(m_mesh, a0, a1, b0, b1).match(tolerance);
  if (merge) mergeSeam(a0, a1, b0, b1);
  notify();
}

void MeshStitchSeam::stitchCircular(TopoMeshVertex a, TopoMeshVertex b, double tolerance,
                                    bool merge) {
  Edges loopA = findRun(a, a, true), loopB = findRun(b, b, true);
  if (loopA.size() < 2 || loopB.size() < 2) return;
  for (const TopoMeshEdge e : loopA) {
    if (e.firstVertex() == b) return;  // one loop
  }
  m_preservedA = loopB.size() <= loopA.size();
  if (!m_preservedA) {
    std::swap(a, b);
    loopA.swap(loopB);
  }
  const TopoMeshVertex aMiddle = loopA[loopA.size() / 2].firstVertex();
  const TopoMeshVertex bStart = findClosest(loopB, 0, a.point());
  const TopoMeshVertex bMiddle = findClosest(findRun(bStart, bStart, true), 1, aMiddle.point());
  SeamCursor(m_mesh, a, aMiddle, bStart, bMiddle).match(tolerance);
  SeamCursor(m_mesh, bStart, bMiddle, a, aMiddle).match(tolerance);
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
