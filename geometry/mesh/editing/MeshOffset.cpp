// Each vertex first gets a place where its copy may stay, also within thin walls. Then the copy of
// the surface is only tidied, and put beside the mesh with the pictures that belong there.

#include "geometry/mesh/editing/MeshOffset.h"

#include <algorithm>
#include <map>
#include <memory>
#include <numeric>
#include <set>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/FanFinder.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/OffsetCopy.h"
#include "geometry/mesh/editing/OffsetWay.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/queries/MeshSelect.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;

// Puts the copy beside the mesh. Vertices at one place of the surface all have copies there.
class OffsetWriter {
 public:
  OffsetWriter(const CompactMesh& mesh, const MeshPlaces& places, const OffsetCopy& copy)
      : m_mesh(mesh), m_places(places), m_copy(copy) {
    if (!places.areShared()) return;
    std::vector<int> pairs;
    for (int v = 0; v < mesh.getNumVertices(); ++v) pairs.insert(pairs.end(), {places(v), v});
    m_verticesAt.assignFromPairs(mesh.getNumVertices(), mesh.getNumVertices(), pairs.data());
  }

  std::unique_ptr<CompactMesh> write(Array<int>& copyIndex) const {
    const int n = m_mesh.getNumVertices();
    Array<MeshTriangle> triangles;
    std::vector<int> usedBy(2 * n, -1);  // the copy of each vertex, then the second ones
    for (int t = 0; t < m_copy.triangles.size(); ++t) {
      MeshTriangle corners = m_copy.triangles[t];
      for (int& corner : corners.vertices) {
        const int copy = corner - n;
        const int v = vertexAt(copy < 0 ? corner : m_copy.vertices[copy], m_copy.sources[t]);
        corner = copy < 0 ? v : copy < n ? n + v : 2 * n + v;
        if (copy >= 0) usedBy[corner - n] = copy;
      }
      triangles.append(corners);
    }
    copyIndex.resize(2 * n);
    Array<int> originals, copies;
    for (int i = 0; i < 2 * n; ++i) {
      copyIndex[i] = usedBy[i] >= 0 ? n + originals.size() : -1;
      if (usedBy[i] < 0) continue;
      originals.append(i % n);
      copies.append(usedBy[i]);
    }
    for (MeshTriangle& corners : triangles) {
      for (int& v : corners.vertices) v = v < n ? v : copyIndex[v - n];
    }
    copyIndex.resize(n);
    auto result = std::make_unique<CompactMesh>(m_mesh);
    appendVertexCopies(*result, originals.size(), originals.data());
    for (int i = 0; i < originals.size(); ++i) {
      const Point& p = m_copy.points[copies[i]];
      result->getVertices()[n + i].set(p.x, p.y, p.z);
      result->getSelectedVertices().clearBit(n + i);
    }
    appendTriangles(*result, triangles.size(), triangles.data());
    return result;
  }

 private:
  // The one that the triangle has there, or else the one most like its corners.
  int vertexAt(int place, int triangle) const {
    if (!m_places.areShared() || m_verticesAt.getSetSize(place) == 1) return place;
    const MeshTriangle& corners = m_mesh.getTriangles()[triangle];
    const int corner = cornerOf(m_places(corners), place);
    if (corner >= 0) return corners[corner];
    const int *begin = m_verticesAt.getSet(place), *end = begin + m_verticesAt.getSetSize(place);
    return *std::min_element(begin, end, [&](int a, int b) {
      return difference2(a, corners[0]) < difference2(b, corners[0]);
    });
  }

  double difference2(int a, int b) const {
    double sum = 0;
    for (int i = 1; const MeshAttributes* channel = m_mesh.getAttributes(i); ++i) {
      const long size = channel->getNumComponents();
      for (int c = 0; c < size; ++c) {
        const double d = channel->asFloat()[a * size + c] - channel->asFloat()[b * size + c];
        sum += d * d;
      }
    }
    return sum;
  }

  const CompactMesh& m_mesh;
  const MeshPlaces& m_places;
  const OffsetCopy& m_copy;
  ArrayOfSets m_verticesAt;
};

void computeNormals(CompactMesh& mesh, const MeshPlaces& places) {
  if (mesh.getNormals() && places.areShared())
    meshRenewNormals(mesh);
  else
    meshComputeNormals(mesh);
}

