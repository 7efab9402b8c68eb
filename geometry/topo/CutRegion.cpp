#include "geometry/topo/CutRegion.h"

#include <algorithm>
#include <cfloat>

#include "geometry/mesh/MeshBoundary.h"
#include "geometry/mesh/MeshCurvature.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

constexpr double kCutOnLoop = -0.1, kCutInside = -0.2;  // what earlier cuts hold in the field

double cotangentOpposite(TopoMeshEdge e) {
  const krLinear::Point corner = e.prev().firstVertex().point();
  return cotangent(e.firstVertex().point() - corner, e.secondVertex().point() - corner);
}

// How strongly a value at one end of the edge draws that at the other.
double weightOf(TopoMeshEdge e) {
  return cotangentOpposite(e) + (e.twin() ? cotangentOpposite(e.twin()) : 0);
}

int indexOf(const kr::vector<TopoMeshVertex>& vertices, TopoMeshVertex v) {
  const auto found = std::find(vertices.begin(), vertices.end(), v);
  return found == vertices.end() ? -1 : int(found - vertices.begin());
}

}  // namespace

bool CutRegion::Loop::leadsTo(int loop) const {
  return std::any_of(cutEnds.begin(), cutEnds.end(),
                     [&](const CutEnd& end) { return end.otherLoop == loop; });
}

CutRegion::CutRegion(const TopoMesh& mesh) : m_mesh(mesh) {
  kr::vector<kr::vector<TopoMeshEdge>> boundary;
  meshComputeBoundary(mesh, boundary);
  for (const kr::vector<TopoMeshEdge>& edges : boundary) {
    Loop loop;
    for (const TopoMeshEdge e : edges) loop.vertices.append(e.firstVertex());
    m_loops.append(loop);
  }
}

// First a chain of cuts through all loops, each to the nearest one left, and back to the first;
// then more until every loop has two.
bool CutRegion::cutIt(kr::vector<kr::unordered_set<TopoMeshFace>>& regions) {
  regions.clear();
  if (m_loops.size() > 1) {
    if (!preprocess()) return false;
    BitVector visited(m_loops.size());
    visited.setBit(0);
    int current = 0;
    while (visited.numSet() < m_loops.size() &&
           buildCutUnvisitedTarget(current, current, visited)) {
    }
    if (visited.numSet() == m_loops.size()) {  // start opposite to where the chain arrived
      const Loop& last = m_loops[current];
      const int n = last.vertices.size();
      buildCutSpecificTarget(current, 0, (n / 2 + last.cutEnds.back().vertexIndex) % n);
    }
    if (!finishOff(0)) return false;
  }
  enumerateSubRegions(regions);
  return true;
}

// ---- The field: harmonic inside, given on the loops, so that it rises evenly from loop to loop

bool CutRegion::preprocess() {
  int size = 0;
  for (TopoMeshVertex v = m_mesh.firstVertex(); v; v = v.next()) size = int(v.hash()) + 1;
  m_field.resize(size);
  m_interiorIndex.resize(size);
  std::fill(m_interiorIndex.begin(), m_interiorIndex.end(), -1);
  m_boundaryVertices.clear();
  m_cutVertices.clear();
  m_interiorVertices.clear();

  for (const Loop& loop : m_loops) {
    for (const TopoMeshVertex v : loop.vertices) m_boundaryVertices.insert(v);
  }
  const auto reachFrom = [&](TopoMeshVertex v) {
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      const TopoMeshVertex other = it.edge().secondVertex();
      int& index = m_interiorIndex[int(other.hash())];
      if (index >= 0 || onBoundary(other) || weightOf(it.edge()) == 0) continue;
      index = m_interiorVertices.size();
      m_interiorVertices.append(other);
    }
  };
  for (const TopoMeshVertex v : m_boundaryVertices) reachFrom(v);
  for (int i = 0; i < m_interiorVertices.size(); ++i) reachFrom(m_interiorVertices[i]);

  SparseMatrix matrix(m_interiorVertices.size());
  for (int i = 0; i < matrix.size(); ++i) {
    for (TopoMeshEdgeVertexIterator it(m_interiorVertices[i]); it.valid(); it.next()) {
      const double weight = weightOf(it.edge());
      const int other = m_interiorIndex[int(it.edge().secondVertex().hash())];
      if (other >= 0) matrix.addToElement(i, other, -weight);
      matrix.addToElement(i, i, weight);
    }
  }
  return m_laplacian.factorize(matrix);
}

