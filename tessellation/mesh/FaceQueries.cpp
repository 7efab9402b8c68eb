/*
 * Answers questions about a face by walking its loop of edges: what lies at a (u, v) position,
 * where a segment meets the boundary, whether a point is inside and whether the outline is a
 * rectangle. A corner belongs to the edge that starts there, so searches for a corner look for
 * that edge and read its start. If none is found, they give empty references. Apart from setting a
 * corner's normal, nothing here changes the face.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>

#include "krLinear/operations.h"
#include "tessellation/mesh/RegionExport.h"
#include "tessellation/mesh/tessMeshFace.h"
#include "tessellation/plane/Predicates.h"

// Questions about the geometry of a tessMeshFace. All walk its loop.

namespace krTess {
namespace {

using krLinear::Point2;

// In (u, v). It also decides whether a hit counts as a corner.
constexpr double kIntersectionTolerance = 1e-6;

// Turns a failed search into a corner with empty references, so that callers needn't test for
// null.
tessMeshCorner cornerOf(const tessMeshEdge* edge) {
  return edge ? edge->start() : tessMeshCorner();
}

// The lines on which two opposite sides of a rectangle lie.
class SideLines {
 public:
  // False for a third one.
  bool add(double value, double tol) {
    // A value within tol of a known line counts as that line, and the first value is kept. With
    // tol 0.1 the values 0, 2, 0.05 make two lines; a 1 after them is refused.
    for (int i = 0; i < m_count; ++i)
      if (std::abs(value - m_values[i]) < tol) return true;
    if (m_count == 2) return false;
    m_values[m_count++] = value;
    return true;
  }
  // Fills the range even when it returns false; a line that was not found then reads as 0.
  bool get(double range[2]) const {
    range[0] = std::min(m_values[0], m_values[1]);
    range[1] = std::max(m_values[0], m_values[1]);
    return m_count == 2;
  }

 private:
  double m_values[2] = {};
  int m_count = 0;
};

}  // namespace

// ---- Searches by position

tessMeshEdge* tessMeshFace::edgeFrom(const Point2& uv, double tol) const {
  return edges().find(
      [&](const tessMeshEdge& edge) { return krLinear::equivalent(edge.startUV(), uv, tol); });
}

// The result is a plain pointer and doesn't keep the object alive.
tessMeshVertexUV* tessMeshFace::findVertexUV(const Point2& uv, double tol) const {
  return cornerOf(edgeFrom(uv, tol)).uv.get();
}

VertexRef tessMeshFace::findVertex(double u, double v, double tol) const {
  return cornerOf(edgeFrom(u, v, tol)).vertex;
}

void tessMeshFace::findVertices(double u, double v, VertexRef& vertex, UVRef& uv,
                                double tol) const {
  NormalRef normal;
  findVertices(u, v, vertex, uv, normal, tol);
}

void tessMeshFace::findVertices(double u, double v, VertexRef& vertex, UVRef& uv, NormalRef& normal,
                                double tol) const {
  const tessMeshCorner corner = cornerOf(edgeFrom(u, v, tol));
  vertex = corner.vertex, uv = corner.uv, normal = corner.normal;
}

// Also matches inside an edge, unlike edgeFrom. At a corner two edges match, and the first one in
// the loop is returned.
tessMeshEdge* tessMeshFace::findEdge(double u, double v, double tol) const {
  return edges().find([&](const tessMeshEdge& edge) {
    return pointOnLineSegment({u, v}, edge.startUV(), edge.endUV(), tol);
  });
}

bool tessMeshFace::setEdgeVertexNormal(double u, double v, const NormalRef& normal) {
  // Both edges that meet at the corner store its normal, one at its start and one at its end. They
  // are written together, or not at all if either is missing.
  tessMeshEdge* leaving = edgeFrom(u, v, krLinear::epsilonTol);
  if (!leaving || !leaving->prev()) return false;
  leaving->setStartVertNormal(normal);
  leaving->prev()->setEndVertNormal(normal);
  return true;
}

// ---- Geometry

void tessMeshFace::getPoints(kr::vector<krLinear::Point>& points) const {
  points.clear();
  // edgeFrom gives one edge per vertex, so a vertex that the loop passes several times is added
  // once.
  for (const tessMeshEdge* edge : edges())
    if (edgeFrom(edge->start().vertex) == edge) points.append(edge->startVert()->point());
}

void tessMeshFace::getDistinctPoints(kr::vector<VertexRef>& vertices, kr::vector<UVRef>& uvs,
                                     kr::vector<NormalRef>& normals) const {
  vertices.clear(), uvs.clear(), normals.clear();
  for (const tessMeshEdge* edge : edges()) {
    const tessMeshCorner& corner = edge->start();
    // Only neighbours in the loop are merged, and the uv and normal of the first are kept. A, A,
    // B, C, A becomes A, B, C, while A, B, A, C stays as it is.
    if (!vertices.isEmpty() && vertices.back() == corner.vertex) continue;
    vertices.append(corner.vertex), uvs.append(corner.uv), normals.append(corner.normal);
  }
  // The loop is closed, so its last and first entries are neighbours too.
  if (vertices.size() > 1 && vertices.back() == vertices.front())
    vertices.eraseBack(), uvs.eraseBack(), normals.eraseBack();
}

void tessMeshFace::getUVBBox(krLinear::Range2d& box) const {
  box.setUnbounded();
  for (const tessMeshEdge* edge : edges()) box.unite(krLinear::Range2d(edge->startUV()));
}

// Newell's method.
bool tessMeshFace::faceNormal(krLinear::Vector& normal) const {
  // `normal` is left untouched in this case.
  if (getNumEdges() < 3) return false;
  normal.set(0, 0, 0);
  // The sum is not normalized: its length is twice the area, 2 for a unit square, and 0 if all
  // corners lie on a line.
  for (const tessMeshEdge* edge : edges()) {
    const krLinear::Point &s = edge->startVert()->point(), &t = edge->endVert()->point();
    normal += krLinear::Vector((s.z + t.z) * (t.y - s.y), (s.x + t.x) * (t.z - s.z),
                               (s.y + t.y) * (t.x - s.x));
  }
  return true;
}

// Counts both ends, and a vertex repeated by consecutive edges once. In the loop A, B, C the way
// from A to C counts A and B as starts, then C after the break, which makes 3. If no edge leaves
// `from`, the walk begins at the first edge.
int tessMeshFace::countUniqueVerticesBetween(const VertexRef& from, const VertexRef& to) const {
  tessMeshEdge* start = edgeFrom(from);
  const tessMeshVertex* last = nullptr;
  int count = 0;
  for (const tessMeshEdge* edge : EdgeLoop(start ? start : firstEdge())) {
    count += edge->startVert() != last;
    last = edge->startVert();
    if (edge->end().vertex == to) break;
  }
  return count + (to.get() != last);
}

int tessMeshFace::findIntersections(const Point2& a, const Point2& b, kr::vector<Point2>& points,
                                    kr::vector<double>& parameters, kr::vector<EdgeRef>& hitEdges,
                                    kr::vector<bool>& atCorner) const {
  // The four outputs run in parallel, one entry per hit, in the order of the loop and not along
  // the segment.
  points.clear(), parameters.clear(), hitEdges.clear(), atCorner.clear();
  for (tessMeshEdge* edge : edges()) {
    Point2 hits[2];
    double onSegment[2], onEdge[2];
    segmentIntersectionType kind;
    lineSegmentIntersection(a, b, edge->startUV(), edge->endUV(), hits[0], hits[1], onSegment,
                            onEdge, kind, kIntersectionTolerance);
    const bool meetsOnce = kind == kSegmentsCross || kind == kSegmentsTouchInLine;
    const int numHits = kind == kSegmentsOverlap ? 2 : meetsOnce ? 1 : 0;
    for (int i = 0; i < numHits; ++i) {
      const bool atStart = krLinear::equivalent(hits[i], edge->startUV(), kIntersectionTolerance);
      // A hit at the end of an edge is reported for the next edge, so a corner is named by the
      // edge that starts there, whichever edge was hit. A segment through a corner can thus report
      // it twice, with the same edge and the same point.
      const bool atEnd =
          !atStart && krLinear::equivalent(hits[i], edge->endUV(), kIntersectionTolerance);
      points.append(atStart ? edge->startUV() : atEnd ? edge->endUV() : hits[i]);
      parameters.append(onSegment[i]);
      hitEdges.append(atEnd ? edge->next() : edge);
      atCorner.append(atStart || atEnd);
    }
  }
  return points.size();
}

void tessMeshFace::pointClassifyWrtFace(const Point2& uv, krGeom::pointPolygonRelation& relation,
                                        double tol) const {
  relation = krGeom::kOutsidePolygon;
  // A face without edges has nothing inside; past this line the polygon has a first point.
  if (!m_firstEdge) return;
  kr::vector<Point2> polygon;
  if (krLinear::Range2d box; isUVRectangle(box, tol))
    polygon = {box.min, {box.max.x, box.min.y}, box.max, {box.min.x, box.max.y}};
  else
    getUVPoints(polygon);
  // The polygon is handed over closed, with its first point repeated.
  polygon.append(polygon.front());
  krGeom::isPointInPolygon(uv, polygon, relation, tol);
}

// ---- Rectangles

bool tessMeshFace::isUVRectangle(double uRange[2], double vRange[2], double tol) const {
  // Each edge must run along u or v, and its start names the line it lies on. An L-shaped outline
  // has sides at three values of u, say 0, 1 and 2, and fails at the third.
  SideLines us, vs;
  const bool fits = !edges().find([&](const tessMeshEdge& edge) {
    const krLinear::Vector step = edge.asVectorUV();
    if (std::abs(step.x) < tol) return !us.add(edge.startUV().x, tol);
    return std::abs(step.y) >= tol || !vs.add(edge.startUV().y, tol);
  });
  // Both ranges are fetched before the results are combined, since the other overload builds its
  // box from them even when the answer is no.
  const bool twoInU = us.get(uRange), twoInV = vs.get(vRange);
  return fits && twoInU && twoInV;
}

bool tessMeshFace::isUVRectangle(krLinear::Range2d& box, double tol) const {
  double u[2], v[2];
  const bool rectangle = isUVRectangle(u, v, tol);
  box.set(Point2(u[0], v[0]), Point2(u[1], v[1]));
  return rectangle;
}

// Tests only the bounding box, so the answer is right just for a face that is a rectangle.
bool tessMeshFace::isPointInRectangularFace(const Point2& uv, double tol) const {
  krLinear::Range2d box;
  getUVBBox(box);
  return box.contains(uv, tol);
}

// Of several points within tol of a corner the last one counts.
void tessMeshFace::getUVCorners(double uRange[2], double vRange[2], VertexRef& c0, VertexRef& c1,
                                VertexRef& c2, VertexRef& c3, double tol) const {
  KR_CHECK(m_firstEdge);
  double &uMin = uRange[0], &uMax = uRange[1], &vMin = vRange[0], &vMax = vRange[1];
  // The first point starts all ranges and so passes all four tests below, which leaves no corner
  // empty. For (1,0), (1,1), (0,1), (0,0) it is c0 to c3 at first; the second point takes c2 and
  // c3, the third c3, the fourth c0, and c1 stays.
  uMin = uMax = m_firstEdge->startUV().x;
  vMin = vMax = m_firstEdge->startUV().y;
  for (const tessMeshEdge* edge : edges()) {
    const double u = edge->startUV().x, v = edge->startUV().y;
    if (u <= uMin + tol && v <= vMin + tol) c0 = edge->startVert(), uMin = u, vMin = v;
    if (u >= uMax - tol && v <= vMin + tol) c1 = edge->startVert(), uMax = u, vMin = v;
    if (u >= uMax - tol && v >= vMax - tol) c2 = edge->startVert(), uMax = u, vMax = v;
    if (u <= uMin + tol && v >= vMax - tol) c3 = edge->startVert(), uMin = u, vMax = v;
  }
}

void tessMeshFace::getUVCorners(double uRange[2], double vRange[2], VertexRef& c0, VertexRef& c1,
                                VertexRef& c2, VertexRef& c3, NormalRef& n0, NormalRef& n1,
                                NormalRef& n2, NormalRef& n3, double tol) const {
  getUVCorners(uRange, vRange, c0, c1, c2, c3, tol);
  // Looked up by vertex, so the normal is that of the edge leaving the corner.
  const auto normalAt = [this](const VertexRef& c) { return cornerOf(edgeFrom(c)).normal; };
  n0 = normalAt(c0), n1 = normalAt(c1), n2 = normalAt(c2), n3 = normalAt(c3);
}

// ---- Debug output

void tessMeshFace::printPoints() const {
  std::printf("face #%d\n", m_id);
  for (int i = 0; const tessMeshEdge* edge : edges()) {
    const tessMeshVertex& vertex = *edge->startVert();
    std::printf("%d: id#%d : vtype: %d : pnt(%0.14f, %0.14f, %0.14f) \n", i++, vertex.id(),
                vertex.vertexType(), vertex.point().x, vertex.point().y, vertex.point().z);
  }
  std::printf("\n");
}

void tessMeshFace::printUVPoints() const {
  std::printf("face #%d\n", m_id);
  for (int i = 0; const tessMeshEdge* edge : edges())
    std::printf("%d: %0.18f %0.18f\n", i++, edge->startUV().x, edge->startUV().y);
  std::printf("\n");
}

void tessMeshFace::getPointsAsLine(CurveData& data) const {
  kr::vector<krLinear::Point> points;
  getPoints(points);
  pointsToData(points, data);
}

void tessMeshFace::getUVPointsAsLine(CurveData& data) const {
  kr::vector<Point2> points;
  getUVPoints(points);
  // Repeats the first point to close the line; front() needs a point to be there.
  if (!points.isEmpty()) points.append(points.front());
  pointsToData(points, data);
}

}  // namespace krTess
