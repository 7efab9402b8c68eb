#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Vertices at one place are one place of the surface, whatever their channels say: a mesh has
// several there wherever its picture, its colours or its normals change. So who asks what is open,
// and who touches whom, asks for places. Where no two vertices share one, this changes nothing.
namespace krGeom {

class MeshPlaces {
 public:
  explicit MeshPlaces(const CompactMesh& mesh);

  // The first vertex there names a place.
  int operator()(int vertex) const { return m_first[vertex]; }
  MeshTriangle operator()(const MeshTriangle& t) const {
    return {{m_first[t[0]], m_first[t[1]], m_first[t[2]]}};
  }
  bool areShared() const { return m_areShared; }  // whether any two vertices are at one place

 private:
  Array<int> m_first;
  bool m_areShared = false;
};

// The surface without its channels: the mesh's vertices, and its triangles from place to place. So
// its adjacencies are those of the places.
CompactMesh meshJoinPlaces(const CompactMesh& mesh, const MeshPlaces& places);

// What is open of all boundaries that a mesh has by its vertices: edges that lie at the same two
// places are none. Each loop names the vertices where its edges start and passes no place twice.
// `oldLoops`, if wanted, gets the loop from which each of these edges comes. Where triangles beside
// a seam are wound against each other, a rest that doesn't close is left out.
void meshJoinBoundaries(const MeshPlaces& places, const MeshBoundaries& boundaries,
                        MeshBoundaries& out, Array<int>* oldLoops = nullptr);

}  // namespace krGeom
