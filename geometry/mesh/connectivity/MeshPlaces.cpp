#include "geometry/mesh/connectivity/MeshPlaces.h"

#include <algorithm>
#include <bit>

#include "geometry/mesh/elements/EdgeOrder.h"

namespace krGeom {
namespace {

// -0 lies where 0 does.
unsigned bitsOf(float x) { return std::bit_cast<unsigned>(x + 0.0f); }

std::uint64_t hashOf(const MeshVertex& p) {
  constexpr std::uint64_t kFactor = 0x9e3779b97f4a7c15;  // spreads all bits to the highest ones
  return ((bitsOf(p.x) * kFactor + bitsOf(p.y)) * kFactor + bitsOf(p.z)) * kFactor;
}

// Boundary edges from place to place.
class OpenEdges {
 public:
  OpenEdges(const MeshPlaces& places, const MeshBoundaries& boundaries)
      : m_vertices(boundaries.getSequence().indices()),
        m_edges(boundaries.getSequence().numIndices()),
        m_loopOf(m_edges.size()),
        m_isOpen(m_edges.size()) {
    int numPlaces = 0;
    for (int loop = 0, e = 0; loop < boundaries.size(); ++loop) {
      for (int first = e, end = e + boundaries.getLength(loop); e < end; ++e) {
        m_edges[e] = {{places(m_vertices[e]), places(m_vertices[e + 1 < end ? e + 1 : first])}};
        m_loopOf[e] = loop;
        numPlaces = std::max(numPlaces, m_edges[e][0] + 1);
      }
    }
    findOpen(numPlaces);
    Array<int> starts;
    for (int e = 0; e < m_edges.size(); ++e) {
      if (m_isOpen.isBitSet(e)) starts.append(m_edges[e][0]), starts.append(e);
    }
    m_leaving.assignFromPairs(numPlaces, starts.size() / 2, starts.data());
    m_onPath.resize(numPlaces);
  }

  void trace(MeshBoundaries& out, Array<int>* oldLoops) {
    for (int e = 0; e < m_edges.size(); ++e) {
      if (m_isOpen.isBitSet(e)) traceFrom(e);
    }
    if (oldLoops) oldLoops->clear();
    for (kr::vector<int>& loop : m_loops) {
      for (int& edge : loop) {
        if (oldLoops) oldLoops->append(m_loopOf[edge]);
        edge = m_vertices[edge];
      }
    }
    MeshSequence(m_loops).swap(out.getSequence());
  }

 private:
  void findOpen(int numPlaces) {
    Array<MeshLine> edges = m_edges;
    const Array<int> order = sortEdges(numPlaces, edges);
    for (int begin = 0, end; begin < order.size(); begin = end) {
      const MeshLine& edge = edges[order[begin]];
      for (end = begin + 1; end < order.size() && sameEnds(edge, edges[order[end]]);) ++end;
      if (end == begin + 1 && edge[0] != edge[1]) m_isOpen.setBit(order[begin]);
    }
  }

  void traceFrom(int first) {
    for (int e = first; e >= 0; e = next(e)) {
      m_isOpen.clearBit(e);
      m_path.append(e);
      m_onPath[m_edges[e][0]] = m_path.size();
      if (const int place = m_onPath[m_edges[e][1]]) cutLoop(place - 1);
      if (m_path.isEmpty()) return;
    }
    leavePath(0);
  }
  void cutLoop(int from) {
    kr::vector<int> loop;
    for (int i = from; i < m_path.size(); ++i) loop.append(m_path[i]);
    m_loops.append(loop);
    leavePath(from);
  }
  void leavePath(int from) {
    for (int i = from; i < m_path.size(); ++i) m_onPath[m_edges[m_path[i]][0]] = 0;
    m_path.setSize(from);
  }

  // Where several leave, the one that belongs to the same triangles by its vertex and loop.
  int next(int e) const {
    const int place = m_edges[e][1];
    int found = -1;
    for (int i = 0; i < m_leaving.getSetSize(place); ++i) {
      const int other = m_leaving.getSet(place)[i];
      if (!m_isOpen.isBitSet(other)) continue;
      if (found < 0 || m_loopOf[other] == m_loopOf[e]) found = other;
    }
    return found;
  }

  const int* m_vertices;  // where each edge starts
  Array<MeshLine> m_edges;
  Array<int> m_loopOf;
  BitVector m_isOpen;     // and not yet part of a loop
  ArrayOfSets m_leaving;  // the open edges that start at each place
  kr::vector<int> m_path;
  Array<int> m_onPath;  // where each place stands on the path, counted from 1; 0 for the others
  kr::vector<kr::vector<int>> m_loops;
};

}  // namespace

// A table of vertices finds each place in constant time.
MeshPlaces::MeshPlaces(const CompactMesh& mesh) : m_first(mesh.getNumVertices()) {
  const int n = mesh.getNumVertices();
  const MeshVertex* vertices = mesh.getVertices();
  const int numBits = std::bit_width(unsigned(n) + n / 2);
  Array<int> table(1 << numBits);  // counted from 1
  for (int v = 0; v < n; ++v) {
    m_first[v] = v;
    if (!(vertices[v] == vertices[v])) continue;  // not a number: nowhere
    unsigned slot = hashOf(vertices[v]) >> (64 - numBits);
    while (table[slot] && !(vertices[table[slot] - 1] == vertices[v])) {
      slot = (slot + 1) & (table.size() - 1);
    }
    if (table[slot])
      m_first[v] = table[slot] - 1, m_areShared = true;
    else
      table[slot] = v + 1;
  }
}

CompactMesh meshJoinPlaces(const CompactMesh& mesh, const MeshPlaces& places) {
  CompactMesh joined(mesh.getNumVertices(), mesh.getVertices(), nullptr, nullptr, nullptr);
  joined.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    joined.getTriangles()[t] = places(mesh.getTriangles()[t]);
  }
  return joined;
}

void meshJoinBoundaries(const MeshPlaces& places, const MeshBoundaries& boundaries,
                        MeshBoundaries& out, Array<int>* oldLoops) {
  OpenEdges(places, boundaries).trace(out, oldLoops);
}

}  // namespace krGeom