// From 0 on the source to 1 on the goals.
void CutRegion::setupScalarField(int source, const BitVector& goals) {
  for (int i = 0; i < m_loops.size(); ++i) {
    const bool isEnd = i == source || goals.isBitSet(i);
    for (const TopoMeshVertex v : m_loops[i].vertices) {
      field(v) = isEnd && onCut(v) ? kCutOnLoop : goals.isBitSet(i) ? 1 : 0;
    }
  }
  NVector values(m_interiorVertices.size());
  for (int i = 0; i < values.size(); ++i) {
    for (TopoMeshEdgeVertexIterator it(m_interiorVertices[i]); it.valid(); it.next()) {
      const TopoMeshVertex other = it.edge().secondVertex();
      if (onBoundary(other)) values[i] += weightOf(it.edge()) * field(other);
    }
  }
  m_laplacian.solve(values);
  // Obtuse triangles may make values that only goals should have.
  for (int i = 0; i < values.size(); ++i) {
    field(m_interiorVertices[i]) = values[i] > 1 ? 1 - 3 * krLinear::epsilonTol : values[i];
  }
}

// ---- Cuts, which go up the field as steeply as they can

TopoMeshVertex CutRegion::findStartVertexOnBoundary(int loop, int& index) const {
  TopoMeshVertex start;
  double steepest = 0;
  const kr::vector<TopoMeshVertex>& vertices = m_loops[loop].vertices;
  for (int i = 0; i < vertices.size(); ++i) {
    if (field(vertices[i]) < 0) continue;
    for (TopoMeshEdgeVertexIterator it(vertices[i]); it.valid(); it.next()) {
      const double slope = field(it.edge().secondVertex()) / it.edge().vector().length();
      if (!(slope > steepest)) continue;
      steepest = slope;
      start = vertices[i];
      index = i;
    }
  }
  return start;
}

// The vertex at which the line ends: on a goal, or on another loop where it cannot rise any more.
// Null when it gets stuck elsewhere.
TopoMeshVertex CutRegion::buildGradientLine(TopoMeshVertex start) {
  m_cutVertices.insert(start);
  TopoMeshVertex current = start;
  for (;;) {
    TopoMeshEdge best;
    double steepest = 0;
    for (TopoMeshEdgeVertexIterator it(current); it.valid(); it.next()) {
      const TopoMeshVertex other = it.edge().secondVertex();
      if (onCut(other)) continue;
      const double slope = (field(other) - field(current)) / it.edge().vector().length();
      if (!(slope > steepest)) continue;
      steepest = slope;
      best = it.edge();
    }
    if (!best) return current != start && onBoundary(current) ? current : TopoMeshVertex();
    current = best.secondVertex();
    m_cutVertices.insert(current);
    m_cutEdges.insert(best);
    if (best.twin()) m_cutEdges.insert(best.twin());
    if (field(current) >= 1) return current;
  }
}

// Cuts from the vertex of the source with that index, or from the best one if it has none.
bool CutRegion::doGradientWalk(int source, const BitVector& goals, int index, int& reached) {
  setupScalarField(source, goals);
  for (const TopoMeshVertex v : m_cutVertices) {
    if (!onBoundary(v)) field(v) = kCutInside;
  }
  const kr::vector<TopoMeshVertex>& vertices = m_loops[source].vertices;
  const TopoMeshVertex start = index >= 0 && index < vertices.size()
                                   ? vertices[index]
                                   : findStartVertexOnBoundary(source, index);
  const TopoMeshVertex end = start ? buildGradientLine(start) : TopoMeshVertex();
  for (int i = 0; i < m_loops.size() && end; ++i) {
    const int otherIndex = i == source ? -1 : indexOf(m_loops[i].vertices, end);
    if (otherIndex < 0) continue;
    m_loops[source].cutEnds.append({index, otherIndex, i});
    m_loops[i].cutEnds.append({otherIndex, index, source});
    reached = i;
    return true;
  }
  return false;
}

