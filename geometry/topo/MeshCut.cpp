// The curves become edges: their points on edges turn into vertices, and each stretch between two
// vertices divides a face. To cut, these edges are opened from the boundaries inwards, as a vertex
// inside the surface has no place to open at. Then the new polygons are cut into triangles, and
// slivers along the cut go.
//
// Where a mesh has seams, the curves are drawn on its surface without them, as they must not end
// there, and then brought over. So a seam gets the same vertices on both sides, which the tidying
// has to leave there.

#include "geometry/topo/MeshCut.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <set>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/topo/ConditionMesh.h"
#include "geometry/topo/FaceTriangles.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshTwin.h"
#include "geometry/topo/SeamCurves.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;
using Point = MeshCurveTopology::Point;
using Curve = MeshCurveTopology::Curve;
using Position = MeshCurveTopology::Position;
using Run = kr::list<Point>;

class MeshCut {
 public:
  MeshCut(TopoMesh& mesh, MeshCurveTopology& topology, const kr::list<Point>& seamPoints,
          krRTB::SignalArg<TopoMeshVertex>* removal)
      : m_mesh(mesh), m_topology(topology), m_seamPoints(seamPoints), m_removal(removal) {}

  TopoMeshCutResult run(bool cut);

 private:
  bool findFreeInteriorEnd(TopoMeshCutResult& result);
  bool findSectionInsideFace(TopoMeshCutResult& result);
  void recordFaceNormals();

  void subdivideEdges();
  void insertCurves();
  void joinAtFacePoint(const Point& point);
  void insertRun(Run run);
  TopoMeshFace findFaceToSplit(TopoMeshVertex start, TopoMeshVertex end, const Run& between,
                               bool& reversed) const;

  void collectCutEdges();
  void cutEdges();
  void cutEdge(TopoMeshEdge e);
  TopoMeshEdge findAdjacentCutEdge(TopoMeshEdge e) const;
  bool isCut(TopoMeshEdge e) const { return m_cuts.contains(e) || m_cuts.contains(e.twin()); }

  void retriangulatePolygons();
  kr::set<TopoMeshVertex> collectBoundaryVertices() const;
  void cleanUp(const kr::set<TopoMeshVertex>& oldBoundary);

  TopoMesh& m_mesh;
  MeshCurveTopology& m_topology;
  const kr::list<Point>& m_seamPoints;  // see SeamCurves
  krRTB::SignalArg<TopoMeshVertex>* m_removal;
  kr::map<TopoMeshFace, Normal> m_faceNormals;  // from before any face was split
  kr::set<TopoMeshEdge> m_cuts;                 // one half of each edge to be opened
};

TopoMeshCutResult MeshCut::run(bool cut) {
  TopoMeshCutResult result;
  if (findFreeInteriorEnd(result) || findSectionInsideFace(result)) return result;
  const kr::set<TopoMeshVertex> oldBoundary = collectBoundaryVertices();
  recordFaceNormals();
  subdivideEdges();
  insertCurves();
  if (cut) {
    collectCutEdges();
    cutEdges();
  }
  retriangulatePolygons();
  if (cut) cleanUp(oldBoundary);
  TopoMeshModification modification(&m_mesh, TopoMeshModification::kContentChanged);
  m_mesh.modified(modification);
  return result;
}

// ---- Checks

bool MeshCut::findFreeInteriorEnd(TopoMeshCutResult& result) {
  for (const Curve& curve : m_topology.getCurves()) {
    for (const Point& end : {curve.front(), curve.back()}) {
      const MeshCurveTopology::IPoint* iPoint = m_topology.getIPoint(end);
      if (end->type() != 2 || (iPoint && iPoint->getDegree() > 1)) continue;
      result.setError(TopoMeshCutResult::kFreeEndInFace, end->coord());
      return true;
    }
  }
  return false;
}

