// Three steps: choose what stays, sew rims that run side by side, and fill the other holes.
//
// On which side of the bodies a part lies is told by its winding number there, the sum of the solid
// angles under which one of its points sees the triangles (van Oosterom and Strackee): one half on
// the outer side of a body, and one more or less for each body around it. That takes linear time
// for each large part, but only bodies whose box holds the point are asked.

#include "geometry/mesh/repair/MeshReplace.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/MeshStitch.h"
#include "geometry/space/BoxTests.h"
#include "geometry/space/TouchingBoxes.h"
#include "geometry/topo/MeshHoleFill.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

struct Part {  // of what is left of a piece
  std::vector<int> triangles;
  int largestTriangle = -1;
  double area = 0, largestArea = -1;
  double cutLength = 0;  // of its edges beside triangles that go
  int numCutEdges = 0;
  bool hasBorder = false;  // of the mesh as it was

  bool isNarrow() const {  // than the mean edge along the cut
    return !hasBorder && area * numCutEdges < cutLength * cutLength;
  }
};

struct Piece {  // of the mesh as it was
  std::vector<int> triangles;
  std::vector<Part> parts;  // only if some triangles go
  BoundingBox box;
  bool isOpen = false, isCut = false;
  bool keepsHoles = false;  // it is too coarse to close them, or a sheet around a body
  bool isGone = false;      // since it lies inside others, but for narrow parts
};

class Pieces {
 public:
  // The surface is without seams. Adds what goes with the triangles to them.
  Pieces(const CompactMesh& surface, BitVector& gone);

  bool keepsAnyHole() const {
    return std::ranges::any_of(m_pieces, [](const Piece& piece) { return piece.keepsHoles; });
  }
  // Whether the surface ends at an edge of a triangle that stays, and no hole is to be closed
  // there.
  bool staysOpen(int t, int i) const {
    const int other = across(t, i);
    return other < 0 || (m_gone.isBitSet(other) && m_pieces[m_pieceOf[t]].keepsHoles);
  }
  // The triangle beyond an edge, or -1; t itself where the edge has no length, as at a pole.
  int across(int t, int i) const;
  double areaOf(int t) const {
    return cross(corner(t, 1) - corner(t, 0), corner(t, 2) - corner(t, 0)).length() / 2;
  }

 private:
  Point corner(int t, int i) const {
    return m_surface.getVertices()[m_surface.getTriangles()[t][i]].asPoint();
  }
  Part collect(int first, BitVector& visited) const;
  void judge(Piece& piece);
  double windingOf(const Piece& piece, const Part& part) const;
  double windingOfOthers(const Piece& own, const Part& part) const;
  double solidAngle(int t, const Point& p) const;
  Point placeOf(const Part& part) const {
    const Point p = corner(part.largestTriangle, 0);
    return p +
           ((corner(part.largestTriangle, 1) - p) + (corner(part.largestTriangle, 2) - p)) / 3.0;
  }

  const CompactMesh& m_surface;
  BitVector& m_gone;
  MeshTriAdjTris m_neighbours;
  Array<int> m_pieceOf;
  std::vector<Piece> m_pieces;
};

Pieces::Pieces(const CompactMesh& surface, BitVector& gone) : m_surface(surface), m_gone(gone) {
  meshTriAdjTris(surface, m_neighbours);
  m_pieces.resize(meshComponents(surface, m_neighbours, &m_pieceOf));
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    Piece& piece = m_pieces[m_pieceOf[t]];
    piece.triangles.push_back(t);
    piece.isCut = piece.isCut || gone.isBitSet(t);
    for (int i = 0; i < 3; ++i) {
      piece.box.extend(krLinear::PointFlt(corner(t, i)));
      piece.isOpen = piece.isOpen || across(t, i) < 0;
    }
  }
  BitVector visited = gone;
  for (Piece& piece : m_pieces) {
    if (!piece.isCut) continue;
    for (const int t : piece.triangles) {
      if (!visited.isBitSet(t)) piece.parts.push_back(collect(t, visited));
    }
  }
  for (Piece& piece : m_pieces) {
    if (piece.isCut) judge(piece);
  }
}

int Pieces::across(int t, int i) const {
  const MeshTriangle& triangle = m_surface.getTriangles()[t];
  const int a = triangle[i], b = triangle[nextCorner(i)];
  if (a == b) return t;
  for (int k = 0; k < m_neighbours.numTris(t); ++k) {
    const int other = m_neighbours.triIndices(t)[k];
    if (findEdge(m_surface.getTriangles()[other], a, b) >= 0) return other;
  }
  return -1;
}

