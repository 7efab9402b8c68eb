#pragma once

#include "geometry/mesh/elements/MeshCache.h"
#include "kr/vector.h"
#include "krOS/AppOutput.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

class ConjugateGradient;
class NVector;
class SparseMatrix;
class SurfaceRim;

struct boundaryEdge {
  int from = -1, to = -1;
};

// A triangle whose angles are to be kept, with a shape that tells them.
struct shapedTriangle {
  MeshTriangle corners;
  krLinear::Point shape[3];
  double weight;
};

// Unfolds a mesh into the plane with as little change of its angles as possible, and writes the
// result into its UVs, and into its STs if there are any: the longer side goes from 0 to 1. A sheet
// that is only bent is unrolled without any stretch, also with holes. What goes wrong is told on
// the application output. The mesh must outlive this object.
class reparameterizeMesh {
 public:
  explicit reparameterizeMesh(CompactMesh& mesh) : m_mesh(mesh) {}
  reparameterizeMesh(const reparameterizeMesh&) = delete;
  reparameterizeMesh& operator=(const reparameterizeMesh&) = delete;

  // Vertices at the same place are merged for the computation, but not those of a sheet that
  // unrolls better as it is, such as a folded carton or a band that was cut open. With false also
  // not if that would change the number of boundaries. At first true.
  void enableMeshCompact(bool enable) { m_keepsCompaction = enable; }
  // Allows meshes that are closed or have handles: they are cut open first, again only for the
  // computation. At first true.
  void enableMeshCutSurface(bool enable) { m_cutsSurface = enable; }

  // False, and nothing changed, when it was cancelled or cannot be done, as with several pieces,
  // even if these touch at corners.
  //
  // The halves of a closed mesh come to lie on each other, although the result is true. To unfold
  // it, open it before by cutSurface::makeDisk, and switch enableMeshCompact off.
  bool flatten(krUtil::Progress& progress);
  bool flatten();

 private:
  using Boundary = kr::vector<boundaryEdge>;
  using Boundaries = kr::vector<Boundary>;

  void prepareMesh(krUtil::Progress& progress, Remap& remap);
  int findOutlineToKeep(const CompactMesh& sheet, int numBoundariesJoined, const Remap& joined);
  void joinInside(int outline, krUtil::Progress& progress, Remap& remap);
  int countBoundaries();
  bool makeDisk(Boundaries& boundaries);
  bool testDegenerate(int triangle, int a, int b, int c) const;
  int getMeshGenus(Boundaries& boundaries);
  kr::vector<SurfaceRim> findSheetRims(const CompactMesh& mesh, const MeshBoundaries& loops);
  int getExtremeVerts(const Boundaries& boundaries, const kr::vector<SurfaceRim>& sheetRims,
                      int (&fixed)[2]) const;
  krLinear::AffineMatrix determineRotMatrix(const Boundary& outer, const int (&fixed)[2]) const;
  void rotateAndProject(const Boundary& outer, kr::vector<krLinear::Point>& plane,
                        const int (&fixed)[2]) const;
  int buildFreeIndex(Array<int>& freeIndex, const int (&fixed)[2]);
  void fillHoles(const Boundaries& boundaries, int outer, const kr::vector<SurfaceRim>& sheetRims,
                 const kr::vector<krLinear::Point>& plane, kr::vector<shapedTriangle>& holes);
  void setupCG(SparseMatrix& a, NVector& b, const kr::vector<krLinear::Point>& plane,
               const Array<int>& freeIndex, const kr::vector<shapedTriangle>& holes,
               double leastHeight) const;
  bool iterateCG(ConjugateGradient& solver, krUtil::Progress& progress) const;
  int doCG(kr::vector<krLinear::Point2>& solution, const int (&fixed)[2],
           const kr::vector<krLinear::Point>& plane, const Array<int>& freeIndex, int numFree,
           const kr::vector<shapedTriangle>& holes, krUtil::Progress& progress);
  int solve(kr::vector<krLinear::Point2>& solution, const int (&fixed)[2],
            const kr::vector<krLinear::Point>& plane, const Array<int>& freeIndex, int numFree,
            const kr::vector<shapedTriangle>& holes, double leastHeight,
            krUtil::Progress& progress) const;
  void applyUvsToMesh(const kr::vector<krLinear::Point2>& solution, const Remap& remap);

  CompactMesh& m_mesh;
  CompactMesh m_copy;
  SimpleMeshCache m_cache;  // of the copy
  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
  bool m_keepsCompaction = true;
  bool m_cutsSurface = true;
};

}  // namespace krGeom
