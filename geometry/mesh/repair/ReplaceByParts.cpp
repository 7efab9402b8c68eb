// Only the cut triangles and those around them become a TopoMesh, in which thin parts are swapped
// away; all others stay where they are in the mesh.

#include "geometry/mesh/repair/ReplaceByParts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "geometry/mesh/connectivity/EdgeSides.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshInterpolate.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/GrownPieces.h"
#include "geometry/space/TouchingBoxes.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

class Replacement {
 public:
  Replacement(CompactMesh& mesh, const GrownPieces& pieces, const CrossingLines& lines,
              const std::vector<TrianglePart>& parts, const std::vector<int>& backs)
      : m_mesh(mesh),
        m_pieces(pieces),
        m_surface(pieces.surface()),
        m_lines(lines),
        m_parts(parts),
        m_backs(backs) {}

  void findRegion(const std::vector<bool>& isKept);
  void findPlaces();
  void joinPoints();
  void build();
  void tidy();
  void write();

 private:
  using Twins = std::array<int, 2>;  // sides
  struct Corner {                    // of a new triangle
    int vertex, owner;               // of the TopoMesh, see pointOf(); the triangle that it shows
    int index;
    friend auto operator<=>(const Corner&, const Corner&) = default;
  };

  double shareOf(int point) const;
  void placeNewPoints();
  void takeAwayFolds();
  bool isOfBody(int triangle) const { return m_pieces[m_pieces.pieceOf(triangle)].isBody; }
  double reachAt(int triangle) const { return m_pieces[m_pieces.pieceOf(triangle)].reach; }
  std::vector<Twins> findTwins() const;
  void pairRest(std::vector<int> sides, std::vector<Twins>& twins) const;
  void pairByAngle(const std::vector<int>& sides, std::vector<Twins>& twins) const;
  double thicknessOf(int triangle, const Point& a, const Point& b, const Point& c) const;
  int pointAt(int side) const { return m_corners[side / 3][side % 3]; }
  bool isInner(TopoMeshVertex v) const;
  bool contractShort(TopoMeshFace face);
  bool swapLongest(TopoMeshFace face);
  std::vector<bool> findSkins() const;
  std::vector<Corner> findCorners() const;
  // The vertices of the backs follow those of the TopoMesh, in the same order.
  int pointOf(int vertex) const { return m_pointOf[vertex % m_pointOf.size()]; }
  int cornerAt(const Corner& corner, int point) const;
  int vertexAt(const Corner& corner, std::vector<VertexBlend>& blends);
  void addTriangles(const std::vector<Corner>& corners, const std::vector<int>& vertices);

  CompactMesh& m_mesh;
  const GrownPieces& m_pieces;
  const CompactMesh& m_surface;
  const CrossingLines& m_lines;
  const std::vector<TrianglePart>& m_parts;
  const std::vector<int>& m_backs;
  BitVector m_isBesideCut;  // vertices of cut triangles
  BitVector m_isGone;       // triangles of the mesh
  std::vector<bool> m_isInRegion;
  std::vector<Point> m_places;          // of the points
  std::vector<bool> m_keepsShare;       // each point, of its way once the pieces had grown
  std::vector<MeshTriangle> m_corners;  // of the parts, once what was short has gone

  TopoMesh m_topo;
  std::vector<int> m_pointOf;  // each vertex
  std::vector<int> m_ownerOf;  // each face
  std::vector<int> m_takenBy;  // the TopoMesh's vertex that each of the mesh went to, or -1
};

