#pragma once

#include <optional>

#include "tessellation/plane/Tess2dConstrainedTriangulate.h"
#include "tessellation/shell/tessImprintQuads.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"
#include "tessellation/surface/TurnEdges.h"

namespace krTess {

// Marks those quads and samples as inside, on or outside the face that have no mark yet. Only the
// ones near a loop are tested one by one.
void classifyQuadTree(const ShellFaceTesselation* face, SurfaceQuad* root);

// Triangulates a trimmed face in its parameter plane: the loops are the border, the samples inside
// are further points and the imprinted lines are bridges. It serves face after face, on one thread.
class TessFaceToCompactMeshTriangulator {
 public:
  // All is borrowed. Without a tree the loops alone are used.
  void initFace(ShellFaceTesselation* face, SurfaceQuad* root, const tessImprintQuads& imprint);
  // For this face: triangles that stray further from the surface, or are turned over, are split.
  void keepWithin(double deviation) { m_deviation = deviation; }

  // Boundary points are the mesh's first vertices, in the order of the loops. Triangles run
  // counter-clockwise in (u, v). False, with the mesh untouched, when no triangle results.
  bool computeCDT(krGeom::CompactMesh& mesh);

 private:
  bool computeCDT(bool withInvalidHoles);
  bool init(bool withInvalidHoles);
  void getBoundaries(bool withInvalidHoles);
  int getSamples();
  void scalePoints();
  double foldWidth() const;
  bool triangulate();
  bool triangulateTouching();
  bool finalize(krGeom::CompactMesh& mesh);

  ShellFaceTesselation* m_face = nullptr;
  SurfaceQuad* m_root = nullptr;
  const tessImprintQuads* m_imprint = nullptr;
  std::optional<double> m_deviation;

  compactMeshWorkSpace m_workSpace;
  kr::vector<krLinear::Point2> m_points;  // the uvs, scaled to be about as long as in space
  kr::vector<int> m_successors;           // of the boundary points, with the face on the left
  kr::vector<NeighbourFaces> m_neighbours;
  kr::vector<int> m_indices, m_loopSizes;
  Tess2dConstrainedTriangulate m_triangulator;
};

}  // namespace krTess
