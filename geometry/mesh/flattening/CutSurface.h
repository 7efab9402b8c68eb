#pragma once

#include "kr/list.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

class MeshCache;

// A directed edge to cut along, with the triangle on whose side it runs and the one beyond it, -1
// at the mesh's boundary. An edge inside the mesh is cut in both directions. The new vertices are
// those that take the place of its ends.
struct itineraryItem {
  int tri, fromTri;
  int first, second;
  int newFirst, newSecond;

  itineraryItem() = default;
  itineraryItem(int tri, int fromTri, int first, int second)
      : tri(tri),
        fromTri(fromTri),
        first(first),
        second(second),
        newFirst(first),
        newSecond(second) {}
};

// Opens meshes along edges by doubling vertices. Triangles come as three indices each, which are
// changed in place; the mesh grows by copies of its vertices, with all channels. The adjacency is
// that of the uncut mesh.
class cutSurface {
 public:
  // Cuts the part of the mesh with the first vertex in use into a disk and tells its listeners. The
  // triangles stay together as a tree that grows from those around that vertex, and all other edges
  // are cut, also where one slit would do. That vertex stays inside: if it is a corner of a body,
  // it unrolls flat only after a slit from the outline to it, see processSingleCurveCut.
  void makeDisk(CompactMesh& mesh);

  // The two steps of makeDisk: which edges to cut, and cutting them.
  void findUnresolvedBoundary(kr::list<itineraryItem>& cut, const int* triangles, int numTriangles,
                              const MeshAdjTris& adjacency);
  void processCut(const kr::list<itineraryItem>& itinerary, int* triangles,
                  const MeshAdjTris& adjacency, CompactMesh& mesh);

  // Moves the edges over in the order of a walk along both sides of the cut. Where the mesh is no
  // surface and the walk ends early, another one begins.
  void sequenceEdges(kr::list<itineraryItem>& cut, kr::list<itineraryItem>& itinerary,
                     const int* triangles, const MeshAdjTris& adjacency);
  // Another way to cut along such a walk: a vertex is doubled each time that it comes again.
  void updateVertReferences(kr::list<itineraryItem>& itinerary, int* triangles, CompactMesh& mesh);

  // Puts the triangles around a vertex in counterclockwise order, an open fan from end to end.
  void sortFanTriangles(int vertex, int numTriangles, int* fan, const int* triangles);
  // The same, split at the edges to cut and where the fan is open.
  void sortEdgePartitions(int vertex, const kr::list<itineraryItem>& itinerary,
                          const int* triangles, const MeshAdjTris& adjacency,
                          kr::vector<kr::vector<int>>& partitions);

  // Slits the mesh along a curve, one edge after the other; of the items only `first` and `second`
  // are read. The triangles on its right get new vertices. Where the curve ends inside the mesh,
  // the slit closes.
  void processSingleCurveCut(kr::list<itineraryItem>& curve, int* triangles,
                             const MeshAdjTris& adjacency, CompactMesh& mesh, MeshCache&);
  // Adds a curve of four edges from vertex 0 on, to try that with.
  void makeSingleCurveCut(kr::list<itineraryItem>& curve, const CompactMesh& mesh,
                          MeshCache& cache);
};

}  // namespace krGeom
