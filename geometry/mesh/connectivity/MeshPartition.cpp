// Pieces grow breadth first over common vertices. Every vertex remembers how many of its triangles
// are taken, so the time grows with the mesh and not with the number of pieces.

#include "geometry/mesh/connectivity/MeshPartition.h"

#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/InvertRemap.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "kr/unordered_map.h"
#include "krOS/StopWatch.h"

namespace krGeom {

// The state behind a partition. What is taken, the counts around the vertices and the seed last
// from piece to piece; the marks, the two lists and next start afresh with each.
struct MeshPartition::Grower {
  Grower(const CompactMesh& mesh, const MeshAdjTris& adjacency, int maxVertices)
      : mesh(mesh),
        adjacency(adjacency),
        maxVertices(maxVertices),
        isTaken(mesh.getNumTriangles()),
        numTakenAround(mesh.getNumVertices()),
        isInPiece(mesh.getNumVertices()) {}

  // Of the piece's vertices, those before `next` have no triangle left.
  int findTriangle() {
    for (; next < vertices.size(); ++next) {
      const int v = vertices[next];
      const int* around = adjacency.triIndices(v);
      // The counter is a reference, so progress is kept for later pieces that touch the same
      // vertex. It stops on the triangle returned and passes it at the next call, once grow has
      // marked it. As triangles stay taken, it need not go back.
      for (int& i = numTakenAround[v]; i < adjacency.numTris(v); ++i) {
        if (!isTaken.isBitSet(around[i])) return around[i];
      }
    }
    while (seed < mesh.getNumTriangles() && isTaken.isBitSet(seed)) ++seed;
    return seed < mesh.getNumTriangles() ? seed : -1;
  }

  kr::Reference<MeshSubset> grow() {
    isInPiece.clear();
    vertices.clear();
    triangles.clear();
    next = 0;
    // One more triangle brings up to three new vertices. With a maximum of 50 the last one is
    // added at 46 vertices or fewer, which gives 49 at most.
    while (vertices.size() < maxVertices - 3) {
      const int t = findTriangle();
      if (t < 0) break;
      // This has to happen before the next search, which would otherwise find the same triangle
      // again.
      isTaken.setBit(t);
      triangles.append(t);
      for (const int v : mesh.getTriangles()[t].vertices) {
        if (isInPiece.mark(v)) vertices.append(v);
      }
    }
    // Null tells the callers that the sequence is over. It also comes at once if the maximum is
    // too small for the loop to start.
    if (triangles.size() == 0) return nullptr;
    return new MeshSubset(vertices.size(), vertices.data(), triangles.size(), triangles.data());
  }

  const CompactMesh& mesh;
  const MeshAdjTris& adjacency;
  const int maxVertices;
  BitVector isTaken;
  Array<int> numTakenAround;  // for each vertex, of the first triangles in its list
  int seed = 0;

  VisitMarks isInPiece;
  Array<int> vertices, triangles;
  int next = 0;
};

MeshPartition::MeshPartition(const CompactMesh& mesh, const MeshAdjTris& adjacency, int maxVertices)
    : m_grower(std::make_shared<Grower>(mesh, adjacency, maxVertices)) {}

kr::Reference<MeshSubset> MeshPartition::nextSubMesh() { return m_grower->grow(); }

MeshSubsets MeshPartition::partition() {
  krOS::StopWatch watch;
  watch.start();
  MeshSubsets pieces;
  while (const kr::Reference<MeshSubset> piece = nextSubMesh()) pieces.append(piece);
  debugChannel().print("MeshPartition: computed %d subsets of size %d in %f s\n", pieces.size(),
                       m_grower->maxVertices, watch.stop());
  return pieces;
}

namespace {

// Triangles in lists, each of which can be moved to another list at once.
class TriangleLists {
 public:
  TriangleLists(int numTriangles, const MeshSubsets& pieces) : m_place(numTriangles) {
    for (const kr::Reference<MeshSubset>& piece : pieces) {
      m_lists.append(kr::vector<int>());
      for (int i = 0; i < piece->getNumTriangles(); ++i) {
        add(piece->getTriangles()[i], m_lists.size() - 1);
      }
    }
  }
  const kr::vector<kr::vector<int>>& get() const { return m_lists; }

