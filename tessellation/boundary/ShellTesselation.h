#pragma once

#include <set>

#include "tessellation/TessellationProperties.h"
#include "tessellation/boundary/OverlappingBoundaries.h"
#include "tessellation/boundary/ShellFaceTesselation.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

// Where the quad tree of one face after the other is built.
struct SurfaceWorkArea {
  SurfaceQuadAllocator allocator{1000};
  kr::vector<double> uKnots, vKnots;
  kr::vector<int> uMults, vMults;
};

// The boundaries of a shell, all sampled before any face is triangulated: each edge once for both
// of its faces, and with one common point at each vertex. It also holds the scratch space that the
// faces share. For one thread; the shell is borrowed.
class ShellTesselation : public TessellationProperties {
 public:
  ShellTesselation(const nq_shell* shell, const TessellationProperties& properties)
      : TessellationProperties(properties), m_shell(shell) {}

  // Without this, edges are sampled adaptively whatever the properties say.
  void setIsSurface() { m_isSurface = true; }
  void compute();
  // Samples the edges of a face whose samples have been cleared, with settings of its own. Their
  // ends stay where they were. Returns the other faces that have new samples on their edges: where
  // a finer edge crosses a coarse one, that one gets finer too, and so on.
  std::set<int> retessellateBoundary(int face, TessellationProperties properties);

  int getNumFaces() const { return m_faces.size(); }
  ShellFaceTesselation& getFace(int i) const { return *m_faces[i]; }

  EdgeSamples& getEdgeSamples(bool clear);
  SurfaceWorkArea& getSurfaceWorkArea() { return m_surfaceWorkArea; }
  OverlappingBoundaries& getOverlappingBoundaries() { return m_overlapping; }

  // For diagnosis: writes files "tess_..." about every face to the current folder.
  void dumpBoundaries() const;

 private:
  void assemble();
  std::set<int> tessellateBoundaries(int face);
  void detachLoopsWithoutPolygon();
  void joinShellVertices();

  const nq_shell* m_shell;
  kr::vector<kr::Reference<ShellFaceTesselation>> m_faces;
  bool m_isSurface = false;
  EdgeSamples m_edgeSamples;
  SurfaceWorkArea m_surfaceWorkArea;
  OverlappingBoundaries m_overlapping;
};

}  // namespace krTess