Part Pieces::collect(int first, BitVector& visited) const {
  Part part;
  part.triangles.push_back(first);
  visited.setBit(first);
  for (size_t k = 0; k < part.triangles.size(); ++k) {
    const int t = part.triangles[k];
    const double area = areaOf(t);
    part.area += area;
    if (area > part.largestArea) part.largestArea = area, part.largestTriangle = t;
    for (int i = 0; i < 3; ++i) {
      const int other = across(t, i);
      if (other < 0) {
        part.hasBorder = true;
      } else if (m_gone.isBitSet(other)) {
        part.cutLength += distance(corner(t, i), corner(t, nextCorner(i)));
        ++part.numCutEdges;
      } else if (!visited.isBitSet(other)) {
        visited.setBit(other);
        part.triangles.push_back(other);
      }
    }
  }
  return part;
}

// The largest part tells on which side a piece should lie; of a closed one that is the outer side.
// If the others are narrow, it goes only where another body holds it: its own winding number may
// be that of a fold.
void Pieces::judge(Piece& piece) {
  const auto main = std::ranges::max_element(piece.parts, {}, &Part::area);
  piece.keepsHoles = main == piece.parts.end() ? !piece.isOpen : main->isNarrow();
  if (piece.keepsHoles || main == piece.parts.end()) return;
  const auto isWide = [](const Part& part) { return !part.isNarrow(); };
  const auto windingAt = [&](const Part& part) {
    return windingOf(piece, part) + windingOfOthers(piece, part);
  };
  const bool isParted = std::ranges::count_if(piece.parts, isWide) > 1 ||
                        (!piece.isOpen && std::abs(windingOfOthers(piece, *main)) > 0.5);
  double expected = isParted ? windingAt(*main) : 0;
  if (!piece.isOpen) expected = std::copysign(0.5, expected);
  const auto stays = [&](const Part& part) {
    return part.hasBorder ||
           (isWide(part) && (!isParted || std::abs(windingAt(part) - expected) < 0.75));
  };
  piece.isGone = true;
  for (const Part& part : piece.parts) {
    if (stays(part)) {
      piece.isGone = false;
      continue;
    }
    for (const int t : part.triangles) m_gone.setBit(t);
    piece.keepsHoles = piece.keepsHoles || (piece.isOpen && isWide(part));
  }
}

double Pieces::windingOf(const Piece& piece, const Part& part) const {
  const Point p = placeOf(part);
  double sum = 0;
  for (const int t : piece.triangles) {
    if (t != part.largestTriangle) sum += solidAngle(t, p);
  }
  return sum / (4 * std::numbers::pi);
}

double Pieces::windingOfOthers(const Piece& own, const Part& part) const {
  const krLinear::PointFlt p(placeOf(part));
  double sum = 0;
  for (const Piece& piece : m_pieces) {
    if (&piece != &own && !piece.isOpen && !piece.isGone && contains(piece.box, p))
      sum += windingOf(piece, part);
  }
  return sum;
}

double Pieces::solidAngle(int t, const Point& p) const {
  const Vector a = corner(t, 0) - p, b = corner(t, 1) - p, c = corner(t, 2) - p;
  const double la = a.length(), lb = b.length(), lc = c.length();
  return 2 * std::atan2(a * cross(b, c), la * lb * lc + a * b * lc + b * c * la + c * a * lb);
}

// Edges by their places, since vertices get new numbers.
using Place = std::array<float, 3>;
using Edge = std::pair<Place, Place>;

Edge edgeOf(const CompactMesh& mesh, int a, int b) {
  const MeshVertex &p = mesh.getVertices()[a], &q = mesh.getVertices()[b];
  return std::minmax(Place{p.x, p.y, p.z}, Place{q.x, q.y, q.z});
}

struct Rims {              // in ascending order
  std::vector<Edge> open;  // where the surface is to end
  std::vector<Edge> cut;   // where it is to be closed
  double gap = 0;          // the mean width of what is cut out

  Rims(const CompactMesh& surface, const Pieces& pieces, const BitVector& gone, double cutArea) {
    for (int t = 0; t < surface.getNumTriangles(); ++t) {
      const MeshTriangle& triangle = surface.getTriangles()[t];
      for (int i = 0; i < 3 && !gone.isBitSet(t); ++i) {
        const Edge edge = edgeOf(surface, triangle[i], triangle[nextCorner(i)]);
        if (pieces.staysOpen(t, i))
          open.push_back(edge);
        else if (gone.isBitSet(pieces.across(t, i)))
          cut.push_back(edge);
      }
    }
    std::ranges::sort(open);
    std::ranges::sort(cut);
    double length = 0;
    for (const auto& [p, q] : cut) length += std::hypot(p[0] - q[0], p[1] - q[1], p[2] - q[2]);
    if (length > 0) gap = cutArea / length;
  }
};

int countEdges(const CompactMesh& mesh, const MeshBoundaries& loops, int loop,
               const std::vector<Edge>& listed) {
  int last = loops.getEnd(loop)[-1];
  return std::count_if(loops.getStart(loop), loops.getEnd(loop), [&](int v) {
    return std::ranges::binary_search(listed, edgeOf(mesh, std::exchange(last, v), v));
  });
}

