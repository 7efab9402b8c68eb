// Passes over the edges, each of which looks at the two triangles beside an edge alone. By angles
// few passes are needed, since a swap can only unsettle the four edges around it.

#include "geometry/topo/MeshEdgeSwapper.h"

#include <algorithm>
#include <numbers>
#include <optional>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// The corners of the two triangles beside an edge: it runs from a to b, c belongs to its own face
// and d to the other one.
struct Diamond {
  explicit Diamond(TopoMeshEdge e)
      : a(e.firstVertex()),
        b(e.secondVertex()),
        c(e.prev().firstVertex()),
        d(e.twin().prev().firstVertex()) {}
  TopoMeshVertex a, b, c, d;
};

double angleAt(const Point& p, const Point& q, const Point& r) {
  return angle(Normal(q - p), Normal(r - p));
}

// Of a triangle with these two sides, however small it is; invalid where they run along one line.
Normal normalBetween(const Vector& a, const Vector& b) {
  return Normal(cross(Normal(a), Normal(b)));
}

// Across the edge from p to q, between the triangle with r and the one with s.
std::optional<double> dihedralAngle(const Point& p, const Point& q, const Point& r,
                                    const Point& s) {
  const Normal n1 = normalBetween(r - q, p - q), n2 = normalBetween(s - p, q - p);
  if (!n1.isValid() || !n2.isValid()) return {};
  const double size = angle(n1, n2);
  return isAbove(s, krLinear::Plane(p, n1), krLinear::epsilonTol) ? -size : size;
}

// Whether triangles with the corners b and a beside an edge from c to d would have no area or face
// each other.
bool foldsOver(const Point& a, const Point& b, const Point& c, const Point& d) {
  const Normal n1 = normalBetween(b - d, c - d), n2 = normalBetween(c - d, a - d);
  return !n1.isValid() || !n2.isValid() || n1 * n2 < 0;
}

int swapOnce(TopoMesh& mesh, MeshEdgeSwapper& swapper) {
  int numSwaps = 0;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    if (e.twin() && e < e.twin() && swapper.shouldSwap(e)) numSwaps += mesh.swapEdge(e);
  }
  return numSwaps;
}

int swapOnce(TopoMesh& mesh, const kr::set<TopoMeshEdge>& edges, MeshEdgeSwapper& swapper) {
  int numSwaps = 0;
  for (const TopoMeshEdge e : edges) {
    if (e.twin() && swapper.shouldSwap(e)) numSwaps += mesh.swapEdge(e);
  }
  return numSwaps;
}

int notify(TopoMesh& mesh, int numSwaps) {
  if (numSwaps > 0) {
    TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
    mesh.modified(modification);
  }
  return numSwaps;
}

}  // namespace

bool MeshEdgeSwapper::shouldSwap(TopoMeshEdge e) {
  if (!m_vetoSignal || !m_vetoSignal->isConnected() || !e.twin()) return false;
  bool veto = false;
  m_vetoSignal->send(e, veto);
  return !veto;
}

MeshEdgeSwapper::VetoSignal& MeshEdgeSwapper::getVetoSignal() {
  if (!m_vetoSignal) m_vetoSignal = std::make_unique<VetoSignal>();
  return *m_vetoSignal;
}

void MeshEdgeSwapper::preserveBoundary(TopoMeshEdge e, bool& veto) {
  const Diamond at(e);
  if (at.a.onBoundary() && at.b.onBoundary()) veto = true;
  if (at.c.onBoundary() && at.d.onBoundary()) veto = true;
}

void MeshEdgeSwapper::minimizeOppositeAngleSum(TopoMeshEdge e, bool& veto) {
  const Diamond at(e);
  const Point a = at.a.point(), b = at.b.point(), c = at.c.point(), d = at.d.point();
  // Keeps corners on one circle from being swapped round and round by the rounding of flat angles.
  constexpr double kMargin = 1e-9;
  const double after = angleAt(a, c, d) + angleAt(b, c, d);
  const double before = angleAt(c, a, b) + angleAt(d, a, b);
  if (!(after < before - kMargin)) veto = true;
}

void MeshEdgeSwapper::preventFoldover(TopoMeshEdge e, bool& veto) {
  const Diamond at(e);
  if (foldsOver(at.a.point(), at.b.point(), at.c.point(), at.d.point())) veto = true;
}

void MeshEdgeSwapper::preserveFeatures(TopoMeshEdge e, bool& veto) {
  constexpr double kMaxChange = 2.5 * std::numbers::pi / 180;
  const Diamond at(e);
  const Point a = at.a.point(), b = at.b.point(), c = at.c.point(), d = at.d.point();
  const std::optional<double> now = dihedralAngle(a, b, c, d), then = dihedralAngle(d, c, a, b);
  if (!now || !then || std::abs(*now - *then) >= kMaxChange) veto = true;
}

bool MeshEdgeSwapper::isBetterSwapped(TopoMeshEdge e, const Point& place) {
  const Point a = e.firstVertex().point(), b = e.secondVertex().point();
  const Point c = e.prev().firstVertex().point(), d = e.twin().prev().firstVertex().point();
  const Vector left = cross(b - a, c - a), right = cross(d - a, b - a);
  const Vector atB = cross(d - c, b - c), atA = cross(a - c, d - c);
  const auto isFolded = [&](const Vector& n) { return std::max(n * left, n * right) < 0; };
  if (isFolded(atB) || isFolded(atA)) return false;
  const double before = std::abs(left * (place - a)) + std::abs(right * (place - a));
  const double after = std::abs(atB * (place - c)) + std::abs(atA * (place - c));
  // Where the edges pass each other at less than this part of their size it makes no difference
  // which one is closer.
  constexpr double kFlat = 1e-3;
  const double area2 = cross(b - a, d - c).length2(), change2 = (after - before) * (after - before);
  if (change2 > kFlat * kFlat * area2 * std::min(distance2(a, b), distance2(c, d))) {
    return after < before;
  }
  bool veto = false;
  minimizeOppositeAngleSum(e, veto);
  return !veto;
}

int meshSwapEdgesOnce(TopoMesh& mesh, MeshEdgeSwapper& swapper) {
  return notify(mesh, swapOnce(mesh, swapper));
}

int meshSwapEdgesOnce(TopoMesh& mesh, const kr::set<TopoMeshEdge>& edges,
                      MeshEdgeSwapper& swapper) {
  return notify(mesh, swapOnce(mesh, edges, swapper));
}

int meshSwapEdgesRepeatedly(TopoMesh& mesh, MeshEdgeSwapper& swapper) {
  int numSwaps = 0;
  while (const int n = swapOnce(mesh, swapper)) numSwaps += n;
  return notify(mesh, numSwaps);
}

int meshSwapEdgesRepeatedly(TopoMesh& mesh, const kr::set<TopoMeshEdge>& edges,
                            MeshEdgeSwapper& swapper) {
  int numSwaps = 0;
  while (const int n = swapOnce(mesh, edges, swapper)) numSwaps += n;
  return notify(mesh, numSwaps);
}

}  // namespace krGeom