// The parts of cut triangles, and whole ones that touch these.
void Replacement::findRegion(const std::vector<bool>& isKept) {
  m_isBesideCut.resize(m_surface.getNumVertices());
  for (const CrossingLines::Line& line : m_lines.lines()) {
    for (const int t : line.triangles) {
      for (const int v : m_surface.getTriangles()[t].vertices) m_isBesideCut.setBit(v);
    }
  }
  m_isGone.resize(m_mesh.getNumTriangles());
  for (std::size_t i = 0; i < m_parts.size(); ++i) {
    const bool isBeside = std::ranges::any_of(m_parts[i].corners.vertices, [&](int point) {
      return m_lines.isNew(point) || m_isBesideCut.isBitSet(point);
    });
    m_isInRegion.push_back(isKept[i] && isBeside);
    if (!isBeside && isKept[i]) continue;
    m_isGone.setBit(m_parts[i].triangle);
    if (const int back = m_backs[m_parts[i].triangle]; back >= 0) m_isGone.setBit(back);
  }
}

// Of its way: where that passes the triangle as it was before it grew. If it hardly rises above
// that, it does so anywhere, and the share stays.
double Replacement::shareOf(int point) const {
  const CrossingLines::Way& way = m_lines.way(point);
  if (m_keepsShare[point]) return way.share;
  const Point from = m_places[way.from];
  const Vector along = m_places[way.to] - from;
  const MeshTriangle& corners = m_surface.getTriangles()[way.triangle];
  const auto at = [&](int i) { return m_surface.getVertices()[corners[i]].asPoint(); };
  const Vector normal = cross(at(1) - at(0), at(2) - at(0));
  const double rise = along * normal;
  const bool isParallel =
      std::abs(rise) <= lengths::kShort * reachAt(way.triangle) * normal.length();
  return isParallel ? way.share : std::clamp((at(0) - from) * normal / rise, 0., 1.);
}

// Takes back by how much the pieces had grown. Along a line between triangles that may move a point
// far, but not off the line: where triangles are almost parallel, its share of the way stays. So it
// does where neighbours on a line or an edge would change places, and parts turn round: there the
// one that moves farther keeps it.
void Replacement::placeNewPoints() {
  const int firstNew = m_surface.getNumVertices();
  std::vector<Point> grown = m_pieces.places();
  m_keepsShare.assign(m_lines.numPoints(), true);
  const auto place = [&](std::vector<Point>& places) {
    places.resize(firstNew);
    for (int point = firstNew; point < m_lines.numPoints(); ++point) {
      const CrossingLines::Way& way = m_lines.way(point);
      places.push_back(places[way.from] + (places[way.to] - places[way.from]) * shareOf(point));
    }
  };
  place(grown);
  std::fill(m_keepsShare.begin() + firstNew, m_keepsShare.end(), false);
  for (bool isDone = false; !isDone;) {
    isDone = true;
    place(m_places);
    m_lines.forEachStretch([&](int p, int q) {
      const double reach = reachAt(m_lines.way(std::max(p, q)).triangle);
      const Vector before = grown[q] - grown[p], after = m_places[q] - m_places[p];
      const auto shift = [&](int point) {
        return m_keepsShare[point] ? Vector() : m_places[point] - grown[point];
      };
      const auto keepShare = [&](int point) { m_keepsShare[point] = true, isDone = false; };
      for (const int point : {p, q}) {
        if (cross(shift(point), before).length() > lengths::kNarrow * reach * before.length())
          keepShare(point);
      }
      const int farther = shift(p).length2() > shift(q).length2() ? p : q;
      if (!m_keepsShare[farther] && before * after < 0 && after.length() > lengths::kShort * reach)
        keepShare(farther);
    });
  }
}

// A coordinate that is hardly another one than that of a vertex becomes the same, so that flat
// sides stay flat.
void Replacement::findPlaces() {
  for (int v = 0; v < m_surface.getNumVertices(); ++v)
    m_places.push_back(m_surface.getVertices()[v].asPoint());
  placeNewPoints();
  for (int axis = 0; axis < 3; ++axis) {
    std::vector<float> known;
    for (int v = 0; v < m_surface.getNumVertices(); ++v) {
      if (m_isBesideCut.isBitSet(v)) known.push_back(m_surface.getVerticesRaw()[3 * v + axis]);
    }
    std::ranges::sort(known);
    for (int point = m_surface.getNumVertices(); point < m_lines.numPoints(); ++point) {
      double& x = m_places[point][axis];
      const double same = lengths::kSame * reachAt(m_lines.way(point).triangle);
      const auto next = std::ranges::lower_bound(known, x - same);
      x = next != known.end() && *next <= x + same ? *next : float(x);
    }
  }
}

