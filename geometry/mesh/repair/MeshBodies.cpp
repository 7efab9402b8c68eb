// Where more than two triangles share an edge, they are taken apart, and how they belong together
// is found as for loose ones. That takes the time of a sort.

#include "geometry/mesh/repair/MeshBodies.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

// Finds triangles by their vertices and winding.
class TriangleFinder {
 public:
  explicit TriangleFinder(const CompactMesh& mesh) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t)
      m_triangles.emplace_back(cornersOf(mesh.getTriangles()[t]), t);
    std::ranges::sort(m_triangles);
  }
  struct Repeated {
    int triangle, first;
  };
  std::vector<Repeated> findRepeated() const {
    std::vector<Repeated> repeated;
    for (std::size_t i = 1, first = 0; i < m_triangles.size(); ++i) {
      if (m_triangles[i].first == m_triangles[first].first)
        repeated.push_back({m_triangles[i].second, m_triangles[first].second});
      else
        first = i;
    }
    return repeated;
  }
  int findBack(const MeshTriangle& triangle) const {  // with the same vertices wound around, or -1
    const Corners back = cornersOf({{triangle[0], triangle[2], triangle[1]}});
    const auto found = std::ranges::lower_bound(m_triangles, back, {}, &Entry::first);
    return found != m_triangles.end() && found->first == back ? found->second : -1;
  }
  bool isAnyBackToBack(const CompactMesh& mesh) const {
    const MeshTriangle* const triangles = mesh.getTriangles();
    return std::any_of(triangles, triangles + mesh.getNumTriangles(),
                       [this](const MeshTriangle& triangle) { return findBack(triangle) >= 0; });
  }

 private:
  using Corners = std::array<int, 3>;  // the lowest first
  using Entry = std::pair<Corners, int>;

  static Corners cornersOf(const MeshTriangle& triangle) {
    Corners corners;
    std::ranges::copy(triangle.vertices, corners.begin());
    std::ranges::rotate(corners, std::ranges::min_element(corners));
    return corners;
  }

  std::vector<Entry> m_triangles;
};

// Which triangles hang together, and which of them have to be turned over then.
class Windings {
 public:
  explicit Windings(int n) : m_next(n), m_isTurned(n) {
    std::iota(m_next.begin(), m_next.end(), 0);
  }
  // Two that pass a common edge the same way or not. False if they can't be wound alike any more.
  bool join(int t, int u, bool runAlike) {
    const bool isTurned = (findFirst(t) != findFirst(u)) != runAlike;
    if (t == u) return !isTurned;
    m_next[t] = u;
    m_isTurned[t] = isTurned;
    return true;
  }

 private:
  bool findFirst(int& t) {  // returns whether t is turned against it
    bool isTurned = false;
    while (m_next[t] != t) {
      m_isTurned[t] = m_isTurned[t] != m_isTurned[m_next[t]];
      m_next[t] = m_next[m_next[t]];
      isTurned = isTurned != m_isTurned[t];
      t = m_next[t];
    }
    return isTurned;
  }

  std::vector<int> m_next;
  std::vector<bool> m_isTurned;  // against the next one
};

// Visits each edge with its sides: number 3 t + i runs from corner i of triangle t to the next one.
template <class Visit>
void forEachEdge(const CompactMesh& mesh, const Visit& visit) {
  Array<MeshLine> edges = triangleEdges(mesh);
  const Array<int> order = sortEdges(mesh.getNumVertices(), edges);
  for (int begin = 0, end; begin < order.size(); begin = end) {
    const MeshLine& edge = edges[order[begin]];
    for (end = begin; end < order.size() && sameEnds(edge, edges[order[end]]);) ++end;
    visit(edge, std::span(order.data() + begin, order.data() + end));
  }
}

