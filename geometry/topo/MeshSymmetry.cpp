/*
 * Mirrors what lies above a plane to its other side and joins the two halves along their open
 * edges. A cut removes the faces with a corner below the plane, then a set of faces is copied with
 * its vertices, and quads fill the gap between open edges and their images. One operation mirrors
 * all faces that remain and links twins, the other takes only a band along the boundary. Seams are
 * looked up after the cut, which removes half-edges and opens others, and listeners are told last,
 * when the mesh is complete.
 */
#include "geometry/topo/MeshSymmetry.h"

#include <algorithm>
#include <cmath>

#include "geometry/topo/MeshTwin.h"
#include "kr/vector.h"

namespace krGeom {
namespace {

using Faces = kr::vector<TopoMeshFace>;
using MirrorMap = kr::unordered_map<TopoMeshEntity, TopoMeshEntity>;
using Seams = kr::unordered_map<TopoMeshEdge, TopoMeshEdge>;

// A half-edge on a seam has no twin either, but the surface goes on there, and a quad would put a
// wall into it.
bool isOpen(TopoMeshEdge e, const Seams& seams) { return !e.twin() && !seams.contains(e); }

// Rounding to floats, which meshes hold, puts points farther off the plane the larger their
// coordinates are.
bool isBelow(const krLinear::Point& p, const krLinear::Plane& plane) {
  // At least 1, so that the tolerance does not shrink to nothing near the origin.
  const double size = std::max({1.0, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  return plane.eval(p) < -krLinear::epsilonTolFlt * size;
}

// Vertices in the plane stay.
void cut(TopoMesh& mesh, const krLinear::Plane& plane,
         kr::unordered_set<TopoMeshVertex>& removedVertices) {
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    if (!isBelow(v.point(), plane)) continue;
    while (v.edge()) mesh.deleteFace(v.edge().face());
  }
  for (TopoMeshVertex v = mesh.firstVertex(); v;) {
    // Read before v is deleted, as the walk could not go on from it afterwards.
    const TopoMeshVertex next = v.next();
    // Holds also for vertices above the plane whose faces all reached below it, and for those that
    // had no face before.
    if (!v.edge()) {
      removedVertices.insert(v);
      mesh.deleteVertex(v);
    }
    v = next;
  }
}

// Adds the images of the faces and their vertices, wound the other way, and the quads between the
// boundary and its image.
void mirror(TopoMesh& mesh, const krLinear::Plane& plane, const Faces& faces, const Seams& seams,
            MirrorMap& mirrorMap) {
  krLinear::AffineMatrix matrix;
  matrix.mirror(plane);
  const auto image = [&](TopoMeshVertex v) {
    // The map also records what is copied already, so faces that share a corner share its image,
    // and linkTwins can join them.
    TopoMeshEntity& there = mirrorMap[v];
    if (!there.vertex()) there = mesh.allocCopy(v, matrix, true);
    return there.vertex();
  };
  kr::vector<std::pair<TopoMeshVertex, TopoMeshVertex>> boundary;
  for (const TopoMeshFace face : faces) {
    kr::vector<TopoMeshVertex> corners;
    const int n = face.numVertices();
    TopoMeshEdge e = face.edge();
    for (int i = 0; i < n; ++i, e = e.next()) {
      corners.append(image(e.firstVertex()));
      if (isOpen(e, seams)) boundary.append({e.firstVertex(), e.secondVertex()});
    }
    std::reverse(corners.begin(), corners.end());
    mirrorMap[face] = mesh.allocFace(corners);
  }
  // The face runs from a to b and its reversed image from b' to a'. The quad b, a, a', b' runs
  // against both, which keeps the orientation the same all round.
  for (const auto& [a, b] : boundary) mesh.allocQuad(b, a, image(a), image(b));
}

// The faces with a boundary edge, then those across their edges.
Faces findBoundaryBand(const TopoMesh& mesh, const Seams& seams) {
  const auto onBoundary = [&](TopoMeshFace face) {
    const int n = face.numVertices();
    TopoMeshEdge e = face.edge();
    for (int i = 0; i < n; ++i, e = e.next()) {
      if (isOpen(e, seams)) return true;
    }
    return false;
  };
  Faces band;
  kr::unordered_set<TopoMeshFace> found;
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) {
    if (onBoundary(f) && found.insert(f).second) band.append(f);
  }
  // numOuter is fixed before anything is appended, so the neighbours of neighbours stay out.
  for (int i = 0, numOuter = band.size(); i < numOuter; ++i) {
    const int n = band[i].numVertices();
    TopoMeshEdge e = band[i].edge();
    for (int k = 0; k < n; ++k, e = e.next()) {
      const TopoMeshFace across = e.twin().face();
      if (across && found.insert(across).second) band.append(across);
    }
  }
  return band;
}

void notify(TopoMesh& mesh) {
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

}  // namespace

void makeSymmetric(TopoMesh& mesh, const krLinear::Plane& plane, MirrorMap& mirrorMap) {
  mirrorMap.clear();
  kr::unordered_set<TopoMeshVertex> removedVertices;
  cut(mesh, plane, removedVertices);
  Faces faces;
  // Listed before mirroring, or the images would be mirrored in their turn.
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) faces.append(f);
  mirror(mesh, plane, faces, findSeams(mesh), mirrorMap);
  linkTwins(mesh);
  notify(mesh);
}

void makeSymmetric(TopoMesh& mesh, const krLinear::Plane& plane) {
  MirrorMap mirrorMap;
  makeSymmetric(mesh, plane, mirrorMap);
}

void makeSymmetricable(TopoMesh& mesh, const krLinear::Plane& plane,
                       kr::unordered_set<TopoMeshVertex>& removedVertices) {
  // Adds to removedVertices without clearing it, unlike mirrorMap in makeSymmetric.
  cut(mesh, plane, removedVertices);
  MirrorMap mirrorMap;
  const Seams seams = findSeams(mesh);
  mirror(mesh, plane, findBoundaryBand(mesh, seams), seams, mirrorMap);
  notify(mesh);
}

void makeSymmetricable(TopoMesh& mesh, const krLinear::Plane& plane) {
  kr::unordered_set<TopoMeshVertex> removedVertices;
  makeSymmetricable(mesh, plane, removedVertices);
}

std::unique_ptr<TopoMesh> computeSymmetricCopy(const TopoMesh& mesh, const krLinear::Plane& plane,
                                               MirrorMap& mirrorMap) {
  // mirrorMap keeps its old content in this case.
  if (!plane.isValid()) return nullptr;
  auto copy = std::make_unique<TopoMesh>(mesh);
  makeSymmetric(*copy, plane, mirrorMap);
  return copy;
}

}  // namespace krGeom
