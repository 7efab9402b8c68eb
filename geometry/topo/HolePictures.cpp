// What leads from one picture to the other is the turn, scale and shift that brings the two ends of
// the seam in the one to those in the other; a mirrored one is turned over. So the rim gets places
// in the first picture all around, and whatever fills the hole blends these. Then each triangle
// goes to the picture on its side of the straight line between the ends.

#include "geometry/topo/HolePictures.h"

#include <algorithm>

#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

using Place = std::complex<double>;

Place toPlace(const MeshUV& uv) { return {uv.u, uv.v}; }
MeshUV toUV(Place p) { return {float(p.real()), float(p.imag())}; }

// Twice the area of the triangle, below 0 when it runs clockwise.
double areaOf(Place a, Place b, Place p) { return (std::conj(b - a) * (p - a)).imag(); }

}  // namespace

HolePictures::Place HolePictures::Hole::bring(Place p, int from, int to) const {
  const auto& [a, b] = ends[from];
  const auto& [c, d] = ends[to];
  const Place along = (p - a) / (b - a);
  return c + (d - c) * (areas[0] * areas[1] < 0 ? std::conj(along) : along);
}

HolePictures::Place HolePictures::placeOf(int vertex) const {
  return toPlace(m_mesh.getUVs()[vertex]);
}

// Empty where no triangle runs along the rim.
std::vector<HolePictures::Corner> HolePictures::findCorners(const int* rim, int length) const {
  std::vector<Corner> corners(length);
  for (int i = 0; i < length; ++i) {
    const int next = (i + 1) % length;
    for (int k = 0; k < m_trianglesAt.numTris(rim[i]); ++k) {
      const int t = m_trianglesAt.triIndices(rim[i])[k];
      const int edge = findDirectedEdge(m_surface.getTriangles()[t], rim[i], rim[next]);
      if (edge < 0) continue;
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      corners[i].vertexBehind = m_mesh.getTriangles()[t][edge];
      corners[i].area = areaOf(placeOf(a), placeOf(b), placeOf(c));
      corners[next].vertexBefore = m_mesh.getTriangles()[t][nextCorner(edge)];
      break;
    }
    if (corners[i].vertexBehind < 0) return {};
  }
  return corners;
}

void HolePictures::unfold(const MeshBoundaries& boundaries, const kr::list<int>& holes) {
  if (!m_mesh.getUVs()) return;
  std::vector<int> numVisits(m_mesh.getNumVertices());
  for (const int hole : holes) {
    std::for_each(boundaries.getStart(hole), boundaries.getEnd(hole),
                  [&](int v) { ++numVisits[v]; });
  }
  for (const int hole : holes) {
    const bool isApart = std::all_of(boundaries.getStart(hole), boundaries.getEnd(hole),
                                     [&](int v) { return numVisits[v] == 1; });
    if (isApart) unfold(boundaries.getStart(hole), boundaries.getLength(hole));
  }
}

void HolePictures::unfold(const int* rim, int length) {
  const std::vector<Corner> corners = findCorners(rim, length);
  std::vector<int> seams;
  for (int i = 0; i < int(corners.size()); ++i) {
    if (placeOf(corners[i].vertexBefore) != placeOf(corners[i].vertexBehind)) seams.push_back(i);
  }
  if (corners.empty() || (seams.size() != 0 && seams.size() != 2)) return;

  const auto pictureBehind = [&](int i) {
    return int(!seams.empty() && (i < seams[0] || i >= seams[1]));
  };
  Hole hole;
  if (!seams.empty()) {
    const Corner &start = corners[seams[0]], &end = corners[seams[1]];
    hole.ends[0] = {placeOf(start.vertexBehind), placeOf(end.vertexBefore)};
    hole.ends[1] = {placeOf(start.vertexBefore), placeOf(end.vertexBehind)};
    if (hole.ends[0][0] == hole.ends[0][1] || hole.ends[1][0] == hole.ends[1][1]) return;
    for (int i = 0; i < length; ++i) hole.areas[pictureBehind(i)] += corners[i].area;
  }
  for (int i = 0; i < length; ++i) {
    RimVertex vertex;
    vertex.hole = int(m_holes.size());
    vertex.vertices[pictureBehind((i + length - 1) % length)] = corners[i].vertexBefore;
    vertex.vertices[pictureBehind(i)] = corners[i].vertexBehind;
    const int own = vertex.vertices[0];
    MeshUV& uv = m_surface.getUVs()[rim[i]];
    vertex.before = uv;
    uv = toUV(own >= 0 ? placeOf(own) : hole.bring(placeOf(vertex.vertices[1]), 1, 0));
    m_rims.emplace(rim[i], vertex);
  }
  m_holes.push_back(hole);
}

