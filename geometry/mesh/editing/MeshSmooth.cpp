#include "geometry/mesh/editing/MeshSmooth.h"

#include <cmath>

#include "geometry/mesh/elements/VisitMarks.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;

template <class Move>
void moveSelected(CompactMesh& mesh, krUtil::Progress& progress, const Move& move) {
  struct Moved {
    int vertex;
    MeshVertex place;
  };
  const BitVector& selected = mesh.getSelectedVertices();
  Array<Moved> moved;
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (moved.size() % 1000 == 0) {
      if (progress.cancelled()) return;
      if (selected.numSet()) progress.set((moved.size() + 1.0) / selected.numSet());
    }
    if (selected.isBitSet(v)) moved.append({v, move(v)});
  }
  for (const auto& [vertex, place] : moved) mesh.getVertices()[vertex] = place;
  MeshModification modification(&mesh, MeshModification::kVerticesMoved, nullptr);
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
  moveSelected(mesh, progress, [&](int v) {
    const int n = neighbours.numVertices(v);
    if (n == 0) return mesh.getVertices()[v];
    krLinear::VectorFlt sum;
    for (int i = 0; i < n; ++i) {
      const MeshVertex& p = mesh.getVertices()[neighbours.vertexIndices(v)[i]];
      sum += krLinear::VectorFlt(p.x, p.y, p.z);
    }
    return MeshVertex{sum.x / float(n), sum.y / float(n), sum.z / float(n)};
  });
}

// Neighbours count less the farther they are, and the less usual their height is.
void meshSmoothBilateral(CompactMesh& mesh, const MeshAdjVertices& neighbours, double sigma,
                         krUtil::Progress& progress) {
  if (!mesh.getNormals()) return;
  Neighbourhood neighbourhood(mesh, neighbours, sigma);
  Array<double> heights;
  moveSelected(mesh, progress, [&](int v) {
    const MeshVertex stay = mesh.getVertices()[v];
    const Point p = stay.asPoint();
    const krLinear::Vector normal = krLinear::VectorFlt(mesh.getNormals()[v]);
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
    double weights = 0, sum = 0;
    for (int i = 0; i < n; ++i) {
      const double weight = std::exp(-around[i].distance2 / (2 * sigma * sigma)) *
                            std::exp(-heights[i] * heights[i] / (2 * variance));
      weights += weight;
      sum += weight * heights[i];
    }
    return weights < krLinear::epsilonTol ? stay : moveBy(sum / weights);
  });
}

}  // namespace krGeom