bool MeshCut::findSectionInsideFace(TopoMeshCutResult& result) {
  for (Curve& curve : m_topology.getCurves()) {
    bool isInside = true;  // as far as the stretch has been followed
    TopoMeshFace face = curve.front()->face();
    for (Position p = ++curve.begin(); p != curve.end(); ++p) {
      const TopoMeshPoint &point = **p, &last = **--Position(p);
      isInside = isInside && last.type() == 2 && last.face() == face;
      if (!m_topology.getIPoint(*p)) continue;
      if (isInside && point.type() == 2 && point.face() == face) {
        result.setError(TopoMeshCutResult::kSectionInsideFace, face);
        return true;
      }
      isInside = true;
      face = point.face();
    }
  }
  return false;
}

void MeshCut::recordFaceNormals() {
  for (MeshCurveTopologyIterator it(m_topology.getCurves()); it.valid(); it.next()) {
    const TopoMeshPoint& point = **it.getIterator();
    if (point.type() != 2) continue;
    const TopoMeshEdge e = point.face().edge();
    m_faceNormals[point.face()] = triNormal(e.firstVertex().point(), e.secondVertex().point(),
                                            e.next().secondVertex().point(), false);
  }
}

// ---- Laying the curves in

// Turns the points on each edge into vertices, from the far end on, so that the edge keeps its
// start and runs to the next one.
void MeshCut::subdivideEdges() {
  kr::map<TopoMeshEdge, std::vector<std::pair<double, TopoMeshPoint*>>> pointsOfEdge;
  const auto add = [&](TopoMeshPoint& point) {
    if (point.type() != 1) return;
    TopoMeshEdge e = point.edge();
    if (e.twin() && e.twin() < e) e = e.twin();
    pointsOfEdge[e].emplace_back(distance2(point.position(), e.firstVertex().point()), &point);
  };
  for (MeshCurveTopologyIterator it(m_topology.getCurves()); it.valid(); it.next()) {
    add(**it.getIterator());
  }
  for (const Point& point : m_seamPoints) add(*point);
  for (auto& [e, points] : pointsOfEdge) {
    std::sort(points.begin(), points.end());
    points.erase(std::unique(points.begin(), points.end()), points.end());
    for (auto i = points.rbegin(); i != points.rend(); ++i) {
      *i->second = TopoMeshPoint(m_mesh.subdivideEdge(e, i->second->position()), e.face());
    }
  }
}

void MeshCut::insertCurves() {
  for (const Curve& curve : m_topology.getCurves()) {
    if (curve.front()->type() == 2) joinAtFacePoint(curve.front());
    if (curve.back()->type() == 2) joinAtFacePoint(curve.back());
  }
  for (Curve& curve : m_topology.getCurves()) {
    Run run;  // from one vertex to the next
    for (const Point& point : curve) {
      run.append(point);
      if (run.size() < 2 || point->type() != 0) continue;
      insertRun(run);
      run.clear();
      run.append(point);
    }
  }
}

// The points between a place in a curve and the next one that is no longer inside the face, with
// that one. None when the curve ends before.
template <class Step>
Run collectUpToBoundary(Curve& curve, Position position, const Step& step) {
  Run run;
  while (step(curve, position)) {
    run.append(*position);
    if ((*position)->type() != 2) return run;
  }
  return {};
}

// Makes one path through the face of two curves that end, or one that passes, at the point.
void MeshCut::joinAtFacePoint(const Point& point) {
  const auto forward = [](Curve& curve, Position& p) { return ++p != curve.end(); };
  const auto backward = [](Curve& curve, Position& p) {
    if (p == curve.begin()) return false;
    --p;
    return true;
  };
  const MeshCurveTopology::IPoint* iPoint = m_topology.getIPoint(point);
  kr::list<Run> sides;
  for (const auto& [curve, position] : iPoint->getIncidences()) {
    for (const Run& side : {collectUpToBoundary(*curve, position, forward),
                            collectUpToBoundary(*curve, position, backward)}) {
      if (!side.isEmpty() && sides.size() < 2) sides.append(side);
    }
  }
  if (sides.size() < 2) return;
  Run run = sides.front();
  run.reverse();
  run.append(point);
  run.append(sides.back());
  insertRun(run);
}