// The loops that have others beside them along most of their edges. Those that seams run into are
// left out: they lead around other parts of the surface.
kr::vector<int> findFacingRims(const CompactMesh& mesh, const MeshBoundaries& loops,
                               const Rims& rims) {
  std::vector<krLinear::Range3d> boxes;  // of the edges
  std::vector<int> loopOf;
  for (int loop = 0; loop < loops.size(); ++loop) {
    if (countEdges(mesh, loops, loop, rims.cut) < loops.getLength(loop)) continue;
    int last = loops.getEnd(loop)[-1];
    for (const int* v = loops.getStart(loop); v != loops.getEnd(loop); last = *v++) {
      krLinear::Range3d box(mesh.getVertices()[last].asPoint());
      box.include(mesh.getVertices()[*v].asPoint());
      boxes.push_back(grown(box, rims.gap / 2));
      loopOf.push_back(loop);
    }
  }
  std::vector<bool> isFacing(boxes.size());
  forEachTouchingPair(boxes, [&](int i, int j) {
    if (loopOf[i] != loopOf[j]) isFacing[i] = isFacing[j] = true;
  });
  std::vector<int> balance(loops.size());
  for (std::size_t i = 0; i < boxes.size(); ++i) balance[loopOf[i]] += isFacing[i] ? 1 : -1;
  kr::vector<int> facing;
  for (int loop = 0; loop < loops.size(); ++loop) {
    if (balance[loop] > 0) facing.append(loop);
  }
  return facing;
}

// Bodies that crossed have their rims side by side and become one.
void sewRims(CompactMesh& mesh, const Rims& rims) {
  constexpr double kSeamTolerance = 0.1;
  SimpleMeshCache cache;
  const kr::Reference<MeshBoundaries> loops = cache.getBoundaries(mesh);
  const kr::vector<int> facing = findFacingRims(mesh, *loops, rims);
  if (!facing.isEmpty())
    meshStitch(mesh, cache.getAdjTris(mesh), loops, facing, rims.gap, kSeamTolerance);
}

// Triangles that sewing has left alone.
void deleteScraps(CompactMesh& mesh, const Rims& rims) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  kr::vector<int> scraps;
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = surface.getTriangles()[t];
    if (neighbours.numTris(t) == 0 &&
        !std::ranges::binary_search(rims.open, edgeOf(surface, triangle[0], triangle[1])))
      scraps.append(t);
  }
  MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), scraps);
}

// Whether a hole is no wider than what was cut out, by its area and length. Cutting off a cap
// leaves up to three times that; beyond it, a lid would go right through a body.
bool isNarrowHole(const CompactMesh& mesh, const MeshBoundaries& loops, int loop, double gap) {
  const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
  const Point origin = at(loops.getEnd(loop)[-1]);
  Point last = origin;
  Vector twiceArea;
  double length = 0;
  std::for_each(loops.getStart(loop), loops.getEnd(loop), [&](int v) {
    twiceArea += cross(last - origin, at(v) - origin);
    length += distance(last, at(v));
    last = at(v);
  });
  return twiceArea.length() / 2 <= 3 * length * gap;
}

bool fillHoles(CompactMesh& mesh, const Rims& rims) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  SimpleMeshCache surfaceCache, cache;
  const kr::Reference<MeshBoundaries> loops = surfaceCache.getBoundaries(surface);
  kr::list<int> holes;
  bool isAnyWide = false;
  for (int loop = 0; loop < loops->size(); ++loop) {
    if (countEdges(surface, *loops, loop, rims.open) > 0) continue;
    if (isNarrowHole(surface, *loops, loop, rims.gap))
      holes.append(loop);
    else
      isAnyWide = true;
  }
  if (holes.isEmpty()) return !isAnyWide;
  krUtil::Progress progress;
  return meshHoleFill(mesh, *cache.getAdjTris(mesh), *cache.getAdjVertices(mesh), *loops, holes,
                      kTriangulated, progress) == holes.size() &&
         !isAnyWide;
}

}  // namespace

bool meshReplaceTriangles(CompactMesh& mesh, const BitVector& triangles) {
  BitVector gone = triangles;
  gone.resize(mesh.getNumTriangles());
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  const Pieces pieces(surface, gone);
  double cutArea = 0;
  for (int t = 0; t < triangles.size(); ++t) {
    if (triangles.isBitSet(t)) cutArea += pieces.areaOf(t);
  }
  const Rims rims(surface, pieces, gone, cutArea);
  kr::vector<int> listed;
  for (int t = 0; t < gone.size(); ++t) {
    if (gone.isBitSet(t)) listed.append(t);
  }
  MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), listed);
  if (!rims.cut.empty()) sewRims(mesh, rims);
  deleteScraps(mesh, rims);
  return fillHoles(mesh, rims) && !pieces.keepsAnyHole();
}

}  // namespace krGeom
