#pragma once

#include <vector>

#include "tessellation/mesh/TessToCompactConverter.h"

namespace krTess {

class tessMeshFace;

// Writes the triangles of a region that are valid and inside into a compact mesh, as strips of at
// most 14 that cross no seam and no crease. A loop of four edges of which one is degenerate counts
// as a triangle; other polygons are left out. One builder serves one thread, region after region.
class tessTriStripBuilder {
 public:
  virtual ~tessTriStripBuilder() = default;

  void build(const tessMeshRegion* region, krGeom::CompactMesh* mesh);

 private:
  // Each edge ends at its vertex of the strip; from the third on it lies in a triangle of its own.
  using Strip = kr::vector<const tessMeshEdge*>;
  enum class State : char { Free, Visited, Used };

  void verifyValid(const tessMeshRegion& region);
  void growStripFromFace(const tessMeshFace& face);
  void greedyStrip(const tessMeshEdge* edge, Strip& strip);
  const tessMeshEdge* greedyBackup(const tessMeshEdge* edge, int depth);
  bool continueAcrossEdge(const tessMeshEdge* edge) const;
  void mark(const tessMeshEdge* edge, State state);
  void markFaces(const Strip& strip, State state);

  std::vector<State> m_states;  // by the id of the face
  Strip m_best, m_candidate;
  TessToCompactConverter m_converter;
};

}  // namespace krTess
