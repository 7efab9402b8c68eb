/*
 * Builds tables of which triangles and which vertices lie around each vertex and which triangles
 * lie across each triangle's edges, and answers questions from them. meshAdjTris comes first:
 * meshAdjVertices and getSharedEdgeAdjacentTriangle walk its sets instead of the whole mesh.
 * meshTriAdjTris works from sorted edges alone, and meshBorderEdges reads its result. The three
 * builders fill a local object and swap it into the output near the end, so the output is not
 * touched while the work is going on.
 */
#include "geometry/mesh/connectivity/MeshAdjacency.h"

#include <algorithm>
#include <climits>
#include <new>

#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// The distinct neighbours of a vertex, in the order its triangles name them.
template <class Take>
void forEachNeighbour(int vertex, const MeshTriangle* triangles, const MeshAdjTris& adjacency,
                      VisitMarks& marks, Take take) {
  marks.clear();
  // The vertex counts as seen from the start, so its own triangles never hand it out as its
  // neighbour.
  marks.mark(vertex);
  const int* tris = adjacency.triIndices(vertex);
  for (int i = 0; i < adjacency.numTris(vertex); ++i) {
    for (const int neighbour : triangles[tris[i]].vertices) {
      if (marks.mark(neighbour)) take(neighbour);
    }
  }
}

}  // namespace

// A counting sort: one pass counts the corners at each vertex, a running sum turns the counts into
// ends, and a last pass puts the triangles in. Counts of 2 and 3 give the ends 2 and 5, which
// filling moves down to the starts 0 and 2.
void meshAdjTris(const CompactMesh& mesh, MeshAdjTris& out) {
  krOS::StopWatch watch;
  watch.start();
  const int numVertices = mesh.getNumVertices(), numTriangles = mesh.getNumTriangles();
  const int* corners = mesh.getTrianglesRaw();
  ArrayOfSets sets(numVertices, 3 * numTriangles);
  int* starts = sets.starts();
  int* data = sets.data();
  for (int i = 0; i < 3 * numTriangles; ++i) {
    // The check stands before the first use as an index, and the filling pass below relies on it
    // too.
    KR_CHECK(corners[i] >= 0 && corners[i] < numVertices);
    ++starts[corners[i]];
  }
  // Each start stands at the end of its set at first, and filling from behind moves it down.
  for (int v = 0, end = 0; v < numVertices; ++v) starts[v] = end += starts[v];
  // Going from the last triangle to the first leaves each set ascending. A triangle that names a
  // vertex twice stands twice in that vertex's set.
  for (int t = numTriangles - 1; t >= 0; --t) {
    for (int i = 0; i < 3; ++i) data[--starts[corners[3 * t + i]]] = t;
  }
  MeshAdjTris(sets).swap(out);
  debugChannel().print("MeshAdjTris: %d vertices %d triangles %f\n", numVertices, numTriangles,
                       watch.stop());
}

void meshAdjVertices(const CompactMesh& mesh, const MeshAdjTris& adjacency, MeshAdjVertices& out) {
  krOS::StopWatch watch;
  watch.start();
  const int numVertices = mesh.getNumVertices();
  const MeshTriangle* triangles = mesh.getTriangles();
  VisitMarks marks(numVertices);
  std::unique_ptr<int[]> offsets(new int[numVertices]);
  int size = 0, maxValence = 0;
  for (int v = 0; v < numVertices; ++v) {
    int count = 0;
    forEachNeighbour(v, triangles, adjacency, marks, [&](int) { ++count; });
    offsets[v] = size;
    // One more place holds the count itself, in front of the neighbours, so even a vertex without
    // triangles takes one.
    size += count + 1;
    maxValence = std::max(maxValence, count);
  }
  std::unique_ptr<int[]> data(new int[size]);
  for (int v = 0; v < numVertices; ++v) {
    int* count = &data[offsets[v]];
    *count = 0;
    // The count is also the writing position: raised first, it leads to the next free place behind
    // itself. This pass must meet the same neighbours as the first, or it would write into the
    // next vertex's block.
    forEachNeighbour(v, triangles, adjacency, marks,
                     [&](int neighbour) { count[++*count] = neighbour; });
  }
  MeshAdjVertices(numVertices, maxValence, offsets.release(), data.release()).swap(out);
  debugChannel().print("MeshAdjVertices: %d vertices, %d triangles: %f s\n", numVertices,
                       mesh.getNumTriangles(), watch.stop());
}

