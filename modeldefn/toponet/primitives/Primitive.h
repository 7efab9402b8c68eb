#pragma once

#include <vector>

#include "krLinear/Line.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// A shape of fixed layout:
//
//   ClosedCylinder cylinder(tolerances, true, axis, base, radius, height);
//   cylinder.createAll();
//   kr::Reference<Topology> body = cylinder.stealTopo();
//
// It builds in a topology of its own, or beside what a given one holds. That one and the tolerances
// must outlive it. Parameters are not checked: what the kernel can't build stays without geometry.
class Primitive {
 public:
  explicit Primitive(const Tolerances& tolerances) : Primitive(tolerances, nullptr) {}
  Primitive(const Tolerances& tolerances, Topology* topology);  // null: one of its own
  // The primitive's own topology goes with it, unless that was stolen or a kr::Reference holds it.
  virtual ~Primitive();
  Primitive(const Primitive&) = delete;
  Primitive& operator=(const Primitive&) = delete;

  virtual void createVertices() = 0;
  virtual void createEdges() = 0;
  virtual void createFaces() = 0;
  void createAll();  // these three; each further call adds the shape once more

  Topology& topo() { return *m_topology; }
  Topology* stealTopo() { return std::exchange(m_topology, nullptr); }  // topo() is gone then

 protected:
  // Shapes name their vertices, edges and faces by the order in which they add them.
  struct Side {
    int edge;
    bool reversed;
  };
  static constexpr Side along(int edge) { return {edge, false}; }
  static constexpr Side against(int edge) { return {edge, true}; }

  void addVertex(const krLinear::Point& position);
  Edge addEdge(int from, int to, SplineRef curve = nullptr);  // over the whole curve
  void addLine(int from, int to);
  void addLines(std::initializer_list<std::pair<int, int>> ends);
  Face addFace(SurfaceRef surface = nullptr);
  Face addFace(const std::vector<Side>& loop, SurfaceRef surface = nullptr);
  void addLoop(Face face, const std::vector<Side>& loop);
  void addBoundaryFace(const std::vector<Side>& loop);  // with a surface over its two to four sides

  const Tolerances& m_tolerances;
  kr::vector<Vertex> m_vertices;
  kr::vector<Edge> m_edges;
  kr::vector<Face> m_faces;

 private:
  Topology* m_topology;
  bool m_borrowed;
};

// Takes the origin to the point and, by the shortest turn, z to the direction; -z by a half turn
// about y. No direction, no turn.
krLinear::AffineMatrix placementMatrix(const krLinear::Vector& direction,
                                       const krLinear::Point& point);

// Periodic cubics within 0.02 % of circles, counter-clockwise about the normal. The first starts on
// the x axis of its placement, the second at the rim point.
SplineRef circleCurve(const krLinear::Point& centre, const krLinear::Vector& normal, double radius);
SplineRef circleCurve(const krLinear::Point& centre, const krLinear::Vector& normal,
                      const krLinear::Point& rim);

// About the centre, with unit axes towards the rim point and a quarter turn on about the normal.
krLinear::ParamPlane planeThroughRim(const krLinear::Point& centre, const krLinear::Vector& normal,
                                     const krLinear::Point& rim);

void dumpTopology(const Topology* topology);  // for debugging: one line to standard output

}  // namespace krModeling::CNetTopo