// Points that lie closer together than floats can tell become one, whether an edge joins them or
// not. A vertex that the mesh had goes only into another one at its place.
void Replacement::joinPoints() {
  std::vector<krLinear::Range3d> boxes(m_places.size());
  std::vector<double> shortest(m_places.size());
  for (std::size_t part = 0; part < m_parts.size(); ++part) {
    if (!m_isInRegion[part] || !isOfBody(m_parts[part].triangle)) continue;
    for (const int point : m_parts[part].corners.vertices) {
      shortest[point] = lengths::kShort * reachAt(m_parts[part].triangle);
      boxes[point] = grown(krLinear::Range3d(m_places[point]), shortest[point] / 2);
    }
  }
  JoinedSets points;  // named by a vertex that the mesh had, if there is one
  forEachTouchingPair(boxes, [&](int i, int k) {
    const auto [stays, goes] = std::minmax({points.find(i), points.find(k)});
    const double length2 = distance2(m_places[stays], m_places[goes]);
    const bool canGo = m_lines.isNew(goes) || (length2 == 0 && m_isBesideCut.isBitSet(goes));
    if (canGo && length2 <= shortest[i] * shortest[i]) points.join(stays, goes);
  });
  for (std::size_t part = 0; part < m_parts.size(); ++part) {
    MeshTriangle& corners = m_corners.emplace_back(m_parts[part].corners);
    if (!m_isInRegion[part]) continue;
    for (int& point : corners.vertices) point = points.find(point);
    if (repeatsVertex(corners)) m_isInRegion[part] = false;
  }
  takeAwayFolds();
}

// Parts that have closed on each other.
void Replacement::takeAwayFolds() {
  std::vector<std::array<int, 4>> sorted;  // the corners, ascending, and the part
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (!m_isInRegion[part] || !isOfBody(m_parts[part].triangle)) continue;
    std::array<int, 4> key = {m_corners[part][0], m_corners[part][1], m_corners[part][2], part};
    std::sort(key.begin(), key.begin() + 3);
    sorted.push_back(key);
  }
  std::ranges::sort(sorted);
  for (std::size_t i = 1; i < sorted.size(); ++i) {
    const int part = sorted[i - 1][3], other = sorted[i][3];
    const MeshTriangle &a = m_corners[part], &b = m_corners[other];
    if (!m_isInRegion[part] || !haveSameVertices(a, b) || findDirectedEdge(b, a[1], a[0]) < 0)
      continue;
    m_isInRegion[part] = m_isInRegion[other] = false;
  }
}

// Of the sides at an edge, those of one triangle belong together, and then the two that are left.
std::vector<Replacement::Twins> Replacement::findTwins() const {
  std::vector<int> sides, single;
  for (int side = 0; side < 3 * int(m_parts.size()); ++side) {
    if (m_isInRegion[side / 3]) sides.push_back(side);
  }
  Array<MeshLine> edges(int(sides.size()));
  for (int i = 0; i < edges.size(); ++i)
    edges[i] = {{pointAt(sides[i]), pointAt(sides[i] - sides[i] % 3 + nextCorner(sides[i] % 3))}};
  const Array<int> order = sortEdges(m_lines.numPoints(), edges);
  std::vector<Twins> twins;
  for (int begin = 0, end; begin < order.size(); begin = end) {
    single.clear();
    for (end = begin; end < order.size() && sameEnds(edges[order[begin]], edges[order[end]]);
         ++end) {
      const int side = sides[order[end]];
      const auto other = std::ranges::find_if(single, [&](int other) {
        return m_parts[other / 3].triangle == m_parts[side / 3].triangle &&
               pointAt(other) != pointAt(side);
      });
      if (other == single.end()) {
        single.push_back(side);
      } else {
        twins.push_back({side, *other});
        single.erase(other);
      }
    }
    const auto fronts = std::ranges::stable_partition(single, [this](int side) {
      return m_backs[m_parts[side / 3].triangle] < 0;  // else their neighbours are leaves, too
    });
    pairRest({fronts.begin(), fronts.end()}, twins);
    pairRest({single.begin(), fronts.begin()}, twins);
  }
  return twins;
}

