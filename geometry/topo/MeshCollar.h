#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"
#include "krLinear/Point.h"

namespace krGeom {

// Samples a curve on a mesh for a band of surface that is to be attached along it. The mesh, its
// adjacency and its boundaries must outlive this.
class MeshCollar {
 public:
  struct Params {
    bool computeCurvature = false;  // also prints it
    bool intervalsFromPath = true;  // as many as the path has points
    int numIntervals = 0;           // else this many of equal length; 0: only the path's points
    double cornerAngle = 0.17453292519943295;  // vertices whose edges' cosine is below 1 minus this
  };
  struct Point {
    krLinear::Point position;
    krLinear::Vector normal;     // against those of the mesh's triangles
    krLinear::Vector direction;  // in the surface, across the curve
    double curvature = 0;        // half that of the section in that direction
  };

  MeshCollar(const CompactMesh& mesh, const MeshAdjTris& adjacency,
             const MeshBoundaries& boundaries)
      : m_mesh(mesh), m_adjacency(adjacency), m_boundaries(boundaries) {}

  // Along a boundary loop from a to b, with the loop or against it. Here `direction` leads into the
  // mesh. The length is 0, and there are no points, when a or b is not on the loop.
  double getDistance(const MeshCoord& a, const MeshCoord& b, int boundary, bool forward) const;
  void getPoints(const MeshCoord& a, const MeshCoord& b, const Params& params, int boundary,
                 bool forward, kr::vector<Point>& out) const;

  // Add the points of a curve, or of its stretch between a and b in either order. Here `direction`
  // leads to the left of the curve. The parameters have no effect.
  void getPoints(const Params& params, const MeshCurve& curve, kr::vector<Point>& out) const;
  void getPoints(const MeshCoord& a, const MeshCoord& b, const Params& params,
                 const MeshCurve& curve, kr::vector<Point>& out) const;

 private:
  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  const MeshBoundaries& m_boundaries;
};

}  // namespace krGeom
