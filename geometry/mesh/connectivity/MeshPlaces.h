#pragma once

#include "geometry/mesh/elements/MeshChannels.h"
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
  // To be told when vertices went and the others got new numbers in the same order.
  void renumber(const Remap& vertices);

 private:
  friend class MeshSeams;
  MeshPlaces() = default;

  Array<int> m_first;
  bool m_areShared = false;
};

// The surface without its channels: the mesh's vertices, and its triangles from place to place. So
// its adjacencies are those of the places.
CompactMesh meshJoinPlaces(const CompactMesh& mesh, const MeshPlaces& places);

// Leads over seams, the edges on which the surface goes on though its vertices end: two triangles
// have them at the same two places, with vertices that differ in a channel. Where these are alike
// the mesh was cut, which counts as a seam only if asked for. Where bodies touch, each has its own
// seams. Triangles of the mesh, which is referred to, may be turned over meanwhile.
class MeshSeams {
 public:
  enum Kind { kSeams, kSeamsAndCuts };
  explicit MeshSeams(const CompactMesh& mesh, Kind kind = kSeams);

  struct Side {  // of a triangle, from a corner to the next one
    int triangle = -1, corner = 0;
    bool runsSameWay = false;
    bool isOneOfSeveral = false;  // as where bodies touch; chosen by the winding of all of them
  };
  // What lies beyond an edge; its triangle is -1 for nothing, and where another triangle has the
  // same vertices.
  Side across(int triangle, int corner) const;
  // Whether two of its corners are at one place, as at the poles of many textured balls. The
  // surface goes on beside it as if it weren't there.
  bool isCollapsed(int triangle) const;

  // The places of the surface without the seams. Vertices that no seam joins are apart, wherever
  // they are. Where the surface narrows to a point, this is one place.
  MeshPlaces join() const;

 private:
  Side choose(int triangle, int corner, int pivot) const;
  bool separateNecks(MeshPlaces& joined) const;
  void closeNecks(const BitVector& isNeck, const MeshPlaces& before, MeshPlaces& joined) const;

  const CompactMesh& m_mesh;
  const VertexChannels m_channels;
  const Kind m_kind;
  MeshPlaces m_places;
  MeshAdjTris m_trianglesAt;  // each place; empty if none is shared
};

}  // namespace krGeom