// Bodies that touch there get their own. Parts without a height lie in no direction, so they are
// left to each other if that leaves nothing open: together they are a skin without a thickness.
void Replacement::pairRest(std::vector<int> sides, std::vector<Twins>& twins) const {
  if (sides.size() > 2) {
    const auto isFlat = [this](int side) {
      const MeshTriangle& c = m_corners[side / 3];
      return thicknessOf(m_parts[side / 3].triangle, m_places[c[0]], m_places[c[1]],
                         m_places[c[2]]) == 0;
    };
    const auto flat = std::ranges::stable_partition(sides, std::not_fn(isFlat));
    const auto numForward =
        std::ranges::count(flat, pointAt(sides[0]), [this](int side) { return pointAt(side); });
    if (2 * numForward == std::ssize(flat)) {
      pairByAngle({flat.begin(), flat.end()}, twins);
      sides.erase(flat.begin(), flat.end());
    }
  }
  pairByAngle(sides, twins);
}

void Replacement::pairByAngle(const std::vector<int>& sides, std::vector<Twins>& twins) const {
  if (sides.size() == 2) twins.push_back({sides[0], sides[1]});
  if (sides.size() < 3) return;
  const auto at = [&](int side, int i) { return m_places[m_corners[side / 3][(side + i) % 3]]; };
  const Point from = at(sides[0], 0);
  std::vector<EdgeSide> around;
  for (const int side : sides)
    around.push_back({at(side, 2) - from, pointAt(side) == pointAt(sides[0])});
  const std::vector<int> partners = pairEdgeSides(at(sides[0], 1) - from, around);
  for (int i = 0; i < int(sides.size()); ++i) {
    if (partners[i] > i) twins.push_back({sides[i], sides[partners[i]]});
  }
}

// A vertex belongs to the parts that hang together there: sheets that cross have their own.
void Replacement::build() {
  const std::vector<Twins> twins = findTwins();
  const auto next = [](int side) { return side - side % 3 + nextCorner(side % 3); };
  JoinedSets corners;
  for (const Twins& sides : twins) {
    const bool isAlike = pointAt(sides[0]) == pointAt(sides[1]);
    corners.join(sides[0], isAlike ? sides[1] : next(sides[1]));
    corners.join(next(sides[0]), isAlike ? next(sides[1]) : sides[1]);
  }
  std::vector<TopoMeshVertex> vertices(3 * m_parts.size());
  std::vector<TopoMeshEdge> edges(3 * m_parts.size());
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (!m_isInRegion[part]) continue;
    TopoMeshVertex own[3];
    for (int i = 0; i < 3; ++i) {
      TopoMeshVertex& vertex = vertices[corners.find(3 * part + i)];
      if (!vertex) {
        vertex = m_topo.allocVertex(m_places[m_corners[part][i]]);
        m_pointOf.push_back(m_corners[part][i]);
      }
      own[i] = vertex;
    }
    TopoMeshEdge edge = m_topo.allocTriangle(own[0], own[1], own[2]).edge();
    m_ownerOf.push_back(m_parts[part].triangle);
    for (int i = 0; i < 3; ++i, edge = edge.next()) edges[3 * part + i] = edge;
  }
  for (const Twins& sides : twins) m_topo.setTwins(edges[sides[0]], edges[sides[1]]);
}

void Replacement::tidy() {
  constexpr int kMostRounds = 20;  // mostly three are enough
  bool isChanged = true;
  for (int round = 0; isChanged && round < kMostRounds; ++round) {
    isChanged = false;
    for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next())
      isChanged = contractShort(face) || swapLongest(face) || isChanged;
  }
}