// Two triangles that have an edge for themselves stay together, so that a body never gives up its
// own neighbours for those of another one that lies at the same place. All others get vertices of
// their own, and where a piece would have one side only it is cut open.
CompactMesh takeApart(const CompactMesh& mesh) {
  const int n = mesh.getNumTriangles();
  CompactMesh loose;
  loose.resizeVertexArray(3 * n);
  loose.resizeTriangleArray(n);
  JoinedSets corners;
  Windings windings(n);
  forEachEdge(mesh, [&](const MeshLine& edge, std::span<const int> sides) {
    if (sides.size() != 2) return;
    const int t = sides[0] / 3, u = sides[1] / 3;
    const bool runAlike = mesh.getTrianglesRaw()[sides[0]] == mesh.getTrianglesRaw()[sides[1]];
    if (!windings.join(t, u, runAlike)) return;
    for (const int v : edge.vertices) {
      corners.join(3 * t + cornerOf(mesh.getTriangles()[t], v),
                   3 * u + cornerOf(mesh.getTriangles()[u], v));
    }
  });
  for (int i = 0; i < 3 * n; ++i) {
    loose.getVertices()[i] = mesh.getVertices()[mesh.getTrianglesRaw()[i]];
    loose.getTrianglesRaw()[i] = corners.find(i);
  }
  return loose;
}

// How the triangles hang together over the edges that they share with others.
class Pieces {
 public:
  explicit Pieces(const CompactMesh& surface) : m_surface(surface) {
    meshTriAdjTris(surface, m_neighbours);
    m_number = meshComponents(surface, m_neighbours, &m_pieceOf);
    m_isOpen.resize(m_number);
    for (int t = 0; t < surface.getNumTriangles(); ++t) {
      if (m_neighbours.numTris(t) < 3) m_isOpen[m_pieceOf[t]] = true;
    }
  }
  kr::vector<int> findNeedless(const CompactMesh& mesh, const TriangleFinder& finder,
                               const std::vector<TriangleFinder::Repeated>& repeated) const;
  std::vector<bool> findOwn(const CompactMesh& mesh, const TriangleFinder& finder) const;
  kr::vector<int> findScraps(const CompactMesh& mesh, const TriangleFinder& finder,
                             const std::vector<bool>& isOwn) const;
  std::vector<bool> findTwisted() const;
  int operator()(int triangle) const { return m_pieceOf[triangle]; }

 private:
  bool runAlike(int t, int u) const;
  std::vector<bool> findSurfaces(const std::vector<int>& backs) const;
  BitVector findRims(const std::vector<int>& backs) const;

  const CompactMesh& m_surface;
  MeshTriAdjTris m_neighbours;
  Array<int> m_pieceOf;
  int m_number;
  std::vector<bool> m_isOpen;
};

// Of triangles that are there twice only those are needed that close two bodies, such as pegs on a
// common base, and not if one of these is there twice as a whole. Two that hang together lie at a
// hole.
kr::vector<int> Pieces::findNeedless(const CompactMesh& mesh, const TriangleFinder& finder,
                                     const std::vector<TriangleFinder::Repeated>& repeated) const {
  std::vector<bool> isOpen = m_isOpen;
  std::vector<int> twins(m_number, -1);
  std::vector<int> numOwn(m_number);  // triangles that the twin doesn't have, however wound
  for (const int piece : m_pieceOf) ++numOwn[piece];
  for (const auto& [triangle, first] : repeated) {
    const int piece = m_pieceOf[triangle], other = m_pieceOf[first];
    if (twins[piece] < 0) twins[piece] = other;
    if (twins[piece] == other) --numOwn[piece];
    const std::span neighbours(m_neighbours.triIndices(triangle), m_neighbours.numTris(triangle));
    if (std::ranges::find(neighbours, first) != neighbours.end()) isOpen[piece] = true;
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const int back = finder.findBack(mesh.getTriangles()[t]);
    if (back >= 0 && m_pieceOf[back] == twins[m_pieceOf[t]]) --numOwn[m_pieceOf[t]];
  }
  kr::vector<int> needless;
  for (const auto& [triangle, first] : repeated) {
    const int piece = m_pieceOf[triangle];
    if (isOpen[piece] || isOpen[m_pieceOf[first]] || numOwn[piece] <= 0) needless.append(triangle);
  }
  return needless;
}