  // Fills the gap with the last entry instead of shifting the rest: taking 4 out of {4, 7, 9}
  // leaves {9, 7}. The order within a list is therefore not kept.
  void move(int triangle, int from, int to) {
    kr::vector<int>& list = m_lists[from];
    const int last = list.back(), place = m_place[triangle];
    if (place >= list.size() || list[place] != triangle) return;  // listed more than once
    list[place] = last;
    // If the triangle is itself the last one, this writes its old place, and add must come
    // afterwards to set the new one.
    m_place[last] = place;
    list.setSize(list.size() - 1);
    add(triangle, to);
  }

 private:
  void add(int triangle, int list) {
    m_place[triangle] = m_lists[list].size();
    m_lists[list].append(triangle);
  }

  kr::vector<kr::vector<int>> m_lists;
  Array<int> m_place;
};

// Cuts lists of triangles into connected parts.
class Splitter {
 public:
  Splitter(const CompactMesh& mesh, const MeshTriAdjTris& adjacency)
      : m_mesh(mesh),
        m_adjacency(adjacency),
        m_isLeft(mesh.getNumTriangles()),
        m_isCorner(mesh.getNumVertices()) {}

  // Floods over common edges, but only through triangles still marked as left, so a part cannot
  // leave the list although the adjacency covers the whole mesh. Every mark set here is cleared
  // again by the end, ready for the next list.
  void split(const kr::vector<int>& triangles, MeshSubsets& out) {
    for (const int t : triangles) m_isLeft.setBit(t);
    Array<int> part;
    for (const int first : triangles) {
      part.clear();
      take(first, part);
      // The part is its own queue: take appends to it while the loop runs, hence the size is asked
      // for each time.
      for (int i = 0; i < part.size(); ++i) {
        const int* neighbours = m_adjacency.triIndices(part[i]);
        for (int k = 0; k < m_adjacency.numTris(part[i]); ++k) take(neighbours[k], part);
      }
      // Empty when an earlier part already contained the first triangle.
      if (part.size() > 0) out.append(makeSubset(part));
    }
  }

 private:
  void take(int triangle, Array<int>& part) {
    if (!m_isLeft.isBitSet(triangle)) return;
    m_isLeft.clearBit(triangle);
    part.append(triangle);
  }
  kr::Reference<MeshSubset> makeSubset(const Array<int>& triangles) {
    Array<int> vertices;
    m_isCorner.clear();
    for (const int t : triangles) {
      for (const int v : m_mesh.getTriangles()[t].vertices) {
        if (m_isCorner.mark(v)) vertices.append(v);
      }
    }
    std::sort(vertices.begin(), vertices.end());
    return new MeshSubset(vertices.size(), vertices.data(), triangles.size(), triangles.data());
  }

  const CompactMesh& m_mesh;
  const MeshTriAdjTris& m_adjacency;
  BitVector m_isLeft;
  VisitMarks m_isCorner;
};

}  // namespace

MeshSubsets polygonalPartition(const CompactMesh& mesh, const Remap& triangleToPolygon,
                               const MeshTriAdjTris& adjacency, const MeshSubsets& pieces) {
  Remap pieceOf;
  meshTriSubsetMembership(mesh, pieces, pieceOf);
  ArrayOfSets trianglesOf;
  if (!invertRemap(triangleToPolygon, trianglesOf)) return pieces;
  TriangleLists lists(mesh.getNumTriangles(), pieces);
  bool isChanged = false;
  for (int polygon = 0; polygon < trianglesOf.size(); ++polygon) {
    const int *begin = trianglesOf.getSet(polygon), *end = begin + trianglesOf.getSetSize(polygon);
    kr::unordered_set<int> involved;
    for (const int* t = begin; t != end; ++t) {
      // Triangles that belong to no piece have a negative number and stay out of it.
      if (pieceOf(*t) >= 0) involved.insert(pieceOf(*t));
    }
    if (involved.size() < 2) continue;
    isChanged = true;
    // Whichever piece the set yields first receives the whole polygon; sizes play no role.
    const int receiver = *involved.begin();
    for (const int piece : involved) {
      for (const int* t = begin; t != end && piece != receiver; ++t) {
        // The moves do not update pieceOf. They need not, because a triangle has one polygon and
        // so is moved at most once, from the piece it was in at the start.
        if (pieceOf(*t) == piece) lists.move(*t, piece, receiver);
      }
    }
  }
  // Without a move nothing is cut either, so pieces that were not connected are returned as they
  // came.
  if (!isChanged) return pieces;
  MeshSubsets result;
  Splitter splitter(mesh, adjacency);
  // Lists that have lost all their triangles produce no piece, while untouched ones are cut up
  // like the rest.
  for (const kr::vector<int>& triangles : lists.get()) splitter.split(triangles, result);
  return result;
}

}  // namespace krGeom