// The bodies of a thickened mesh, which begins with its source. `sources` tells of which triangle
// each new one is a copy.
class ThickenedBodies {
 public:
  ThickenedBodies(const CompactMesh& mesh, const CompactMesh& source, const MeshPlaces& places,
                  const Array<int>& sources)
      : m_mesh(mesh),
        m_places(places),
        m_sources(sources),
        m_numOld(source.getNumTriangles()),
        m_numOldVertices(source.getNumVertices()),
        m_firstOf(mesh.getNumVertices(), -1) {
    for (int t = 0; t < m_numOld; ++t) {
      const MeshTriangle corners = places(mesh.getTriangles()[t]);
      m_sets.join(corners[0], corners[1]);
      m_sets.join(corners[0], corners[2]);
    }
    for (int t = m_numOld; t-- > 0;) m_firstOf[bodyOf(t)] = t;
  }

  // Puts all triangles of a body together, and cavities after what encloses them, as bodies are
  // united in their order. Around a cavity of the mesh it is the other way round: what lies in the
  // wall encloses.
  Remap order(bool isOutwards) {
    const std::vector<double> volumes = findVolumes();
    std::vector<std::pair<int, bool>> keys;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const int body = bodyOf(t);
      const bool isCavity = volumes[body] < 0;
      keys.push_back({m_firstOf[body], (t < m_numOld) == (isOutwards != isCavity)});
    }
    std::vector<int> order(keys.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](int t) { return keys[t]; });
    Remap moved(int(order.size()), int(order.size()));
    for (int i = 0; i < int(order.size()); ++i) moved.set(order[i], i);
    return moved;
  }

 private:
  int bodyOf(int triangle) {
    const int source = triangle < m_numOld ? triangle : m_sources[triangle - m_numOld];
    return m_sets.find(m_places(m_mesh.getTriangles()[source][0]));
  }

  // Of the source's bodies, six times. Sheets, which have walls, enclose nothing.
  std::vector<double> findVolumes() {
    std::vector<double> volumes(m_mesh.getNumVertices());
    for (int t = 0; t < m_numOld; ++t) {
      const MeshTriangle& corners = m_mesh.getTriangles()[t];
      const Point start = point(m_mesh.getTriangles()[m_firstOf[bodyOf(t)]][0]);
      const auto at = [&](int i) { return point(corners[i]) - start; };
      volumes[bodyOf(t)] += at(0) * cross(at(1), at(2));
    }
    for (int t = m_numOld; t < m_mesh.getNumTriangles(); ++t) {
      const auto& corners = m_mesh.getTriangles()[t].vertices;
      const bool isWall = std::ranges::any_of(corners, [&](int v) { return v < m_numOldVertices; });
      if (isWall) volumes[bodyOf(t)] = 0;
    }
    return volumes;
  }
  Point point(int v) const { return m_mesh.getVertices()[v].asPoint(); }

  const CompactMesh& m_mesh;
  const MeshPlaces& m_places;
  const Array<int>& m_sources;
  const int m_numOld, m_numOldVertices;
  JoinedSets m_sets;
  std::vector<int> m_firstOf;  // triangle of each body
};

// Gives the walls, which are the new triangles with vertices of the source, vertices of their own.
// So their normals leave those of the surface and of its copy alone, and each other's where the
// boundary has a corner. Returns whether there are any.
bool separateWalls(CompactMesh& mesh, const CompactMesh& source) {
  constexpr double kSmooth = 0.75;  // up to 41 degrees
  struct Own {
    int from;
    Normal normal;
    int next;  // of the same vertex, -1 after the last
  };
  std::vector<Own> owned;
  const int numVertices = mesh.getNumVertices();
  std::vector<int> newest(numVertices, -1);
  for (int t = source.getNumTriangles(); t < mesh.getNumTriangles(); ++t) {
    auto& corners = mesh.getTriangles()[t].vertices;
    if (std::ranges::none_of(corners, [&](int v) { return v < source.getNumVertices(); })) continue;
    const Normal normal = meshTriNormal(mesh.getVerticesRaw(), corners);
    for (int& v : corners) {
      int own = newest[v];
      while (own >= 0 && owned[own].normal * normal < kSmooth) own = owned[own].next;
      if (own < 0) {
        own = int(owned.size());
        owned.push_back({v, normal, newest[v]});
        newest[v] = own;
      }
      v = numVertices + own;
    }
  }
  if (owned.empty()) return false;
  std::vector<int> from;
  for (const Own& own : owned) from.push_back(own.from);
  appendVertexCopies(mesh, int(from.size()), from.data());
  for (int i = 0; i < int(owned.size()); ++i) {
    const Normal& n = owned[i].normal;
    mesh.getNormals()[numVertices + i].set(n.x, n.y, n.z);
    mesh.getSelectedVertices().clearBit(numVertices + i);
  }
  return true;
}

