#pragma once

#include <memory>

#include "tessellation/Tesselator.h"
#include "tessellation/shell/TessFaceToCompactMeshTriangulator.h"
#include "tessellation/surface/SampleGrid.h"

namespace krTess {

// Tessellates one trimmed face, which it borrows.
//
// For a face of a shell the driver calls tesselateFaceAndImprint, then does the same for all
// neighbours, since these add samples to the common edges, and then calls computeFaceTriangulation
// and freeQuadTree. Face numbers and counts are for messages.
class tessFaceTesselator : public Tesselator {
 public:
  // For `compute`.
  tessFaceTesselator(const nq_face* face, const TessellationProperties& properties, int setting)
      : Tesselator(properties), m_setting(setting), m_bareFace(face) {}
  // For the steps.
  tessFaceTesselator(ShellFaceTesselation* face, const TessellationProperties& properties,
                     int setting)
      : Tesselator(properties), m_setting(setting), m_face(face) {}

  // Tessellates a kernel face as if it were alone. Meanwhile it is taken out of its shell, which no
  // other thread may use.
  bool compute() override;
  krGeom::CompactMesh* getFaceMesh();

  // The next two steps. False, doing nothing, when it has run and not been enabled again.
  bool tesselateFaceAndImprint(int face, int faceCount);
  bool isTesselatedAndImprinted() const { return m_imprinted; }
  void enableTesselateAndImprint() { m_imprinted = false; }
  // Builds and classifies the quad tree.
  bool computeFaceTesselation(int face, int faceCount);
  void computeQuadBoundaryImprint(int face, int faceCount);

  // Triangles run counter-clockwise around the face's own normal. Failures are reported.
  bool computeFaceTriangulation(int face, int faceCount, krGeom::CompactMesh& mesh,
                                TessFaceToCompactMeshTriangulator& triangulator);
  void freeQuadTree();

  bool isProcessed() const { return m_processed; }
  void setProcessed() { m_processed = true; }
  ShellFaceTesselation* getFaceTesselation() const { return m_face; }
  int getSetting() const { return m_setting; }  // only kept

  // The driver's own.
  int visitStamp = 0, cost = 0;

 private:
  SurfaceQuad* buildAdaptiveTree();
  SurfaceQuad* buildGridTree();

  int m_setting;
  const nq_face* m_bareFace = nullptr;
  kr::Reference<krGeom::CompactMesh> m_faceMesh;

  ShellFaceTesselation* m_face = nullptr;
  std::unique_ptr<SurfaceQuadAllocator> m_allocator;
  SampleGrid m_grid;
  SurfaceQuad* m_root = nullptr;
  tessImprintQuads m_imprint;
  bool m_imprinted = false, m_processed = false;
};

}  // namespace krTess
