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

// The flux of (x, 0, 0) through the surface. Counting x from near the mesh keeps the digits.
double MeshMassCalculator::calculateVolume() const {
  double volume = 0;
  BoundingBox box;
  for (const auto& mesh : m_meshes) meshBoundingBox(*mesh, box);
  const double middle = (double(box.min[0]) + box.max[0]) / 2;
  forEachTriangle([&](const Corners& c) { volume += c.normal().x * (c.sum(0) - 3 * middle) / 6; });
  return volume;
}

// By the divergence theorem, as the flux along one axis a of the functions' integrals over it.
void MeshMassCalculator::calculateFirstMom(double& mx, double& my, double& mz, Axis axis) const {
  double* const moments[] = {&mx, &my, &mz};
  for (double* moment : moments) *moment = 0;
  forEachTriangle([&](const Corners& c) {
    const double flux = c.normal()[axis];
    for (int b = 0; b < 3; ++b) {
      double sum = c.sum(axis) * c.sum(b);
      for (const Point& p : c.p) sum += p[axis] * p[b];
      *moments[b] += sum * flux / (b == axis ? 48 : 24);
    }
  });
}

void MeshMassCalculator::calculateSecondMom(double& mxx, double& myy, double& mzz,
                                            Axis axis) const {
  double* const moments[] = {&mxx, &myy, &mzz};
  for (double* moment : moments) *moment = 0;
  forEachTriangle([&](const Corners& c) {
    const double flux = c.normal()[axis];
    for (int b = 0; b < 3; ++b) {
      double sum = c.sum(b) * c.sum(b) * c.sum(axis);
      for (int i = 0; i < 3; ++i) {
        const double others = c.p[(i + 1) % 3][b] * c.p[(i + 2) % 3][b];
        sum += (2 * c.p[i][b] * c.p[i][b] - others) * c.p[i][axis];
      }
      *moments[b] += sum * flux / (b == axis ? 180 : 60);
    }
  });
}

void MeshMassCalculator::calculateCentroid(double& x, double& y, double& z) const {
  Vector sum;
  int count = 0;
  for (const kr::Reference<CompactMesh>& mesh : m_meshes) {
    Vector weighted;
    double total = 0;
    for (int t = 0; t < mesh->getNumTriangles(); ++t) {
      const Corners c(*mesh, mesh->getTriangles()[t]);
      const double weight = c.normal().length();
      weighted += Vector(c.sum(0), c.sum(1), c.sum(2)) * (weight / 3);
      total += weight;
    }
    if (!(total > 0)) continue;
    sum += weighted / total;
    ++count;
  }
  if (count > 0) sum /= count;
  x = sum.x, y = sum.y, z = sum.z;
}

}  // namespace krGeom
