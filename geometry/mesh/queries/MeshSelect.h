#pragma once

#include <deque>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Edits a selection of vertices and one of triangles, which get the mesh's size first. The mesh,
// its adjacency and the selections are referred to.
class MeshSelect {
 public:
  MeshSelect(CompactMesh& mesh, const MeshAdjTris& adjacency);  // the mesh's own selections
  MeshSelect(const CompactMesh& mesh, const MeshAdjTris& adjacency, BitVector& triangles,
             BitVector& vertices);

  BitVector& getSelectedVertices();
  BitVector& getSelectedTriangles();

  // Adds the vertices that the matrix brings into the polygon, of which x and y count.
  void selectVertices(const krLinear::ProjMatrix& matrix,
                      const kr::vector<krLinear::Point>& polygon);

  // These select nothing else.
  void selectTrianglesFromVertices(int minSelectedCorners);
  void selectAllTrianglesFromVertices();
  void selectVerticesFromTriangles();

  // Makes the selected vertices a region: triangles with two of them, two more rings around, and
  // all their corners.
  void selectRegionFromVertices();

  // Adds the triangles that share a vertex with a selected one; unless it is to be one ring only,
  // again and again.
  void selectTrianglesRecursive(bool oneRing);
  void invertTriangleSelection();
  // Adds the triangles around the corner on which a place lies, else around the ends of its edge,
  // else around all corners of its triangle.
  void selectAffectedTriangles(const std::deque<MeshCoord>& coords, double tolerance);

 private:
  void selectWithCorners(int minSelectedCorners);
  void selectTrisAdjacentToVert(int vertex, BitVector& triangles);

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  BitVector& m_triangles;
  BitVector& m_vertices;
};

kr::Reference<MeshSubset> meshSubsetFromSelection(const CompactMesh& mesh,
                                                  const BitVector& triangles,
                                                  const BitVector& vertices);
kr::Reference<MeshSubset> meshSelectedSubset(const CompactMesh& mesh);  // its own selections

}  // namespace krGeom
