/*
 * Turns selections of vertices into selections of triangles and back, and grows them over the
 * mesh. The selections live outside the object as bit sets that its methods share, so each call
 * works on what the one before left. Methods fetch them through the getters, which first fit them
 * to the mesh, so that its indices stay in range. Some methods clear their result first and others
 * add to it, which makes the order of calls matter.
 */
#include "geometry/mesh/queries/MeshSelect.h"

#include <array>
#include <vector>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/PointInPolygon.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// A selection that fits already isn't resized, so repeated calls keep its bits.
BitVector& resized(BitVector& selection, int n) {
  if (selection.size() != n) selection.resize(n);
  return selection;
}

// In ascending order. The limit covers sets that are shorter or longer than the mesh needs, since
// a const selection can't be resized.
Array<int> selectedBelow(int n, const BitVector& selection) {
  Array<int> selected;
  for (int i = 0; i < std::min(n, selection.size()); ++i) {
    if (selection.isBitSet(i)) selected.append(i);
  }
  return selected;
}

}  // namespace

MeshSelect::MeshSelect(CompactMesh& mesh, const MeshAdjTris& adjacency)
    : MeshSelect(mesh, adjacency, mesh.getSelectedTriangles(), mesh.getSelectedVertices()) {}

MeshSelect::MeshSelect(const CompactMesh& mesh, const MeshAdjTris& adjacency, BitVector& triangles,
                       BitVector& vertices)
    : m_mesh(mesh), m_adjacency(adjacency), m_triangles(triangles), m_vertices(vertices) {}

BitVector& MeshSelect::getSelectedVertices() {
  return resized(m_vertices, m_mesh.getNumVertices());
}

BitVector& MeshSelect::getSelectedTriangles() {
  return resized(m_triangles, m_mesh.getNumTriangles());
}

void MeshSelect::selectVertices(const krLinear::ProjMatrix& matrix,
                                const kr::vector<krLinear::Point>& polygon) {
  debugChannel().print("MeshSelect::selectVertices: vertices(%d) triangles(%d)\n",
                       m_mesh.getNumVertices(), m_mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  BitVector& vertices = getSelectedVertices();
  const int n = polygon.size();
  std::vector<std::array<float, 2>> ring;
  // Closes the ring by repeating the first corner: a triangle gives 0, 1, 2, 0. Without corners
  // the check on n ends the loop before i % n would divide by zero.
  for (int i = 0; i <= n && n > 0; ++i) {
    ring.push_back({float(polygon[i % n].x), float(polygon[i % n].y)});
  }
  for (int v = 0; v < m_mesh.getNumVertices() && n > 0; ++v) {
    const krLinear::HPoint seen = krLinear::HPoint(m_mesh.getVertices()[v].asPoint()) * matrix;
    // Negated so that a w that is not a number is skipped too.
    if (!(seen.w > 0)) continue;  // behind the eye
    const krLinear::Point onScreen(seen);
    const float p[] = {float(onScreen.x), float(onScreen.y)};
    if (pointPolygonIntersect2D(p, reinterpret_cast<const float(*)[2]>(ring.data()), n)) {
      vertices.setBit(v);
    }
  }
  debugChannel().print("  selected vertices(%d): %f s\n", vertices.numSet(), watch.clear());
}

void MeshSelect::selectTrianglesFromVertices(int minSelectedCorners) {
  debugChannel().print("MeshSelect::selectedTrianglesFromVertices()\n");
  selectWithCorners(minSelectedCorners);
}

void MeshSelect::selectAllTrianglesFromVertices() {
  debugChannel().print("MeshSelect::selectAllTrianglesFromVertices()\n");
  selectWithCorners(1);
}

// Counts the selected corners of each triangle, so the vertices must be selected before. With a
// minimum of 2, corners selected as 1, 0, 1 are enough and 0, 0, 1 are not; a minimum of 0 takes
// every triangle, and 4 takes none.
void MeshSelect::selectWithCorners(int minSelectedCorners) {
  krOS::StopWatch watch;
  watch.start();
  BitVector &vertices = getSelectedVertices(), &triangles = getSelectedTriangles();
  triangles.clearBits();
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    int selected = 0;
    for (const int v : m_mesh.getTriangles()[t].vertices) selected += vertices.isBitSet(v);
    if (selected >= minSelectedCorners) triangles.setBit(t);
  }
  debugChannel().print("  selected triangles(%d): %f s\n", triangles.numSet(), watch.clear());
}

