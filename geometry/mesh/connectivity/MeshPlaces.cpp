#include "geometry/mesh/connectivity/MeshPlaces.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

// -0 lies where 0 does.
unsigned bitsOf(float x) { return std::bit_cast<unsigned>(x + 0.0f); }

std::uint64_t hashOf(const MeshVertex& p) {
  constexpr std::uint64_t kFactor = 0x9e3779b97f4a7c15;  // spreads all bits to the highest ones
  return ((bitsOf(p.x) * kFactor + bitsOf(p.y)) * kFactor + bitsOf(p.z)) * kFactor;
}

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

void MeshPlaces::renumber(const Remap& vertices) {
  const Array<int> before = m_first;
  Array<int> now(before.size());  // of each place that was, counted from 1
  m_first.resize(vertices.getRangeSize());
  for (int v = 0; v < before.size(); ++v) {
    if (vertices(v) < 0) continue;
    int& first = now[before[v]];
    if (first == 0) first = vertices(v) + 1;
    m_first[vertices(v)] = first - 1;
  }
}

// Without channels there are no seams, so nobody will ask for the places.
MeshSeams::MeshSeams(const CompactMesh& mesh)
    : m_mesh(mesh),
      m_places(VertexChannels(mesh).isEmpty() ? MeshPlaces() : MeshPlaces(mesh)),
      m_channels(mesh) {
  if (m_places.areShared()) meshAdjTris(meshJoinPlaces(mesh, m_places), m_trianglesAt);
}

MeshSeams::Side MeshSeams::across(int triangle, int corner) const {
  if (!m_places.areShared()) return {};
  const MeshTriangle* triangles = m_mesh.getTriangles();
  const int a = triangles[triangle][corner], b = triangles[triangle][nextCorner(corner)];
  const int from = m_places(a), to = m_places(b), pivot = quietEnd(m_trianglesAt, from, to);
  Side found;
  for (int i = 0; i < m_trianglesAt.numTris(pivot); ++i) {
    const int other = m_trianglesAt.triIndices(pivot)[i];
    const MeshTriangle corners = m_places(triangles[other]);
    const int edge = findEdge(corners, from, to);
    if (other == triangle || edge < 0 || repeatsVertex(corners)) continue;
    const bool runsSameWay = corners[edge] == from;
    const int c = triangles[other][edge], d = triangles[other][nextCorner(edge)];
    if (m_channels.agree(a, runsSameWay ? c : d) && m_channels.agree(b, runsSameWay ? d : c)) {
      continue;
    }
    if (found.triangle >= 0) return {};
    found = {other, edge, runsSameWay};
  }
  return found;
}

MeshPlaces MeshSeams::join(const MeshAdjTris& adjacency) const {
  MeshPlaces joined;
  Array<int>& first = joined.m_first;
  first.resize(m_mesh.getNumVertices());
  std::iota(first.begin(), first.end(), 0);
  if (!m_places.areShared()) return joined;
  const auto findFirst = [&](int v) {
    while (first[v] != v) v = first[v] = first[first[v]];
    return v;
  };
  const auto unite = [&](int v, int w) {
    const auto [lower, upper] = std::minmax({findFirst(v), findFirst(w)});
    if (lower == upper) return;
    first[upper] = lower;
    joined.m_areShared = true;
  };
  const MeshTriangle* triangles = m_mesh.getTriangles();
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    for (int i = 0; i < 3; ++i) {
      const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
      const int pivot = quietEnd(adjacency, a, b);
      const int* tris = adjacency.triIndices(pivot);
      const auto isBeside = [&](int other) {
        return other != t && findEdge(triangles[other], a, b) >= 0;
      };
      if (std::any_of(tris, tris + adjacency.numTris(pivot), isBeside)) continue;
      const Side beyond = across(t, i);
      if (beyond.triangle < 0) continue;
      const int c = triangles[beyond.triangle][beyond.corner];
      const int d = triangles[beyond.triangle][nextCorner(beyond.corner)];
      unite(a, beyond.runsSameWay ? c : d);
      unite(b, beyond.runsSameWay ? d : c);
    }
  }
  for (int v = 0; v < first.size(); ++v) first[v] = first[first[v]];  // ascending, so that is all
  return joined;
}

CompactMesh meshJoinPlaces(const CompactMesh& mesh, const MeshPlaces& places) {
  CompactMesh joined(mesh.getNumVertices(), mesh.getVertices(), nullptr, nullptr, nullptr);
  joined.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    joined.getTriangles()[t] = places(mesh.getTriangles()[t]);
  }
  return joined;
}

}  // namespace krGeom