// In which hole each vertex of the surface lies, or on whose rim; -1 for others.
std::vector<int> HolePictures::findHoleOfVertices(const Array<int>& vertexMap,
                                                  int firstTriangle) const {
  std::vector<int> holes(m_surface.getNumVertices(), -1);
  for (const auto& [place, vertex] : m_rims) {
    if (vertexMap[place] >= 0) holes[vertexMap[place]] = vertex.hole;
  }
  for (bool changed = true; changed;) {
    changed = false;
    for (int t = firstTriangle; t < m_surface.getNumTriangles(); ++t) {
      const MeshTriangle& corners = m_surface.getTriangles()[t];
      const int hole = std::max({holes[corners[0]], holes[corners[1]], holes[corners[2]]});
      for (const int v : corners.vertices) {
        if (holes[v] < 0 && hole >= 0) holes[v] = hole, changed = true;
      }
    }
  }
  return holes;
}

void HolePictures::fold(const Array<int>& vertexMap, int firstTriangle) {
  if (m_holes.empty()) return;
  const std::vector<int> holeOf = findHoleOfVertices(vertexMap, firstTriangle);
  std::map<std::pair<int, int>, int> vertexIn;  // by the vertex and the picture
  for (const auto& [place, vertex] : m_rims) {
    for (const int picture : {0, 1}) {
      const int own = vertex.vertices[picture];
      if (own >= 0) vertexIn[{vertexMap[place], picture}] = vertexMap[own];
    }
  }
  const int numVertices = m_surface.getNumVertices();
  Array<int> copied;
  std::vector<std::pair<int, Place>> places;
  for (int t = firstTriangle; t < m_surface.getNumTriangles(); ++t) {
    MeshTriangle& corners = m_surface.getTriangles()[t];
    const int number = holeOf[corners[0]];
    if (number < 0) continue;
    const Hole& hole = m_holes[number];
    Place middle;
    for (const int v : corners.vertices) middle += toPlace(m_surface.getUVs()[v]) / 3.;
    // The hole lies to the right of its rim, so it lies to the left of the way straight on.
    const int picture = areaOf(hole.ends[0][0], hole.ends[0][1], middle) * hole.areas[0] < 0;
    for (int& v : corners.vertices) {
      const auto [found, isNew] = vertexIn.try_emplace({v, picture}, v);
      if (isNew) {
        if (vertexIn.contains({v, 1 - picture})) {
          found->second = numVertices + copied.size();
          copied.append(v);
        }
        const Place place = toPlace(m_surface.getUVs()[v]);
        places.push_back({found->second, picture ? hole.bring(place, 0, 1) : place});
      }
      v = found->second;
    }
  }
  appendVertexCopies(m_surface, copied.size(), copied.data());
  for (const auto& [vertex, place] : places) m_surface.getUVs()[vertex] = toUV(place);
  for (const auto& [place, vertex] : m_rims) {
    if (vertexMap[place] >= 0) m_surface.getUVs()[vertexMap[place]] = vertex.before;
  }
}

}  // namespace krGeom
