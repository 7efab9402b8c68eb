#pragma once

#include "krGeom/CompactMesh.h"
#include "krNQ/nqCompactSurface.h"
#include "tessellation/ResultRecords.h"
#include "tessellation/Tesselator.h"

namespace krTess {

// Turns an untrimmed surface into triangles with normals and uvs. The surface must outlive it.
// Triangles run counter-clockwise in (u, v), whether or not the normals are flipped.
class TesselateSurface : public Tesselator {
 public:
  TesselateSurface(const krNQ::nqCompactSurface& surface, const TessellationProperties& properties,
                   bool flipNormals);
  ~TesselateSurface() override;

  // False when tessellation is off, the surface is empty or a fixed grid gives no triangle.
  bool compute() override;

  const krNQ::nqCompactSurface& getSurface() const { return m_surface; }
  bool getFlipNorm() const { return m_flipNormals; }
  kr::Reference<krGeom::CompactMesh> getMesh() const { return m_mesh; }
  // The mesh as it is at the first call.
  const FaceData& getSurfaceData();
  // From now on it is for the caller to delete that data.
  void releaseSurfaceData() { m_ownsData = false; }

 private:
  bool computeFixed();

  const krNQ::nqCompactSurface& m_surface;
  FaceData* m_data = nullptr;
  bool m_ownsData = true;
  bool m_flipNormals;
  kr::Reference<krGeom::CompactMesh> m_mesh;
};

}  // namespace krTess
