/*
 * Times the mesh routines side by side with CGAL, OpenMesh and a plain counting sort, each pair
 * working on the same ball. Data for the other libraries is built outside the timed parts, from
 * the same vertices and in the same order. The search comparison depends on its own order: its
 * first step leaves behind the octree, the triangle lists and the CGAL tree that the later steps
 * search. Apart from the times, only the sums of the closest distances are checked against each
 * other.
 */
#include <CGAL/AABB_traits.h>
#include <CGAL/AABB_tree.h>
#include <CGAL/AABB_triangle_primitive.h>
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <CGAL/Polygon_mesh_processing/repair_polygon_soup.h>
#include <CGAL/Polygon_mesh_processing/self_intersections.h>
#include <CGAL/Surface_mesh.h>

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>
#include <cmath>
#include <random>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/queries/MeshIntersect.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "krUtil/Progress.h"
#include "tools/Compare.h"

// All on one thread, on a bumpy ball of a million triangles.
namespace {

using namespace krGeom;
namespace processing = CGAL::Polygon_mesh_processing;
using Kernel = CGAL::Exact_predicates_inexact_constructions_kernel;
using PeerPoint = Kernel::Point_3;
using PeerTriangles = std::vector<Kernel::Triangle_3>;
using PeerTree = CGAL::AABB_tree<
    CGAL::AABB_traits<Kernel, CGAL::AABB_triangle_primitive<Kernel, PeerTriangles::iterator>>>;
using OpenMeshMesh = OpenMesh::TriMesh_ArrayKernelT<>;

PeerPoint peerPoint(const MeshVertex& v) { return {v.x, v.y, v.z}; }

// What adjacency costs at least: every corner is counted, then written once.
void countingSort(const CompactMesh& mesh, std::vector<int>& starts, std::vector<int>& data) {
  const int n = 3 * mesh.getNumTriangles();
  const int* corners = mesh.getTrianglesRaw();
  starts.assign(mesh.getNumVertices() + 1, 0);
  data.resize(n);
  // Counts go one place further along, so that after the summing starts[v] is where the triangles
  // of v begin and starts[v + 1] where they end. Triangles 0 1 2 and 0 2 3 give the counts 0 2 1 2
  // 1 and then the starts 0 2 3 5 6.
  for (int i = 0; i < n; ++i) ++starts[corners[i] + 1];
  for (std::size_t v = 1; v < starts.size(); ++v) starts[v] += starts[v - 1];
  // A copy serves as write positions, since starts must stay as it is for the reader. Corner i
  // belongs to triangle i / 3, and going through the corners in order leaves the triangles of each
  // vertex ascending.
  std::vector<int> next(starts.begin(), starts.end() - 1);
  for (int i = 0; i < n; ++i) data[next[corners[i]]++] = i / 3;
}

void compareSearch(const CompactMesh& mesh) {
  const auto pointOf = [&](int v) { return peerPoint(mesh.getVertices()[v]); };
  PeerTriangles triangles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    triangles.emplace_back(pointOf(a), pointOf(b), pointOf(c));
  }
  kr::Reference<Octree> octree;
  kr::Reference<OctreeTris> tris;
  // The tree keeps iterators into triangles, which therefore must not grow or go away while the
  // tree is in use.
  PeerTree tree;
  bench::compare(
      "octree and its triangles", 0.5,
      [&] {
        // A new cache for each run, so that no run can take over what an earlier one has built.
        // The results go to the references outside because the later comparisons need them.
        SimpleMeshCache cache;
        octree = cache.getOctree(mesh, -1);
        tris = cache.getOctreeTris(mesh);
      },
      [&] {
        // Inserting adds to what the tree already holds, so without this a second run would build
        // it over twice the triangles.
        tree.clear();
        tree.insert(triangles.begin(), triangles.end());
        tree.build();
      },
      3);