// A vertex that the mesh had goes only into another one at its place.
bool Replacement::contractShort(TopoMeshFace face) {
  const double shortest = lengths::kShort * reachAt(m_ownerOf[face.hash()]);
  const auto isNew = [&](TopoMeshVertex v) { return m_lines.isNew(m_pointOf[v.hash()]); };
  for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()}) {
    const double length2 = edge.vector().length2();
    if (length2 > shortest * shortest) continue;
    for (const TopoMeshEdge e : {edge, edge.twin()}) {
      if (!e) continue;
      const TopoMeshVertex from = e.firstVertex(), to = e.secondVertex();
      const bool canGo = isNew(from) || (length2 == 0 && !isNew(to) && isInner(from));
      if (canGo && m_topo.contractEdge(e)) return true;
    }
  }
  return false;
}

// Whether all triangles around are in the TopoMesh.
bool Replacement::isInner(TopoMeshVertex v) const {
  const int point = m_pointOf[v.hash()];
  return m_lines.isNew(point) || m_isBesideCut.isBitSet(point);
}

// Of a part of the triangle, or 0 if floats can hardly tell it.
double Replacement::thicknessOf(int triangle, const Point& a, const Point& b,
                                const Point& c) const {
  const double thin = lengths::kThinTriangle * reachAt(triangle);
  const double longest2 = std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
  const double twiceArea = cross(b - a, c - a).length();
  return twiceArea > thin * std::sqrt(longest2) ? twiceArea / std::sqrt(longest2) : 0;
}

// Of a thin triangle, if that makes the thinner of the two at that edge thicker, or else the edge
// shorter. So it ends.
bool Replacement::swapLongest(TopoMeshFace face) {
  const TopoMeshEdge edges[] = {face.edge(), face.edge().next(), face.edge().prev()};
  const TopoMeshEdge longest =
      *std::ranges::max_element(edges, {}, [](TopoMeshEdge e) { return e.vector().length2(); });
  const TopoMeshEdge twin = longest.twin();
  if (!twin) return false;
  const Point a = longest.firstVertex().point(), b = longest.secondVertex().point();
  const TopoMeshVertex top = longest.prev().firstVertex(), bottom = twin.prev().firstVertex();
  const Point c = top.point(), d = bottom.point();
  const int triangle = m_ownerOf[face.hash()];
  const auto thickness = [&](const Point& a, const Point& b, const Point& c) {
    return thicknessOf(triangle, a, b, c);
  };
  if (thickness(a, b, c) > 0) return false;
  if (!isInner(top) && !isInner(bottom)) return false;
  const double before = std::min(thickness(a, b, c), thickness(a, b, d));
  const double after = std::min(thickness(c, d, a), thickness(c, d, b));
  if (after < before || (after == before && distance(c, d) >= distance(a, b))) return false;
  const int owner = m_ownerOf[twin.face().hash()];
  if (!m_topo.swapEdge(longest)) return false;
  m_ownerOf[face.hash()] = owner;
  return true;
}

// What is left of bodies without a thickness: closed, so nothing else hangs on it.
std::vector<bool> Replacement::findSkins() const {
  struct Piece {
    double area = 0, volume = 0;
    bool isClosed = true;
  };
  std::vector<Piece> pieces(m_ownerOf.size());
  JoinedSets joined;  // faces
  for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next()) {
    for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()})
      if (edge.twin()) joined.join(int(face.hash()), int(edge.twin().face().hash()));
  }
  for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next()) {
    Piece& piece = pieces[joined.find(int(face.hash()))];
    const TopoMeshEdge edge = face.edge();
    const Vector area = cross(edge.vector(), edge.next().vector()) / 2;
    piece.area += area.length();
    piece.volume += (edge.firstVertex().point() - m_places[0]) * area / 3;
    piece.isClosed = piece.isClosed && edge.twin() && edge.next().twin() && edge.prev().twin() &&
                     isOfBody(m_ownerOf[face.hash()]);
  }
  std::vector<bool> isSkin;
  for (int face = 0; face < int(pieces.size()); ++face) {
    const Piece& piece = pieces[joined.find(face)];
    const double thin = lengths::kThinRest * reachAt(m_ownerOf[face]);
    isSkin.push_back(piece.isClosed && std::abs(piece.volume) <= thin * piece.area);
  }
  return isSkin;
}

