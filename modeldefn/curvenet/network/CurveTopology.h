#pragma once

#include "kr/map.h"
#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krNQ/NQShared.h"

// A network of curves as the user draws it: curves, the points where they meet, and at which
// parameter a curve passes a point. CNetBuilder makes faces of it. One thread at a time may use it.

namespace krModeling::CNetCrvTopo {

struct Curve;
struct Vertex;

// A curve passes a vertex.
struct VertexRef {
  Curve* curve = nullptr;
  double param = 0;
  Vertex* vertex = nullptr;

  bool isEnd() const;  // of the curve's domain
};

struct Vertex {
  krLinear::Point position;
  kr::vector<VertexRef*> refs;  // oldest first
  int id = 0;                   // counts up within a topology

  int numIncidentCurves() const { return refs.size(); }  // a curve that passes twice counts twice
};

struct Curve {
  krNQ::NQSharedHandle<nq_spline> spline;  // may be empty
  kr::vector<VertexRef*> refs;             // by rising parameter; of equal ones the newest first
  int id = 0;                              // counts up within a topology

  bool hasInternalVertices() const;
};

// The order of creation, which is the same in every run.
struct ById {
  template <class T>
  bool operator()(const T* a, const T* b) const {
    return a->id < b->id;
  }
};

// Owns its curves, vertices and references.
class Topology {
 public:
  struct SegmentSource {
    Curve* curve = nullptr;
    int segmentIndex = 0;  // of the reference at which the segment starts
  };

  Topology() = default;
  Topology(const Topology&) = delete;
  Topology& operator=(const Topology&) = delete;
  ~Topology();

  Vertex* createVertex(const krLinear::Point& position);
  Curve* createCurve(krNQ::NQSharedHandle<nq_spline> spline);
  // Nobody checks that the vertex lies on the curve there.
  VertexRef* createVertexRef(Curve* curve, Vertex* vertex, double param);
  // A curve with references at both ends of its domain.
  Curve* createCurve(krNQ::NQSharedHandle<nq_spline> spline, Vertex* start, Vertex* end);

  void deleteVertexRef(VertexRef* ref);
  void deleteCurve(Curve* curve);  // with its references
  void deleteVertex(Vertex* vertex);

  const kr::set<Curve*, ById>& getCurves() const { return m_curves; }
  const kr::set<Vertex*, ById>& getVertices() const { return m_vertices; }

  // Dangling is what has fewer than two references. Both tell whether anything went.
  bool removeDanglingVertices();
  bool removeDanglingGeomtry();  // vertices and curves in turn, until none dangles

  // A new topology, the caller's, with one curve for each stretch between two references, also
  // across the seam of a closed curve. Stretches without a length or a spline are left out. Curves
  // that had to be cut are entered in `segments`; the others share their spline with this topology.
  Topology* partitionCurvesIntoSegments(kr::map<Curve*, SegmentSource>& segments) const;

  void debug() const {}

 private:
  bool removeDanglingCurves();

  kr::set<Curve*, ById> m_curves;
  kr::set<Vertex*, ById> m_vertices;
  int m_nextCurveId = 0, m_nextVertexId = 0;
};

// The network of the prism over closed loops, the caller's. Null unless every curve has a spline
// and references at its ends only, and two curve ends meet at every vertex.
Topology* extrude(const Topology& loops, const krLinear::Vector& direction);

}  // namespace krModeling::CNetCrvTopo
