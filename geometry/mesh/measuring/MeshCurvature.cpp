// Both curvatures of an inner vertex come from the triangles around it, in linear time and on all
// threads: the Gaussian one from what their angles lack to a full turn, the mean one from the
// cotangents' sum of its edges, each over the area that belongs to the vertex.

#include "geometry/mesh/measuring/MeshCurvature.h"

#include <numbers>

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

constexpr int kBlock = 10000;

// The triangles around a vertex as it sees them: q and r are the other two corners, in the winding,
// with the cotangents at all three.
struct Corner {
  Point q, r;
  double cotP, cotQ, cotR;
};

class Curvature {
 public:
  Curvature(const CompactMesh& mesh, const MeshVertex* vertices, const MeshNormal* normals,
            bool isMirrored, const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
            MeshCurvature kind)
      : m_triangles(mesh.getTriangles()),
        m_vertices(vertices),
        m_normals(normals),
        m_isMirrored(isMirrored),
        m_adjacency(adjacency),
        m_neighbours(neighbours),
        m_kind(kind) {
    computeCotangents(mesh, vertices, m_cotangents);
  }

  bool isInterior(int v) const { return m_neighbours.numVertices(v) == m_adjacency.numTris(v); }
  float interior(int v) const;
  // The mean over those neighbours that count.
  template <class Counts>
  float average(int v, const float* values, const Counts& counts) const {
    float sum = 0;
    int n = 0;
    for (int i = 0; i < m_neighbours.numVertices(v); ++i) {
      const int w = m_neighbours.vertexIndices(v)[i];
      if (counts(w)) sum += values[w], ++n;
    }
    return n ? sum / float(n) : 0;
  }

 private:
  Corner cornerAt(int v, int triangle) const;

  const MeshTriangle* m_triangles;
  const MeshVertex* m_vertices;
  const MeshNormal* m_normals;
  bool m_isMirrored;  // then the normals point in, as they go with the triangles
  const MeshAdjTris& m_adjacency;
  const MeshAdjVertices& m_neighbours;
  MeshCurvature m_kind;
  Array<Cotangents> m_cotangents;
};

Corner Curvature::cornerAt(int v, int triangle) const {
  const MeshTriangle& corners = m_triangles[triangle];
  const double* cotangents = m_cotangents[triangle].corners;
  const int p = cornerOf(corners, v), q = nextCorner(p), r = previousCorner(p);
  return {m_vertices[corners[q]].asPoint(), m_vertices[corners[r]].asPoint(), cotangents[p],
          cotangents[q], cotangents[r]};
}

// The part of the triangle that is nearer to p than to its other corners, twice over; where an
// angle is obtuse, a simple share instead.
double mixedArea(const Point& p, const Corner& at) {
  const double area = cross(at.q - p, at.r - p).length() / 2;
  if (at.cotP < 0) return area / 2;
  if (at.cotQ < 0 || at.cotR < 0) return area / 4;
  return (distance2(p, at.q) * at.cotR + distance2(p, at.r) * at.cotQ) / 8;
}

// The operators of Meyer, Desbrun, Schroeder and Barr.
float Curvature::interior(int v) const {
  if (m_neighbours.numVertices(v) < 2 || !isInterior(v)) return 0;
  const Point p = m_vertices[v].asPoint();
  double angles = 0, area = 0;
  Vector k;
  for (int i = 0; i < m_adjacency.numTris(v); ++i) {
    const Corner at = cornerAt(v, m_adjacency.triIndices(v)[i]);
    angles += std::atan2(cross(at.q - p, at.r - p).length(), (at.q - p) * (at.r - p));
    k += (p - at.q) * at.cotR + (p - at.r) * at.cotQ;
    area += mixedArea(p, at);
  }
  if (!(area > 0)) return 0;

  double mean = k.length() / (4 * area);
  if (m_normals && k.length() >= krLinear::epsilonTol) {
    const double outwards = k * Vector(krLinear::VectorFlt(m_normals[v]));
    if (m_isMirrored ? outwards > 0 : outwards < 0) mean = -mean;
  }
  if (m_kind == kMeanCurvature) return float(mean);
  const double gaussian = (2 * std::numbers::pi - angles) / area;
  if (m_kind == kGaussianCurvature) return float(gaussian);
  double larger = mean + std::sqrt(std::abs(mean * mean - gaussian));
  double smaller = 2 * mean - larger;
  if (std::abs(smaller) > std::abs(larger)) std::swap(smaller, larger);
  if (m_kind == kMinPrincipalCurvature) return float(smaller);
  return m_kind == kMaxPrincipalCurvature ? float(larger) : 0;
}

