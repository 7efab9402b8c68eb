#include "geometry/mesh/repair/MeshOrient.h"

#include <algorithm>
#include <span>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/space/TouchingSheets.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// Calls visit(other, sameWay, isSure) for each other triangle at the edge from corner i to the next
// one, until it returns false; sameWay: whether both pass the edge in the same direction; isSure:
// whether the two belong together however they are wound. Triangles with two corners at one place
// pass their edges both ways, so they have no say.
template <class Visit>
bool forEachNeighbour(const MeshTriangle* triangles, const MeshAdjTris& adjacency,
                      const MeshSeams& seams, int t, int i, const Visit& visit) {
  if (seams.isCollapsed(t)) return true;
  const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
  const int pivot = quietEnd(adjacency, a, b);
  bool isOpen = true;
  for (int k = 0; k < adjacency.numTris(pivot); ++k) {
    const int other = adjacency.triIndices(pivot)[k];
    if (other == t) continue;
    const bool sameWay = findDirectedEdge(triangles[other], a, b) >= 0;
    if (!sameWay && findDirectedEdge(triangles[other], b, a) < 0) continue;
    if (seams.isCollapsed(other)) continue;
    isOpen = false;
    if (!visit(other, sameWay, true)) return false;
  }
  if (!isOpen) return true;
  const MeshSeams::Side beyond = seams.across(t, i);
  return beyond.triangle < 0 || visit(beyond.triangle, beyond.runsSameWay, !beyond.isOneOfSeveral);
}
template <class Visit>
bool forEachNeighbour(const MeshTriangle* triangles, const MeshAdjTris& adjacency,
                      const MeshSeams& seams, int t, const Visit& visit) {
  for (int i = 0; i < 3; ++i) {
    if (!forEachNeighbour(triangles, adjacency, seams, t, i, visit)) return false;
  }
  return true;
}

void turn(CompactMesh& mesh, int triangle) {
  std::swap(mesh.getTriangles()[triangle][1], mesh.getTriangles()[triangle][2]);
  if (MeshNormal* const normals = mesh.getTriangleNormals()) {
    MeshNormal& n = normals[triangle];
    n.set(-n.x, -n.y, -n.z);
  }
}

// Whether a vertex's normal points against all triangles around, so that they look lit from within.
// Those without an area have no side.
bool isInsideOut(const CompactMesh& mesh, const MeshAdjTris& adjacency, int vertex) {
  const krLinear::Vector normal = krLinear::VectorFlt(mesh.getNormals()[vertex]);
  bool isAgainstAny = false;
  for (int i = 0; i < adjacency.numTris(vertex); ++i) {
    const MeshTriangle& corners = mesh.getTriangles()[adjacency.triIndices(vertex)[i]];
    const auto corner = [&](int i) { return mesh.getVertices()[corners[i]].asPoint(); };
    const double share = cross(corner(1) - corner(0), corner(2) - corner(0)) * normal;
    if (share > 0) return false;
    isAgainstAny |= share < 0;
  }
  return isAgainstAny;
}

// Whether the triangle passes an edge the same way as one beside it that has a say.
bool disagreesWithNeighbour(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                            const MeshSeams& seams, int t) {
  const MeshTriangle& corners = mesh.getTriangles()[t];
  if (repeatsVertex(corners)) return false;  // it passes its edge both ways
  for (int i = 0; i < 3; ++i) {
    const int a = corners[i], b = corners[nextCorner(i)];
    for (int k = 0; k < adjacency.numTris(a); ++k) {
      const int other = adjacency.triIndices(a)[k];
      if (findEdge(mesh.getTriangles()[other], a, b) < 0 || seams.isCollapsed(other)) continue;
      return findDirectedEdge(mesh.getTriangles()[other], a, b) >= 0;
    }
  }
  return false;
}