// Both ends are vertices, what is between them lies inside one face.
void MeshCut::insertRun(Run run) {
  const TopoMeshVertex start = run.front()->vertex(), end = run.back()->vertex();
  run.eraseFront();
  run.eraseBack();
  bool reversed;
  const TopoMeshFace face = findFaceToSplit(start, end, run, reversed);
  if (!face) return;
  if (run.isEmpty()) {
    m_mesh.subdivideFace(face, start, end);
    return;
  }
  kr::vector<krLinear::Point> positions;
  for (const Point& point : run) positions.append(point->position());
  m_mesh.subdivideFace(face, start, end, positions);
  TopoMeshEdge e = face.adjacent(start);
  for (const Point& point : run) {
    e = reversed ? e.prev() : e.next();
    *point = TopoMeshPoint(e.firstVertex(), e.face());
  }
}

// How far the direction d is turned from `from` around the normal, from 0 to 2 pi.
double turn(const Vector& from, const Vector& d, const Normal& normal) {
  return krLinear::unitCircleRotation(Normal(d), from.normalized(),
                                      cross(normal, from.normalized()), true);
}

// Of the faces that hold both vertices, the one into which d leads from the first. There are
// several after another curve has joined the two.
TopoMeshFace findFaceTowards(TopoMeshVertex start, TopoMeshVertex end, const Vector& d) {
  TopoMeshFace first;
  for (TopoMeshEdgeVertexIterator it(start); it.valid(); it.next()) {
    const TopoMeshEdge out = it.edge();
    if (!out.face().adjacent(end)) continue;
    if (!first) first = out.face();
    Vector normal;  // of the polygon
    for (TopoMeshEdge e = out.next(); e.next() != out; e = e.next()) {
      normal +=
          cross(e.firstVertex().point() - start.point(), e.secondVertex().point() - start.point());
    }
    const Vector in = out.prev().firstVertex().point() - start.point();
    const Normal n(normal);
    if (turn(out.vector(), d, n) < turn(out.vector(), in, n)) return out.face();
  }
  return first;
}

// Null when the edge is there already. `reversed` tells that the face will have the new chain from
// the end to the start.
TopoMeshFace MeshCut::findFaceToSplit(TopoMeshVertex start, TopoMeshVertex end, const Run& between,
                                      bool& reversed) const {
  reversed = false;
  if (!start || !end || start == end) return {};
  const TopoMeshEdge there = TopoMesh::findEdge(start, end), back = TopoMesh::findEdge(end, start);
  if (between.isEmpty() && (there || back)) return {};
  const Vector toEnd = end.point() - start.point();
  const Vector d = between.isEmpty() ? toEnd : between.front()->position() - start.point();
  if (!there && !back) return findFaceTowards(start, end, d);
  if (there && back) {  // the chain leaves their edge to one side
    const auto found = m_faceNormals.find(between.front()->face());
    const Normal normal = found == m_faceNormals.end() ? Normal() : found.value();
    reversed = !(cross(normal, toEnd) * d > 0);
  } else {
    reversed = bool(back);
  }
  return reversed ? back.face() : there.face();
}

// ---- Opening

void MeshCut::collectCutEdges() {
  for (MeshCurveTopologyIterator it(m_topology.getCurves()); it.valid(); it.next()) {
    const Position next = ++it.getIterator();
    if (next == it.getCurve().end()) continue;
    const TopoMeshVertex a = (*it.getIterator())->vertex(), b = (*next)->vertex();
    const TopoMeshEdge e = TopoMesh::findEdge(a, b);
    if (e && !isCut(e)) m_cuts.insert(e);
    if (const TopoMeshEdge back = TopoMesh::findEdge(b, a); !e && back) m_cuts.insert(back);
  }
}

// Edges that touch a boundary open first, and so bring it to the others.
void MeshCut::cutEdges() {
  int before;
  do {
    before = m_cuts.size();
    for (auto it = m_cuts.begin(); it != m_cuts.end();) {
      const TopoMeshEdge e = *it;
      if (e.twin()) cutEdge(e);
      it = e.twin() ? ++it : m_cuts.erase(it);
    }
  } while (m_cuts.size() < before);
}

