// Only the cut triangles and those around them become a TopoMesh, in which thin parts are swapped
// away; all others stay where they are in the mesh.

#include "geometry/mesh/repair/ReplaceByParts.h"

#include <algorithm>
#include <cmath>

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshInterpolate.h"
#include "geometry/mesh/elements/MeshNormalize.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/GrowPieces.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

class Replacement {
 public:
  Replacement(CompactMesh& mesh, const CompactMesh& surface, const CrossingLines& lines,
              const std::vector<TrianglePart>& parts)
      : m_mesh(mesh),
        m_surface(surface),
        m_lines(lines),
        m_parts(parts),
        m_reach(meshReach(surface)) {}

  void findRegion(const std::vector<bool>& isKept);
  void findPlaces();
  void build(const std::vector<int>& nextSide);
  void tidy();
  void write();

 private:
  struct Twins {
    int sides[2];
    bool isShared;  // other parts have the edge, too
  };
  struct Corner {       // of a new triangle
    int vertex, owner;  // of the TopoMesh; the triangle that it shows
    int index;
    friend auto operator<=>(const Corner&, const Corner&) = default;
  };
  struct Blend {  // of what the mesh has at three vertices
    int vertices[3];
    double s, t;  // shares of the last two
    Point place;
  };

  Point placeOf(int point) const;
  std::vector<Twins> findTwins(const std::vector<int>& nextSide) const;
  bool isInner(TopoMeshVertex v) const;
  bool contractShort(TopoMeshFace face);
  bool swapLongest(TopoMeshFace face);
  std::vector<Corner> findCorners() const;
  int vertexAt(const Corner& corner, std::vector<Blend>& blends);
  void addVertices(const std::vector<Blend>& blends);
  void addTriangles(const std::vector<Corner>& corners, const std::vector<int>& vertices);

  CompactMesh& m_mesh;
  const CompactMesh& m_surface;
  const CrossingLines& m_lines;
  const std::vector<TrianglePart>& m_parts;
  const double m_reach;
  BitVector m_isBesideCut;  // vertices of cut triangles
  BitVector m_isGone;       // triangles of the mesh
  std::vector<bool> m_isInRegion;
  std::vector<Point> m_places;  // of the points

  TopoMesh m_topo;
  std::vector<int> m_pointOf;    // each vertex
  std::vector<int> m_ownerOf;    // each face
  std::vector<bool> m_isShared;  // half-edges where other sheets lie, too
  std::vector<int> m_takenBy;    // the TopoMesh's vertex that each of the mesh went to, or -1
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
    if (isBeside || !isKept[i]) m_isGone.setBit(m_parts[i].triangle);
  }
}

Point Replacement::placeOf(int point) const {
  return m_lines.placeOf(point,
                         [this](int vertex) { return m_surface.getVertices()[vertex].asPoint(); });
}

// Takes back by how much the pieces had grown: a coordinate that is hardly another one than that of
// a vertex becomes the same, so that flat sides stay flat.
void Replacement::findPlaces() {
  const double kSame = 1e-6 * m_reach;  // more than that way, but at sharp corners
  for (int point = 0; point < m_lines.numPoints(); ++point) m_places.push_back(placeOf(point));
  for (int axis = 0; axis < 3; ++axis) {
    std::vector<float> known;
    for (int v = 0; v < m_surface.getNumVertices(); ++v) {
      if (m_isBesideCut.isBitSet(v)) known.push_back(m_surface.getVerticesRaw()[3 * v + axis]);
    }
    std::ranges::sort(known);
    for (int point = m_surface.getNumVertices(); point < m_lines.numPoints(); ++point) {
      double& x = m_places[point][axis];
      const auto next = std::ranges::lower_bound(known, x - kSame);
      x = next != known.end() && *next <= x + kSame ? *next : float(x);
    }
  }
}

// Of the sides at an edge, those of one triangle belong together, and then the two that are left.
std::vector<Replacement::Twins> Replacement::findTwins(const std::vector<int>& nextSide) const {
  std::vector<Twins> twins;
  std::vector<int> single;
  std::vector<bool> isSeen(nextSide.size());
  for (int first = 0; first < int(nextSide.size()); ++first) {
    const std::size_t numBefore = twins.size();
    single.clear();
    for (int side = first; !isSeen[side]; side = nextSide[side]) {
      isSeen[side] = true;
      if (!m_isInRegion[side / 3]) continue;
      const auto other = std::ranges::find(single, m_parts[side / 3].triangle,
                                           [&](int other) { return m_parts[other / 3].triangle; });
      if (other == single.end()) {
        single.push_back(side);
      } else {
        twins.push_back({{side, *other}, false});
        single.erase(other);
      }
    }
    if (single.size() == 2) twins.push_back({{single[0], single[1]}, false});
    for (std::size_t i = numBefore; i < twins.size(); ++i)
      twins[i].isShared = twins.size() > numBefore + 1;
  }
  return twins;
}

