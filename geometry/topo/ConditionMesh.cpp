// Sweeps over the region: edges are swapped for better ones, then the corners of slivers go if what
// takes their place stays within the tolerance.

#include "geometry/topo/ConditionMesh.h"

#include "geometry/space/TriangleTests.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

constexpr double kSliverRatio = 0.15;  // of the longest side: thinner triangles are slivers
constexpr double kStraightness = 1.1;  // times the tolerance, for points at just that distance
constexpr int kMaxSweeps = 5;          // what is thin after these has to stay

struct BoundaryNeighbours {
  explicit BoundaryNeighbours(TopoMeshVertex v) {
    TopoMeshBoundaryIterator it;
    it.reset(v, true);
    previous = it.prevEdge().firstVertex();
    next = it.edge().secondVertex();
  }
  TopoMeshVertex previous, next;
};

// Whether one of the triangles that touch the boundary here is a needle or nearly flat.
bool isSliverCorner(TopoMeshVertex v) {
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    const TopoMeshVertex b = it.edge().secondVertex();
    if (!v.onBoundary() && !b.onBoundary()) continue;
    const krLinear::Point pa = v.point(), pb = b.point();
    const krLinear::Point pc = it.edge().prev().firstVertex().point();
    const double ab = distance(pa, pb), bc = distance(pb, pc), ca = distance(pc, pa);
    if (kSliverRatio * std::min(bc, ca) > ab || kSliverRatio * std::min(ab, bc) > ca) return true;
    if (ab > bc && ab > ca) {
      if (distance(pc, krLinear::Line(pa, pb)) < kSliverRatio * ab) return true;
    } else if (ca > ab && ca > bc) {
      if (distance(pb, krLinear::Line(pa, pc)) < kSliverRatio * ca) return true;
    }
  }
  return false;
}

// The tip of a slit has both neighbours at one place and is not straight.
bool isOnStraightBoundary(TopoMeshVertex v, double tolerance) {
  if (!v.onBoundary()) return true;
  const BoundaryNeighbours at(v);
  const krLinear::Line line(at.previous.point(), at.next.point());
  return line.direction.isValid() && distance(v.point(), line) < kStraightness * tolerance;
}

bool shouldRemove(TopoMeshVertex v, double tolerance) {
  return isSliverCorner(v) && isOnStraightBoundary(v, tolerance);
}

// Whether an inner vertex with three edges left lies on what would take its place: the triangle of
// its neighbours, or one of those beside the edges that were swapped away.
bool staysOnSurface(TopoMeshVertex v, const kr::vector<TopoMeshEdge>& swapped, double tolerance) {
  const Sphere around(v.point(), tolerance);
  const auto meets = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
    return a != v && b != v && c != v &&
           sphereTriIntersect(around, a.point(), b.point(), c.point());
  };
  const auto meetsFaceOf = [&](TopoMeshEdge e) {
    return meets(e.firstVertex(), e.secondVertex(), e.prev().firstVertex());
  };
  const TopoMeshEdge e = v.edge();
  return meets(e.secondVertex(), e.prev().firstVertex(), e.twin().prev().firstVertex()) ||
         std::any_of(swapped.begin(), swapped.end(),
                     [&](TopoMeshEdge e) { return meetsFaceOf(e) || meetsFaceOf(e.twin()); });
}

}  // namespace

ConditionMesh::ConditionMesh(TopoMesh& mesh, kr::set<TopoMeshVertex>& region,
                             krRTB::SignalArg<TopoMeshVertex>* removal)
    : m_mesh(mesh), m_region(region), m_removal(removal) {
  setupSwappers();
}

void ConditionMesh::setupSwappers() {
  const auto addVeto = [&](MeshEdgeSwapper& swapper,
                           void (ConditionMesh::*veto)(TopoMeshEdge, bool&)) {
    swapper.getVetoSignal().addCallback(
        new krRTB::Function2ArgsMember<TopoMeshEdge, bool&, ConditionMesh>(this, veto));
  };
  for (MeshEdgeSwapper* swapper : {&m_smoothing, &m_reducing, &m_lastSwap}) {
    addVeto(*swapper, &ConditionMesh::vetoOutsideRegion);
  }
  addVeto(m_smoothing, &ConditionMesh::vetoBeyondTolerance);
  addVeto(m_reducing, &ConditionMesh::vetoBeyondTolerance);
  m_smoothing.addVeto(&MeshEdgeSwapper::preserveFeatures);
  m_smoothing.addVeto(&MeshEdgeSwapper::minimizeOppositeAngleSum);
  m_reducing.addVeto(&MeshEdgeSwapper::preserveFeatures);
  m_reducing.addVeto(&MeshEdgeSwapper::preventFoldover);
}

