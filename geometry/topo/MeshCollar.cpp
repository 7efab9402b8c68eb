// The part of the mesh around the curve becomes a half-edge mesh, on which the way is walked, cut
// into equal lengths if asked, and given a frame at each point. The cost is that of the region,
// whatever the mesh has.

#include "geometry/topo/MeshCollar.h"

#include <algorithm>
#include <cfloat>
#include <cstdio>

#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/space/PlaneCut.h"
#include "geometry/topo/MeshConvertRep.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;
using Path = kr::vector<TopoMeshPoint>;
using Samples = kr::vector<MeshCollar::Point>;

// The part of the mesh around some vertices as a TopoMesh.
class Region {
 public:
  Region(const CompactMesh& mesh, const MeshAdjTris& adjacency, BitVector vertices) {
    BitVector triangles(mesh.getNumTriangles());
    MeshSelect(mesh, adjacency, triangles, vertices).selectRegionFromVertices();
    m_convert = std::make_unique<MeshConvertRep>(mesh, triangles, vertices, adjacency);
    m_convert->extract();
  }
  TopoMeshVertex vertex(int index) const { return m_convert->getTopoMeshVertex(index); }
  // Without a face when the coordinate lies outside.
  TopoMeshPoint point(const MeshCoord& coord) const { return {m_convert->copy(coord), 1e-6}; }

 private:
  std::unique_ptr<MeshConvertRep> m_convert;
};

// ---- The way along a boundary

// The first vertex after the point.
TopoMeshVertex vertexAfter(const TopoMeshPoint& p, bool forward) {
  if (p.type() != 1) return p.vertex();
  return forward ? p.edge().secondVertex() : p.edge().firstVertex();
}

// Whether q follows p on the same boundary edge.
bool follows(const TopoMeshPoint& p, const TopoMeshPoint& q) {
  if (p.type() == 1 && q.type() == 1) {
    double p0, p1, q0, q1;
    p.getEdgeWeights(p0, p1);
    q.getEdgeWeights(q0, q1);
    return p.edge() == q.edge() && p0 > q0;
  }
  if (p.type() == 1) return q.vertex() == p.edge().secondVertex();
  if (q.type() == 1) return p.vertex() == q.edge().firstVertex();
  const TopoMeshEdge e = TopoMesh::findEdge(p.vertex(), q.vertex());
  return e && !e.twin();
}

using Loop = kr::vector<TopoMeshVertex>;

// Both points must lie on the loop.
Path findBoundaryPath(const Loop& loop, const TopoMeshPoint& a, const TopoMeshPoint& b,
                      bool forward) {
  const auto placeOf = [&](TopoMeshVertex v) {
    const auto found = std::find(loop.begin(), loop.end(), v);
    return found == loop.end() ? -1 : int(found - loop.begin());
  };
  if (!a.onBoundary() || !b.onBoundary()) return {};
  const int start = placeOf(vertexAfter(a, forward)), end = placeOf(vertexAfter(b, !forward));
  if (start < 0 || end < 0 || (a.type() == 0 && b.type() == 0 && start == end)) return {};
  if (forward ? follows(a, b) : follows(b, a)) return {a, b};

  Path path;
  if (a.type() != 0) path.append(a);
  const int n = loop.size(), step = forward ? 1 : n - 1;
  for (int i = start; i != end; i = (i + step) % n) {
    path.append(TopoMeshPoint(loop[i], loop[i].edge().face()));
  }
  path.append(TopoMeshPoint(loop[end]));
  if (b.type() != 0) path.append(b);
  return path;
}

double lengthOf(const Path& path) {
  double length = 0;
  for (int i = 1; i < path.size(); ++i)
    length += distance(path[i - 1].position(), path[i].position());
  return length;
}

// A place between two neighbours of a path, both on one mesh edge.
TopoMeshPoint pointBetween(const TopoMeshPoint& p, const TopoMeshPoint& q,
                           const krLinear::Point& position) {
  TopoMeshEdge e = p.type() == 1 ? p.edge() : q.edge();
  if (!e) e = TopoMesh::findEdge(p.vertex(), q.vertex());
  if (!e) e = TopoMesh::findEdge(q.vertex(), p.vertex());
  const double weight = distance(e.secondVertex().point(), position) / e.vector().length();
  constexpr double kSame = 1e-9;  // a part of the edge, well above what rounding does far out
  if (weight > 1 - kSame) return TopoMeshPoint(e.firstVertex(), e.face());
  if (weight < kSame) return TopoMeshPoint(e.secondVertex(), e.face());
  return {e, e.face(), weight, 1 - weight};
}

