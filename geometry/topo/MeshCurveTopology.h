#pragma once

#include <deque>

#include "kr/list.h"
#include "kr/map.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// A network of curves drawn on a TopoMesh, made ready for cutting it. Wherever curves meet, they
// come to share one point object.
//
// It refers to the mesh and to the curves, which it edits in place. No two of them may share a
// point at the beginning. A closed curve then has the same point first and last.
class MeshCurveTopology {
 public:
  using Point = kr::Reference<TopoMeshPoint>;
  using Curve = kr::list<Point>;
  using Curves = kr::list<Curve>;
  using Position = Curve::iterator;

  // A point where curves end or meet, with all its places in the curves.
  class IPoint {
   public:
    using Incidence = std::pair<Curve*, Position>;

    IPoint() = default;
    explicit IPoint(const Point& point) : m_point(point) {}

    const Point& getPoint() const { return m_point; }
    const kr::list<Incidence>& getIncidences() const { return m_incidences; }
    // A curve that passes counts once, one that ends here once for each end.
    int getDegree() const { return m_incidences.size(); }

    void addCurve(Curve& curve, Position position) { m_incidences.append({&curve, position}); }
    void addCurve(Curve& curve, bool atStart) {
      addCurve(curve, atStart ? curve.begin() : --curve.end());
    }
    void removeCurve(Curve& curve, Position position) {
      m_incidences.eraseMatching({&curve, position});
    }
    void append(const IPoint& other) { m_incidences.append(other.m_incidences); }

   private:
    Point m_point;
    kr::list<Incidence> m_incidences;
  };
  using IPoints = kr::map<Point, IPoint>;

  // Points closer than the tolerance on every axis may become one. It is never less than rounding
  // needs: 1e-12 of the curves' largest distance from the origin. Of two curves that begin or end
  // with the same segment, the first goes unless it is closed, as do curves without length.
  MeshCurveTopology(TopoMesh& mesh, Curves& curves, double tolerance);
  // Of curves that share their points already wherever they meet.
  static MeshCurveTopology makeLinked(TopoMesh& mesh, Curves& curves, double tolerance);

  TopoMesh& getMesh() const { return m_mesh; }
  Curves& getCurves() const { return m_curves; }
  double getTolerance() const { return m_tolerance; }
  IPoints& getIPoints() { return m_iPoints; }
  IPoint* getIPoint(const Point& point);  // null when curves neither end nor meet there

  // Cuts ends that hang free inside the mesh back to where their curve meets another. Curves that
  // meet none go.
  void trimInteriorEndPoints();

  // Adds the chain as curves: a new one begins where neighbours have no face in common.
  static void convert(Curves& curves, const std::deque<TopoMeshCoord>& chain, double tolerance);
  // Moves free ends that lie inside a triangle on to its edge, or a little beyond a curve that they
  // reach there. Curves that pass within the tolerance of an end on an edge are led through it.
  static void extend(Curves& curves, double tolerance);

 private:
  struct Segment {  // from a position to the next one
    Curve* curve;
    Position position;
    const Point& start() const { return *position; }
    const Point& end() const { return *++Position(position); }
  };
  using Segments = kr::list<Segment>;

  MeshCurveTopology(TopoMesh& mesh, double tolerance, Curves& curves)
      : m_mesh(mesh), m_curves(curves), m_tolerance(tolerance) {}

  void validateCurves();
  void createIPoints();
  void linkCurves();
  void closeCurves();
  void closeGaps();

  void intersect();
  bool intersect(Segments& segments);
  Point intersect(const Segment& a, const Segment& b) const;
  void findEdgeIntersections();
  void findEdgeIsectsOnFace(const Segment& segment, TopoMeshFace face);
  void findCommonPoints();
  void joinPlaces(const Segment& kept, const Segment& merged);
  Position splitSegment(const Segment& segment, bool& inserted, const Point& point);
  bool splitSegment(const Segment& segment, Segments* segments, const Point& point);
  void makeIntersectionIPoint(Curve& curve, Position position, const Point& point);

  IPoint& ensureIPoint(const Point& point);
  void mergeIPoints(const Point& kept, const Point& merged);
  void deleteICurve(Curve& curve, Position position);
  void deleteCurveIfDegenerate(Curves::iterator curve);
  bool isFreeEnd(const Point& point);
  void trimCurveForward(Curves::iterator curve);
  void trimCurveBackward(Curves::iterator curve);

  TopoMesh& m_mesh;
  Curves& m_curves;
  double m_tolerance;
  IPoints m_iPoints;
  kr::map<TopoMeshFace, Segments> m_segmentsOfFace;  // while intersecting
};

// Visits every position of every curve, also those inserted behind the current one.
class MeshCurveTopologyIterator {
 public:
  explicit MeshCurveTopologyIterator(MeshCurveTopology::Curves& curves)
      : m_curve(curves.begin()), m_end(curves.end()) {
    if (m_curve == m_end) return;
    m_position = m_curve->begin();
    skipEnds();
  }
  bool valid() const { return m_curve != m_end; }
  void next() {
    ++m_position;
    skipEnds();
  }
  MeshCurveTopology::Curve& getCurve() const { return *m_curve; }
  MeshCurveTopology::Position getIterator() const { return m_position; }

 private:
  void skipEnds() {
    while (m_position == m_curve->end() && ++m_curve != m_end) m_position = m_curve->begin();
  }

  MeshCurveTopology::Curves::iterator m_curve, m_end;
  MeshCurveTopology::Position m_position;
};

// The half-edge on which both points lie, or null.
TopoMeshEdge findEdgeAlong(const TopoMeshPoint& p, const TopoMeshPoint& q);

// Visits the faces that hold the point.
template <class Visit>
void forEachFace(const TopoMeshPoint& p, const Visit& visit) {
  if (p.type() == 2) {
    visit(p.face());
  } else if (p.type() == 1) {
    visit(p.edge().face());
    if (p.edge().twin()) visit(p.edge().twin().face());
  } else {
    for (TopoMeshEdgeVertexIterator it(p.vertex()); it.valid(); it.next()) visit(it.edge().face());
  }
}

}  // namespace krGeom