void MeshSelect::selectVerticesFromTriangles() {
  debugChannel().print("MeshSelect::selectVerticesFromTriangles()\n");
  krOS::StopWatch watch;
  watch.start();
  BitVector &vertices = getSelectedVertices(), &triangles = getSelectedTriangles();
  // Vertices that belong to no selected triangle lose their selection here.
  vertices.clearBits();
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (!triangles.isBitSet(t)) continue;
    for (const int v : m_mesh.getTriangles()[t].vertices) vertices.setBit(v);
  }
  debugChannel().print("  selected vertices(%d): %f s\n", vertices.numSet(), watch.clear());
}

// Spreads from a stack of the triangles selected at the start. A triangle's bit is set before it
// is pushed, so none is pushed twice and the loop ends. With one ring, new triangles aren't
// pushed, so just the neighbours of the first ones are added; otherwise it goes on until whole
// connected parts are selected.
void MeshSelect::selectTrianglesRecursive(bool oneRing) {
  debugChannel().print("MeshSelect::selectTrianglesRecursive()\n");
  krOS::StopWatch watch;
  watch.start();
  BitVector& triangles = getSelectedTriangles();
  Array<int> stack = selectedBelow(m_mesh.getNumTriangles(), triangles);
  while (stack.size() > 0) {
    const int last = stack[stack.size() - 1];
    stack.resize(stack.size() - 1);
    for (const int v : m_mesh.getTriangles()[last].vertices) {
      for (int i = 0; i < m_adjacency.numTris(v); ++i) {
        const int t = m_adjacency.triIndices(v)[i];
        if (triangles.isBitSet(t)) continue;
        triangles.setBit(t);
        if (!oneRing) stack.append(t);
      }
    }
  }
  debugChannel().print("   %f s\n", watch.clear());
}

// The order matters: the first step replaces the triangle selection, the next two add a ring each,
// and the last replaces the vertices. A lone selected vertex, in no triangle with a second one,
// can therefore drop out.
void MeshSelect::selectRegionFromVertices() {
  selectTrianglesFromVertices(2);
  selectTrianglesRecursive(true);
  selectTrianglesRecursive(true);
  selectVerticesFromTriangles();
}

void MeshSelect::invertTriangleSelection() {
  BitVector& triangles = getSelectedTriangles();
  for (int t = 0; t < triangles.size(); ++t) triangles.flipBit(t);
}

void MeshSelect::selectAffectedTriangles(const std::deque<MeshCoord>& coords, double tolerance) {
  BitVector& triangles = getSelectedTriangles();
  for (const MeshCoord& coord : coords) {
    // The triangle's index is used below, so the place must have one.
    if (!coord.valid()) continue;
    const MeshTriangle& corners = m_mesh.getTriangles()[coord.triangle];
    const float* vertices = m_mesh.getVerticesRaw();
    const int corner = coord.onVertex(vertices, m_mesh.getTrianglesRaw(), tolerance);
    const int edge = coord.onEdge(vertices, m_mesh.getTrianglesRaw(), tolerance);
    // A place at a corner is on its edges too, so the corner takes precedence. On edge 2, corners
    // 2 and 0 count.
    for (int i = 0; i < 3; ++i) {
      const bool affected = corner >= 0 ? i == corner
                            : edge >= 0 ? i == edge || i == nextCorner(edge)
                                        : true;
      if (affected) selectTrisAdjacentToVert(corners[i], triangles);
    }
  }
}

void MeshSelect::selectTrisAdjacentToVert(int vertex, BitVector& triangles) {
  for (int i = 0; i < m_adjacency.numTris(vertex); ++i) {
    triangles.setBit(m_adjacency.triIndices(vertex)[i]);
  }
}

kr::Reference<MeshSubset> meshSubsetFromSelection(const CompactMesh& mesh,
                                                  const BitVector& triangles,
                                                  const BitVector& vertices) {
  const Array<int> v = selectedBelow(mesh.getNumVertices(), vertices);
  const Array<int> t = selectedBelow(mesh.getNumTriangles(), triangles);
  return new MeshSubset(v.size(), v.data(), t.size(), t.data());
}

kr::Reference<MeshSubset> meshSelectedSubset(const CompactMesh& mesh) {
  return meshSubsetFromSelection(mesh, mesh.getSelectedTriangles(), mesh.getSelectedVertices());
}

}  // namespace krGeom