// All but those that are the other side of something, as in meshes to be seen from both sides:
// bodies that lie back to back with one piece all over, and sheets of which most does so. A single
// triangle is a scrap.
std::vector<bool> Pieces::findOwn(const CompactMesh& mesh, const TriangleFinder& finder) const {
  constexpr int kUnknown = -2;
  struct Piece {
    int back = kUnknown;  // behind all triangles, -1 if there is no such piece
    int numTriangles = 0, numBacked = 0;
    bool isOwn(bool isOpen) const {
      return isOpen ? numTriangles > 1 && 2 * numBacked < numTriangles : back < 0;
    }
  };
  std::vector<Piece> pieces(m_number);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    Piece& piece = pieces[m_pieceOf[t]];
    const int behind = finder.findBack(mesh.getTriangles()[t]);
    const int back = behind < 0 ? -1 : m_pieceOf[behind];
    piece.back = piece.back == kUnknown || piece.back == back ? back : -1;
    piece.numBacked += behind >= 0;
    ++piece.numTriangles;
  }
  std::vector<bool> isOwn;
  for (int i = 0; i < m_number; ++i) isOwn.push_back(pieces[i].isOwn(m_isOpen[i]));
  return isOwn;
}

// Triangles from which a way leads to some without a back, or all around a vertex, as on a skirt
// that is to be seen from both sides. Over the edge of a hole a triangle may hang together with its
// own back, but that is no way.
std::vector<bool> Pieces::findSurfaces(const std::vector<int>& backs) const {
  std::vector<bool> isSurface(backs.size());
  std::vector<int> reached;
  const auto reach = [&](int t) {
    if (!isSurface[t]) isSurface[t] = true, reached.push_back(t);
  };
  const auto spread = [&] {
    while (!reached.empty()) {
      const int t = reached.back();
      reached.pop_back();
      for (int i = 0; i < m_neighbours.numTris(t); ++i) {
        if (const int next = m_neighbours.triIndices(t)[i]; next != backs[t]) reach(next);
      }
    }
  };
  for (int t = 0; t < int(backs.size()); ++t) {
    if (backs[t] < 0) reach(t);
  }
  spread();
  const BitVector isAtRim = findRims(backs);
  for (int t = 0; t < int(backs.size()); ++t) {
    for (const int v : m_surface.getTriangles()[t].vertices)
      if (!isAtRim.isBitSet(v)) reach(t);
  }
  spread();
  return isSurface;
}

// The vertices at edges where a triangle hangs together with its back or with nothing.
BitVector Pieces::findRims(const std::vector<int>& backs) const {
  BitVector isAtRim(m_surface.getNumVertices());
  for (int t = 0; t < int(backs.size()); ++t) {
    const MeshTriangle& corners = m_surface.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[nextCorner(i)];
      const std::span neighbours(m_neighbours.triIndices(t), m_neighbours.numTris(t));
      const bool isInner = std::ranges::any_of(neighbours, [&](int next) {
        const MeshTriangle& other = m_surface.getTriangles()[next];
        return next != backs[t] && cornerOf(other, a) >= 0 && cornerOf(other, b) >= 0;
      });
      if (!isInner) isAtRim.setBit(a), isAtRim.setBit(b);
    }
  }
  return isAtRim;
}

// Beside others, triangles behind a body or sheet that lead nowhere else, and two back to back that
// enclose nothing. Several such pairs side by side are a wall and stay, and where something would
// be open without a pair, one of it is the surface.
kr::vector<int> Pieces::findScraps(const CompactMesh& mesh, const TriangleFinder& finder,
                                   const std::vector<bool>& isOwn) const {
  std::vector<int> backs;
  for (int t = 0; t < mesh.getNumTriangles(); ++t)
    backs.push_back(finder.findBack(mesh.getTriangles()[t]));
  const auto isBacked = [&](int side) { return backs[side / 3] >= 0; };
  BitVector isBesideOthers(mesh.getNumTriangles()), isNeeded(mesh.getNumTriangles());
  forEachEdge(mesh, [&](const MeshLine&, std::span<const int> sides) {
    const auto numBacked = std::ranges::count_if(sides, isBacked);
    for (const int side : sides) {
      if (sides.size() > 2) isBesideOthers.setBit(side / 3);
      if (numBacked > 2 || sides.size() % 2 != 0) isNeeded.setBit(side / 3);
    }
  });
  const std::vector<bool> isSurface = findSurfaces(backs);
  kr::vector<int> scraps;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const int back = backs[t];
    if (back < 0 || !isBesideOthers.isBitSet(t)) continue;
    const bool hangsOnBack = m_pieceOf[t] == m_pieceOf[back] && !isSurface[t] && isSurface[back];
    const bool isDouble = (m_neighbours.numTris(t) == 0 || hangsOnBack) && isOwn[m_pieceOf[back]];
    const bool isFold = m_pieceOf[t] == m_pieceOf[back] && m_neighbours.numTris(t) == 3 &&
                        m_neighbours.numTris(back) == 3 && !isNeeded.isBitSet(t);
    if (isDouble || isFold) scraps.append(t);
  }
  return scraps;
}

