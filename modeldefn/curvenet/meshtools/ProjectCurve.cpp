#include "modeldefn/curvenet/meshtools/ProjectCurve.h"

#include <set>

#include "geometry/curves/MergeSegments.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/MeshOrthoProj.h"
#include "geometry/space/PlaneCut.h"
#include "geometry/space/QuadtreeIntersectIt.h"
#include "krLinear/operations.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"

// Each segment cuts the mesh with the plane that holds it and the direction. A quadtree of the
// vertices as seen along the direction finds the triangles near it, so that after the tree is built
// the cost goes with their number.

namespace krModeling {
namespace {

using krGeom::MeshCoord;
using krLinear::Normal;
using krLinear::Point;
using krLinear::PointFlt;

// Joins ends in triangles that share an edge. Those that share no more than a corner may have a
// slit between them, so that the curve has to run through the corner.
class VertexMergeVeto : public krGeom::MergeSegments::VertexMergeVeTol {
 public:
  VertexMergeVeto(const krGeom::CompactMesh& mesh, const std::deque<MeshCoord>& coords,
                  double tolerance)
      : m_vertices(mesh.getVerticesRaw()),
        m_triangles(mesh.getTrianglesRaw()),
        m_coords(coords),
        m_tolerance(tolerance) {}

  bool allowMerge(int polylineEnd, int segmentEnd) const override {
    const MeshCoord &first = m_coords[polylineEnd], &second = m_coords[segmentEnd];
    if (first.triangle < 0 || second.triangle < 0) return false;
    const std::span a = cornersOf(first), b = cornersOf(second);
    const auto shared = std::ranges::count_if(a, [&](int v) { return std::ranges::count(b, v); });
    return shared > 1 ||
           (shared == 1 && vertexAt(first) >= 0 && vertexAt(first) == vertexAt(second));
  }

 private:
  std::span<const int, 3> cornersOf(const MeshCoord& coord) const {
    return std::span<const int, 3>(m_triangles + 3 * size_t(coord.triangle), 3);
  }
  int vertexAt(const MeshCoord& coord) const {  // -1 for none
    const int corner = coord.onVertex(m_vertices, m_triangles, m_tolerance);
    return corner < 0 ? -1 : cornersOf(coord)[corner];
  }

  const float* m_vertices;
  const int* m_triangles;
  const std::deque<MeshCoord>& m_coords;
  double m_tolerance;
};

nq_spline* splineOf(const krGeom::Polyline& polyline) {
  krNQ::nqCompactSpline curve(polyline.getNumVertices() - 1, 1, 0, 3, false);
  for (int i = 0; i < curve.getNumCVs(); ++i)
    setControlPoint(curve, i, polyline.getVertex(i).point);
  for (int i = -1; i <= curve.n + 1; ++i) curve.knots[i] = i + 1;
  return curve.toNQ();
}

// Leads into coordinates whose z runs along the direction.
krLinear::AffineMatrixFlt viewAlong(const Normal& direction) {
  const Normal y(direction.orthogonalVector());
  krLinear::AffineMatrix frame;
  frame.setFrame({}, cross(y, direction), y, direction);
  return krLinear::AffineMatrixFlt(frame.inverse());
}

// What one segment casts: a strip of a plane.
struct SegmentSlab {
  double sidePlane[4];
  krLinear::Line across;  // from the segment's start, at right angles to the direction
  double width;
  int ends[2];  // points of the polyline
};

class Projection {
 public:
  std::deque<krGeom::Segment> pieces;
  std::deque<MeshCoord> coords;  // of both ends of each piece

  explicit Projection(const MeshProjectCurveData& data)
      : m_data(data),
        m_vertices(data.mesh->getVerticesRaw()),
        m_triangles(data.mesh->getTrianglesRaw()),
        m_snap(data.snapShare * data.tolerance),
        m_view(viewAlong(data.direction)),
        m_visited(data.mesh->getNumTriangles()) {
    const std::unique_ptr<float[]> flat(meshOrthoProj(*data.mesh, m_view));
    krGeom::BoundingBox box;
    meshBoundingBox(*data.mesh, box);
    box.transform(m_view);
    m_tree = new krGeom::Quadtree(data.mesh->getNumVertices(), flat.get(), box);
    m_reach = float(meshLongestEdge2D(*data.mesh, flat.get()) / 2);
  }

  void addSegment(const PointFlt& a, const PointFlt& b, int first, int second) {
    const krLinear::Vector step = Point(b) - Point(a);
    const krLinear::Plane side(a, step, m_data.direction);
    if (!side.isValid()) return;
    const krLinear::Line across(a, cross(m_data.direction, side.normal));
    const SegmentSlab slab{{side.normal.x, side.normal.y, side.normal.z, side.calculateD()},
                           across,
                           step * across.direction,
                           {first, second}};
    krGeom::BoundingBox box(a * m_view);
    box.extend(b * m_view);
    box.extend(m_reach);
    m_visited.clear();
    for (m_cells.reset(*m_tree, box); m_cells.valid(); m_cells.next()) {
      const int* vertices = m_tree->pointIndices() + m_cells.get().firstPoint();
      for (int vertex : std::span(vertices, m_cells.get().numPoints())) cutAround(vertex, slab);
    }
  }