// After triangles were turned: those without a say follow their neighbours, as half-edges see them,
// too; brings the normals of all corners to the same side, and tells it.
void finishTurning(CompactMesh& mesh, const MeshAdjTris& adjacency, Array<int> turned) {
  if (turned.size() == 0) return;
  const MeshSeams seams(mesh);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!seams.isCollapsed(t) || !disagreesWithNeighbour(mesh, adjacency, seams, t)) continue;
    turn(mesh, t);
    turned.append(t);
  }
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  if (MeshNormal* const normals = mesh.getNormals()) {
    for (const int t : turned) {
      for (const int v : mesh.getTriangles()[t].vertices) {
        if (isInsideOut(mesh, adjacency, v)) {
          normals[v] = {-normals[v].x, -normals[v].y, -normals[v].z};
        }
      }
    }
    modification.normalsModified();
  }
  modification.uvsValid();
  modification.stsValid();
  modification.coloursValid();
  modification.triangleNormalsValid();
  mesh.modified(modification);
}

Array<int> listSet(const BitVector& bits) {
  Array<int> set;
  for (int i = 0; i < bits.size(); ++i) {
    if (bits.isBitSet(i)) set.append(i);
  }
  return set;
}

// Seen from the point; six times as large.
double volumeBelow(const CompactMesh& mesh, const MeshTriangle& triangle,
                   const krLinear::Point& point) {
  const auto corner = [&](int i) { return mesh.getVertices()[triangle[i]].asPoint() - point; };
  return cross(corner(0), corner(1)) * corner(2);
}

// Twice as large.
double areaOf(const CompactMesh& mesh, const MeshTriangle& triangle) {
  const auto corner = [&](int i) { return mesh.getVertices()[triangle[i]].asPoint(); };
  return cross(corner(1) - corner(0), corner(2) - corner(0)).length();
}

struct OpenEdge {
  std::pair<int, int> places;
  int triangle, corner;
};

// The ones of more than two triangles, none of which surely belongs to another one there.
std::vector<OpenEdge> findCrowdedEdges(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                       const MeshSeams& seams, const MeshPlaces& places) {
  constexpr int kMost = 16;  // in books of more sheets their order tells nothing
  std::vector<OpenEdge> open, crowded;
  bool isAnyUnsure = false;  // else all pieces are apart
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    for (int i = 0; i < 3 && !seams.isCollapsed(t); ++i) {
      const auto isUnsure = [&](int, bool, bool isSure) {
        isAnyUnsure |= !isSure;
        return !isSure;
      };
      if (!forEachNeighbour(mesh.getTriangles(), adjacency, seams, t, i, isUnsure)) continue;
      open.push_back({std::minmax({places(corners[i]), places(corners[nextCorner(i)])}), t, i});
    }
  }
  if (!isAnyUnsure) return {};
  std::ranges::stable_sort(open, {}, &OpenEdge::places);
  for (auto first = open.begin(), last = first; first != open.end(); first = last) {
    while (last != open.end() && last->places == first->places) ++last;
    if (last - first > 2 && last - first <= kMost) crowded.insert(crowded.end(), first, last);
  }
  return crowded;
}

// Of the pieces that meet at edges where several do. Of all that hang together, those with a
// smaller weight turn.
std::vector<bool> findTouchingToTurn(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                     const MeshSeams& seams, const Array<int>& pieceOf,
                                     const std::vector<double>& weights) {
  constexpr double kTolerance = 1e-30;  // they lie at exactly the same places
  const MeshPlaces places(mesh);
  const std::vector<OpenEdge> crowded = findCrowdedEdges(mesh, adjacency, seams, places);
  const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
  const auto startOf = [&](const OpenEdge& e) {
    return places(mesh.getTriangles()[e.triangle][e.corner]);
  };
  std::vector<SheetEdge> edges;
  std::vector<SheetContact> contacts;
  for (int first = 0, e = 0; e < int(crowded.size()); ++e) {
    const auto& [low, high] = crowded[e].places;
    if (crowded[e].places != crowded[first].places) first = e;
    const double length = distance(at(low), at(high));
    edges.push_back({pieceOf[crowded[e].triangle], e, 0, length});
    for (int other = first; other < e; ++other) {
      const bool runsAlong = startOf(crowded[e]) == startOf(crowded[other]);
      contacts.push_back(
          {other, e, 0, length, runsAlong ? 0 : length, runsAlong ? length : 0, 0, !runsAlong});
    }
  }
  const auto middleOf = [&](int e, double) {  // the only place that counts, as all of them touch
    const auto& [places, triangle, i] = crowded[e];
    const MeshTriangle& corners = mesh.getTriangles()[triangle];
    const krLinear::Point low = at(places.first), start = at(corners[i]);
    return SheetPlace{low + (at(places.second) - low) / 2, at(corners[nextCorner(i)]) - start,
                      at(corners[previousCorner(i)]) - start};
  };
  return findTurnedSheets(edges, contacts, weights, kTolerance, middleOf);
}

}  // namespace

