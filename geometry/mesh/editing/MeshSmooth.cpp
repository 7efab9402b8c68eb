#include "geometry/mesh/editing/MeshSmooth.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/connectivity/MeshSurroundings.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;

struct PlaceNormals {
  Array<MeshNormal> normals;  // by vertex; all at one place have the same, but for those on edges
  BitVector areOnEdges;       // places where sides with normals of their own meet
};

// The selected places of a surface and what lies around them. Vertices that a seam or a cut parts
// are one place: they move together, and not at all if one of them isn't selected.
class Places {
 public:
  // Knows the places up to the given distance around the selected ones and their neighbours.
  Places(const CompactMesh& mesh, const MeshAdjVertices& neighbours, double distance)
      : m_mesh(mesh),
        m_neighbours(neighbours),
        m_selected(mesh.getSelectedVertices()),
        m_first(mesh.getNumVertices()),
        m_next(mesh.getNumVertices()) {
    std::iota(m_first.begin(), m_first.end(), 0);
    std::iota(m_next.begin(), m_next.end(), 0);
    BitVector reached = m_selected;
    reached.resize(mesh.getNumVertices());
    for (int v = 0; v < reached.size(); ++v) {
      if (m_selected.isBitSet(v)) forEachNeighbour(v, [&](int w) { reached.setBit(w); });
    }
    m_around = findSurroundings(mesh, reached, distance);
    const MeshPlaces places = MeshSeams(m_around.mesh, MeshSeams::kSeamsAndCuts).join();
    if (!places.areShared()) return;
    for (int i = 0; i < m_around.vertices.size(); ++i) {
      const int v = m_around.vertices[i], first = m_around.vertices[places(i)];
      m_first[v] = first;
      if (v != first) std::swap(m_next[v], m_next[first]);
    }
    for (const int v : m_around.vertices) {
      if (!m_selected.isBitSet(v)) forEachVertex(v, [&](int w) { m_selected.clearBit(w); });
    }
  }

  int operator()(int vertex) const { return m_first[vertex]; }  // names a place
  const BitVector& getSelected() const { return m_selected; }

  template <class Visit>
  void forEachVertex(int place, const Visit& visit) const {
    int v = place;
    do visit(v);
    while ((v = m_next[v]) != place);
  }
  // Some places several times where this one has several vertices.
  template <class Visit>
  void forEachNeighbour(int place, const Visit& visit) const {
    forEachVertex(place, [&](int v) { forEachNeighbourOf(v, visit); });
  }
  template <class Visit>
  void forEachNeighbourOf(int vertex, const Visit& visit) const {
    const int* around = m_neighbours.vertexIndices(vertex);
    std::for_each(around, around + m_neighbours.numVertices(vertex), visit);
  }

  // Of the places that it knows.
  PlaceNormals findNormals() const {
    constexpr double kLeastLength = 0.94;  // of the mean where no sides meet at over 40 degrees
    PlaceNormals result{Array<MeshNormal>(m_mesh.getNumVertices()),
                        BitVector(m_mesh.getNumVertices())};
    for (const int v : m_around.vertices) {
      if (m_first[v] != v) continue;
      krLinear::Vector sum;
      int n = 0;
      forEachVertex(v, [&](int w) {
        sum += krLinear::VectorFlt(m_mesh.getNormals()[w]);
        ++n;
      });
      const bool isOnEdge = n > 1 && sum.length() < kLeastLength * n;
      if (isOnEdge) result.areOnEdges.setBit(v);
      const krLinear::Normal normal(sum);
      forEachVertex(v, [&](int w) {
        if (isOnEdge)
          result.normals[w] = m_mesh.getNormals()[w];
        else
          result.normals[w].set(normal.x, normal.y, normal.z);
      });
    }
    return result;
  }

