#pragma once

#include <vector>

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Goes on with the pictures and colours around holes in what fills them. Where several meet at the
// rim, each goes on into the hole on its side. What is the same on both sides of all seams there,
// as colours mostly are, stays as it was filled; so does all where a seam ends in the hole.
class HolePictures {
 public:
  // The surface is the mesh without its seams, with the same triangles and vertices.
  HolePictures(const CompactMesh& mesh, CompactMesh& surface, const MeshAdjTris& trianglesAt);

  void findRims(const MeshBoundaries& boundaries, const kr::list<int>& holes);  // before filling
  // Afterwards: gives the triangles from the first new one on their corners in the pictures.
  void fill(const Array<int>& vertexMap, int firstTriangle);

 private:
  struct Side {     // of a rim
    int places[2];  // on the surface
    int triangle;   // beside it
    int corners[2];
    int picture = 0, line = -1;
  };
  struct Picture {
    std::vector<int> sides;
    std::vector<const MeshAttributes*> channels;  // that differ at seams of the rim
  };
  struct Line {  // between the ends of a seam that leads through a hole
    krLinear::Point start;
    krLinear::Vector right;
    int pictures[2];  // to its left and to its right
  };

  int vertexAt(const Side& side, int end) const;  // of the mesh
  void findRim(const int* rim, int length);
  std::vector<int> findNearestSides(const Array<int>& vertexMap, int firstTriangle) const;
  int pictureOf(const MeshTriangle& triangle, const Side& nearest) const;
  void extend(int picture, int vertex) const;

  const CompactMesh& m_mesh;
  CompactMesh& m_surface;
  const MeshAdjTris& m_trianglesAt;
  std::vector<const MeshAttributes*> m_channels;  // of the mesh, without places and normals
  std::vector<Side> m_sides;
  std::vector<Picture> m_pictures;
  std::vector<Line> m_lines;
};

}  // namespace krGeom