bool CutRegion::buildCutSpecificTarget(int from, int to, int index) {
  BitVector goals(m_loops.size());
  goals.setBit(to);
  int reached;
  return doGradientWalk(from, goals, index, reached);
}

bool CutRegion::buildCutAnyTarget(int from, int& reached, bool skipConnected) {
  BitVector goals(m_loops.size());
  for (int i = 0; i < m_loops.size(); ++i) {
    if (i != from && !(skipConnected && m_loops[from].leadsTo(i))) goals.setBit(i);
  }
  return doGradientWalk(from, goals, -1, reached);
}

double CutRegion::distanceBetween(int loop, int other) const {
  double nearest2 = DBL_MAX;
  for (const TopoMeshVertex v : m_loops[loop].vertices) {
    const krLinear::Point p = v.point();
    for (const TopoMeshVertex w : m_loops[other].vertices) {
      nearest2 = std::min(nearest2, distance2(p, w.point()));
    }
  }
  return nearest2;
}

bool CutRegion::buildCutUnvisitedTarget(int from, int& target, BitVector& visited) {
  int nearest = -1;
  double least = DBL_MAX;
  for (int i = 0; i < m_loops.size(); ++i) {
    if (i == from || visited.isBitSet(i)) continue;
    const double distance = distanceBetween(from, i);
    if (distance < least) least = distance, nearest = i;
  }
  if (nearest < 0 || !buildCutSpecificTarget(from, nearest, -1)) return false;
  visited.setBit(nearest);
  target = nearest;
  return true;
}

bool CutRegion::finishOff(int root) {
  if (m_loops.size() == 2) {
    if (m_loops[0].cutEnds.isEmpty()) {  // well if they are apart already
      kr::vector<kr::unordered_set<TopoMeshFace>> pieces;
      enumerateSubRegions(pieces);
      return pieces.size() > 1;
    }
    int reached;
    return m_loops[0].cutEnds.size() > 1 || buildCutAnyTarget(0, reached, false);
  }
  for (int i = 0; i < m_loops.size(); ++i) {
    BitVector open(m_loops.size());
    for (int k = 0; k < open.size(); ++k) open.setBit(k);
    while (m_loops[i].cutEnds.size() < 2) {
      if (!connect(i, root, open)) return false;
    }
  }
  return true;
}

// Makes cuts from the loop on until one leads to the root. From where none can be made, it goes on
// along an earlier cut to a loop that is still open.
bool CutRegion::connect(int loop, int root, BitVector& open) {
  do {
    open.clearBit(loop);
    if (int reached; buildCutAnyTarget(loop, reached, true)) {
      loop = reached;
      continue;
    }
    int next = 0;
    while (next < m_loops.size() && !(open.isBitSet(next) && m_loops[loop].leadsTo(next))) ++next;
    if (next == m_loops.size()) return false;
    open.clearBit(next);
    loop = next;
  } while (loop != root && !m_loops[loop].leadsTo(root));
  return true;
}

void CutRegion::enumerateSubRegions(kr::vector<kr::unordered_set<TopoMeshFace>>& regions) const {
  kr::unordered_set<TopoMeshFace> visited;
  for (TopoMeshFace face = m_mesh.firstFace(); face; face = face.next()) {
    if (!visited.insert(face).second) continue;
    regions.append(kr::unordered_set<TopoMeshFace>());
    kr::vector<TopoMeshFace> open = {face};
    while (!open.isEmpty()) {
      const TopoMeshFace f = open.back();
      open.eraseBack();
      regions.back().insert(f);
      TopoMeshEdge e = f.edge();
      do {
        const TopoMeshFace across = e.twin().face();
        if (across && !m_cutEdges.contains(e) && visited.insert(across).second) open.append(across);
        e = e.next();
      } while (e != f.edge());
    }
  }
}

}  // namespace krGeom