MeshOrient::MeshOrient(CompactMesh& mesh, const MeshAdjTris& adjacency)
    : m_mesh(&mesh),
      m_adjacency(&adjacency),
      m_oriented(meshOriented(mesh, adjacency)),
      m_orientable(m_oriented) {}

void MeshOrient::orientByArea() {
  m_isByArea = true;
  orient();
}

void MeshOrient::orient() { finishTurning(*m_mesh, *m_adjacency, turnNeighbours(true)); }

Array<int> MeshOrient::turnNeighbours(bool stopsAtConflict) {
  if (m_oriented && stopsAtConflict) return {};
  const int n = m_mesh->getNumTriangles();
  m_visited.resize(n);
  m_queue.clear();
  const MeshSeams seams(*m_mesh);
  Array<int> turned, starts;
  bool good = true;
  for (int t = 0; t < n && (good || !stopsAtConflict); ++t) {
    if (m_visited.isBitSet(t)) continue;
    starts.append(m_queue.size());
    const int numTurned = turned.size();
    good &= search(t, seams, turned);
    if (m_isByArea && good && turned.size() > numTurned)
      turnLargerPart(starts[starts.size() - 1], numTurned, turned);
  }
  if (good || !stopsAtConflict) good &= settlePieces(starts, seams, !stopsAtConflict, turned);
  if (!good && stopsAtConflict) {
    m_visited.clearBits();
    search(m_conflict, seams, turned);  // marks what lies around it
  }
  m_oriented = good;
  m_orientable = m_orientable || good;
  BitVector isTurned(n);  // pieces that were turned as a whole hold some for the second time
  for (const int t : turned) isTurned.flipBit(t);
  return listSet(isTurned);
}

// Breadth first over all triangles that surely belong together.
bool MeshOrient::search(int first, const MeshSeams& seams, Array<int>& turned) {
  m_visited.setBit(first);
  int head = m_queue.size();
  m_queue.append(first);
  const auto visit = [&](int other, bool sameWay, bool isSure) {
    if (!isSure) return true;
    const bool isNew = !m_visited.isBitSet(other);
    if (sameWay) {
      if (!isNew) return m_conflict = other, false;
      turn(*m_mesh, other);
      turned.append(other);
    }
    if (isNew) {
      m_visited.setBit(other);
      m_queue.append(other);
    }
    return true;
  };
  for (; head < m_queue.size(); ++head) {
    if (!forEachNeighbour(m_mesh->getTriangles(), *m_adjacency, seams, m_queue[head], visit)) {
      return false;
    }
  }
  return true;
}

// A piece that was found last takes on the winding that most of its area had: lest a single
// triangle that was turned turns all others.
void MeshOrient::turnLargerPart(int start, int firstTurned, Array<int>& turned) {
  constexpr double kHalf = 0.5 + 1e-6;  // if the parts are alike, the lowest triangle stays
  double area = 0, turnedArea = 0;
  for (int i = start; i < m_queue.size(); ++i)
    area += areaOf(*m_mesh, m_mesh->getTriangles()[m_queue[i]]);
  for (int i = firstTurned; i < turned.size(); ++i)
    turnedArea += areaOf(*m_mesh, m_mesh->getTriangles()[turned[i]]);
  if (!(turnedArea > kHalf * area)) return;
  for (int i = start; i < m_queue.size(); ++i) {
    turn(*m_mesh, m_queue[i]);
    turned.append(m_queue[i]);
  }
}