// Sorted by their vertices, then by their owners. Where what was short has gone, two triangles may
// have closed on each other: without them, those beside them meet. The two sides of a leaf stay,
// which is a sheet.
std::vector<Replacement::Corner> Replacement::findCorners() const {
  const auto ownerOf = [this](TopoMeshEdge edge) { return m_ownerOf[edge.face().hash()]; };
  const auto areSides = [&](TopoMeshEdge edge) {
    const int t = ownerOf(edge), u = ownerOf(edge.twin());
    return !isOfBody(t) && !isOfBody(u) && t != u &&
           thicknessOf(t, edge.firstVertex().point(), edge.secondVertex().point(),
                       edge.prev().firstVertex().point()) > 0;
  };
  std::vector<bool> isGone = findSkins();
  JoinedSets vertices;  // what has closed may have had two at one point
  for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next()) {
    for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()}) {
      if (!edge.twin()) continue;
      const int other = int(edge.twin().face().hash());
      const TopoMeshVertex top = edge.prev().firstVertex(),
                           bottom = edge.twin().prev().firstVertex();
      const bool isAnyGone = isGone[face.hash()] || isGone[other];  // they go in pairs
      if (isAnyGone || pointOf(int(top.hash())) != pointOf(int(bottom.hash())) || areSides(edge))
        continue;
      isGone[face.hash()] = isGone[other] = true;
      vertices.join(int(top.hash()), int(bottom.hash()));
    }
  }
  std::vector<Corner> corners;
  for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next()) {
    if (isGone[face.hash()]) continue;
    const int owner = m_ownerOf[face.hash()], back = m_backs[owner];
    const auto add = [&](TopoMeshEdge edge, int triangle, std::size_t firstVertex) {
      const int vertex = vertices.find(int(edge.firstVertex().hash())) + int(firstVertex);
      corners.push_back({vertex, triangle, int(corners.size())});
    };
    for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()})
      add(edge, owner, 0);
    if (back < 0) continue;
    for (const TopoMeshEdge edge : {face.edge(), face.edge().prev(), face.edge().next()})
      add(edge, back, m_pointOf.size());
  }
  std::ranges::sort(corners);
  return corners;
}

// Of the owner, -1 for none. A back has other vertices than its front, at the same places.
int Replacement::cornerAt(const Corner& corner, int point) const {
  const MeshTriangle& own = m_surface.getTriangles()[corner.owner];
  if (corner.vertex < int(m_pointOf.size()) || m_lines.isNew(point)) return cornerOf(own, point);
  const MeshVertex* const vertices = m_surface.getVertices();
  const auto isThere = [&](int v) { return vertices[v] == vertices[point]; };
  const auto found = std::ranges::find_if(own.vertices, isThere);
  return found == std::end(own.vertices) ? -1 : int(found - own.vertices);
}