// Cuts the path into intervals of equal length.
Path resample(const Path& path, int numIntervals) {
  const double step = lengthOf(path) / numIntervals;
  if (path.size() < 2 || numIntervals < 1 || !(step > 0)) return path;
  Path samples = {path[0]};
  double passed = 0;  // up to the start of the current segment
  for (int i = 1, k = 1; k < numIntervals; ++k) {
    double length = distance(path[i - 1].position(), path[i].position());
    while (passed + length < k * step && i + 1 < path.size()) {
      passed += length;
      ++i;
      length = distance(path[i - 1].position(), path[i].position());
    }
    const double t = length > 0 ? std::min((k * step - passed) / length, 1.0) : 0;
    samples.append(
        pointBetween(path[i - 1], path[i],
                     krLinear::interpolate(path[i - 1].position(), path[i].position(), t)));
  }
  samples.append(path.back());
  return samples;
}

// ---- Frames on a boundary

Vector faceVector(TopoMeshFace face) {  // as long as twice the area
  const TopoMeshEdge e = face.edge();
  return cross(e.vector(), e.prev().firstVertex().point() - e.firstVertex().point());
}

// Into the face, square to the edge.
Normal across(TopoMeshEdge e) { return Normal(cross(Normal(faceVector(e.face())), e.vector())); }

class BoundaryFrames {
 public:
  BoundaryFrames(bool forward, double cornerAngle)
      : m_forward(forward), m_straight(1 - cornerAngle) {}

  MeshCollar::Point sample(const Path& path, int i) const {
    const TopoMeshPoint& p = path[i];
    MeshCollar::Point out;
    out.position = p.position();
    if (p.type() == 0) {
      // At an end only the edge inside the stretch counts.
      const bool isFirst = i == 0, isLast = i == path.size() - 1;
      const Edges edges(p.vertex());
      const Normal d = isFirst || isLast ? across(isFirst == m_forward ? edges.out : edges.in)
                                         : vertexDirection(p.vertex());
      out.direction = d;
      out.normal = vertexNormal(p.vertex(), d);
      return out;
    }
    const TopoMeshEdge e = p.edge();
    const TopoMeshVertex v0 = e.firstVertex(), v1 = e.secondVertex();
    double w0, w1;
    p.getEdgeWeights(w0, w1);
    const Normal d(directionOnEdge(v0, e) * w0 + directionOnEdge(v1, e) * w1);
    const Vector normals =
        vertexNormal(v0, vertexDirection(v0)) + vertexNormal(v1, vertexDirection(v1));
    out.direction = d;
    out.normal = Normal(cross(cross(d, normals), d));
    return out;
  }

 private:
  struct Edges {
    explicit Edges(TopoMeshVertex v) {
      TopoMeshBoundaryIterator it;
      it.reset(v, true);
      it.getPrevNextEdges(in, out);
    }
    TopoMeshEdge in, out;
  };

  static Normal vertexDirection(TopoMeshVertex v) {
    const Edges edges(v);
    return Normal(across(edges.in) + across(edges.out));
  }
  static Normal vertexNormal(TopoMeshVertex v, const Vector& d) {
    Vector sum;
    for (TopoMeshEdgeVertexIterator it(v, false); it.valid(); it.next()) {
      sum += Normal(faceVector(it.edge().face()));
    }
    return Normal(cross(d, cross(d, sum)));
  }
  // What the edge's end contributes to directions on the edge.
  Normal directionOnEdge(TopoMeshVertex v, TopoMeshEdge e) const {
    const Edges edges(v);
    const bool isCorner =
        !krLinear::isParallel(Normal(edges.out.vector()), Normal(edges.in.vector()), m_straight);
    return isCorner ? across(e) : vertexDirection(v);
  }

  bool m_forward;
  double m_straight;
};

// ---- Curvature