template <class Work>
void forEachVertex(int n, const Work& work) {
  krUtil::forEachBlock(n, kBlock, [&](int, int begin, int end) {
    for (int v = begin; v < end; ++v) work(v);
  });
}

}  // namespace

double cotangent(const Vector& a, const Vector& b) {
  const double area = cross(a, b).length();
  return area > krLinear::epsilonTol * std::abs(a * b) ? a * b / area : 0;
}

void computeCotangents(const CompactMesh& mesh, const MeshVertex* vertices,
                       Array<Cotangents>& out) {
  out.resize(mesh.getNumTriangles());
  krUtil::forEachBlock(out.size(), kBlock, [&](int, int begin, int end) {
    for (int t = begin; t < end; ++t) {
      const MeshTriangle& corners = mesh.getTriangles()[t];
      const Point p0 = vertices[corners[0]].asPoint(), p1 = vertices[corners[1]].asPoint();
      const Point p2 = vertices[corners[2]].asPoint();
      out[t] = {
          {cotangent(p1 - p0, p2 - p0), cotangent(p2 - p1, p0 - p1), cotangent(p0 - p2, p1 - p2)}};
    }
  });
}

void meshCurvature(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                   const MeshAdjVertices& neighbours, const krLinear::AffineMatrixFlt& transform,
                   MeshCurvature kind, float* out) {
  const int n = mesh.getNumVertices();
  debugChannel().print("meshCurvature:  vertices %d  triangles %d\n", n, mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  krLinear::AffineMatrixFlt turned = transform;
  std::fill_n(turned.data() + 9, 3, 0.f);  // far away, floats would lose the shape
  PointMesh moved;
  const PointMesh* points = &mesh;
  if (!krLinear::equivalent(turned, krLinear::AffineMatrixFlt(), krLinear::epsilonTolFlt)) {
    moved = PointMesh(n, mesh.getVertices(), mesh.getNormals(), nullptr, nullptr);
    meshTransform(moved, turned);
    points = &moved;
  }
  const Curvature curvature(mesh, points->getVertices(), points->getNormals(),
                            transform.det3x3() < 0, adjacency, neighbours, kind);
  debugChannel().print(" cotangents computed in: %f s\n", watch.clear());

  watch.start();
  forEachVertex(n, [&](int v) { out[v] = curvature.interior(v); });
  debugChannel().print("  interior curvature computed: %f s\n", watch.clear());

  // Corners of the boundary, which may have no inner neighbour, come last.
  watch.start();
  const auto isCorner = [&](int v) { return neighbours.numVertices(v) <= 2; };
  forEachVertex(n, [&](int v) {
    if (curvature.isInterior(v) || isCorner(v)) return;
    out[v] = curvature.average(v, out, [&](int w) { return curvature.isInterior(w); });
  });
  forEachVertex(n, [&](int v) {
    if (curvature.isInterior(v) || !isCorner(v)) return;
    out[v] = curvature.average(v, out, [&](int w) { return !isCorner(w); });
  });
  debugChannel().print("  boundary curvature computed: %f s\n", watch.clear());
}

void meshLaplacianMatrix(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                         const MeshAdjVertices& neighbours, SparseMatrix& out) {
  Array<Cotangents> cotangents;
  computeCotangents(mesh, mesh.getVertices(), cotangents);
  const int n = mesh.getNumVertices();
  out.setToZero(n);
  Array<double> weights(n);  // of the current vertex's edges
  for (int v = 0; v < n; ++v) {
    for (int i = 0; i < adjacency.numTris(v); ++i) {
      const int t = adjacency.triIndices(v)[i];
      const MeshTriangle& corners = mesh.getTriangles()[t];
      const int p = cornerOf(corners, v), q = nextCorner(p), r = previousCorner(p);
      weights[corners[q]] += cotangents[t].corners[r] / 2;
      weights[corners[r]] += cotangents[t].corners[q] / 2;
    }
    double sum = 0;
    out.row(v).reserve(neighbours.numVertices(v) + 1);
    for (int i = 0; i < neighbours.numVertices(v); ++i) {
      const int w = neighbours.vertexIndices(v)[i];
      const double weight = std::exchange(weights[w], 0);
      out.row(v).append(SparseElement(w, -weight));
      sum += weight;
    }
    out.row(v).append(SparseElement(v, sum));
  }
}

}  // namespace krGeom