// The one that the owner has there, or the number of a new one: also if that one went to other
// parts that only touch these. Both sides of an edge blend the same two in the same order, so that
// they come out alike.
int Replacement::vertexAt(const Corner& corner, std::vector<VertexBlend>& blends) {
  const int point = pointOf(corner.vertex);
  const MeshTriangle& own = m_surface.getTriangles()[corner.owner];
  const MeshTriangle& vertices = m_mesh.getTriangles()[corner.owner];
  if (const int i = cornerAt(corner, point); i >= 0) {
    int& takenBy = m_takenBy[vertices[i]];
    if (takenBy < 0) takenBy = corner.vertex;
    if (takenBy == corner.vertex || !m_isBesideCut.isBitSet(point)) return vertices[i];
    blends.push_back({{vertices[i], vertices[i], vertices[i]}, 0, 0, m_places[point]});
    return m_mesh.getNumVertices() + int(blends.size()) - 1;
  }
  const int from = m_lines.isNew(point) ? cornerAt(corner, m_lines.way(point).from) : -1;
  const int to = m_lines.isNew(point) ? cornerAt(corner, m_lines.way(point).to) : -1;
  if (from >= 0 && to >= 0) {
    blends.push_back(
        {{vertices[from], vertices[to], vertices[to]}, shareOf(point), 0, m_places[point]});
  } else {
    MeshCoordBase c;  // zeros where the triangle has no area
    c.project(m_places[own[0]], m_places[own[1]], m_places[own[2]], m_places[point]);
    blends.push_back({{vertices[0], vertices[1], vertices[2]}, c.w[1], c.w[2], m_places[point]});
  }
  return m_mesh.getNumVertices() + int(blends.size()) - 1;
}

// Vertices at one place that agree become one, if possible one that the mesh had.
void Replacement::addTriangles(const std::vector<Corner>& corners,
                               const std::vector<int>& vertices) {
  const VertexChannels channels(m_mesh);
  const int first = m_mesh.getNumTriangles();
  m_mesh.resizeTriangleArray(first + int(corners.size()) / 3);
  std::vector<int> known;
  for (std::size_t begin = 0, end; begin < corners.size(); begin = end) {
    for (end = begin; end < corners.size() && corners[end].vertex == corners[begin].vertex;) ++end;
    known.assign(vertices.begin() + begin, vertices.begin() + end);
    std::ranges::sort(known);
    for (std::size_t i = begin; i < end; ++i) {
      m_mesh.getTrianglesRaw()[3L * first + corners[i].index] = *std::ranges::find_if(
          known, [&](int v) { return v == vertices[i] || channels.agree(v, vertices[i]); });
    }
  }
  for (const auto& [vertex, owner, index] : corners) {
    const int triangle = first + index / 3;
    if (m_mesh.getTriangleNormals())
      m_mesh.getTriangleNormals()[triangle] = m_mesh.getTriangleNormals()[owner];
    if (m_mesh.getSelectedTriangles().isBitSet(owner))
      m_mesh.getSelectedTriangles().setBit(triangle);
  }
}

void Replacement::write() {
  const std::vector<Corner> corners = findCorners();
  std::vector<int> vertices;
  std::vector<VertexBlend> blends;
  m_takenBy.assign(m_mesh.getNumVertices(), -1);
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const bool isKnown = i > 0 && corners[i - 1].vertex == corners[i].vertex &&
                         corners[i - 1].owner == corners[i].owner;
    vertices.push_back(isKnown ? vertices.back() : vertexAt(corners[i], blends));
  }
  const int numOldVertices = m_mesh.getNumVertices();
  appendVertexBlends(m_mesh, blends);
  addTriangles(corners, vertices);
  BitVector unused(m_mesh.getNumVertices());  // if no triangle has them that stays
  for (int v = numOldVertices; v < unused.size(); ++v) unused.setBit(v);
  for (int t = 0; t < m_isGone.size(); ++t) {
    if (!m_isGone.isBitSet(t)) continue;
    for (const int v : m_mesh.getTriangles()[t].vertices) unused.setBit(v);
  }
  m_isGone.resize(m_mesh.getNumTriangles());
  MeshDeleteSelected{m_mesh}(m_isGone, unused);
}

}  // namespace

void replaceByParts(CompactMesh& mesh, const GrownPieces& pieces, const CrossingLines& lines,
                    const std::vector<TrianglePart>& parts, const std::vector<bool>& isKept,
                    const std::vector<int>& backs) {
  Replacement replacement(mesh, pieces, lines, parts, backs);
  replacement.findRegion(isKept);
  replacement.findPlaces();
  replacement.joinPoints();
  replacement.build();
  replacement.tidy();
  replacement.write();
}

}  // namespace krGeom
