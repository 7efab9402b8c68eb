#pragma once

#include <array>
#include <complex>
#include <map>
#include <vector>

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Goes on with the pictures around holes in what fills them. A hole on a seam has one picture on
// each side, or two parts of one; then the seam goes on through it, from where it meets the rim to
// where it leaves it again. Where more meet, a seam ends in the hole or holes touch, nothing is
// changed.
class HolePictures {
 public:
  // The surface is the mesh without its seams, with the same triangles and vertices.
  HolePictures(const CompactMesh& mesh, CompactMesh& surface, const MeshAdjTris& trianglesAt)
      : m_mesh(mesh), m_surface(surface), m_trianglesAt(trianglesAt) {}

  // Before filling: lays the pictures around the hole out as one, so that new vertices get their
  // places in that.
  void unfold(const MeshBoundaries& boundaries, const kr::list<int>& holes);
  // Afterwards: gives the triangles from the first new one on their corners in the pictures.
  void fold(const Array<int>& vertexMap, int firstTriangle);

 private:
  using Place = std::complex<double>;  // in a picture
  struct Hole {
    std::array<Place, 2> ends[2];  // of the seam, in each of the two pictures
    double areas[2] = {0, 0};      // of triangles at the rim, below 0 in a mirrored one
    Place bring(Place p, int from, int to) const;
  };
  struct Corner {  // of the rim, with the mesh's vertices in the triangles before and behind it
    int vertexBefore = -1, vertexBehind = -1;
    double area = 0;  // of the triangle behind, in its picture
  };
  struct RimVertex {
    int hole = -1;
    int vertices[2] = {-1, -1};  // of the mesh, in the two pictures
    MeshUV before{};             // what the surface had
  };

  void unfold(const int* rim, int length);
  Place placeOf(int vertex) const;
  std::vector<Corner> findCorners(const int* rim, int length) const;
  std::vector<int> findHoleOfVertices(const Array<int>& vertexMap, int firstTriangle) const;

  const CompactMesh& m_mesh;
  CompactMesh& m_surface;
  const MeshAdjTris& m_trianglesAt;
  std::vector<Hole> m_holes;
  std::map<int, RimVertex> m_rims;  // by their places
};

}  // namespace krGeom