// Both the old and the new edge must have an end in the region.
void ConditionMesh::vetoOutsideRegion(TopoMeshEdge e, bool& veto) {
  const auto hasEnd = [&](TopoMeshVertex a, TopoMeshVertex b) {
    return m_region.contains(a) || m_region.contains(b);
  };
  if (!hasEnd(e.firstVertex(), e.secondVertex()) ||
      !hasEnd(e.prev().firstVertex(), e.twin().prev().firstVertex())) {
    veto = true;
  }
}

// A swap moves the surface by the gap between the old and the new edge, where they pass each other.
void ConditionMesh::vetoBeyondTolerance(TopoMeshEdge e, bool& veto) {
  const krLinear::Point a = e.firstVertex().point(), c = e.prev().firstVertex().point();
  const krLinear::Normal across(cross(e.vector(), e.twin().prev().firstVertex().point() - c));
  if (!across.isValid() || std::abs((c - a) * across) > m_tolerance) veto = true;
}

// Only these can be swapped.
kr::set<TopoMeshEdge> ConditionMesh::findInnerEdges() const {
  kr::set<TopoMeshEdge> edges;
  for (const TopoMeshVertex v : m_region) {
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      if (it.edge().twin()) edges.insert(std::min(it.edge(), it.edge().twin()));
    }
  }
  return edges;
}

void ConditionMesh::decimate(double tolerance) {
  m_tolerance = tolerance;
  for (int i = 0; i < kMaxSweeps; ++i) {
    meshSwapEdgesRepeatedly(m_mesh, findInnerEdges(), m_smoothing);
    if (!sweep()) return;
  }
}

// Whether any vertex went. Of two neighbours on a boundary only one does.
bool ConditionMesh::sweep() {
  kr::set<TopoMeshVertex> done;
  bool changed = false;
  for (auto it = m_region.begin(); it != m_region.end();) {
    const TopoMeshVertex v = *it;
    const bool isBoundary = v.onBoundary();
    if (!shouldRemove(v, m_tolerance) || (isBoundary && done.contains(v))) {
      ++it;
      continue;
    }
    const BoundaryNeighbours neighbours(v);
    if (!eliminateVertex(v)) {
      ++it;
      continue;
    }
    it = m_region.erase(it);
    changed = true;
    if (isBoundary) {
      done.insert(neighbours.previous);
      done.insert(neighbours.next);
    }
  }
  return changed;
}

// Swaps one edge away from the vertex and returns it, or null.
TopoMeshEdge ConditionMesh::swapAround(TopoMeshVertex v, MeshEdgeSwapper& swapper) {
  for (TopoMeshEdgeVertexIterator it(v); it.valid();) {
    const TopoMeshEdge e = it.next();
    if (swapper.shouldSwap(e) && m_mesh.swapEdge(e)) return e;
  }
  return {};
}

// Deletes the vertex once so many edges are swapped away that its triangles leave one behind, or
// none on a boundary. Otherwise all edges are turned back.
bool ConditionMesh::eliminateVertex(TopoMeshVertex v) {
  const bool isBoundary = v.onBoundary();
  const int target = isBoundary ? 1 : 3;
  kr::vector<TopoMeshEdge> swapped;
  int valence = v.valence();
  while (valence > target) {
    const TopoMeshEdge e = swapAround(v, valence == 2 ? m_lastSwap : m_reducing);
    if (!e) break;
    swapped.append(e);
    --valence;
  }
  // The last triangle must hang on others, or its other corners would be left alone.
  if (valence != target ||
      (isBoundary ? !v.edge().next().twin() : !staysOnSurface(v, swapped, m_tolerance))) {
    for (int i = swapped.size(); i-- > 0;) m_mesh.swapEdge(swapped[i]);
    return false;
  }
  if (m_removal) m_removal->send(v);
  m_mesh.deleteVertex(v);
  return true;
}

}  // namespace krGeom
