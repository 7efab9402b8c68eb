/*
 * Integrates over solids by summing one term for each surface triangle. Volume and moments first
 * find the middle of all meshes, sum the terms relative to it and then shift the result back to
 * the origin. Area and centroid look at the surfaces alone and need neither a closed mesh nor a
 * consistent winding.
 */
#include "geometry/mesh/measuring/MeshMass.h"

#include "geometry/mesh/measuring/MeshMeasures.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

struct Corners {
  Point p[3];

  Corners(const CompactMesh& mesh, const MeshTriangle& triangle) {
    for (int i = 0; i < 3; ++i) p[i] = mesh.getVertices()[triangle[i]].asPoint();
  }
  Vector normal() const { return cross(p[1] - p[0], p[2] - p[0]); }  // twice as long as the area
  double sum(int axis) const { return p[0][axis] + p[1][axis] + p[2][axis]; }
};

}  // namespace

// Runs through the triangles of all meshes as if they were one surface, which is why a solid may
// be split into faces.
template <class Take>
void MeshMassCalculator::forEachTriangle(const Take& take) const {
  for (const kr::Reference<CompactMesh>& mesh : m_meshes) {
    for (int t = 0; t < mesh->getNumTriangles(); ++t) take(Corners(*mesh, mesh->getTriangles()[t]));
  }
}

double MeshMassCalculator::calculateArea() const {
  double area = 0;
  for (const auto& mesh : m_meshes) area += meshArea(*mesh, MeshChannel::kVertices);
  return area;
}

Point MeshMassCalculator::middle() const {
  BoundingBox all, box;
  for (const auto& mesh : m_meshes) {
    // A mesh without vertices has no box that could be added.
    if (mesh->getNumVertices() == 0) continue;
    meshBoundingBox(*mesh, box);
    all.extend(box);
  }
  Point p;
  // Converting before the addition keeps the sum from being rounded to a float.
  for (int i = 0; i < 3; ++i) p[i] = (double(all.min[i]) + all.max[i]) / 2;
  return p;
}

// By the divergence theorem, as the flux along one axis a of the functions' integrals over it. They
// are counted from near the meshes, which keeps the digits.
MeshMassCalculator::Moments MeshMassCalculator::momentsAround(const Point& centre,
                                                              Axis axis) const {
  Moments sum;
  // A value outside the enum gives moments of 0 instead of reading past the coordinates.
  if (axis < kX || axis > kZ) return sum;
  forEachTriangle([&](Corners c) {
    // The corners came by value, so moving them leaves the mesh alone.
    for (Point& p : c.p) p = Point() + (p - centre);
    // Twice the triangle's area as seen along the axis, with a sign; the divisors below allow for
    // the doubling.
    const double flux = c.normal()[axis];
    sum.volume += c.sum(axis) * flux / 6;
    for (int b = 0; b < 3; ++b) {
      double first = c.sum(axis) * c.sum(b), second = first * c.sum(b);
      for (int i = 0; i < 3; ++i) {
        const double at = c.p[i][b], others = c.p[(i + 1) % 3][b] * c.p[(i + 2) % 3][b];
        first += c.p[i][axis] * at;
        second += (2 * at * at - others) * c.p[i][axis];
      }
      // With every coordinate 1, `first` comes to 9 + 3 = 12 and `second` to 27 + 3 = 30, so 24
      // and 60 turn the doubled area back into the plain one. Along the axis itself the integrals
      // x²/2 and x³/3 bring in another 2 and 3, hence 48 and 180.
      sum.first[b] += first * flux / (b == axis ? 48 : 24);
      sum.second[b] += second * flux / (b == axis ? 180 : 60);
    }
  });
  return sum;
}

double MeshMassCalculator::calculateVolume() const { return momentsAround(middle(), kX).volume; }

void MeshMassCalculator::calculateFirstMom(double& mx, double& my, double& mz, Axis axis) const {
  const Point centre = middle();
  const Moments m = momentsAround(centre, axis);
  // The integral of u + c is the first moment plus c times the volume: for a unit cube around 3 it
  // is 0 + 3 * 1 = 3.
  const auto fromOrigin = [&](int b) { return m.first[b] + centre[b] * m.volume; };
  mx = fromOrigin(0), my = fromOrigin(1), mz = fromOrigin(2);
}

void MeshMassCalculator::calculateSecondMom(double& mxx, double& myy, double& mzz,
                                            Axis axis) const {
  const Point centre = middle();
  const Moments m = momentsAround(centre, axis);
  const auto fromOrigin = [&](int b) {
    // Expands (u + c)² to u² + 2cu + c². The unit cube around 3 gives 1/12 + 3 * (0 + 3 * 1),
    // about 9.083.
    return m.second[b] + centre[b] * (2 * m.first[b] + centre[b] * m.volume);
  };
  mxx = fromOrigin(0), myy = fromOrigin(1), mzz = fromOrigin(2);
}

// Weights triangles by area within a mesh, but then counts each mesh the same: surfaces centred at
// x = 0 and x = 4 give 2, whatever their sizes.
void MeshMassCalculator::calculateCentroid(double& x, double& y, double& z) const {
  Vector sum;
  int count = 0;
  for (const kr::Reference<CompactMesh>& mesh : m_meshes) {
    Vector weighted;
    double total = 0;
    for (int t = 0; t < mesh->getNumTriangles(); ++t) {
      const Corners c(*mesh, mesh->getTriangles()[t]);
      // Twice the area; the factor cancels when the sum is divided by `total`.
      const double weight = c.normal().length();
      weighted += Vector(c.sum(0), c.sum(1), c.sum(2)) * (weight / 3);
      total += weight;
    }
    // Written this way round, the test also leaves out a mesh whose total is not a number.
    if (!(total > 0)) continue;
    sum += weighted / total;
    ++count;
  }
  if (count > 0) sum /= count;
  x = sum.x, y = sum.y, z = sum.z;
}

}  // namespace krGeom