kr::set<TopoMeshFace> facesAround(const kr::set<TopoMeshFace>& faces) {
  kr::set<TopoMeshFace> around;
  for (const TopoMeshFace face : faces) {
    for (const TopoMeshEdge e : {face.edge(), face.edge().next(), face.edge().prev()}) {
      for (TopoMeshEdgeVertexIterator it(e.firstVertex()); it.valid(); it.next()) {
        around.insert(it.edge().face());
      }
    }
  }
  return around;
}

// Half of that of the parabola through the point itself, the middle and the far end of the section
// that the mesh has there.
double sectionCurvature(const TopoMeshPoint& p, const MeshCollar::Point& sample) {
  kr::set<TopoMeshFace> faces;
  for (TopoMeshEdgeVertexIterator it(p.vertex()); it.valid(); it.next()) {
    faces.insert(it.edge().face());
  }
  if (faces.isEmpty()) faces.insert(p.face());
  const krLinear::Plane section(sample.position, Normal(cross(sample.normal, sample.direction)));
  if (!section.isValid()) return 0;
  const double plane[] = {section.normal.x, section.normal.y, section.normal.z,
                          section.calculateD()};

  kr::vector<krLinear::Point> points = {sample.position};
  for (const TopoMeshFace face : facesAround(faces)) {
    const TopoMeshEdge e = face.edge();
    krLinear::Point p0, p1;
    if (krGeom::intersect(plane, e.firstVertex().point(), e.secondVertex().point(),
                          e.prev().firstVertex().point(), krLinear::epsilonTol, p0, p1) != 2) {
      continue;
    }
    points.append(p0);
    points.append(p1);
  }
  std::sort(points.begin() + 1, points.end(), [&](const auto& a, const auto& b) {
    return distance2(a, sample.position) < distance2(b, sample.position);
  });
  const auto isSame = [](const krLinear::Point& a, const krLinear::Point& b) {
    return krLinear::equivalent(a, b, krLinear::epsilonTol);
  };
  const int n = int(std::unique(points.begin(), points.end(), isSame) - points.begin());
  if (n < 3) return 0;
  const Vector d1 = 2 * (points[n / 2] - points[0]);
  const Vector d2 = 2 * (points[n - 1] - points[n / 2]) - d1;
  const double length = d1.length();
  return cross(d1, d2).length() / (length * length * length);
}

// ---- Curves

struct PlaceOnPath {
  int segment;
  double t;  // from its start to its end
};

PlaceOnPath findPlace(const Path& path, const krLinear::Point& p) {
  PlaceOnPath best{0, 0};
  double nearest2 = DBL_MAX;
  for (int i = 0; i + 1 < path.size(); ++i) {
    const krLinear::ParamLine line(path[i].position(), path[i + 1].position());
    const double t = std::clamp(projectParam(p, line), 0.0, 1.0);
    const double d2 = distance2(p, line.eval(t));
    if (d2 < nearest2) nearest2 = d2, best = {i, t};
  }
  if (best.t <= krLinear::epsilonTol) best.t = 0;
  if (best.t >= 1 - krLinear::epsilonTol) best = {best.segment + 1, 0};
  return best;
}

// The stretch between two places. They take the place of the path's points beside them unless they
// coincide with one.
Path cutPath(const Path& path, TopoMeshPoint a, TopoMeshPoint b) {
  if (krLinear::equivalent(a.position(), b.position(), krLinear::epsilonTol)) return {};
  PlaceOnPath from = findPlace(path, a.position()), to = findPlace(path, b.position());
  if (from.segment > to.segment || (from.segment == to.segment && from.t > to.t)) {
    std::swap(from, to);
    std::swap(a, b);
  }
  Path cut;
  cut.append(from.t > 0 ? a : path[from.segment]);
  for (int i = from.segment + 1; i <= to.segment; ++i) cut.append(path[i]);
  if (to.t > 0) cut.append(b);
  return cut;
}

// Of the mesh at the point: the mean over the corners of its face.
Normal normalAt(const TopoMeshPoint& p) {
  Vector sum;
  const TopoMeshEdge first = p.face().edge();
  for (const TopoMeshEdge e : {first, first.next(), first.prev()}) {
    for (TopoMeshEdgeVertexIterator it(e.firstVertex()); it.valid(); it.next()) {
      sum += faceVector(it.edge().face());
    }
  }
  return Normal(sum);
}

