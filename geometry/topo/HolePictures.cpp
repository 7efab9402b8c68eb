// Each new triangle belongs to the picture of the side of the rim that is nearest over the
// triangles. Where only two pictures meet, their seam leads straight through the hole instead. What
// the triangles beside a picture's part of the rim have is extended to each new corner, and the
// nearer ones count more.

#include "geometry/topo/HolePictures.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krGeom/MeshCoord.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point, krLinear::Vector;

bool isPicture(const MeshAttributes& channel) {
  return channel.getName() == CompactMesh::UVsName || channel.getName() == CompactMesh::STsName;
}

bool agree(const MeshAttributes& channel, int a, int b) {
  const std::ptrdiff_t n = channel.getNumComponents();
  const float* const values = channel.asFloat();
  return std::equal(values + n * a, values + n * (a + 1), values + n * b);
}

}  // namespace

HolePictures::HolePictures(const CompactMesh& mesh, CompactMesh& surface,
                           const MeshAdjTris& trianglesAt)
    : m_mesh(mesh), m_surface(surface), m_trianglesAt(trianglesAt) {
  for (int i = 1; const MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    if (channel->getName() != CompactMesh::NormalsName) m_channels.push_back(channel);
  }
}

int HolePictures::vertexAt(const Side& side, int end) const {
  return m_mesh.getTriangles()[side.triangle][side.corners[end]];
}

void HolePictures::findRims(const MeshBoundaries& boundaries, const kr::list<int>& holes) {
  if (m_channels.empty()) return;
  for (const int hole : holes) findRim(boundaries.getStart(hole), boundaries.getLength(hole));
}

void HolePictures::findRim(const int* rim, int length) {
  std::vector<Side> sides;
  for (int i = 0; i < length; ++i) {
    const int from = rim[i], to = rim[(i + 1) % length];
    for (int k = 0; k < m_trianglesAt.numTris(from); ++k) {
      const int t = m_trianglesAt.triIndices(from)[k];
      const int corner = findDirectedEdge(m_surface.getTriangles()[t], from, to);
      if (corner < 0) continue;
      sides.push_back({{from, to}, t, {corner, nextCorner(corner)}});
      break;
    }
    if (int(sides.size()) <= i) return;
  }

  std::vector<const MeshAttributes*> channels;
  std::set<int> starts;  // the sides at which another picture begins
  for (const MeshAttributes* channel : m_channels) {
    bool differs = false;  // also from what the surface has at the rim, which fills the hole
    for (int i = 0; i < length; ++i) {
      const int before = vertexAt(sides[(i + length - 1) % length], 1);
      const int behind = vertexAt(sides[i], 0);
      if (!agree(*channel, before, behind)) starts.insert(i);
      differs |= !agree(*channel, rim[i], before) || !agree(*channel, rim[i], behind);
    }
    if (differs) channels.push_back(channel);
  }
  if (starts.size() == 1) return;
  const std::vector<int> seams(starts.begin(), starts.end());
  const int first = int(m_pictures.size()), numPictures = std::max(1, int(seams.size()));
  if (seams.size() == 2) {
    const auto at = [&](int i) { return m_surface.getVertices()[rim[i]].asPoint(); };
    Vector normal;
    for (int i = 2; i < length; ++i) normal += cross(at(i - 1) - at(0), at(i) - at(0));
    const Point start = at(seams[0]);
    m_lines.push_back({start, cross(at(seams[1]) - start, normal), {first, first + 1}});
  }
  m_pictures.resize(first + numPictures, {{}, channels});
  for (int i = 0, numSeams = 0; i < length; ++i) {
    if (numSeams < int(seams.size()) && seams[numSeams] == i) ++numSeams;
    sides[i].picture = first + numSeams % numPictures;
    if (seams.size() == 2) sides[i].line = int(m_lines.size()) - 1;
    m_pictures[sides[i].picture].sides.push_back(int(m_sides.size()));
    m_sides.push_back(sides[i]);
  }
}

// For each new triangle, -1 in holes that are left alone.
std::vector<int> HolePictures::findNearestSides(const Array<int>& vertexMap,
                                                int firstTriangle) const {
  using Edge = std::pair<int, int>;
  const auto edgeOf = [](const MeshTriangle& triangle, int i) {
    return Edge(triangle[i], triangle[nextCorner(i)]);
  };
  std::map<Edge, int> triangleAt;
  for (int t = firstTriangle; t < m_surface.getNumTriangles(); ++t) {
    for (int i = 0; i < 3; ++i) triangleAt.emplace(edgeOf(m_surface.getTriangles()[t], i), t);
  }
  std::vector<int> nearest(m_surface.getNumTriangles() - firstTriangle, -1), queue;
  const auto reach = [&](const Edge& edge, int side) {  // from beyond it
    const auto found = triangleAt.find({edge.second, edge.first});
    if (found == triangleAt.end() || nearest[found->second - firstTriangle] >= 0) return;
    nearest[found->second - firstTriangle] = side;
    queue.push_back(found->second);
  };
  for (int side = 0; side < int(m_sides.size()); ++side) {
    const auto [from, to] = m_sides[side].places;
    reach({vertexMap[from], vertexMap[to]}, side);
  }
  for (std::size_t next = 0; next < queue.size(); ++next) {
    const int t = queue[next];
    for (int i = 0; i < 3; ++i)
      reach(edgeOf(m_surface.getTriangles()[t], i), nearest[t - firstTriangle]);
  }
  return nearest;
}

