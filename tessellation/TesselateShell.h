#pragma once

#include <memory>

#include "krGeom/CompactMesh.h"
#include "nq/nq_records.h"
#include "tessellation/ResultRecords.h"
#include "tessellation/Tesselator.h"

namespace krTess {

class tessShellTovra;

// Turns a shell into one triangle mesh for each face, and one line strip for each edge. Faces with
// twinned edges have the very same points there. Triangles run counter-clockwise around the faces'
// own normals. Their sides keep the chordal deviation; their middles may lie a third farther off.
//
// The shell is borrowed, and cleaned up by the constructor (krNQ::nqCleanupShell); no other thread
// may use it meanwhile. An unset deviation is a hundredth of its size, an unset normal tolerance
// 45 degrees.
class TesselateShell : public Tesselator {
 public:
  TesselateShell(nq_shell* shell, const TessellationProperties& properties);
  ~TesselateShell() override;

  // Before `compute`: lets properties that are not adaptive hold for the edges too.
  void setIsSurface();
  // Always true. A face that fails is reported on the application output and gets an empty mesh.
  bool compute() override;
  // After `compute`: gives a face a new mesh with other properties, and new ones to the others that
  // this changes, listed in `changed`. An edge is as fine as the finer of its faces. These have no
  // strips; face data and edge meshes stay. False for a face of another shell.
  bool recompute(nq_face* face, const TessellationProperties& properties, kr::vector<int>& changed);

  const nq_shell* getShell() const;
  int getNumFaces() const;
  // Faces count in the order of the shell. Null where there is no mesh, unless one is created.
  kr::Reference<krGeom::CompactMesh> getMesh(int face, bool create);
  kr::Reference<krGeom::CompactMesh> getMesh(const nq_tedge* edge, bool create);
  // The face's mesh as it is at the first call; null without one.
  const FaceData* getFaceData(int face);

 private:
  std::unique_ptr<tessShellTovra> m_impl;
};

}  // namespace krTess