  // Once the selected places have moved.
  void renewNormals(CompactMesh& mesh) {
    const Array<int>& vertices = m_around.vertices;
    BitVector moved(vertices.size());
    for (int i = 0; i < vertices.size(); ++i) {
      m_around.mesh.getVertices()[i] = mesh.getVertices()[vertices[i]];
      if (m_selected.isBitSet(vertices[i])) moved.setBit(i);
    }
    meshRenewNormals(m_around.mesh, &moved);
    for (int i = 0; i < vertices.size(); ++i) {
      mesh.getNormals()[vertices[i]] = m_around.mesh.getNormals()[i];
    }
  }

 private:
  const CompactMesh& m_mesh;
  const MeshAdjVertices& m_neighbours;
  BitVector m_selected;
  MeshSurroundings m_around;
  Array<int> m_first, m_next;  // of the vertices at a place, which stand in a ring
};

// move(place) tells where a place goes.
template <class Move>
void moveSelected(CompactMesh& mesh, Places& places, krUtil::Progress& progress, const Move& move) {
  const BitVector& selected = places.getSelected();
  Array<int> vertices;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (selected.isBitSet(v)) vertices.append(v);
  }
  if (progress.cancelled()) return;
  Array<MeshVertex> moved(vertices.size());
  for (int i = 0; i < moved.size(); ++i) {
    if (i % 1000 == 0) {
      if (progress.cancelled()) return;
      progress.set((i + 1.0) / moved.size());
    }
    moved[i] = move(places(vertices[i]));
  }
  for (int i = 0; i < moved.size(); ++i) mesh.getVertices()[vertices[i]] = moved[i];
  MeshModification modification(&mesh, MeshModification::kVerticesMoved, nullptr);
  if (mesh.getNormals() && moved.size() > 0) {
    places.renewNormals(mesh);
    modification.normalsModified();
    modification.normalsValid();
  }
  mesh.modified(modification);
}

// What can be reached from a place over the mesh's edges without leaving a ball around it, nor the
// side of the surface that it lies on.
class Neighbourhood {
 public:
  struct Entry {
    int vertex;  // on an edge the one of the side from which it was reached
    double distance2;
  };

  Neighbourhood(const CompactMesh& mesh, const Places& places, const BitVector& areOnEdges,
                double radius)
      : m_mesh(mesh),
        m_places(places),
        m_areOnEdges(areOnEdges),
        m_radius2(radius * radius),
        m_isSeen(mesh.getNumVertices()) {}

  // What lies around a place or, where several sides meet, around one of its vertices.
  const Array<Entry>& find(int centre) {
    m_isSeen.clear();
    m_isSeen.mark(m_places(centre));
    m_found.clear();
    const Point p = m_mesh.getVertices()[centre].asPoint();
    const auto add = [&](int vertex) {
      if (!m_isSeen.mark(m_places(vertex))) return;
      const double distance2 = krLinear::distance2(m_mesh.getVertices()[vertex].asPoint(), p);
      if (distance2 <= m_radius2) m_found.append({vertex, distance2});
    };
    if (m_areOnEdges.isBitSet(m_places(centre)))
      m_places.forEachNeighbourOf(centre, add);
    else
      m_places.forEachNeighbour(centre, add);
    for (int i = 0; i < m_found.size(); ++i) {
      const int place = m_places(m_found[i].vertex);
      if (!m_areOnEdges.isBitSet(place)) m_places.forEachNeighbour(place, add);
    }
    return m_found;
  }

 private:
  const CompactMesh& m_mesh;
  const Places& m_places;
  const BitVector& m_areOnEdges;
  const double m_radius2;
  VisitMarks m_isSeen;
  Array<Entry> m_found;
};

