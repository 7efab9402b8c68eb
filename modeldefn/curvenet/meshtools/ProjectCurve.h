#pragma once

#include <deque>

#include "geometry/space/Segment.h"
#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/MeshCoord.h"
#include "krGeom/adjacency.h"
#include "krNQ/NQShared.h"

namespace krModeling {

// Joins straight pieces that lie on a mesh into chains, but only in a triangle, across an edge that
// two share, or through a vertex. The mesh must outlive it.
class MeshMergeSegments {
 public:
  explicit MeshMergeSegments(const krGeom::CompactMesh& mesh) : m_mesh(&mesh) {}

  // The ids of the pieces' ends index `coords`. Each chain is appended twice: as a spline of degree
  // 1 with its points at the parameters 1, 2, 3 ..., and as their places on the mesh.
  void operator()(kr::list<krNQ::NQSharedHandle<nq_spline>>& curves,
                  std::deque<std::deque<krGeom::MeshCoord>>& chains,
                  const std::deque<krGeom::Segment>& pieces,
                  const std::deque<krGeom::MeshCoord>& coords, double tolerance) const;

 private:
  const krGeom::CompactMesh* m_mesh;
};

struct MeshProjectCurveData {
  // Given, and not owned.
  int numPoints = 0;
  const float* points = nullptr;  // three numbers each
  const krGeom::CompactMesh* mesh = nullptr;
  const krGeom::MeshAdjTris* adjacency = nullptr;
  krLinear::Normal direction;
  double tolerance = 0;  // ends this near are joined

  // Appended to, as by MeshMergeSegments.
  kr::list<krNQ::NQSharedHandle<nq_spline>> curves;
  std::deque<std::deque<krGeom::MeshCoord>> meshCoords;

  // Vertices within this share of the tolerance are on the curve. Each segment snaps to them by
  // itself, so that a chain may step back or skip a triangle there.
  double snapShare = 0.1;
};

// Casts a polyline onto every layer of a mesh, along the direction and against it. Nothing comes of
// missing input.
void meshProjectCurve(MeshProjectCurveData& data);

}  // namespace krModeling
