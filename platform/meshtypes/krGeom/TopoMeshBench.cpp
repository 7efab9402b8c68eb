/*
 * Builds the same torus as a TopoMesh and as an OpenMesh triangle mesh and compares the two in
 * build time, heap use and the speed of visiting neighbours. A single list of corner indices feeds
 * both builders, so the two meshes have the same vertices and triangles. The build and memory
 * comparisons make throwaway meshes, while the walk uses one mesh of each kind made beforehand.
 */
#include <malloc.h>

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>
#include <memory>
#include <vector>

#include "krGeom/TopoMesh.h"
#include "tools/Compare.h"

namespace {

using krGeom::TopoMesh;
using krGeom::TopoMeshEdge;
using krGeom::TopoMeshVertex;

// OpenMesh stores points in single precision by default; doubles change both its memory and its
// arithmetic.
struct PeerTraits : OpenMesh::DefaultTraits {
  using Point = OpenMesh::Vec3d;
};
using PeerMesh = OpenMesh::TriMesh_ArrayKernelT<PeerTraits>;

// A torus of a million triangles, so that no vertex lies on a boundary.
constexpr int kColumns = 1000, kRows = 500;

std::vector<int> torus() {
  std::vector<int> corners;
  // The remainders close the grid into a torus: at(1000, 0) and at(0, 500) are both vertex 0.
  const auto at = [](int x, int y) { return y % kRows * kColumns + x % kColumns; };
  for (int y = 0; y < kRows; ++y) {
    for (int x = 0; x < kColumns; ++x) {
      const int a = at(x, y), b = at(x + 1, y), c = at(x + 1, y + 1), d = at(x, y + 1);
      // The diagonal runs from c to a in the first triangle and from a to c in the second, so
      // neighbours are wound alike.
      corners.insert(corners.end(), {a, b, c, a, c, d});
    }
  }
  return corners;
}

std::unique_ptr<TopoMesh> build(const std::vector<int>& corners) {
  auto mesh = std::make_unique<TopoMesh>();
  for (int i = 0; i < kColumns * kRows; ++i) {
    mesh->allocVertex({double(i % kColumns), double(i / kColumns), 0});
  }
  // Makes a handle from a bare index, which relies on vertices being numbered from 0 in the order
  // they were allocated.
  const auto vertex = [&](int i) { return TopoMeshVertex(mesh.get(), i); };
  for (std::size_t i = 0; i < corners.size(); i += 3) {
    TopoMeshEdge e =
        mesh->allocTriangle(vertex(corners[i]), vertex(corners[i + 1]), vertex(corners[i + 2]))
            .edge();
    // The opposite half-edge exists only once the neighbouring triangle does, so a pair is linked
    // when the later of its two triangles arrives.
    for (int side = 0; side < 3; ++side, e = e.next()) {
      mesh->setTwins(e, TopoMesh::findEdge(e.secondVertex(), e.firstVertex()));
    }
  }
  return mesh;
}

std::unique_ptr<PeerMesh> buildPeer(const std::vector<int>& corners) {
  auto mesh = std::make_unique<PeerMesh>();
  for (int i = 0; i < kColumns * kRows; ++i) {
    mesh->add_vertex({double(i % kColumns), double(i / kColumns), 0});
  }
  for (std::size_t i = 0; i < corners.size(); i += 3) {
    mesh->add_face(PeerMesh::VertexHandle(corners[i]), PeerMesh::VertexHandle(corners[i + 1]),
                   PeerMesh::VertexHandle(corners[i + 2]));
  }
  return mesh;
}

double sumOfNeighbours(const TopoMesh& mesh) {
  double sum = 0;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    // Visits the edges that leave v. On a closed mesh these reach all neighbours; at a boundary, a
    // neighbour joined only by an incoming edge would be missed.
    krGeom::TopoMeshEdgeVertexIterator it(v);
    while (const TopoMeshEdge e = it.next()) sum += e.secondVertex().point().x;
  }
  return sum;
}

double sumOfNeighbours(const PeerMesh& mesh) {
  double sum = 0;
  for (const auto v : mesh.vertices()) {
    for (const auto w : mesh.vv_range(v)) sum += mesh.point(w)[0];
  }
  return sum;
}

template <class Build>
double megabytes(const Build& build) {
  const auto used = [] {
    const auto info = mallinfo2();
    // Large blocks are mapped outside the arena and counted in hblkhd alone, so both figures are
    // needed.
    return double(info.uordblks + info.hblkhd) / 1e6;
  };
  const double before = used();
  const auto mesh = build();
  // The second reading is taken before `mesh` is destroyed, so the difference is what the finished
  // mesh holds.
  return used() - before;
}

}  // namespace

int main() {
  const std::vector<int> corners = torus();
  bench::compare(
      "build a half-edge mesh, 1 million triangles", 0.5, [&] { bench::keep(build(corners)); },
      [&] { bench::keep(buildPeer(corners)); });
  std::printf("memory: %.0f MB, peer %.0f MB\n", megabytes([&] { return build(corners); }),
              megabytes([&] { return buildPeer(corners); }));

  const auto mesh = build(corners);
  const auto peer = buildPeer(corners);
  bench::compare(
      "walk all one-rings", 0.7, [&] { bench::keep(sumOfNeighbours(*mesh)); },
      [&] { bench::keep(sumOfNeighbours(*peer)); });
}
