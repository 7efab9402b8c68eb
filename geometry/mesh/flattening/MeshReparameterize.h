#pragma once

#include <complex>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Remap.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// Unfolds a mesh into the plane with as little change of its angles as possible, and writes the
// result into its UVs, and into its STs if there are any: the longer side goes from 0 to 1. The
// picture is never mirrored, but may come out turned. A sheet that is only bent is unrolled without
// any stretch, also with holes. What goes wrong is told on the application output. The mesh must
// outlive this object.
class reparameterizeMesh {
 public:
  explicit reparameterizeMesh(CompactMesh& mesh) : m_mesh(mesh) {}
  reparameterizeMesh(const reparameterizeMesh&) = delete;
  reparameterizeMesh& operator=(const reparameterizeMesh&) = delete;

  // Vertices at the same place are merged for the computation, but not those of a sheet that
  // unrolls better as it is, such as a folded carton or a band that was cut open, or that lies on
  // itself, as under a hem. With false also not if that would change the number of boundaries. At
  // first true.
  void enableMeshCompact(bool enable) { m_keepsCompaction = enable; }
  // Allows meshes that are closed or have handles: they are cut open first, again only for the
  // computation. At first true.
  void enableMeshCutSurface(bool enable) { m_cutsSurface = enable; }

  // False, and nothing changed, when it was cancelled or cannot be done, as with several pieces,
  // even if these touch at corners.
  //
  // A dome is refused after meshCompact, which leaves triangles without an area at its top. Take
  // these away by meshRemoveDuplicateTris between the two.
  //
  // A folded carton is to be unrolled before its vertices are merged or its panels get their own:
  // then nothing tells any more which ones hang together, and the picture may be wrong.
  //
  // A closed mesh is opened at its seam, where vertices are at the same place. Without one its
  // halves come to lie on each other, although the result is true. To unfold it, open it before by
  // cutSurface::makeDisk. A tube becomes a ring, which shrinks towards one end; for a flat pattern,
  // slit it before from rim to rim by cutSurface::processSingleCurveCut.
  //
  // Lengths in the UVs are the true ones divided by the square root of the mesh's area over that of
  // its UVs, see meshArea; exactly so where nothing is stretched.
  //
  // What is curved both ways, such as a gore of a dome, is stretched inside, while its outline
  // keeps its proportions. So for a pattern whose seams fit, take the length of the outline over
  // that in the UVs instead; the seams of a quarter of a dome differ by 6 %.
  bool flatten(krUtil::Progress& progress);
  bool flatten();

 private:
  bool applyUvsToMesh(const kr::vector<std::complex<double>>& places, const Remap& remap);

  CompactMesh& m_mesh;
  bool m_keepsCompaction = true;
  bool m_cutsSurface = true;
};

}  // namespace krGeom
