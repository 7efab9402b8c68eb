#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

class MeshSeams;

// Whether neighbouring triangles are wound the same way, so that they pass their common edge in
// opposite directions; and makes them so, also across seams. Where each triangle has corners of its
// own, as in many files, meshCompact comes before. Normals that then point against all triangles
// around them turn along. The mesh and its adjacency are referred to.
class MeshOrient {
 public:
  MeshOrient(CompactMesh& mesh, const MeshAdjTris& adjacency);

  // Every piece takes on the winding of its lowest triangle; of those that only touch, the ones
  // with less area turn. When one cannot, like a Moebius band, the work stops there, and what was
  // turned stays so.
  void orient();
  void orientByArea();  // the same, but pieces take on the winding that most of their area has
  // The same without a word to others, and with vertex normals left as they are. Returns the
  // triangles that are turned now. If it doesn't stop, all other pieces are done, too, and of those
  // that touch the ones turn that would take away from the volume.
  Array<int> turnNeighbours(bool stopsAtConflict);

  bool isOriented() const { return m_oriented; }
  bool isOrientable() const { return m_orientable; }  // not known before orient()
  // All triangles that orient() has seen, or after a failure those around it.
  const BitVector& getAffectedTriangles() const { return m_visited; }

 private:
  bool search(int first, const MeshSeams& seams, Array<int>& turned);
  void turnLargerPart(int start, int firstTurned, Array<int>& turned);
  bool settlePieces(const Array<int>& starts, const MeshSeams& seams, bool isOutward,
                    Array<int>& turned);

  CompactMesh* m_mesh;
  const MeshAdjTris* m_adjacency;
  BitVector m_visited;
  Array<int> m_queue;
  int m_conflict = -1;
  bool m_isByArea = false;
  bool m_oriented;
  bool m_orientable;
};

bool meshOriented(const CompactMesh& mesh, const MeshAdjTris& adjacency);
bool meshMakeOriented(CompactMesh& mesh, const MeshAdjTris& adjacency);  // false when it cannot

// With their normals and those at their corners.
void meshTurnOver(CompactMesh& mesh, const MeshAdjTris& adjacency, const Array<int>& triangles);

// Turns the triangles of each closed piece so that it encloses a positive volume, and returns them.
// Elsewhere neither side is the outer one, and all stays as it is.
BitVector meshTurnOutward(CompactMesh& mesh, const MeshAdjTris& adjacency);

}  // namespace krGeom