// Whether both pass their common edge the same way.
bool Pieces::runAlike(int t, int u) const {
  const MeshTriangle &a = m_surface.getTriangles()[t], &b = m_surface.getTriangles()[u];
  for (int i = 0; i < 3; ++i) {
    if (findDirectedEdge(b, a[i], a[nextCorner(i)]) >= 0) return true;
  }
  return false;
}

// Sheets that have one side only, or still an edge of more than two triangles.
std::vector<bool> Pieces::findTwisted() const {
  std::vector<bool> isTwisted(m_number);
  Windings windings(m_surface.getNumTriangles());
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    if (m_neighbours.numTris(t) > 3) isTwisted[m_pieceOf[t]] = true;
    for (int i = 0; i < m_neighbours.numTris(t); ++i) {
      const int u = m_neighbours.triIndices(t)[i];
      if (!windings.join(t, u, runAlike(t, u))) isTwisted[m_pieceOf[t]] = true;
    }
  }
  for (int piece = 0; piece < m_number; ++piece)
    isTwisted[piece] = isTwisted[piece] && m_isOpen[piece];
  return isTwisted;
}

}  // namespace

bool meshSeparateBodies(CompactMesh& mesh) {
  const TriangleFinder finder(mesh);
  const CompactMesh loose = takeApart(mesh);
  const MeshPlaces places = MeshSeams(loose, MeshSeams::kSeamsAndCuts).join();
  const CompactMesh surface = meshJoinPlaces(loose, places);
  const Pieces pieces(surface);
  const std::vector<TriangleFinder::Repeated> repeated = finder.findRepeated();
  if (const kr::vector<int> needless = pieces.findNeedless(mesh, finder, repeated);
      !needless.isEmpty()) {
    if (needless.size() == int(repeated.size()) && !finder.isAnyBackToBack(mesh)) return false;
    MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), needless);
    return true;
  }
  const std::vector<bool> isOwn = pieces.findOwn(mesh, finder), isTwisted = pieces.findTwisted();
  if (const kr::vector<int> scraps = pieces.findScraps(mesh, finder, isOwn); !scraps.isEmpty()) {
    MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), scraps);
    return true;
  }

  struct Corner {
    int vertex, place;  // -1 where it belongs to no piece of its own
    int index;
  };
  std::vector<Corner> corners;
  for (int i = 0; i < loose.getNumVertices(); ++i) {
    const int vertex = loose.getTrianglesRaw()[i], piece = pieces(i / 3);
    const int place = !isOwn[piece] ? -1 : isTwisted[piece] ? vertex : places(vertex);
    corners.push_back({mesh.getTrianglesRaw()[i], place, i});
  }
  std::ranges::sort(corners, {}, [](const Corner& c) { return std::pair(c.vertex, c.place); });
  Array<int> copies;  // the vertex of each new one
  for (auto begin = corners.begin(); begin != corners.end();) {
    const auto end = std::find_if(
        begin, corners.end(), [&](const Corner& corner) { return corner.vertex != begin->vertex; });
    int vertex = begin->vertex;
    for (auto corner = begin; corner != end && begin->place >= 0; ++corner) {
      if (corner != begin && corner->place != corner[-1].place) {
        vertex = mesh.getNumVertices() + copies.size();
        copies.append(corner->vertex);
      }
      mesh.getTrianglesRaw()[corner->index] = vertex;
    }
    begin = end;
  }
  if (copies.size() == 0) return false;
  appendVertexCopies(mesh, copies.size(), copies.data());
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

}  // namespace krGeom