int HolePictures::pictureOf(const MeshTriangle& triangle, const Side& nearest) const {
  if (nearest.line < 0) return nearest.picture;
  const Line& line = m_lines[nearest.line];
  const auto at = [&](int i) { return m_surface.getVertices()[triangle[i]].asPoint(); };
  const Vector way = at(0) - line.start + (at(1) - at(0) + (at(2) - at(0))) / 3;
  return line.pictures[way * line.right > 0];
}

// Gives the vertex what it has in the picture. Only coordinates in pictures go on to change.
void HolePictures::extend(int picture, int vertex) const {
  constexpr int kMostSides = 128;
  constexpr double kNearby = 1e-6;  // of the area
  struct Source {
    MeshTriangle corners;
    double weight;
    MeshCoordBase foot, nearest;
  };
  const auto& [sides, channels] = m_pictures[picture];
  if (channels.empty()) return;
  const Point place = m_surface.getVertices()[vertex].asPoint();
  std::vector<Source> sources;
  double sum = 0;
  for (std::size_t i = 0; i < sides.size(); i += 1 + sides.size() / kMostSides) {
    const MeshTriangle& corners = m_mesh.getTriangles()[m_sides[sides[i]].triangle];
    const auto at = [&](int k) { return m_mesh.getVertices()[corners[k]].asPoint(); };
    MeshCoordBase foot, nearest;
    if (!foot.setFromPoint(at(0), at(1), at(2), place)) continue;
    nearest.project(at(0), at(1), at(2), place);
    const double area = cross(at(1) - at(0), at(2) - at(0)).length();
    const double away2 = distance2(place, nearest.evaluate(at(0), at(1), at(2)));
    sources.push_back({corners, area / (away2 + kNearby * area), foot, nearest});
    sum += sources.back().weight;
  }
  if (sum == 0) return;
  for (const MeshAttributes* channel : channels) {
    float* const filled = m_surface.getAttributes(channel->getName())->asFloat();
    const std::ptrdiff_t n = channel->getNumComponents();
    for (int c = 0; c < n; ++c) {
      double value = 0;
      for (const auto& [corners, weight, foot, nearest] : sources) {
        const double* const shares = (isPicture(*channel) ? foot : nearest).w;
        for (int k = 0; k < 3; ++k)
          value += weight * shares[k] * channel->asFloat()[n * corners[k] + c];
      }
      filled[n * vertex + c] = float(value / sum);
    }
  }
}

void HolePictures::fill(const Array<int>& vertexMap, int firstTriangle) {
  if (m_sides.empty()) return;
  const std::vector<int> nearest = findNearestSides(vertexMap, firstTriangle);
  const int numVertices = m_surface.getNumVertices();
  std::map<std::pair<int, int>, int> vertexIn;  // by the vertex and the picture
  BitVector isTaken(numVertices);
  for (const Side& side : m_sides) {
    for (const int end : {0, 1}) {
      const int vertex = vertexMap[side.places[end]];
      if (vertex < 0) continue;
      vertexIn.emplace(std::pair(vertex, side.picture), vertexMap[vertexAt(side, end)]);
      isTaken.setBit(vertex);
    }
  }
  Array<int> copied;
  std::vector<std::pair<int, int>> added;  // with their pictures
  for (int t = firstTriangle; t < m_surface.getNumTriangles(); ++t) {
    if (nearest[t - firstTriangle] < 0) continue;
    MeshTriangle& corners = m_surface.getTriangles()[t];
    const int picture = pictureOf(corners, m_sides[nearest[t - firstTriangle]]);
    for (int& v : corners.vertices) {
      const auto [found, isNew] = vertexIn.try_emplace({v, picture}, v);
      if (isNew) {
        if (isTaken.isBitSet(v)) {
          found->second = numVertices + copied.size();
          copied.append(v);
        }
        isTaken.setBit(v);
        added.push_back({picture, found->second});
      }
      v = found->second;
    }
  }
  appendVertexCopies(m_surface, copied.size(), copied.data());
  for (const auto& [picture, vertex] : added) extend(picture, vertex);
}

}  // namespace krGeom