// Whether the places close any rim: two of its edges become one, or all of it a pole. Else they
// only join corners of triangles that have two at one place. The copy would lose one of them there,
// and be open.
bool hasSeams(const MeshBoundaries& boundaries, const MeshPlaces& places) {
  std::set<std::pair<int, int>> edges;
  for (int i = 0; i < boundaries.size(); ++i) {
    const int *loop = boundaries.getStart(i), length = boundaries.getLength(i);
    bool isPole = true;
    for (int k = 0; k < length; ++k) {
      const int a = places(loop[k]), b = places(loop[(k + 1) % length]);
      if (a == b) continue;
      if (!edges.insert(std::minmax(a, b)).second) return true;
      isPole = false;
    }
    if (isPole) return true;
  }
  return false;
}

}  // namespace

// A copy of a mesh whose surface touches itself in points where one copy can't keep the distance
// from all sides, as between two cones tip to tip. There each side has vertices of its own.
struct MeshOffset::PartedMesh {
  explicit PartedMesh(const CompactMesh& touching) : mesh(touching) {}

  // Null if there are no such points. They are those of the surface without its seams, as beside a
  // picture's seam a vertex has but a part of each side.
  static std::shared_ptr<const PartedMesh> of(const CompactMesh& mesh,
                                              const MeshAdjTris& trianglesAt) {
    const MeshPlaces places = MeshSeams(mesh).join();
    if (!places.areShared()) return part(mesh, places, mesh, trianglesAt);
    const CompactMesh surface = meshJoinPlaces(mesh, places);
    MeshAdjTris adjacency;
    meshAdjTris(surface, adjacency);
    return part(mesh, places, surface, adjacency);
  }

  static std::shared_ptr<const PartedMesh> part(const CompactMesh& mesh, const MeshPlaces& places,
                                                const CompactMesh& surface,
                                                const MeshAdjTris& trianglesAt) {
    std::shared_ptr<PartedMesh> parted;
    Array<int> copies;
    FanFinder sides(surface, trianglesAt);
    for (int place = 0; place < mesh.getNumVertices(); ++place) {
      const int numTris = trianglesAt.numTris(place);
      if (numTris < 2 || sides.find(place) == 1) continue;
      if (hasCommonWay(surface, trianglesAt, place)) continue;
      std::map<int, std::map<int, int>> vertexOf;  // by vertex and side; the first side keeps it
      for (int i = 0; i < numTris; ++i) {
        const int t = trianglesAt.triIndices(place)[i];
        for (int corner = 0; corner < 3; ++corner) {
          const int v = mesh.getTriangles()[t][corner];
          if (places(v) != place) continue;
          std::map<int, int>& own = vertexOf[v];
          const int next = own.empty() ? v : mesh.getNumVertices() + copies.size();
          const auto [vertex, isNew] = own.insert({sides.fanOf(i), next});
          if (vertex->second == v) continue;
          if (isNew) copies.append(v);
          if (!parted) parted = std::make_shared<PartedMesh>(mesh);
          parted->mesh.getTriangles()[t][corner] = vertex->second;
        }
      }
    }
    if (!parted) return nullptr;
    appendVertexCopies(parted->mesh, copies.size(), copies.data());
    SimpleMeshCache cache;
    parted->boundaries = cache.getBoundaries(parted->mesh);
    parted->adjacency = cache.getAdjTris(parted->mesh);
    return parted;
  }

