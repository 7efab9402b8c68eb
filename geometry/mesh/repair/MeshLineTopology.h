#pragma once

#include <memory>

#include "kr/ReferenceCount.h"
#include "krGeom/CompactMesh.h"

// Finds where closed boundaries run beside each other, as a graph of edges and vertices for hosts
// that join or show them. To close the gaps of a mesh take findBoundarySeams, which knows the
// surface between the boundaries and wants no short segments. A mesh's line strips are the
// boundaries; each goes on from its last vertex to its first, and no vertex is named twice. The
// mesh's lines are their segments, the closing ones too. Positions on a boundary are counted from
// 0. Segments must be shorter than the tolerance: else sides that only partly lie beside each other
// may not be found.
namespace krGeom::MeshLineTopology {

class Edge;
struct ProximityRegion;

// A place on a boundary. Edges that follow each other share it.
class Point : public kr::ReferenceCount {
 public:
  int boundary = -1;
  int index = 0;
};

// Where edges of several boundaries end: the mean of their ends.
class Vertex : public kr::ReferenceCount {
 public:
  explicit Vertex(ProximityRegion* region) : m_region(region) {}

  krLinear::Point getPosition() const { return m_position; }
  int getDegree() const { return m_numEdgePoints / 2; }  // pairs of twins that end here
  kr::Reference<Edge> getFirstEdge() const;

  void addVertexPoint(const krLinear::Point& p);
  void addEdgePoint(const krLinear::Point& p);

 private:
  ProximityRegion* m_region;
  int m_numEdgePoints = 0, m_numPoints = 0;
  krLinear::Point m_position;
};

// A stretch of a boundary beside one of another, its twin. A circular edge is a whole boundary: it
// has one point and no vertices. Edges must not be asked for others after the end of the topology.
class Edge : public kr::ReferenceCount {
 public:
  explicit Edge(ProximityRegion* region) : m_region(region) {}

  int getBoundary() const;
  bool isCircular() const;
  bool isLinear() const { return !isCircular(); }
  bool isTwinReversed() const;  // whether both run the same way
  kr::Reference<Edge> getTwin() const;
  kr::Reference<Vertex> getFirstVertex() const;
  kr::Reference<Vertex> getSecondVertex() const;
  kr::Reference<Point> getFirstPoint() const { return m_points[0]; }
  kr::Reference<Point> getSecondPoint() const { return m_points[1]; }
  kr::Reference<Point>* getFirstPointPtr() { return &m_points[0]; }
  kr::Reference<Point>* getSecondPointPtr() { return &m_points[1]; }
  kr::Reference<Edge> getNextOnBoundary() const;  // round and round
  kr::Reference<Edge> getPrevOnBoundary() const;

 private:
  ProximityRegion* m_region;
  kr::Reference<Point> m_points[2];
};

class TopologyAlg {
 public:
  explicit TopologyAlg(const CompactMesh& mesh);  // which must stay and not change

  // False when the boundaries cannot be turned so that all twins run in opposite directions; the
  // edges are there all the same. The tolerance must be positive.
  bool compute(double tolerance);

  int getNumBoundaries() const;
  int getNumEdges() const;  // twins count as two
  int getNumVertices() const;
  kr::Reference<Edge> getFirstEdgeOnBoundary(int boundary) const;  // null for none
  // The boundaries to be turned round.
  const BitVector& getOrientation() const;

 private:
  struct TopologyImpl;
  std::shared_ptr<TopologyImpl> m_impl;
};

// All edges, boundary after boundary.
class EdgeIterator {
 public:
  explicit EdgeIterator(TopologyAlg& topology);

  bool valid() const { return m_boundary < m_topology->getNumBoundaries(); }
  int getBoundary() const { return m_boundary; }
  kr::Reference<Edge> getEdge() const { return m_current; }
  void next();

 private:
  void findBoundary();

  TopologyAlg* m_topology;
  int m_boundary = 0;
  kr::Reference<Edge> m_first, m_current;
};

}  // namespace krGeom::MeshLineTopology