// Pieces that only touch others, such as a sheet that covers the side of a box where another box
// stands, are turned as a whole. The starts are theirs in the queue.
bool MeshOrient::settlePieces(const Array<int>& starts, const MeshSeams& seams, bool isOutward,
                              Array<int>& turned) {
  if (starts.size() < 2) return true;
  Array<int> pieceOf(m_mesh->getNumTriangles());
  for (int piece = 0; piece < starts.size(); ++piece) {
    const int end = piece + 1 < starts.size() ? starts[piece + 1] : m_queue.size();
    for (int i = starts[piece]; i < end; ++i) pieceOf[m_queue[i]] = piece;
  }
  std::vector<double> weights(starts.size());
  const krLinear::Point origin = m_mesh->getVertices()[m_mesh->getTriangles()[0][0]].asPoint();
  for (int t = 0; t < pieceOf.size(); ++t) {
    const MeshTriangle& corners = m_mesh->getTriangles()[t];
    weights[pieceOf[t]] +=
        isOutward ? volumeBelow(*m_mesh, corners, origin) : areaOf(*m_mesh, corners);
  }
  const std::vector<bool> isTurned =
      findTouchingToTurn(*m_mesh, *m_adjacency, seams, pieceOf, weights);
  for (int t = 0; t < pieceOf.size(); ++t) {
    if (!isTurned[pieceOf[t]]) continue;
    turn(*m_mesh, t);
    turned.append(t);
  }
  bool good = true;
  for (int t = 0; t < pieceOf.size(); ++t) {
    forEachNeighbour(m_mesh->getTriangles(), *m_adjacency, seams, t,
                     [&](int other, bool sameWay, bool isSure) {
                       if (sameWay && !isSure) m_conflict = other, good = false;
                       return true;
                     });
  }
  return good;
}

bool meshOriented(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  const MeshTriangle* triangles = mesh.getTriangles();
  const MeshSeams seams(mesh);
  const auto agrees = [](int, bool sameWay, bool) { return !sameWay; };
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!forEachNeighbour(triangles, adjacency, seams, t, agrees)) return false;
  }
  return true;
}

void meshTurnOver(CompactMesh& mesh, const MeshAdjTris& adjacency, const Array<int>& triangles) {
  for (const int t : triangles) turn(mesh, t);
  finishTurning(mesh, adjacency, triangles);
}

bool meshMakeOriented(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  MeshOrient orient(mesh, adjacency);
  orient.orient();
  return orient.isOriented();
}

// Neighbours are wound alike first. Then it goes over each piece edge by edge, which is closed if
// all its triangles have three neighbours that agree with them; where more than two meet at an
// edge, some always disagree. The other pieces get their winding back.
BitVector meshTurnOutward(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  BitVector isTurned(mesh.getNumTriangles()), isSeen(mesh.getNumTriangles());
  BitVector closed(mesh.getNumTriangles());
  for (const int t : MeshOrient(mesh, adjacency).turnNeighbours(false)) isTurned.setBit(t);
  const MeshSeams seams(mesh);
  std::vector<int> piece, wrong;
  for (int first = 0; first < mesh.getNumTriangles(); ++first) {
    if (isSeen.isBitSet(first)) continue;
    isSeen.setBit(first);
    piece = {first};
    const krLinear::Point start = mesh.getVertices()[mesh.getTriangles()[first][0]].asPoint();
    bool isClosed = true;
    double volume = 0;
    for (std::size_t i = 0; i < piece.size(); ++i) {
      int numNeighbours = 0;
      forEachNeighbour(mesh.getTriangles(), adjacency, seams, piece[i],
                       [&](int other, bool sameWay, bool) {
                         ++numNeighbours;
                         if (!isSeen.isBitSet(other)) piece.push_back(other);
                         isSeen.setBit(other);
                         isClosed = isClosed && !sameWay;
                         return true;
                       });
      isClosed = isClosed && numNeighbours == 3;
      volume += volumeBelow(mesh, mesh.getTriangles()[piece[i]], start);
    }
    for (const int t : piece) {
      if (isClosed) closed.setBit(t);
      if (isClosed ? volume < 0 : isTurned.isBitSet(t)) wrong.push_back(t);
    }
  }
  for (const int t : wrong) {
    turn(mesh, t);
    isTurned.flipBit(t);
  }
  finishTurning(mesh, adjacency, listSet(isTurned));
  return closed;
}

}  // namespace krGeom
