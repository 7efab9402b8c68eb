// A cut starts on one loop and climbs, from vertex to vertex, a field that is 0 there and 1 on the
// loops to reach, and harmonic in between. So cuts run straight and keep apart from each other. The
// field's matrix is factored once, and each cut solves with it anew.

#include "geometry/topo/CutRegion.h"

#include <algorithm>
#include <cfloat>

#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/mesh/measuring/MeshCurvature.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

constexpr double kCutOnLoop = -0.1, kCutInside = -0.2;  // what earlier cuts hold in the field

// How strongly the face of a half-edge draws its ends together.
double weightOf(TopoMeshEdge e) {
  const krLinear::Point corner = e.prev().firstVertex().point();
  return cotangent(e.firstVertex().point() - corner, e.secondVertex().point() - corner);
}

SparseMatrix makeLaplacian(const TopoMesh& mesh, int size) {
  SparseMatrix laplacian(size);
  VisitMarks isListed(size);
  Array<double> weights(size);  // of the current vertex's edges, by their other ends
  kr::vector<int> others;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    isListed.clear();
    others.clear();
    const auto add = [&](TopoMeshVertex other, double weight) {
      const int id = int(other.hash());
      if (other == v) return;
      if (isListed.mark(id)) others.append(id);
      weights[id] += weight;
    };
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      const TopoMeshEdge out = it.edge(), in = out.prev();
      add(out.secondVertex(), weightOf(out));
      add(in.firstVertex(), weightOf(in));
    }
    kr::vector<SparseElement>& row = laplacian.row(int(v.hash()));
    double sum = 0;
    for (const int other : others) {
      const double weight = std::exchange(weights[other], 0);
      row.append(SparseElement(other, -weight));
      sum += weight;
    }
    row.append(SparseElement(int(v.hash()), sum));
  }
  return laplacian;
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
      const int opposite = (n / 2 + last.cutEnds.back().vertexIndex) % n;
      buildCutSpecificTarget(current, 0, opposite, current);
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
  m_boundaryVertices.clear();
  m_cutVertices.clear();
  Array<int> given;
  for (const Loop& loop : m_loops) {
    for (const TopoMeshVertex v : loop.vertices) {
      if (m_boundaryVertices.insert(v).second) given.append(int(v.hash()));
    }
  }
  m_laplacian = makeLaplacian(m_mesh, size);
  const BitVector reached = findConnectedRows(m_laplacian, given);
  for (int v = 0; v < size; ++v) {
    if (!reached.isBitSet(v)) given.append(v);
  }
  SparseMatrix interior;
  interior.copy(m_laplacian, given, m_interiorIndex);
  return m_interior.factorize(interior);
}

// From 0 on the source to 1 on the goals.
void CutRegion::setupScalarField(int source, const BitVector& goals) {
  for (int i = 0; i < m_loops.size(); ++i) {
    const bool isEnd = i == source || goals.isBitSet(i);
    for (const TopoMeshVertex v : m_loops[i].vertices) {
      field(v) = isEnd && onCut(v) ? kCutOnLoop : goals.isBitSet(i) ? 1 : 0;
    }
  }
  NVector values(m_interior.size());
  for (const TopoMeshVertex v : m_boundaryVertices) {
    for (const SparseElement& e : m_laplacian.row(int(v.hash()))) {
      const int row = m_interiorIndex(e.column);
      if (row >= 0) values[row] -= e.value * field(v);
    }
  }
  m_interior.solve(values);
  // Obtuse triangles may make values that only goals should have.
  for (int v = 0; v < m_field.size(); ++v) {
    const int row = m_interiorIndex(v);
    if (row >= 0) m_field[v] = std::min(values[row], 1 - 3 * krLinear::epsilonTol);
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

// The cut may end on another loop that lies in its way.
bool CutRegion::buildCutSpecificTarget(int from, int to, int index, int& reached) {
  BitVector goals(m_loops.size());
  goals.setBit(to);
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
  if (nearest < 0 || !buildCutSpecificTarget(from, nearest, -1, target)) return false;
  const bool isNew = !visited.isBitSet(target);
  visited.setBit(target);
  return isNew;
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
