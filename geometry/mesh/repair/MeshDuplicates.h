#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Numbers of triangles that show nothing, or nothing new.
struct MeshDuplicateTrisResult {
  kr::vector<int> duplicates;         // same vertices as another one that is not listed
  kr::vector<int> repeatedVertices;   // a vertex at two corners
  kr::vector<int> coincidentCorners;  // two vertices at one place

  explicit operator bool() const {
    return !duplicates.isEmpty() || !repeatedVertices.isEmpty() || !coincidentCorners.isEmpty();
  }
  void getBadTriangles(const CompactMesh& mesh, kr::vector<int>& out) const;  // all, ascending
};

bool meshDuplicateTris(const CompactMesh& mesh, MeshDuplicateTrisResult& result);  // found any?

// Leads through the triangles that have the same vertices, however they are wound: from each one to
// the next, and from the last to the first. One that has them for itself leads to itself.
Array<int> meshNextAlike(const CompactMesh& mesh);

// Also removes the vertices that only those triangles use. The surface stays closed where a
// triangle goes because its corners are at one place: they become one vertex, if they agree in all
// channels.
void meshRemoveDuplicateTris(CompactMesh& mesh, const MeshAdjTris& adjacency,
                             const MeshDuplicateTrisResult& result);
void meshRemoveDuplicateTris(CompactMesh& mesh, const MeshAdjTris& adjacency);

// Makes the vertices follow each other as the strips and fans use them. One that comes up again
// within the last n vertices is used again, else doubled. What only lines or polygons use comes
// last, and the triangles become those of the strips and fans. A mesh without any stays as it is.
void meshRemapStripsAndFans(CompactMesh& mesh, int n);

}  // namespace krGeom