void MeshCut::cutEdge(TopoMeshEdge e) {
  const TopoMeshVertex start = e.firstVertex(), end = e.secondVertex();
  if (start.onBoundary() && end.onBoundary()) {
    m_mesh.splitEdge(e);
  } else if (start.onBoundary()) {
    m_mesh.splitVertex(start, e);
  } else if (end.onBoundary()) {
    m_mesh.splitVertex(end, e.twin());
  } else if (const TopoMeshEdge other = findAdjacentCutEdge(e)) {
    if (other.firstVertex() == end)
      m_mesh.splitVertex(e, other);
    else
      m_mesh.splitVertex(other, e);
  }
}

// Inside the surface two edges must open at once: one that arrives at the start of e or leaves its
// end, or null.
TopoMeshEdge MeshCut::findAdjacentCutEdge(TopoMeshEdge e) const {
  for (const TopoMeshEdge from : {e, e.twin()}) {
    for (TopoMeshEdgeVertexIterator it(from.firstVertex()); it.valid(); it.next()) {
      const TopoMeshEdge other = it.edge();
      if (other == from || !other.twin() || other.secondVertex().onBoundary()) continue;
      if (isCut(other)) return from == e ? other.twin() : other;
    }
  }
  return {};
}

// ---- Tidying

void MeshCut::retriangulatePolygons() {
  for (TopoMeshFace f = m_mesh.firstFace(); f; f = f.next()) {
    if (f.numVertices() > 3) cutIntoTriangles(m_mesh, f);
  }
}

kr::set<TopoMeshVertex> MeshCut::collectBoundaryVertices() const {
  kr::set<TopoMeshVertex> boundary;
  for (TopoMeshVertex v = m_mesh.firstVertex(); v; v = v.next()) {
    if (v.onBoundary()) boundary.insert(boundary.end(), v);
  }
  return boundary;
}

// Takes out thin triangles around the new boundary. Vertices on a seam stay, or it would gape.
void MeshCut::cleanUp(const kr::set<TopoMeshVertex>& oldBoundary) {
  const auto placeOf = [](const krLinear::Point& p) { return std::array{p.x, p.y, p.z}; };
  std::set<std::array<double, 3>> onSeams;
  for (const Point& point : m_seamPoints) onSeams.insert(placeOf(point->position()));
  kr::set<TopoMeshVertex> region, around;
  for (const TopoMeshVertex v : collectBoundaryVertices()) {
    if (!oldBoundary.contains(v) && !onSeams.contains(placeOf(v.point()))) {
      region.insert(region.end(), v);
    }
  }
  for (const TopoMeshVertex v : region) {
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      const TopoMeshVertex neighbour = it.edge().secondVertex();
      if (!neighbour.onBoundary()) around.insert(neighbour);
    }
  }
  for (const TopoMeshVertex v : around) region.insert(v);
  ConditionMesh(m_mesh, region, m_removal).decimate(m_topology.getTolerance());
}

TopoMeshCutResult runCut(TopoMesh& mesh, MeshCurveTopology& topology,
                         krRTB::SignalArg<TopoMeshVertex>* removal, bool cut,
                         const kr::list<Point>& seamPoints = {}) {
  debugChannel().print("meshCut:  curves(%d) IPoints(%d) faces(%d)\n", topology.getCurves().size(),
                       topology.getIPoints().size(), mesh.numFaces());
  krOS::StopWatch watch;
  watch.start();
  TopoMeshCutResult result;
  result.setError(TopoMeshCutResult::kInvalidCurves);
  if (topology.getCurves().isEmpty()) return result;
  for (const Curve& curve : topology.getCurves()) {
    if (curve.size() < 2) return result;
  }
  result = MeshCut(mesh, topology, seamPoints, removal).run(cut);
  debugChannel().print("  after: faces(%d)  %g s\n", mesh.numFaces(), watch.stop());
  return result;
}