  // Whether any way leads away from all triangles around a vertex.
  static bool hasCommonWay(const CompactMesh& mesh, const MeshAdjTris& trianglesAt, int vertex) {
    kr::vector<OffsetPlane> planes;
    for (int i = 0; i < trianglesAt.numTris(vertex); ++i) {
      const MeshTriangle& corners = mesh.getTriangles()[trianglesAt.triIndices(vertex)[i]];
      const Normal normal = trueTriNormal(mesh.getVerticesRaw(), corners);
      if (normal.isValid()) planes.append({normal});
    }
    return findOffsetWay(planes).has_value();
  }

  CompactMesh mesh;
  kr::Reference<MeshBoundaries> boundaries;
  kr::Reference<MeshAdjTris> adjacency;
};

MeshOffset::MeshOffset(const CompactMesh& mesh, const Octree&, const MeshBoundaries& boundaries,
                       const MeshAdjTris& adjacency, double distance)
    : m_numVertices(mesh.getNumVertices()),
      m_parted(PartedMesh::of(mesh, adjacency)),
      m_mesh(m_parted ? m_parted->mesh : mesh),
      m_boundaries(m_parted ? *m_parted->boundaries : boundaries),
      m_adjacency(m_parted ? *m_parted->adjacency : adjacency),
      m_distance(distance) {}

std::unique_ptr<CompactMesh> MeshOffset::thicken(const MeshPlaces& places, Array<int>& offsetIndex,
                                                 Array<int>& sources) const {
  const auto build = [&](const CompactMesh& surface, const MeshPlaces& places,
                         const MeshBoundaries& boundaries, const MeshAdjTris& adjacency) {
    const OffsetSurface side(surface, boundaries, adjacency, m_distance);
    const kr::vector<OffsetCorner> corners = findOffsetCorners(side);
    const Array<OffsetPlace> ways = findOffsetPlaces(side, corners);
    const OffsetCopy copy = makeOffsetCopy(side, boundaries, corners, ways);
    sources = copy.sources;
    auto result = OffsetWriter(m_mesh, places, copy).write(offsetIndex);
    for (int v = 0; v < offsetIndex.size(); ++v) {
      if (ways[places(v)].state == OffsetPlace::kInWall) offsetIndex[v] = -1;
    }
    return result;
  };
  if (!places.areShared()) return build(m_mesh, places, m_boundaries, m_adjacency);
  const CompactMesh surface = meshJoinPlaces(m_mesh, places);
  if (!hasSeams(m_boundaries, places)) {
    const MeshPlaces apart = MeshSeams(surface).join();  // without channels nothing is joined
    return build(m_mesh, apart, m_boundaries, m_adjacency);
  }
  SimpleMeshCache cache;
  return build(surface, places, *cache.getBoundaries(surface), *cache.getAdjTris(surface));
}

CompactMesh* MeshOffset::calculate(Array<int>& vertexMap, Array<int>& offsetIndex) {
  const MeshPlaces places = MeshSeams(m_mesh).join();
  Array<int> sources;
  std::unique_ptr<CompactMesh> result = thicken(places, offsetIndex, sources);
  vertexMap.resize(m_numVertices);
  offsetIndex.resize(m_numVertices);
  std::iota(vertexMap.begin(), vertexMap.end(), 0);
  const Remap moved = ThickenedBodies(*result, m_mesh, places, sources).order(m_distance < 0);
  const bool hasSharpRims = m_mesh.getNormals() && separateWalls(*result, m_mesh);
  computeNormals(*result, places);
  if (hasSharpRims) result->setNormalsComputed(false);
  moveTriangles(*result, moved);
  return result.release();
}

CompactMesh* MeshOffset::calculate(bool closedShell) {
  Array<int> vertexMap, offsetIndex, sources;
  if (closedShell) return calculate(vertexMap, offsetIndex);
  std::unique_ptr<CompactMesh> result = thicken(MeshSeams(m_mesh).join(), offsetIndex, sources);
  MeshAdjTris adjacency;
  meshAdjTris(*result, adjacency);
  BitVector triangles, vertices(result->getNumVertices());
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) vertices.setBit(v);
  MeshSelect select(*result, adjacency, triangles, vertices);
  select.selectAllTrianglesFromVertices();
  select.selectVerticesFromTriangles();
  MeshDeleteSelected{*result}(triangles, vertices);
  computeNormals(*result, MeshPlaces(*result));
  return result.release();
}

}  // namespace krGeom