// What noise there is between two places, by how far the way between them rises along the normals
// at both. On an even curve it falls along the one by as much as it rises along the other, so the
// mean counts. From a flat side to its sharp edge it rises along one of them only, which is no
// noise however far that is: so the smaller one sets a limit. Where both rise or both fall there
// surely is noise, and the larger one counts, as the normals beside a spike lean away from it.
double bumpBetween(const krLinear::Vector& way, const krLinear::Vector& normalAtStart,
                   const krLinear::Vector& normalAtEnd) {
  constexpr double kMostLeaning = 3;  // at 2 half as many spikes again stay in flat noisy sheets
  const double atStart = way * normalAtStart, atEnd = way * normalAtEnd;
  const auto [less, more] = std::minmax({std::abs(atStart), std::abs(atEnd)});
  if (atStart * atEnd > 0) return std::copysign(std::min(more, kMostLeaning * less), atStart);
  return std::clamp((atStart + atEnd) / 2, -less, less);
}

}  // namespace

void meshSmoothLaplacian(CompactMesh& mesh, const MeshAdjVertices& neighbours,
                         krUtil::Progress& progress) {
  Places places(mesh, neighbours, 0);
  VisitMarks isSeen(mesh.getNumVertices());
  moveSelected(mesh, places, progress, [&](int place) {
    krLinear::VectorFlt sum;
    int n = 0;
    isSeen.clear();
    isSeen.mark(place);
    places.forEachNeighbour(place, [&](int v) {
      if (!isSeen.mark(places(v))) return;
      const MeshVertex& p = mesh.getVertices()[v];
      sum += krLinear::VectorFlt(p.x, p.y, p.z);
      ++n;
    });
    if (n == 0) return mesh.getVertices()[place];
    return MeshVertex{sum.x / float(n), sum.y / float(n), sum.z / float(n)};
  });
}

// Neighbours count less the farther they are, and the less usual their height is. Where sides with
// normals of their own meet, each has its say.
void meshSmoothBilateral(CompactMesh& mesh, const MeshAdjVertices& neighbours, double sigma,
                         krUtil::Progress& progress) {
  if (!mesh.getNormals()) return;
  Places places(mesh, neighbours, sigma);
  const auto [normals, areOnEdges] = places.findNormals();
  Neighbourhood neighbourhood(mesh, places, areOnEdges, sigma);
  Array<double> heights;
  const auto findHeight = [&](int centre, const krLinear::Vector& normal) {
    const auto& around = neighbourhood.find(centre);
    const int n = around.size();
    if (n == 0) return 0.;
    const Point p = mesh.getVertices()[centre].asPoint();
    heights.resize(n);
    double mean = 0, variance = 0;
    for (int i = 0; i < n; ++i) {
      const int v = around[i].vertex;
      heights[i] =
          bumpBetween(mesh.getVertices()[v].asPoint() - p, normal, krLinear::VectorFlt(normals[v]));
      mean += heights[i] / n;
    }
    for (const double h : heights) variance += (h - mean) * (h - mean) / n;
    if (variance < krLinear::epsilonTol * sigma * sigma) return mean;  // all have the same
    const auto exponent = [&](int i) {
      return around[i].distance2 / (2 * sigma * sigma) + heights[i] * heights[i] / (2 * variance);
    };
    double least = HUGE_VAL;  // taken from all, so that the weights don't vanish beside a spike
    for (int i = 0; i < n; ++i) least = std::min(least, exponent(i));
    double weights = 0, sum = 0;
    for (int i = 0; i < n; ++i) {
      const double weight = std::exp(least - exponent(i));
      weights += weight;
      sum += weight * heights[i];
    }
    return sum / weights;
  };
  moveSelected(mesh, places, progress, [&](int place) {
    krLinear::Vector way;
    int numSides = 0;
    const auto add = [&](int v) {
      const krLinear::Vector normal = krLinear::VectorFlt(normals[v]);
      way += normal * findHeight(v, normal);
      ++numSides;
    };
    if (areOnEdges.isBitSet(place))
      places.forEachVertex(place, add);
    else
      add(place);
    const Point moved = mesh.getVertices()[place].asPoint() + way / numSides;
    return MeshVertex{float(moved.x), float(moved.y), float(moved.z)};
  });
}

}  // namespace krGeom