BitVector allBits(int n) {
  BitVector bits(n);
  for (int i = 0; i < n; ++i) bits.setBit(i);
  return bits;
}

// The chains as curves on the surface, without what hangs free.
MeshCurveTopology::Curves draw(const MeshConvertRep& converter, TopoMesh& surface,
                               const std::deque<std::deque<MeshCoord>>& chains, double tolerance) {
  MeshCurveTopology::Curves curves;
  for (const std::deque<MeshCoord>& coords : chains) {
    std::deque<TopoMeshCoord> chain;
    for (const MeshCoord& coord : coords) {
      if (const TopoMeshCoord there = converter.copy(coord); there.face) chain.push_back(there);
    }
    MeshCurveTopology::convert(curves, chain, tolerance);
  }
  MeshCurveTopology::extend(curves, tolerance);
  MeshCurveTopology(surface, curves, tolerance).trimInteriorEndPoints();
  return curves;
}

SeamCurves drawOverSeams(const CompactMesh& mesh, const MeshPlaces& places,
                         const std::deque<std::deque<MeshCoord>>& chains, double tolerance,
                         const TopoMesh& topoMesh) {
  const CompactMesh joined = meshJoinPlaces(mesh, places);
  MeshAdjTris adjacency;
  meshAdjTris(joined, adjacency);
  MeshConvertRep converter(joined, allBits(mesh.getNumTriangles()), {}, adjacency);
  TopoMesh& surface = converter.extract();
  for (int t = 0; t < joined.getNumTriangles(); ++t) {
    if (repeatsVertex(joined.getTriangles()[t])) surface.deleteFace({&surface, t});
  }
  linkTwins(surface);
  return bringOverSeams(draw(converter, surface, chains, tolerance), topoMesh);
}

}  // namespace

void TopoMeshCutResult::setError(Status status, TopoMeshFace face) {
  TopoMeshCoord centre;
  std::fill_n(centre.w, 3, 1.0 / 3);
  centre.face = face;
  setError(status, centre);
}

TopoMeshCutResult meshScore(TopoMesh& mesh, MeshCurveTopology& topology,
                            krRTB::SignalArg<TopoMeshVertex>* removal) {
  return runCut(mesh, topology, removal, false);
}

TopoMeshCutResult meshCut(TopoMesh& mesh, MeshCurveTopology& topology,
                          krRTB::SignalArg<TopoMeshVertex>* removal) {
  return runCut(mesh, topology, removal, true);
}

CompactMeshCutResult meshCut(CompactMesh& mesh, const MeshAdjTris& adjacency,
                             const std::deque<std::deque<MeshCoord>>& curves, double tolerance) {
  MeshModifyRep region(mesh, allBits(mesh.getNumTriangles()), allBits(mesh.getNumVertices()),
                       adjacency);
  TopoMesh& topoMesh = region.extract();
  const MeshPlaces places = MeshSeams(mesh).join();
  SeamCurves drawn = places.areShared() ? drawOverSeams(mesh, places, curves, tolerance, topoMesh)
                                        : SeamCurves{draw(region, topoMesh, curves, tolerance), {}};
  CompactMeshCutResult result;
  if (drawn.curves.isEmpty()) {
    result.setError(CompactMeshCutResult::kNoCurves);
    return result;
  }
  MeshCurveTopology topology = MeshCurveTopology::makeLinked(topoMesh, drawn.curves, tolerance);
  krRTB::SignalArg<TopoMeshVertex> removal;
  removal.addCallback(new krRTB::FunctionArgMember<TopoMeshVertex, MeshModifyRep>(
                          &region, &MeshModifyRep::removeVertex),
                      region.signalClient());
  const TopoMeshCutResult there = runCut(topoMesh, topology, &removal, true, drawn.seamPoints);
  if (there)
    region.merge();
  else
    result.setError(CompactMeshCutResult::Status(there.getStatus()),
                    there.getProblemPoint().evaluate());
  return result;
}

}  // namespace krGeom