void sampleCurve(const Path& path, Samples& out) {
  for (int i = 0; i < path.size(); ++i) {
    const int from = std::max(i - 1, 0), to = std::min(from + 1, path.size() - 1);
    MeshCollar::Point sample;
    sample.position = path[i].position();
    sample.normal = -normalAt(path[i]);
    sample.direction = Normal(cross(path[to].position() - path[from].position(), sample.normal));
    out.append(sample);
  }
}

BitVector cornersOf(const CompactMesh& mesh, const MeshCurve& curve) {
  BitVector seeds(mesh.getNumVertices());
  for (int i = 0; i < curve.size(); ++i) {
    if (!curve[i].valid()) continue;
    for (const int v : mesh.getTriangles()[curve[i].triangle].vertices) seeds.setBit(v);
  }
  return seeds;
}

Path pathOf(const Region& region, const MeshCurve& curve) {
  Path path;
  for (int i = 0; i < curve.size(); ++i) {
    if (curve[i].valid()) path.append(region.point(curve[i]));
  }
  return path;
}

// One boundary loop with the region around it.
class BoundaryRegion {
 public:
  BoundaryRegion(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                 const MeshBoundaries& boundaries, int loop)
      : m_region(mesh, adjacency, verticesOf(mesh, boundaries, loop)) {
    if (loop < 0 || loop >= boundaries.size()) return;
    for (const int* v = boundaries.getStart(loop); v != boundaries.getEnd(loop); ++v) {
      m_loop.append(m_region.vertex(*v));
    }
  }
  Path findPath(const MeshCoord& a, const MeshCoord& b, bool forward) const {
    return findBoundaryPath(m_loop, m_region.point(a), m_region.point(b), forward);
  }

 private:
  static BitVector verticesOf(const CompactMesh& mesh, const MeshBoundaries& boundaries, int loop) {
    BitVector vertices(mesh.getNumVertices());
    if (loop < 0 || loop >= boundaries.size()) return vertices;
    for (const int* v = boundaries.getStart(loop); v != boundaries.getEnd(loop); ++v) {
      vertices.setBit(*v);
    }
    return vertices;
  }

  Region m_region;
  Loop m_loop;
};

}  // namespace

double MeshCollar::getDistance(const MeshCoord& a, const MeshCoord& b, int boundary,
                               bool forward) const {
  const BoundaryRegion region(m_mesh, m_adjacency, m_boundaries, boundary);
  return lengthOf(region.findPath(a, b, forward));
}

void MeshCollar::getPoints(const MeshCoord& a, const MeshCoord& b, const Params& params,
                           int boundary, bool forward, kr::vector<Point>& out) const {
  const BoundaryRegion region(m_mesh, m_adjacency, m_boundaries, boundary);
  Path path = region.findPath(a, b, forward);
  path = resample(path, params.intervalsFromPath ? path.size() : params.numIntervals);

  const BoundaryFrames frames(forward, params.cornerAngle);
  out.clear();
  for (int i = 0; i < path.size(); ++i) {
    out.append(frames.sample(path, i));
    if (!params.computeCurvature) continue;
    out.back().curvature = sectionCurvature(path[i], out.back());
    std::printf("curvature: %f\n", out.back().curvature);
  }
}

void MeshCollar::getPoints(const Params&, const MeshCurve& curve, kr::vector<Point>& out) const {
  const Region region(m_mesh, m_adjacency, cornersOf(m_mesh, curve));
  sampleCurve(pathOf(region, curve), out);
}

void MeshCollar::getPoints(const MeshCoord& a, const MeshCoord& b, const Params&,
                           const MeshCurve& curve, kr::vector<Point>& out) const {
  const Region region(m_mesh, m_adjacency, cornersOf(m_mesh, curve));
  const TopoMeshPoint from = region.point(a), to = region.point(b);
  const Path path = pathOf(region, curve);
  if (path.isEmpty() || !from.face() || !to.face()) return;
  sampleCurve(cutPath(path, from, to), out);
}

}  // namespace krGeom
