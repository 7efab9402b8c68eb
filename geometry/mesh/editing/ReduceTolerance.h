#pragma once

#include <array>
#include <optional>

#include "geometry/mesh/editing/ReduceStar.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "krUtil/Progress.h"

namespace krGeom {

// Keeps a mesh that is being decimated within a tolerance of the places that were removed. Each is
// attached to the triangle closest to it, so that the triangle can go only if others come as close.
class ReduceTolerance {
 public:
  // The cache is that of the mesh, and `removed` gets the places in the order in which they go.
  ReduceTolerance(const CompactMesh& mesh, SimpleMeshCache& cache, double tolerance,
                  const Array<krLinear::Point>& removed);

  void beginIteration(int numCandidates, krUtil::Progress& progress);
  // Whether the filled star may take the place of its vertex, which then counts as removed.
  bool accept(const ReduceStar& star);
  // Before and after the mesh gets its new triangles.
  void beforeChange();
  void afterChange(const Remap& vertexMap);
  void endIteration();

  double getDeviation() const { return m_deviation; }  // of the removed places from the mesh

 private:
  // What a place shows of pictures: (u, v) and (s, t).
  using Texel = std::array<float, 4>;
  using Texels = std::array<Texel, 2>;  // on both sides of a seam
  Texel texelAt(int vertex) const;
  Texels texelsOf(const ReduceStar& star) const;
  bool shows(const Texel& texel, const ReduceStar& star, TopoMeshFace face,
             const MeshCoordBase& place) const;

  bool isNear(const krLinear::Point& p, const ReduceStar& star, const Texel* texel = nullptr) const;
  bool isNear(const krLinear::Point& p, const krLinear::Point& a, const krLinear::Point& b,
              const krLinear::Point& c) const;
  bool keepsPlaces(const ReduceStar& star) const;
  bool keepsAttached(const ReduceStar& star) const;
  bool keepsOpenings(const ReduceStar& star);
  bool isCovered(const krLinear::Point& a, const krLinear::Point& b);
  int findTriangle(const MeshAdjTris& adjacency, const MeshTriangle& corners) const;

  const CompactMesh& m_mesh;
  SimpleMeshCache& m_cache;
  const double m_tolerance;
  const bool m_hasPicture;
  const Array<krLinear::Point>& m_removed;
  kr::vector<Texels> m_texels;  // of the removed places

  CompactMesh m_old;  // the surface as it was at the start
  std::optional<MeshClosestPoint> m_closestOld;
  double m_deviation = 0;
  ArrayOfSets m_attached;  // to each triangle, as indices of removed places
  Array<MeshTriangle> m_oldTriangles;

  int m_iteration = 0, m_numCandidates = 0, m_expectedIterations = 1;
  double m_usedShare = 0;
  krUtil::Progress m_progress;  // of the iteration
};

}  // namespace krGeom