// A vertex belongs to the parts that hang together there: sheets that cross have their own.
void Replacement::build(const std::vector<int>& nextSide) {
  const std::vector<Twins> twins = findTwins(nextSide);
  const auto next = [](int side) { return side - side % 3 + nextCorner(side % 3); };
  JoinedSets corners;
  for (const auto& [sides, isShared] : twins) {
    corners.join(sides[0], next(sides[1]));
    corners.join(next(sides[0]), sides[1]);
  }
  std::vector<TopoMeshVertex> vertices(nextSide.size());
  std::vector<TopoMeshEdge> edges(nextSide.size());
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (!m_isInRegion[part]) continue;
    TopoMeshVertex own[3];
    for (int i = 0; i < 3; ++i) {
      TopoMeshVertex& vertex = vertices[corners.find(3 * part + i)];
      if (!vertex) {
        vertex = m_topo.allocVertex(m_places[m_parts[part].corners[i]]);
        m_pointOf.push_back(m_parts[part].corners[i]);
      }
      own[i] = vertex;
    }
    TopoMeshEdge edge = m_topo.allocTriangle(own[0], own[1], own[2]).edge();
    m_ownerOf.push_back(m_parts[part].triangle);
    for (int i = 0; i < 3; ++i, edge = edge.next()) edges[3 * part + i] = edge;
  }
  m_isShared.resize(3 * m_ownerOf.size());
  for (const auto& [sides, isShared] : twins) {
    m_topo.setTwins(edges[sides[0]], edges[sides[1]]);
    for (const int side : sides) m_isShared[edges[side].hash()] = isShared;
  }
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
  const double kShort = 2e-6 * m_reach;  // some steps of a float
  const auto isNew = [&](TopoMeshVertex v) { return m_lines.isNew(m_pointOf[v.hash()]); };
  for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()}) {
    const double length2 = edge.vector().length2();
    if (length2 > kShort * kShort) continue;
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

// Of a thin triangle, if that makes the thinner of the two at that edge thicker, or else the edge
// shorter. So it ends.
bool Replacement::swapLongest(TopoMeshFace face) {
  const double kThin = 7e-7 * m_reach;  // less than what is short
  const auto thicknessOf = [](const Point& a, const Point& b, const Point& c) {
    const double longest2 = std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
    return longest2 > 0 ? cross(b - a, c - a).length() / std::sqrt(longest2) : 0;
  };
  const TopoMeshEdge edges[] = {face.edge(), face.edge().next(), face.edge().prev()};
  const TopoMeshEdge longest =
      *std::ranges::max_element(edges, {}, [](TopoMeshEdge e) { return e.vector().length2(); });
  const TopoMeshEdge twin = longest.twin();
  if (!twin) return false;
  const Point a = longest.firstVertex().point(), b = longest.secondVertex().point();
  const TopoMeshVertex top = longest.prev().firstVertex(), bottom = twin.prev().firstVertex();
  const Point c = top.point(), d = bottom.point();
  if (thicknessOf(a, b, c) > kThin) return false;
  if (m_isShared[longest.hash()] || m_isShared[twin.hash()]) return false;
  if (!isInner(top) && !isInner(bottom)) return false;
  const double before = std::min(thicknessOf(a, b, c), thicknessOf(a, b, d));
  const double after = std::min(thicknessOf(c, d, a), thicknessOf(c, d, b));
  if (after < before || (after == before && distance(c, d) >= distance(a, b))) return false;
  const int owner = m_ownerOf[twin.face().hash()];
  if (!m_topo.swapEdge(longest)) return false;
  m_ownerOf[face.hash()] = owner;
  return true;
}

// Sorted by their vertices, then by their owners. Where what was short has gone, two triangles may
// have closed on each other: without them, those beside them meet. The two sides of a leaf stay.
std::vector<Replacement::Corner> Replacement::findCorners() const {
  const auto ownerOf = [this](TopoMeshEdge edge) {
    return m_surface.getTriangles()[m_ownerOf[edge.face().hash()]];
  };
  const auto isClosed = [&](TopoMeshEdge edge) {
    return edge.twin() && edge.twin().prev().firstVertex() == edge.prev().firstVertex() &&
           !haveSameVertices(ownerOf(edge), ownerOf(edge.twin()));
  };
  std::vector<Corner> corners;
  for (TopoMeshFace face = m_topo.firstFace(); face; face = face.next()) {
    if (isClosed(face.edge()) || isClosed(face.edge().next()) || isClosed(face.edge().prev()))
      continue;
    for (const TopoMeshEdge edge : {face.edge(), face.edge().next(), face.edge().prev()})
      corners.push_back(
          {int(edge.firstVertex().hash()), m_ownerOf[face.hash()], int(corners.size())});
  }
  std::ranges::sort(corners);
  return corners;
}

// The one that the owner has there, or the number of a new one: also if that one went to other
// parts that only touch these. Both sides of an edge blend the same two in the same order, so that
// they come out alike.
int Replacement::vertexAt(const Corner& corner, std::vector<Blend>& blends) {
  const int point = m_pointOf[corner.vertex];
  const MeshTriangle& own = m_surface.getTriangles()[corner.owner];
  const MeshTriangle& vertices = m_mesh.getTriangles()[corner.owner];
  if (const int i = cornerOf(own, point); i >= 0) {
    int& takenBy = m_takenBy[vertices[i]];
    if (takenBy < 0) takenBy = corner.vertex;
    if (takenBy == corner.vertex || !m_isBesideCut.isBitSet(point)) return vertices[i];
    blends.push_back({{vertices[i], vertices[i], vertices[i]}, 0, 0, placeOf(point)});
    return m_mesh.getNumVertices() + int(blends.size()) - 1;
  }
  const int from = m_lines.isNew(point) ? cornerOf(own, m_lines.way(point).from) : -1;
  const int to = m_lines.isNew(point) ? cornerOf(own, m_lines.way(point).to) : -1;
  if (from >= 0 && to >= 0) {
    blends.push_back({{vertices[from], vertices[to], vertices[to]},
                      m_lines.way(point).share,
                      0,
                      m_places[point]});
  } else {
    MeshCoordBase c;  // zeros where the triangle has no area
    c.project(placeOf(own[0]), placeOf(own[1]), placeOf(own[2]), m_places[point]);
    blends.push_back({{vertices[0], vertices[1], vertices[2]}, c.w[1], c.w[2], m_places[point]});
  }
  return m_mesh.getNumVertices() + int(blends.size()) - 1;
}

void Replacement::addVertices(const std::vector<Blend>& blends) {
  const int first = m_mesh.getNumVertices();
  m_mesh.resizeVertexArray(first + int(blends.size()));
  for (int k = 0; k < int(blends.size()); ++k) {
    const auto& [vertices, s, t, place] = blends[k];
    m_mesh.getVertices()[first + k].set(place.x, place.y, place.z);
    for (int i = 1; MeshAttributes* channel = m_mesh.getAttributes(i); ++i)
      meshInterpolate(*channel, vertices[0], vertices[1], vertices[2], float(s), float(t), *channel,
                      first + k);
    BitVector& selected = m_mesh.getSelectedVertices();
    if (std::ranges::all_of(vertices, [&](int v) { return selected.isBitSet(v); }))
      selected.setBit(first + k);
  }
  if (m_mesh.getNormals()) meshNormalize(m_mesh.getNormalsRaw() + 3L * first, int(blends.size()));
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
  std::vector<Blend> blends;
  m_takenBy.assign(m_mesh.getNumVertices(), -1);
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const bool isKnown = i > 0 && corners[i - 1].vertex == corners[i].vertex &&
                         corners[i - 1].owner == corners[i].owner;
    vertices.push_back(isKnown ? vertices.back() : vertexAt(corners[i], blends));
  }
  const int numOldVertices = m_mesh.getNumVertices();
  addVertices(blends);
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

void replaceByParts(CompactMesh& mesh, const CompactMesh& surface, const CrossingLines& lines,
                    const std::vector<TrianglePart>& parts, const std::vector<int>& nextSide,
                    const std::vector<bool>& isKept) {
  Replacement replacement(mesh, surface, lines, parts);
  replacement.findRegion(isKept);
  replacement.findPlaces();
  replacement.build(nextSide);
  replacement.tidy();
  replacement.write();
}

}  // namespace krGeom
