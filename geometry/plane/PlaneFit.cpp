// A plane is fitted through the points' centre, square to the direction in which they scatter
// least: the smallest axis of their 3 x 3 scatter matrix. Its rank tells whether they spread in two
// directions at all.

#include "geometry/plane/PlaneFit.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Vector;

using Matrix = double[3][3];

// Brings the matrix into echelon form, at most two rows deep, and marks the rows that have a pivot.
int reduce(Matrix& m, double tol, bool (&hasPivot)[3]) {
  int rank = 0;
  for (int r = 0; r < 3 && rank < 2; ++r) {
    int best = r;
    for (int k = 0; k < 3; ++k) {
      const bool isFree = k > r || !hasPivot[k];
      if (isFree && std::abs(m[k][r]) > std::abs(m[best][r])) best = k;
    }
    std::swap(m[best], m[r]);
    hasPivot[r] = std::abs(m[r][r]) >= tol;
    if (!hasPivot[r]) continue;
    ++rank;
    for (int column = 2; column >= 0; --column) m[r][column] /= m[r][r];
    for (int k = 0; k < 3; ++k) {
      const double factor = m[k][r];
      for (int column = 0; k != r && column < 3; ++column) m[k][column] -= factor * m[r][column];
    }
  }
  return rank;
}

// The direction in which a symmetric matrix is smallest, by Jacobi's rotations.
Vector smallestAxis(Matrix m) {
  Vector axes[3] = {Vector::xAxis, Vector::yAxis, Vector::zAxis};
  const double negligible = 1e-18 * (m[0][0] + m[1][1] + m[2][2]);
  bool isTurned = true;
  for (int sweep = 0; sweep < 30 && isTurned; ++sweep) {
    isTurned = false;
    for (int p = 0; p < 2; ++p) {
      for (int q = p + 1; q < 3; ++q) {
        if (std::abs(m[p][q]) <= negligible) continue;
        isTurned = true;
        const double theta = (m[q][q] - m[p][p]) / (2 * m[p][q]);
        const double t = std::copysign(1 / (std::abs(theta) + std::sqrt(theta * theta + 1)), theta);
        const double c = 1 / std::sqrt(t * t + 1), s = t * c;
        const auto turn = [c, s](auto& a, auto& b) {
          const auto old = a;
          a = old * c - b * s;
          b = old * s + b * c;
        };
        for (int k = 0; k < 3; ++k) turn(m[k][p], m[k][q]);
        for (int k = 0; k < 3; ++k) turn(m[p][k], m[q][k]);
        turn(axes[p], axes[q]);
      }
    }
  }
  int smallest = 0;
  for (int i = 1; i < 3; ++i) {
    if (m[i][i] < m[smallest][smallest]) smallest = i;
  }
  return axes[smallest];
}

// Turned so that the last component that is not 0 is positive.
Normal facingUp(const Vector& v) {
  const Normal n(v);
  for (int i = 2; i >= 0; --i) {
    if (std::abs(n[i]) > krLinear::epsilonTol) return n[i] < 0 ? -n : n;
  }
  return n;
}

// The precision is that of the coordinates, beside their size.
template <class GetPoint>
int fitTo(int n, GetPoint point, double precision, Plane& plane) {
  Vector sum;
  double reach2 = 0;
  for (int i = 0; i < n; ++i) {
    sum += point(i).asVector();
    reach2 = std::max(reach2, point(i).asVector().length2());
  }
  const Point centre = Point::origin + (n > 0 ? sum / n : sum);
  Matrix scatter = {};
  for (int k = 0; k < n; ++k) {
    const Vector d = point(k) - centre;
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j) scatter[i][j] += d[i] * d[j];
  }
  Matrix m;
  std::copy(&scatter[0][0], &scatter[0][0] + 9, &m[0][0]);
  // Rounding spreads points on a line of a hundred metres by more than the tolerance.
  const double noise =
      16 * DBL_EPSILON * (m[0][0] + m[1][1] + m[2][2]) + n * precision * precision * reach2;
  bool hasPivot[3] = {};
  const int rank = reduce(m, std::max(krLinear::epsilonTol, noise), hasPivot);
  if (rank == 0)
    plane = Plane(centre, Normal::zAxis);
  else if (rank == 2)
    plane = Plane(centre, facingUp(smallestAxis(scatter)));
  else if (hasPivot[0])
    plane = Plane(centre, Normal(-m[0][1] - m[0][2], 1, 1));
  else if (hasPivot[1])
    plane = Plane(centre, Normal(1, -m[1][2], 1));
  else
    plane = Plane(centre, Normal(1, 1, 0));
  return rank;
}

template <class GetPoint>
bool recognize(int n, GetPoint point, double precision, Plane& plane, double tol) {
  Plane fitted;
  if (n < 3) return false;
  fitTo(n, point, precision, fitted);
  if (!fitted.isValid()) return false;
  for (int i = 0; n > 3 && i < n; ++i) {
    if (!(distance(point(i), fitted) <= tol)) return false;
  }
  plane = fitted;
  return true;
}

auto verticesOf(const PointMesh& mesh) {
  return [vertices = mesh.getVertices()](int i) { return vertices[i].asPoint(); };
}

}  // namespace

int fit(int n, const Point* points, Plane& plane) {
  return fitTo(
      n, [points](int i) { return points[i]; }, DBL_EPSILON, plane);
}
int fit(const PointMesh& mesh, Plane& plane) {
  return fitTo(mesh.getNumVertices(), verticesOf(mesh), FLT_EPSILON, plane);
}

bool recognizePlane(const kr::vector<Point>& points, Plane& plane, double tol) {
  return recognize(
      points.size(), [&](int i) { return points[i]; }, DBL_EPSILON, plane, tol);
}
bool recognizePlane(const PointMesh& mesh, Plane& plane, double tol) {
  return recognize(mesh.getNumVertices(), verticesOf(mesh), FLT_EPSILON, plane, tol);
}

// Seen along the line through the ends, the others lie nearest to one line through it.
void fitWithEndsOnPlane(int n, const Point* points, Plane& plane) {
  plane = Plane();
  if (n <= 2) return;
  const Normal chord(points[n - 1] - points[0]);
  if (!chord.isValid()) return;
  const Normal u(chord.orthogonalVector()), v(cross(u, chord));
  double xy = 0, difference = 0;
  for (int i = 1; i < n - 1; ++i) {
    const double x = (points[i] - points[0]) * u, y = (points[i] - points[0]) * v;
    xy += x * y;
    difference += x * x - y * y;
  }
  const double angle = (std::atan2(2 * xy, difference) + std::numbers::pi) / 2;
  plane = Plane(points[0], Normal(u * std::cos(angle) + v * std::sin(angle)));
}

}  // namespace krGeom
