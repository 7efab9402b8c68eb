/*
 * Finds the faces that meet a vertex, hold a (u, v) point, lie in a direction or can be split
 * between two vertices, tests for a pure triangle mesh and writes outlines as text. The searches
 * by direction and for a split gather candidates from the edges leaving a vertex, then take the
 * first that passes. The gathering methods append without clearing and can list a face more than
 * once.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "krLinear/operations.h"
#include "tessellation/mesh/RegionExport.h"
#include "tessellation/mesh/TextDumps.h"
#include "tessellation/mesh/tessMeshRegion.h"
#include "tessellation/plane/Diagonals.h"

// Questions about a tessMeshRegion. They walk its lists; there is no index.

namespace krTess {
namespace {

using krLinear::epsilonTol;
using krLinear::Point2;
using Points = kr::vector<krLinear::Point>;

constexpr double kRectangleTolerance = 1e-6;

// Does the way from p, on a side of the box, to q leave the box across that side?
bool leaves(const krLinear::Range2d& box, const Point2& p, const Point2& q, double tol) {
  // For the unit box, p = (1, 0.5) and q = (2, 0.5), p is on the side at 1 and q is 1 beyond it,
  // so the way leaves. The test for more than 0 keeps a q on the side itself from counting when
  // tol is 0.
  const auto leavesBy = [tol](double onSide, double beyondSide) {
    return std::abs(onSide) < epsilonTol && beyondSide > 0 && beyondSide >= tol;
  };
  for (const int k : {0, 1})
    if (leavesBy(p[k] - box.min[k], box.min[k] - q[k]) ||
        leavesBy(p[k] - box.max[k], q[k] - box.max[k]))
      return true;
  return false;
}

bool isSame(const krLinear::Point& a, const krLinear::Point& b) {
  return krLinear::equivalent(a, b, epsilonTol);
}

bool repeats(const Points& a, const Points& b) {
  constexpr int kOrders[][3] = {{0, 1, 2}, {0, 2, 1}, {2, 1, 0}, {1, 0, 2}};
  return std::ranges::any_of(kOrders, [&](const auto& order) {
    return isSame(a[0], b[order[0]]) && isSame(a[1], b[order[1]]) && isSame(a[2], b[order[2]]);
  });
}

}  // namespace

void tessMeshRegion::getVertexFaces(const VertexRef& vertex, kr::vector<FaceRef>& faces) const {
  for (const tessMeshEdge* edge : vertex->getEdges()) faces.append(edge->face());
}

void tessMeshRegion::getVertexFaces(const VertexRef& vertex, const Point2& uv,
                                    kr::vector<FaceRef>& faces, double tol) const {
  for (const tessMeshEdge* edge : vertex->getEdges())
    if (krLinear::equivalent(edge->startUV(), uv, tol)) faces.append(edge->face());
}

void tessMeshRegion::getCommonFaces(const VertexRef& a, const VertexRef& b,
                                    kr::vector<FaceRef>& faces) const {
  // A face that has a or b at several corners comes once for each pair.
  for (const tessMeshEdge* fromA : a->getEdges())
    for (const tessMeshEdge* fromB : b->getEdges())
      if (fromA->face() && fromA->face() == fromB->face()) faces.append(fromA->face());
}

FaceRef tessMeshRegion::getUVQuad(const Point2& uv) const {
  krLinear::Range2d box;
  // The box belongs to this face only once isUVRectangle has succeeded, so the order of the two
  // tests matters. On a side shared by two faces, the earlier one in the list wins.
  for (const FaceRef& face : m_faces)
    if (face->isUVRectangle(box, kRectangleTolerance) && box.contains(uv, epsilonTol)) return face;
  return nullptr;
}

FaceRef tessMeshRegion::findFaceInDir(const VertexRef& vertex, const Point2& uv,
                                      const Point2& target, double tol) const {
  kr::vector<FaceRef> faces;
  getVertexFaces(vertex, uv, faces, tol);
  krLinear::Range2d box;
  for (const FaceRef& face : faces) {
    // One missing or non-rectangular face ends the search with null, even if a later one would
    // fit. With four unit squares around (1,1) and the target (1.5,1.2), only the square from
    // (1,1) to (2,2) is not left.
    if (!face || !face->isUVRectangle(box, tol)) break;
    if (!leaves(box, uv, target, tol)) return face;
  }
  return nullptr;
}

void tessMeshRegion::findSplitFace(const VertexRef& a, const UVRef& uvA, const VertexRef& b,
                                   const UVRef& uvB, FaceRef& face) const {
  // Cleared first, so that a search without a result leaves null.
  face.reset();
  if (a == b || a->edgeTo(b.get()) || b->edgeTo(a.get())) return;
  kr::vector<FaceRef> candidates;
  getCommonFaces(a, b, candidates);
  const auto found = std::ranges::find_if(candidates, [&](const FaceRef& candidate) {
    if (!candidate->isIn() || !candidate->isValid()) return false;
    kr::vector<Point2> outline;
    candidate->getUVPoints(outline);
    return candidate->countUniqueVerticesBetween(a, b) >= 3 &&
           candidate->countUniqueVerticesBetween(b, a) >= 3 &&
           isDiagonal(uvA->point(), uvB->point(), std::move(outline));
  });
  if (found != candidates.end()) face = *found;
}

bool tessMeshRegion::isTriangularMesh() const {
  std::vector<Points> triangles;
  for (const FaceRef& face : m_faces) {
    // Every face in the list counts, whether inside and valid or not. Corners are compared by
    // position in space, not by vertex, and each triangle with those before it, so the time is
    // quadratic.
    if (!face->isFaceTriangle()) return false;
    Points p;
    face->getPoints(p);
    if (p.size() != 3 || isSame(p[0], p[1]) || isSame(p[1], p[2]) || isSame(p[2], p[0]) ||
        std::ranges::any_of(triangles, [&](const Points& other) { return repeats(other, p); }))
      return false;
    triangles.push_back(std::move(p));
  }
  return !triangles.empty();
}

void tessMeshRegion::dumpTesselation(std::FILE* file, bool uv) const {
  for (const FaceRef& face : m_faces) {
    // A face without edges has no first point to close its outline with.
    if (!face->firstEdge()) continue;
    CurveData outline;
    if (uv) {
      face->getUVPointsAsLine(outline);
    } else {
      Points points;
      face->getPoints(points);
      points.append(points.front());
      pointsToData(points, outline);
    }
    write_kanvas_tt_curve_tess(file, outline);
  }
}

}  // namespace krTess
