#pragma once

#include <span>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"
#include "krLinear/Point.h"

namespace krGeom {

// A boundary loop as it runs within the surface, which lies to its left. Bending the surface
// changes nothing here, so this tells the shape that the loop has when the surface is unrolled.
class SurfaceRim {
 public:
  SurfaceRim(const CompactMesh& mesh, const MeshAdjTris& adjacency,
             const MeshAdjVertices& neighbours, std::span<const int> ring);

  // By how much it turns to the left in all, in radians. The outline of a flat sheet turns by 2 pi
  // and its holes by -2 pi; curvature beyond the rim, or in the sheet, adds to that. The end of a
  // tube turns by 0.
  double turn() const { return m_turn; }
  // Whether it nearly turns by that much.
  bool turnsBy(double angle) const;

  // A hole's loop in the plane, with a length of 1. The vertices come in the order of the ring.
  kr::vector<krLinear::Point> unrollHole() const;

 private:
  struct Vertex {
    double turn;
    double length;  // of the edge that follows
  };
  kr::vector<Vertex> m_vertices;
  double m_turn = 0, m_length = 0;
};

// By how much the angles around the vertices inside miss a full turn, summed up in radians. 0 for a
// sheet that is only bent, so that it can be unrolled without any stretch.
double curvatureInside(const CompactMesh& mesh, const MeshBoundaries& boundaries);

}  // namespace krGeom
