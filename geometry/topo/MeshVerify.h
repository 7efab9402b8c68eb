#pragma once

#include "krGeom/TopoMesh.h"

namespace krGeom {

// Whether a half-edge mesh is sound.
class MeshVerify {
 public:
  struct Info {
    bool checkDegenerateCorners = true;  // two edges of a face go the same way from a corner
    bool checkDuplicateEdges = true;     // two half-edges run from one vertex to the same other
    bool checkFaceLoops = true;          // a face visits a vertex twice
    bool checkVertexFans = true;         // faces meet at a vertex without being joined around it
    bool checkVertexValence = true;      // the same, also where that is one face
  };

  bool operator()(TopoMesh& mesh, const Info& info) const;
};

inline void meshVerify(const CompactMesh&) {}  // indexed meshes have nothing to check

}  // namespace krGeom