  tree.accelerate_distance_queries();
  // The fixed seed gives the same points in each run of the program. Each is a vertex of the mesh
  // moved by a normal deviation of 0.1 in each coordinate.
  std::mt19937 random(1);
  std::normal_distribution<double> off(0, 0.1);
  std::vector<krLinear::Point> points;
  for (int i = 0; i < 20000; ++i) {
    const auto& v = mesh.getVertices()[random() % unsigned(mesh.getNumVertices())];
    points.emplace_back(v.x + off(random), v.y + off(random), v.z + off(random));
  }
  MeshClosestPoint closest(mesh, *octree, *tris);
  double sum = 0, peerSum = 0;
  bench::compare(
      "20,000 closest points near the surface", 0.3,
      [&] {
        // Starts again from 0 in case the function is run more than once; otherwise the sums of
        // all runs would pile up and the check below would compare different numbers of rounds.
        sum = 0;
        MeshCoord coord;
        for (const auto& p : points) sum += closest.compute(p, &coord);
      },
      [&] {
        peerSum = 0;
        for (const auto& p : points) {
          const PeerPoint q(p.x, p.y, p.z);
          peerSum += std::sqrt(CGAL::squared_distance(q, tree.closest_point(q)));
        }
      });
  // Compares totals only, so differences at single points can cancel out. A sum of 1000 may be off
  // by 1 before anything is printed, and the program goes on either way.
  if (std::abs(sum - peerSum) > 1e-3 * sum) std::printf("they disagree: %g %g\n", sum, peerSum);

  CGAL::Surface_mesh<PeerPoint> peer;
  for (int v = 0; v < mesh.getNumVertices(); ++v) peer.add_vertex(pointOf(v));
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    using Vertex = CGAL::SM_Vertex_index;
    // Vertices were added in the order of the mesh, so the mesh's indices are also those of the
    // peer.
    peer.add_face(Vertex(a), Vertex(b), Vertex(c));
  }
  bench::compare(
      "crossings with itself", 0.2,
      [&] {
        krUtil::Progress progress;
        std::deque<MeshIntersectPair> pairs;
        // The octree and its triangles are ready from the first comparison, so their cost is not
        // part of this time. The CGAL call is given nothing but its mesh.
        MeshIntersect(mesh, *octree, *tris).selfIntersect(progress, pairs);
        bench::keep(pairs);
      },
      [&] {
        std::vector<std::pair<CGAL::SM_Face_index, CGAL::SM_Face_index>> pairs;
        processing::self_intersections(peer, std::back_inserter(pairs));
        bench::keep(pairs);
      },
      2);
}

void compareCompact(const CompactMesh& mesh) {
  CompactMesh loose;  // three vertices for each triangle, as in an STL file
  loose.resizeVertexArray(3 * mesh.getNumTriangles());
  loose.resizeTriangleArray(mesh.getNumTriangles());
  std::vector<PeerPoint> points;
  std::vector<std::vector<std::size_t>> corners(mesh.getNumTriangles());
  for (int i = 0; i < loose.getNumVertices(); ++i) {
    loose.getVertices()[i] = mesh.getVertices()[mesh.getTrianglesRaw()[i]];
    // Vertex i is a copy of corner i, so triangle t has the vertices 3t, 3t + 1 and 3t + 2. Corner
    // 7, for example, is the second one of triangle 2.
    loose.getTrianglesRaw()[i] = i;
    points.push_back(peerPoint(loose.getVertices()[i]));
    corners[i / 3].push_back(i);
  }
  bench::compare(
      "merging 3 million corners", 1,
      [&] {
        // Merging changes its input, so each run needs a fresh copy. The other side copies its
        // points and polygons too, which charges both for it.
        CompactMesh merged = loose;
        krUtil::Progress progress;
        meshCompact(merged, progress);
        bench::keep(merged);
      },
      [&] {
        auto merged = points;
        auto polygons = corners;
        processing::merge_duplicate_points_in_polygon_soup(merged, polygons);
        bench::keep(merged);
      },
      3);
}

}  // namespace

int main() {
  CompactMesh mesh = test::makeBall(707);
  std::vector<int> starts, data;
  bench::compare(
      "triangles of each vertex", 1,
      [&] {
        MeshAdjTris adjacency;
        meshAdjTris(mesh, adjacency);
        bench::keep(adjacency);
      },
      [&] {
        // Emptied so that the resize in countingSort has to fill all of data again in each run,
        // instead of finding it long enough.
        starts = {}, data = {};
        countingSort(mesh, starts, data);
      });

  OpenMeshMesh peer;
  // OpenMesh derives vertex normals from face normals, and update_normals fills only what was
  // requested, so both are needed.
  peer.request_face_normals();
  peer.request_vertex_normals();
  std::vector<OpenMeshMesh::VertexHandle> handles;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    const MeshVertex& p = mesh.getVertices()[v];
    handles.push_back(peer.add_vertex({p.x, p.y, p.z}));
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    peer.add_face(handles[a], handles[b], handles[c]);
  }
  bench::compare(
      "normals", 0.5, [&] { meshComputeNormals(mesh); }, [&] { peer.update_normals(); });
  compareCompact(mesh);
  compareSearch(mesh);
}
