#include "geometry/mesh/repair/GrowPieces.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;

// The place at given distances from several planes through the origin, by least squares.
class PlaceBesidePlanes {
 public:
  void add(const Vector& normal, double distance) {
    for (int i = 0; i < 3; ++i) m_columns[i] += normal * normal[i];
    m_sum += normal * distance;
    ++m_numPlanes;
  }
  Vector find() const {
    constexpr double kPull = 1e-4;  // towards the origin, where the planes leave it free
    Vector c[3];
    for (int i = 0; i < 3; ++i) c[i] = m_columns[i], c[i][i] += kPull * m_numPlanes;
    const double determinant = c[0] * cross(c[1], c[2]);
    if (!(determinant > 0)) return {};
    return Vector(m_sum * cross(c[1], c[2]), c[0] * cross(m_sum, c[2]), c[0] * cross(c[1], m_sum)) /
           determinant;
  }

 private:
  Vector m_columns[3], m_sum;
  int m_numPlanes = 0;
};

std::vector<PlaceBesidePlanes> findPlanes(const CompactMesh& surface,
                                          const MeshTriAdjTris& neighbours,
                                          const Array<int>& pieceOf,
                                          const std::vector<double>& shares) {
  const BitVector border = meshBorderEdges(surface, neighbours);
  std::vector<PlaceBesidePlanes> planes(surface.getNumVertices());
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = surface.getTriangles()[t];
    const auto corner = [&](int i) { return surface.getVertices()[triangle[i]].asPoint(); };
    const Normal normal = triNormal(corner(0), corner(1), corner(2), false);
    if (!normal.isValid()) continue;
    for (int i = 0; i < 3; ++i) {
      planes[triangle[i]].add(normal, shares[pieceOf[t]]);
      if (!border.isBitSet(3 * t + i)) continue;
      const Normal inwards(cross(normal, corner(nextCorner(i)) - corner(i)));
      for (const int v : {triangle[i], triangle[nextCorner(i)]}) planes[v].add(inwards, 1);
    }
  }
  return planes;
}

}  // namespace

double meshReach(const CompactMesh& mesh) {
  float reach = 0;
  for (int i = 0; i < 3 * mesh.getNumVertices(); ++i)
    reach = std::max(reach, std::abs(mesh.getVerticesRaw()[i]));
  return reach;
}

// Floats tell 6e-8 of the reach, and places in them are off by half of that in each direction. So
// two flush sides are up to three such steps apart, once they were turned. Each vertex also moves a
// little by itself, lest the triangles of one flat side seem to cross.
std::vector<krLinear::Point> growPieces(const CompactMesh& surface,
                                        const MeshTriAdjTris& neighbours, const Array<int>& pieceOf,
                                        const std::vector<double>& shares) {
  constexpr double kWay = 3e-7, kOwnWay = 1e-12;
  constexpr double kMost = 4;  // times the way, at sharp corners
  const double reach = meshReach(surface);
  std::mt19937 random;
  const auto next = [&] { return random() / 2147483648.0 - 1; };
  std::vector<krLinear::Point> places;
  for (const PlaceBesidePlanes& planes : findPlanes(surface, neighbours, pieceOf, shares)) {
    const Vector way = planes.find();
    const double x = next(), y = next();
    places.push_back(
        surface.getVertices()[places.size()].asPoint() +
        (way * (kWay / std::max(1.0, way.length() / kMost)) + Vector(x, y, next()) * kOwnWay) *
            reach);
  }
  return places;
}

}  // namespace krGeom
