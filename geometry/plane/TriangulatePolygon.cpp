// Barequet and Sharir's dynamic program: the best triangles of each part of the ring come from
// those of shorter parts, in time n cubed and memory n squared. Flat and long rings take faster
// ways.

#include "geometry/plane/TriangulatePolygon.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "geometry/plane/ConstrainedDelaunay.h"
#include "geometry/plane/TriangulateLongRing.h"
#include "kr/unordered_map.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

struct Weight {
  double area, fold;  // the sum of the areas, and the least cosine between neighbours

  bool isBetterThan(const Weight& other) const {
    return fold > other.fold || (fold == other.fold && area < other.area);
  }
};
constexpr Weight kSide{0, 1}, kForbidden{DBL_MAX, -1};

bool isForbidden(const BitVector* edges, long n, long i, long m, long j) {
  const auto isSet = [=](long edge) { return edge < edges->size() && edges->isBitSet(int(edge)); };
  return edges && (isSet(i * n + m) || isSet(m * n + j) || isSet(j * n + i));
}

// The best filling of every part of the ring from i to j, from short parts to long ones. The part's
// last triangle (i, m, j) joins the best fillings from i to m and from m to j.
class Parts {
 public:
  Parts(const kr::vector<Point>& points, const BitVector* forbidden)
      : m_points(points),
        m_forbidden(forbidden),
        m_n(points.size()),
        m_weights(m_n * m_n, kSide),
        m_normals(m_n * (m_n - 1) / 2),
        m_splits(m_normals.size()) {
    double reach2 = 0;
    for (const Point& p : points) reach2 = std::max(reach2, distance2(p, points[0]));
    m_noArea = krLinear::epsilonTol * reach2;
  }

  void fill(int i, int j) {
    // Both rows are read from end to end: each weight is stored under (i, j) and (j, i).
    const Weight* left = &m_weights[i * m_n];
    const Weight* right = &m_weights[j * m_n];
    Weight best = kForbidden;
    Vector bestNormal;
    int split = i + 1;
    for (int m = i + 1; m < j; ++m) {
      // The triangle itself can only make these worse.
      const Weight sides{left[m].area + right[m].area, std::min(left[m].fold, right[m].fold)};
      if (!sides.isBetterThan(best) || isForbidden(m_forbidden, m_n, i, m, j)) continue;
      Vector normal;
      Weight weight = triangle(i, m, j, normal);
      weight.area += left[m].area;
      weight.area += right[m].area;
      weight.fold = std::min(weight.fold, sides.fold);
      if (!weight.isBetterThan(best)) continue;
      best = weight;
      bestNormal = normal;
      split = m;
    }
    m_weights[i * m_n + j] = m_weights[j * m_n + i] = best;
    m_normals[pair(i, j)] = bestNormal;
    m_splits[pair(i, j)] = split;
  }

  void getTriangles(kr::vector<int>& out) const {
    struct Part {
      int i, j;
      bool leftDone;
    };
    std::vector<Part> open{{0, int(m_n) - 1, false}};
    while (!open.empty()) {
      const auto [i, j, leftDone] = open.back();
      open.pop_back();
      if (j - i < 2) continue;
      const int m = m_splits[pair(i, j)];
      if (leftDone) {
        for (const int corner : {i, m, j}) out.append(corner);
        open.push_back({m, j, false});
      } else {
        open.push_back({i, j, true});
        open.push_back({i, m, false});
      }
    }
  }

 private:
  static long pair(long i, long j) { return j * (j - 1) / 2 + i; }

  Weight triangle(int i, int m, int j, Vector& normal) const {
    const Point& p = m_points[i];
    const Vector c = cross(p - m_points[m], p - m_points[j]) * 0.5;
    const double area = c.length();
    if (area <= m_noArea) return {area, -1};
    normal = c / area;
    return {area, std::min(normal * m_normals[pair(i, m)], normal * m_normals[pair(m, j)])};
  }

  const kr::vector<Point>& m_points;
  const BitVector* m_forbidden;
  const long m_n;
  double m_noArea;  // what counts as such, in a ring of any size
  std::vector<Weight> m_weights;
  std::vector<Vector> m_normals;  // of the triangle on the part's open side; zero for a ring's side
  std::vector<int> m_splits;
};

