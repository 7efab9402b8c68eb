/*
 * Times mesh routines of this library against those of OpenMesh, meshoptimizer and CGAL, and
 * reduction against itself at two sizes. Each comparison is given two functions, and where there
 * is another library, its function comes second. Linking and reduction change their input, so they
 * get a fresh copy for each run.
 */
#include <CGAL/Polygon_mesh_processing/measure.h>
#include <CGAL/Simple_cartesian.h>
#include <CGAL/Surface_mesh.h>
#include <CGAL/Surface_mesh_parameterization/LSCM_parameterizer_3.h>
#include <CGAL/Surface_mesh_parameterization/parameterize.h>
#include <meshoptimizer.h>

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>
#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshTriStrip.h"
#include "geometry/mesh/editing/MeshReduce.h"
#include "geometry/mesh/flattening/MeshReparameterize.h"
#include "geometry/topo/MeshTwin.h"
#include "krUtil/Progress.h"
#include "tools/Compare.h"

// All on one thread, on a bumpy ball of a million triangles.
namespace {

using namespace krGeom;
using Kernel = CGAL::Simple_cartesian<double>;
using PeerPoint = Kernel::Point_3;
using PeerSurface = CGAL::Surface_mesh<PeerPoint>;
using PeerMesh = OpenMesh::TriMesh_ArrayKernelT<>;

PeerMesh makePeer(const CompactMesh& mesh) {
  PeerMesh peer;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    const MeshVertex& p = mesh.getVertices()[v];
    // Handles count up from 0 in the order of adding, so the mesh's own numbers can serve as
    // handles below.
    peer.add_vertex({p.x, p.y, p.z});
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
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
  // Each call links one copy and uses it up. The copies are made ahead, so that copying isn't
  // timed, and their number must grow with the rounds.
  std::vector<TopoMesh> copies(kRounds + 1, unlinked);
  // OpenMesh links half-edges while it adds faces, so its side is the whole construction.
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
        bench::keep(copy);
      },
      [&] {
        PeerMesh copy = peer;
        OpenMesh::Decimater::DecimaterT<PeerMesh> decimater(copy);
        OpenMesh::Decimater::ModQuadricT<PeerMesh>::Handle quadrics;
        decimater.add(quadrics);
        // Without an error limit the quadrics only rank the collapses instead of forbidding some.
        decimater.module(quadrics).unset_max_err();
        decimater.initialize();
        decimater.decimate_to(copy.n_vertices() / 10);
        // OpenMesh only marks what it deletes; closing the gaps is part of the cost.
        copy.garbage_collection();
        bench::keep(copy);
      },
      1);
}

// The time must grow with the mesh, but for what a large one loses to the caches.
void compareSizes() {
  const auto reduce = [](CompactMesh mesh) {
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.1, progress, removed);
    bench::keep(mesh);
  };
  // (1414 / 500) squared is about 8, the ratio of the sizes, so a time that grew just with the
  // mesh would be 8 times as long.
  const CompactMesh small = test::makeBall(500), large = test::makeBall(1414);
  bench::compare<bench::CpuClock>(
      "decimation of 8 million, of 1 million", 12, [&] { reduce(large); }, [&] { reduce(small); },
      1);
}

void compareStrips(CompactMesh mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // Reads the corner numbers, three ints per triangle, as unsigned; as vertex numbers they aren't
  // negative, so their values stay the same.
  const unsigned* indices = reinterpret_cast<const unsigned*>(mesh.getTrianglesRaw());
  const std::size_t numIndices = 3UL * mesh.getNumTriangles(), numVertices = mesh.getNumVertices();
  std::vector<unsigned> strip(meshopt_stripifyBound(numIndices));
  // The adjacency is built outside the timing. ~0u separates the strips in the one output array,
  // since no vertex has that number.
  bench::compare(
      "strips, meshopt_stripify", 4,
      [&] { MeshTriStrip(mesh, adjacency).computeStrips(256, false); },
      [&] { meshopt_stripify(strip.data(), indices, numIndices, numVertices, ~0u); });
}

void compareFlattening() {
  constexpr int kSide = 316;
  CompactMesh mesh = test::makeSheet(kSide);
  PeerSurface peer;
  std::vector<PeerSurface::Vertex_index> vertices;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    // Lifts or sinks the sheet by at most 8. `p` is a reference, so both libraries flatten the
    // same surface.
    p.z = float(8 * std::sin(p.x / 20) * std::cos(p.y / 25));
    vertices.push_back(peer.add_vertex({p.x, p.y, p.z}));
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    peer.add_face(vertices[a], vertices[b], vertices[c]);
  }
  const auto uvs = peer.add_property_map<PeerSurface::Vertex_index, Kernel::Point_2>("uv").first;
  // The parameterization must be given a half-edge on the border.
  const auto border = CGAL::Polygon_mesh_processing::longest_border(peer).first;
  bench::compare(
      "flattening 100,000 vertices, CGAL LSCM", 0.7,
      [&] {
        // Tells a failed run from a quick one, which the time alone wouldn't.
        if (!reparameterizeMesh(mesh).flatten()) std::puts("failed");
      },
      [&] {
        namespace parameterization = CGAL::Surface_mesh_parameterization;
        parameterization::parameterize(peer, parameterization::LSCM_parameterizer_3<PeerSurface>(),
                                       border, uvs);
      },
      1);
}

}  // namespace

int main() {
  // One ball serves three comparisons, which leave it as it is; the other two make their own
  // meshes.
  const CompactMesh mesh = test::makeBall(500);
  compareTwins(mesh);
  compareStrips(mesh);
  compareFlattening();
  compareReduction(mesh);
  compareSizes();
}
