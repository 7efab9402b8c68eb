#pragma once

#include <memory>
#include <optional>

#include "Navo/PathData.h"

class dtNavMesh;
class dtNavMeshQuery;

namespace Navo {

// Takes the triangles of a picture of the mesh, in the scene's coordinates and facing up.
struct IVisualGeometry {
  virtual ~IVisualGeometry() = default;
  virtual void begin() = 0;
  virtual void pushTriangle(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                            const krLinear::PointFlt& c) = 0;
  virtual void end() = 0;
};

// The surface on which the middle of a walker may be. Without a successful build there is none.
// Close to walls it ends a little before him: there he counts as on it all the same. One thread at
// a time, also for the queries.
class NavMesh {
 public:
  explicit NavMesh(CoordSystem coordinates);
  ~NavMesh();

  Status build(const PathData& data);  // as generated or read; a failure changes nothing

  // The height in metres between the point and the nearest surface below or above it, if that is
  // within the tolerance.
  std::optional<double> distanceToSurface(const krLinear::Point& point, double tolerance) const;

  // How far along the segment a walker gets who follows the surface that lies within the tolerance
  // of `from`. Where there is none, nothing holds him. A radius above the one that the mesh was
  // made for keeps him further from its edges; who is too near already may still move away.
  krLinear::Point moveStraight(const krLinear::Point& from, const krLinear::Point& to,
                               double radius, double tolerance) const;

  // The graph has a vertex in each polygon and an edge to each neighbour.
  int graphVertexCount() const;
  void showSurface(IVisualGeometry& picture) const;
  void showGraph(IVisualGeometry& picture) const;

 private:
  const CoordSystem m_coordinates;
  PathData::Header m_header{};
  std::unique_ptr<dtNavMesh> m_mesh;
  std::unique_ptr<dtNavMeshQuery> m_query;
};

}  // namespace Navo