// In a flat ring all triangles have one normal, so that any filling is as good as another one. By
// constrained Delaunay triangulation it takes time n log n. False for a ring that is not flat or
// touches itself, and when a triangle is forbidden or folds.
bool fillFlat(const kr::vector<Point>& points, const BitVector* forbidden,
              kr::vector<int>& triangles) {
  // Of the size. Float coordinates are off by less than the first; up to the second, as along a cut
  // made with a tolerance, only narrow triangles may fold.
  constexpr double kFlat = 1e-6, kNearlyFlat = 1e-4;
  const int n = points.size();
  Vector sum;
  double reach2 = 0;
  for (int i = 1; i < n; ++i) {
    sum += cross(points[i - 1] - points[0], points[i] - points[0]);
    reach2 = std::max(reach2, distance2(points[i], points[0]));
  }
  const double reach = std::sqrt(reach2);
  const Vector normal = sum / sum.length();
  const Vector x = normal.orthogonalVector() / normal.orthogonalVector().length();
  const Vector y = cross(normal, x);
  double height = 0;
  kr::vector<krLinear::Point2> flat;
  kr::vector<int> ring;
  for (const Point& p : points) {
    const Vector d = p - points[0];
    if (!(std::abs(d * normal) <= kNearlyFlat * reach)) return false;
    height = std::max(height, std::abs(d * normal));
    flat.append({d * x, d * y});
    ring.append(ring.size());
  }

  CDTReport report;
  report.setWantVertexMap(true);
  if (!triangulateConstrainedDelaunay(flat, ring, {n}, {}, {}, report)) return false;
  const TopoMesh& mesh = *report.getMesh();
  if (mesh.numVertices() != n || mesh.numFaces() != n - 2) return false;
  kr::unordered_map<TopoMeshVertex, int> indexOf;
  for (int i = 0; i < n; ++i) indexOf.insert(report.getVertexMap()[i], i);
  if (indexOf.size() != n) return false;
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) {
    int corners[3];
    TopoMeshEdge e = f.edge();
    for (int& corner : corners) corner = indexOf[e.firstVertex()], e = e.next();
    std::rotate(corners, std::min_element(corners, corners + 3), corners + 3);
    const auto [i, m, j] = corners;
    if (isForbidden(forbidden, n, i, m, j)) return false;
    const Vector c = cross(points[m] - points[i], points[j] - points[i]);
    if (height > kFlat * reach && !(c * normal > 0.7 * c.length())) return false;
    for (const int corner : corners) triangles.append(corner);
  }
  return true;
}

}  // namespace

bool triangulatePolygon(const kr::vector<Point>& points, kr::vector<int>& triangles,
                        const BitVector* forbidden, krUtil::Progress* progress) {
  triangles.clear();
  const long n = points.size();
  if (n < 3) return true;
  constexpr long kLong = 200, kTooLong = 1000;  // for the best filling of all
  if (n > kLong) {
    if (fillFlat(points, forbidden, triangles)) return true;
    triangles.clear();
    if (triangulateLongRing(points, triangles, forbidden, progress)) return true;
    if (progress && progress->cancelled()) return false;
    if (n > kTooLong) return true;
    triangles.clear();
  }
  Parts parts(points, forbidden);
  const double all = double(n) * (n - 1) * (n - 2) / 6;
  long tried = 0;
  for (int gap = 2; gap < n; ++gap) {
    for (int i = 0; i + gap < n; ++i) {
      parts.fill(i, i + gap);
      const long before = std::exchange(tried, tried + gap - 1);
      if (!progress || tried / 1000 == before / 1000) continue;
      if (progress->cancelled()) return false;
      progress->set(tried / all);
    }
  }
  parts.getTriangles(triangles);
  return true;
}

Normal triNormal(const Point& p0, const Point& p1, const Point& p2, bool defaultWhenDegenerate) {
  // Measured by its longer side, so that size doesn't matter: small parts may come in metres.
  const Vector a = p2 - p1, b = p0 - p1;
  const Normal normal(cross(a, b) / std::max(a.length2(), b.length2()));
  return defaultWhenDegenerate && !normal.isValid() ? Normal::zAxis : normal;
}

}  // namespace krGeom
