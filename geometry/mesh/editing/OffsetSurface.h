#pragma once

#include <optional>

#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/space/RayTracer.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// A surface that is thickened to one of its sides: against its normals, or along them by a negative
// distance. The mesh and its adjacency are referred to.
class OffsetSurface {
 public:
  OffsetSurface(const CompactMesh& mesh, const MeshBoundaries& boundaries,
                const MeshAdjTris& adjacency, double distance);
  OffsetSurface(const OffsetSurface&) = delete;

  const CompactMesh& mesh() const { return m_mesh; }
  const MeshAdjTris& adjacency() const { return m_adjacency; }
  double distance() const { return m_distance; }

  krLinear::Point point(int vertex) const { return m_mesh.getVertices()[vertex].asPoint(); }
  // The number of the piece to which a vertex belongs, -1 if it has no triangles.
  int pieceOf(int vertex) const { return m_pieces[vertex]; }
  // Whether that has a rim.
  bool isSheet(int vertex) const {
    return pieceOf(vertex) >= 0 && m_hasRim.isBitSet(pieceOf(vertex));
  }
  // Of a triangle. Invalid without an area.
  const krLinear::Normal& normal(int triangle) const { return m_normals[triangle]; }
  // The other triangle that has the edge from a to b, -1 for none.
  int across(int triangle, int a, int b) const;

  // Where the surface is closest to a place.
  struct Foot {
    int triangle;  // -1 if none has an area
    krLinear::Point point;
    double gap;     // in distances
    double height;  // over the triangle there to which it is steepest: less than the gap at edges
    bool isInside;  // whether the place is on the side to which the surface is thickened
  };
  Foot footOf(const krLinear::Point& place) const;

  // For isSurfaceBetween. Each thread needs a copy of its own.
  const RayTracer& tracer() const { return *m_tracer; }

 private:
  krLinear::Normal computeNormal(int triangle) const;
  double heightOver(const MeshCoord& foot, const krLinear::Vector& gap) const;

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  const double m_distance;
  const Octree m_octree;
  OctreeTris m_tris;
  const MeshClosestPoint m_closest;
  std::optional<RayTracer> m_tracer;
  Array<krLinear::Normal> m_normals;
  const Array<int> m_pieces;
  BitVector m_hasRim;  // for each piece
};

// The shortest way that keeps the distance from the planes of these triangles, in distances.
// Nothing where they face each other, or nearly so.
std::optional<krLinear::Vector> findWayFrom(const OffsetSurface& surface, const int* triangles,
                                            int numTriangles);

// Whether the straight way between two places leads through the surface.
bool isSurfaceBetween(RayTracer& tracer, const krLinear::Point& a, const krLinear::Point& b);

}  // namespace krGeom
