/*
 * Times two mesh operations against OpenMesh: linking half-edges, and reducing a mesh to a tenth.
 * Each comparison hands bench::compare() two functions, krGeom's first, and both work on the same
 * ball, which makePeer() converts.
 */
#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>
#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

#include "geometry/mesh/MeshReduce.h"
#include "geometry/mesh/TestMeshes.h"
#include "geometry/topo/MeshTwin.h"
#include "krUtil/Progress.h"
#include "tools/Compare.h"

// All on one thread, on a bumpy ball of a million triangles.
namespace {

using namespace krGeom;
using PeerMesh = OpenMesh::TriMesh_ArrayKernelT<>;

PeerMesh makePeer(const CompactMesh& mesh) {
  PeerMesh peer;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    const MeshVertex& p = mesh.getVertices()[v];
    peer.add_vertex({p.x, p.y, p.z});
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    // Vertices were added in order, so a vertex number serves as its handle.
    peer.add_face(PeerMesh::VertexHandle(a), PeerMesh::VertexHandle(b), PeerMesh::VertexHandle(c));
  }
  return peer;
}

void compareTwins(const CompactMesh& mesh) {
  TopoMesh unlinked;
  kr::vector<TopoMeshVertex> vertices;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    vertices.append(unlinked.allocVertex(mesh.getVertices()[v].asPoint()));
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    unlinked.allocTriangle(vertices[a], vertices[b], vertices[c]);
  }
  constexpr int kRounds = 3;
  // meshTwin() changes its mesh, so each call takes a fresh copy off the back. The copies are made
  // outside the timed functions and must last for all calls: back() on an empty vector is
  // undefined.
  std::vector<TopoMesh> copies(kRounds + 1, unlinked);
  // add_face() links half-edges as it goes, so building the whole peer mesh is what stands against
  // meshTwin().
  bench::compare(
      "meshTwin, OpenMesh half-edges", 0.7,
      [&] {
        meshTwin(copies.back());
        copies.pop_back();
      },
      [&] { bench::keep(makePeer(mesh)); }, kRounds);
}

void compareReduction(const CompactMesh& mesh) {
  const PeerMesh peer = makePeer(mesh);
  bench::compare(
      "decimation to 10 %, OpenMesh", 0.2,
      [&] {
        CompactMesh copy = mesh;
        krUtil::Progress progress;
        kr::vector<krLinear::Point> removed;
        meshReduceToFraction(copy, 0.1, progress, removed);
        std::printf("%d\n", copy.getNumVertices());
      },
      [&] {
        PeerMesh copy = peer;
        OpenMesh::Decimater::DecimaterT<PeerMesh> decimater(copy);
        OpenMesh::Decimater::ModQuadricT<PeerMesh>::Handle quadrics;
        decimater.add(quadrics);
        // Without this limit, the quadric error does not end the reduction before the wanted
        // vertex count.
        decimater.module(quadrics).unset_max_err();
        decimater.initialize();
        decimater.decimate_to(copy.n_vertices() / 10);
        // The decimater just marks what goes; this removes it, and counts towards the time.
        copy.garbage_collection();
        bench::keep(copy);
      },
      1);
}

}  // namespace

int main() {
  const CompactMesh mesh = test::makeBall(500);
  compareTwins(mesh);
  compareReduction(mesh);
}