void meshTriAdjTris(const CompactMesh& mesh, MeshTriAdjTris& out) {
  krOS::StopWatch watch;
  watch.start();
  const int numTriangles = mesh.getNumTriangles();
  Array<MeshLine> edges = triangleEdges(mesh);
  const Array<int> order = sortEdges(mesh.getNumVertices(), edges);

  struct Run {
    int begin, end;  // in the order
  };
  Array<Run> runs(edges.size());  // of each edge
  long size = 0;
  for (int begin = 0, end; begin < order.size(); begin = end) {
    for (end = begin + 1; end < order.size(); ++end) {
      if (!sameEnds(edges[order[begin]], edges[order[end]])) break;
    }
    // Each edge of a run lists all the others, so three triangles on one edge take 3 * 2 = 6
    // places.
    size += (end - begin) * (end - begin - 1L);
    for (int i = begin; i < end; ++i) runs[order[i]] = {begin, end};
  }
  if (size > INT_MAX) throw std::bad_alloc();

  // A triangle that names a vertex twice does not name itself, so the sets may end early.
  ArrayOfSets sets(numTriangles, int(size));
  int written = 0;
  for (int t = 0; t < numTriangles; ++t) {
    sets.starts()[t] = written;
    for (int i = 0; i < 3; ++i) {
      const Run run = runs[3 * t + i];
      for (int k = run.begin; k < run.end; ++k) {
        // Edges are numbered 3 t + i, so dividing by 3 gives the triangle back.
        if (order[k] / 3 != t) sets.data()[written++] = order[k] / 3;
      }
    }
  }
  // Closes the last set where writing stopped, not at size. A triangle {2, 3, 2} alone on its edge
  // 2-3 has 2 places counted for it and fills none.
  if (numTriangles > 0) sets.starts()[numTriangles] = written;
  MeshTriAdjTris(sets).swap(out);
  debugChannel().print("MeshTriAdjTris: %d vertices %d triangles %f\n", mesh.getNumVertices(),
                       numTriangles, watch.stop());
}

BitVector meshBorderEdges(const CompactMesh& mesh, const MeshTriAdjTris& adjacency) {
  const MeshTriangle* const triangles = mesh.getTriangles();
  BitVector border(3 * mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const int *begin = adjacency.triIndices(t), *end = begin + adjacency.numTris(t);
    for (int i = 0; i < 3 && end - begin < 3; ++i) {
      const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
      if (std::none_of(begin, end, [&](int u) { return findEdge(triangles[u], a, b) >= 0; }))
        border.setBit(3 * t + i);
    }
  }
  return border;
}

bool getSharedEdgeAdjacentTriangle(const int& triangle, int edge, const MeshTriangle* triangles,
                                   const MeshAdjTris& adjacency, int& adjTri, int& adjCorner) {
  const int from = triangles[triangle][edge], to = triangles[triangle][(edge + 1) % 3];
  const int* tris = adjacency.triIndices(from);
  // Stays -1 if the loop finds nothing to look at; a failed cornerOf leaves a negative value as
  // well.
  adjCorner = -1;
  for (int k = 0; k < adjacency.numTris(from); ++k) {
    if (tris[k] == triangle) continue;
    adjCorner = cornerOf(triangles[tris[k]], to);
    if (adjCorner < 0) continue;
    // Written only after the last use of triangle, so a caller may pass one variable for both and
    // step from triangle to triangle.
    adjTri = tris[k];
    return true;
  }
  return false;
}

void sortAdjTris(int vertex, int numTris, const int* tris, const MeshTriangle* triangles,
                 kr::vector<int>& out) {
  kr::vector<int> fan(numTris);
  std::copy_n(tris, numTris, fan.begin());
  for (int i = 1; i < numTris; ++i) {
    const MeshTriangle& last = triangles[fan[i - 1]];
    const int before = last[previousCorner(cornerOf(last, vertex))];
    const auto next = std::find_if(fan.begin() + i, fan.end(), [&](int t) {
      return findDirectedEdge(triangles[t], vertex, before) >= 0;
    });
    // Without a successor the triangle already at place i stays, and the search goes on from it.
    // That is how a vertex with several fans still gets all its triangles, each once.
    if (next != fan.end()) std::swap(fan[i], *next);
  }
  // The input is copied before out changes, so tris may point into out.
  out.swap(fan);
}

}  // namespace krGeom
