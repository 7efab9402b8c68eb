#include "geometry/mesh/editing/MeshSmooth.h"

#include <algorithm>
#include <cmath>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshNormalize.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;

// The selected places of a mesh and what lies around them. The vertices at one place move together,
// and not at all if one of them isn't selected.
class Places {
 public:
  Places(const CompactMesh& mesh, const MeshAdjVertices& neighbours)
      : m_mesh(mesh),
        m_places(mesh),
        m_selected(mesh.getSelectedVertices()),
        m_neighbours(&neighbours) {
    if (!m_places.areShared()) return;
    const CompactMesh joined = meshJoinPlaces(mesh, m_places);
    MeshAdjTris tris;
    meshAdjTris(joined, tris);
    meshAdjVertices(joined, tris, m_joined);
    m_neighbours = &m_joined;
    BitVector isHeld(mesh.getNumVertices());
    for (int v = 0; v < isHeld.size(); ++v) {
      if (!m_selected.isBitSet(v)) isHeld.setBit(m_places(v));
    }
    for (int v = 0; v < isHeld.size(); ++v) {
      if (isHeld.isBitSet(m_places(v))) m_selected.clearBit(v);
    }
  }

  int operator()(int vertex) const { return m_places(vertex); }
  const BitVector& getSelected() const { return m_selected; }
  const MeshAdjVertices& getNeighbours() const { return *m_neighbours; }

  // By place: on a sharp edge the direction between those of its faces.
  Array<MeshNormal> findNormals() const {
    Array<MeshNormal> normals;
    normals.assign(m_mesh.getNormals(), m_mesh.getNumVertices());
    if (!m_places.areShared()) return normals;
    for (int v = 0; v < normals.size(); ++v) {
      if (m_places(v) == v) continue;
      MeshNormal& sum = normals[m_places(v)];
      sum = {sum.x + normals[v].x, sum.y + normals[v].y, sum.z + normals[v].z};
    }
    meshNormalize(&normals[0].x, normals.size());
    return normals;
  }

 private:
  const CompactMesh& m_mesh;
  MeshPlaces m_places;
  BitVector m_selected;
  const MeshAdjVertices* m_neighbours;
  MeshAdjVertices m_joined;
};

// move(place) tells where a place goes.
template <class Move>
void moveSelected(CompactMesh& mesh, const Places& places, krUtil::Progress& progress,
                  const Move& move) {
  struct Moved {
    int vertex;
    MeshVertex place;
  };
  const BitVector& selected = places.getSelected();
  Array<Moved> moved;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (moved.size() % 1000 == 0) {
      if (progress.cancelled()) return;
      if (selected.numSet()) progress.set((moved.size() + 1.0) / selected.numSet());
    }
    if (selected.isBitSet(v)) moved.append({v, move(places(v))});
  }
  for (const auto& [vertex, place] : moved) mesh.getVertices()[vertex] = place;
  MeshModification modification(&mesh, MeshModification::kVerticesMoved, nullptr);
  if (mesh.getNormals() && moved.size() > 0) {
    meshRenewNormals(mesh, &selected);
    modification.normalsModified();
    modification.normalsValid();
  }
  mesh.modified(modification);
}

// What can be reached from a vertex over edges without leaving a ball around it.
class Neighbourhood {
 public:
  struct Entry {
    int vertex;
    double distance2;
  };

  Neighbourhood(const CompactMesh& mesh, const MeshAdjVertices& neighbours, double radius)
      : m_mesh(mesh),
        m_neighbours(neighbours),
        m_radius2(radius * radius),
        m_isSeen(mesh.getNumVertices()) {}

  const Array<Entry>& find(int centre) {
    m_isSeen.clear();
    m_isSeen.mark(centre);
    m_found.clear();
    const Point p = m_mesh.getVertices()[centre].asPoint();
    expand(centre, p);
    for (int i = 0; i < m_found.size(); ++i) expand(m_found[i].vertex, p);
    return m_found;
  }

 private:
  void expand(int from, const Point& centre) {
    for (int i = 0; i < m_neighbours.numVertices(from); ++i) {
      const int v = m_neighbours.vertexIndices(from)[i];
      if (!m_isSeen.mark(v)) continue;
      const double distance2 = krLinear::distance2(m_mesh.getVertices()[v].asPoint(), centre);
      if (distance2 <= m_radius2) m_found.append({v, distance2});
    }
  }

  const CompactMesh& m_mesh;
  const MeshAdjVertices& m_neighbours;
  const double m_radius2;
  VisitMarks m_isSeen;
  Array<Entry> m_found;
};

}  // namespace

void meshSmoothLaplacian(CompactMesh& mesh, const MeshAdjVertices& neighbours,
                         krUtil::Progress& progress) {
  const Places places(mesh, neighbours);
  const MeshAdjVertices& around = places.getNeighbours();
  moveSelected(mesh, places, progress, [&](int v) {
    const int n = around.numVertices(v);
    if (n == 0) return mesh.getVertices()[v];
    krLinear::VectorFlt sum;
    for (int i = 0; i < n; ++i) {
      const MeshVertex& p = mesh.getVertices()[around.vertexIndices(v)[i]];
      sum += krLinear::VectorFlt(p.x, p.y, p.z);
    }
    return MeshVertex{sum.x / float(n), sum.y / float(n), sum.z / float(n)};
  });
}

// Neighbours count less the farther they are, and the less usual their height is.
void meshSmoothBilateral(CompactMesh& mesh, const MeshAdjVertices& neighbours, double sigma,
                         krUtil::Progress& progress) {
  if (!mesh.getNormals()) return;
  const Places places(mesh, neighbours);
  const Array<MeshNormal> normals = places.findNormals();
  Neighbourhood neighbourhood(mesh, places.getNeighbours(), sigma);
  Array<double> heights;
  moveSelected(mesh, places, progress, [&](int v) {
    const MeshVertex stay = mesh.getVertices()[v];
    const Point p = stay.asPoint();
    const krLinear::Vector normal = krLinear::VectorFlt(normals[v]);
    const auto& around = neighbourhood.find(v);
    const int n = around.size();
    if (n == 0) return stay;
    heights.resize(n);
    double mean = 0, variance = 0;
    for (int i = 0; i < n; ++i) {
      heights[i] = (mesh.getVertices()[around[i].vertex].asPoint() - p) * normal;
      mean += heights[i] / n;
    }
    for (const double h : heights) variance += (h - mean) * (h - mean) / n;
    const auto moveBy = [&](double height) {
      const Point moved = p + normal * height;
      return MeshVertex{float(moved.x), float(moved.y), float(moved.z)};
    };
    if (variance < krLinear::epsilonTol * sigma * sigma) return moveBy(mean);  // all have the same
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
    return moveBy(sum / weights);
  });
}

}  // namespace krGeom
