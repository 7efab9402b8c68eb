#pragma once

#include <algorithm>
#include <utility>

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Puts the triangles around one vertex after the other into fans: those that share an edge there.
class FanFinder {
 public:
  FanFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency)
      : m_triangles(mesh.getTriangles()), m_adjacency(adjacency), m_places(mesh.getNumVertices()) {}

  // The number of fans; 0 if an edge has more than two triangles. They are numbered by their first
  // triangles.
  int find(int vertex) {
    const int* tris = m_adjacency.triIndices(vertex);
    const int n = m_adjacency.numTris(vertex);
    m_fans.resize(n);
    bool overused = false;
    ++m_search;
    for (int i = 0; i < n; ++i) {
      m_fans[i] = i;  // leads to an earlier triangle of the fan, or to itself
      if (i > 0 && tris[i] == tris[i - 1]) join(i, i - 1);  // one that names the vertex twice
      for (const int neighbour : m_triangles[tris[i]].vertices) {
        if (neighbour == vertex) continue;
        Place& place = m_places[neighbour];
        if (place.search != m_search) place = {m_search, 0, i, -1};
        join(i, place.first);
        if (std::exchange(place.last, tris[i]) != tris[i]) ++place.numTris;
        overused = overused || place.numTris > 2;
      }
    }
    int numFans = 0;
    for (int i = 0; i < n; ++i) m_fans[i] = m_fans[i] == i ? numFans++ : m_fans[m_fans[i]];
    return overused ? 0 : numFans;
  }
  int fanOf(int i) const { return m_fans[i]; }  // of the vertex's triangle i

 private:
  struct Place {  // of a neighbour
    int search;   // the last one that met it
    int numTris;  // on the edge between them
    int first;    // the first of them, as a number in the vertex's list
    int last;     // the last one, by its own number
  };

  int root(int i) const {
    while (m_fans[i] != i) i = m_fans[i];
    return i;
  }
  void join(int i, int j) {
    const int a = root(i), b = root(j);
    m_fans[std::max(a, b)] = std::min(a, b);
  }

  const MeshTriangle* m_triangles;
  const MeshAdjTris& m_adjacency;
  Array<Place> m_places;
  int m_search = 0;
  Array<int> m_fans;
};

}  // namespace krGeom