 private:
  Point position(int vertex) const { return PointFlt(m_vertices + 3 * size_t(vertex)); }

  void cutAround(int vertex, const SegmentSlab& slab) {
    const krGeom::MeshAdjTris& adjacency = *m_data.adjacency;
    for (int triangle : std::span(adjacency.triIndices(vertex), adjacency.numTris(vertex)))
      if (m_visited.mark(triangle)) cut(triangle, slab);
  }

  void cut(int triangle, const SegmentSlab& slab) {
    const int* corners = m_triangles + 3 * size_t(triangle);
    Point p, q;
    if (krGeom::intersect(slab.sidePlane, position(corners[0]), position(corners[1]),
                          position(corners[2]), m_snap, p, q) != 2)
      return;
    const double from = projectParam(p, slab.across), run = projectParam(q, slab.across) - from;
    krLinear::Range1d reach(0, slab.width);
    constexpr double kUpright = 0.01;  // which no flat sliver is, however short its run
    if (std::abs(run) <= std::min(m_snap, kUpright * distance(p, q))) {
      if (wasCutAtAnEnd(triangle, from, slab)) return;
      reach = {-m_snap, slab.width + m_snap};
    }
    if (std::abs(run) <= krLinear::perpendicular2Tol * distance(p, q)) {
      if (reach.min <= from && from < reach.max) keep(triangle, p, q);
      return;
    }
    const double s0 = std::clamp((reach.min - from) / run, 0.0, 1.0);
    const double s1 = std::clamp((reach.max - from) / run, 0.0, 1.0);
    if (std::abs(s1 - s0) >= krLinear::epsilonTol)
      keep(triangle, interpolate(p, q, std::min(s0, s1)), interpolate(p, q, std::max(s0, s1)));
  }

  // A point of the polyline that lies on an upright triangle may be on either side of it by
  // rounding. So both segments reach a little further there, and the first one cuts it.
  bool wasCutAtAnEnd(int triangle, double from, const SegmentSlab& slab) {
    const double ends[] = {0, slab.width};
    for (int i : {0, 1})
      if (std::abs(from - ends[i]) <= m_snap &&
          !m_cutAtPoints.emplace(slab.ends[i], triangle).second)
        return true;
    return false;
  }

  void keep(int triangle, const Point& p, const Point& q) {
    MeshCoord start, end;
    if (!start.setFromPoint(triangle, m_vertices, m_triangles, p) ||
        !end.setFromPoint(triangle, m_vertices, m_triangles, q))
      return;  // a triangle without area
    krGeom::Segment& piece = pieces.emplace_back(&p.x, &q.x);
    piece.startId = int(coords.size());
    piece.endId = piece.startId + 1;
    coords.push_back(start);
    coords.push_back(end);
  }

  const MeshProjectCurveData& m_data;
  const float* m_vertices;
  const int* m_triangles;
  double m_snap;  // vertices this near to a segment are on it
  krLinear::AffineMatrixFlt m_view;
  kr::Reference<krGeom::Quadtree> m_tree;
  float m_reach;  // a triangle has a corner this near in x and y to each of its points
  krGeom::QuadtreeIntersectIt m_cells;
  krGeom::VisitMarks m_visited;                 // the triangles that this segment has cut
  std::set<std::pair<int, int>> m_cutAtPoints;  // upright triangles at points of the polyline
};

}  // namespace

void MeshMergeSegments::operator()(kr::list<krNQ::NQSharedHandle<nq_spline>>& curves,
                                   std::deque<std::deque<MeshCoord>>& chains,
                                   const std::deque<krGeom::Segment>& pieces,
                                   const std::deque<MeshCoord>& coords, double tolerance) const {
  const VertexMergeVeto veto(*m_mesh, coords, tolerance);
  kr::vector<kr::Reference<krGeom::Polyline>> polylines;
  std::deque<std::deque<int>*> runs;
  krGeom::MergeSegments()(polylines, runs, &veto, pieces, float(tolerance));
  const std::vector<std::unique_ptr<std::deque<int>>> ids(runs.begin(), runs.end());
  for (int k = 0; k < polylines.size(); ++k) {
    curves.append(splineOf(*polylines[k]));
    std::deque<MeshCoord>& chain = chains.emplace_back();
    for (int id : *ids[k]) chain.push_back(coords[id]);
  }
}

void meshProjectCurve(MeshProjectCurveData& data) {
  if (data.numPoints < 2 || !data.points || !data.direction.isValid()) return;
  if (!data.mesh || !data.adjacency || data.mesh->getNumTriangles() == 0) return;
  Projection projection(data);
  const auto pointAt = [&](int i) { return PointFlt(data.points + 3 * size_t(i)); };
  const int last = data.numPoints - 1;
  const bool isClosed = pointAt(0) == pointAt(last);
  for (int i = 0; i < last; ++i)
    projection.addSegment(pointAt(i), pointAt(i + 1), i, isClosed && i + 1 == last ? 0 : i + 1);
  MeshMergeSegments (*data.mesh)(data.curves, data.meshCoords, projection.pieces, projection.coords,
                                 data.tolerance);
}

}  // namespace krModeling
