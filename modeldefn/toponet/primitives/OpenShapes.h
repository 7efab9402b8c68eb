#pragma once

#include "modeldefn/toponet/curves/EdgeChain.h"
#include "modeldefn/toponet/primitives/Primitive.h"

// Sheets, and layouts whose point is their topology. Those that take a normal lie in the xy-plane
// of its placementMatrix.
namespace krModeling::CNetTopo {

// A square of side 1, counter-clockwise about the normal.
class Square : public Primitive {
 public:
  Square(const Tolerances& tolerances, const krLinear::Vector& normal,
         const krLinear::Point& corner)
      : Primitive(tolerances), m_normal(normal), m_corner(corner) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  krLinear::Vector m_normal;
  krLinear::Point m_corner;
};

// The square at the origin, with a curved wire from (1, 1, 0) to (1.5, 1.5, 1).
class HornedSquare : public Square {
 public:
  explicit HornedSquare(const Tolerances& tolerances)
      : Square(tolerances, krLinear::Vector::zAxis, krLinear::Point::origin) {}
  void createVertices() override;
  void createEdges() override;
};

// A disc on a plane fitted to its one edge.
class Circle : public Primitive {
 public:
  Circle(const Tolerances& tolerances, const krLinear::Vector& normal,
         const krLinear::Point& centre)
      : Circle(nullptr, tolerances, normal, centre, 0.5) {}
  Circle(Topology* topology, const Tolerances& tolerances, const krLinear::Vector& normal,
         const krLinear::Point& centre, const double& radius)
      : Primitive(tolerances, topology), m_normal(normal), m_centre(centre), m_radius(radius) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  krLinear::Vector m_normal;
  krLinear::Point m_centre;
  double m_radius;
};

// A face between the x axis from -1 to 1 and a parabola through (0, 0.5, 0).
class TwoEdgeFace : public Primitive {
 public:
  explicit TwoEdgeFace(const Tolerances& tolerances) : Primitive(tolerances) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;
};

// A disc whose vertex is the rim point, on a square about its centre.
class PlanarDisc : public Primitive {
 public:
  PlanarDisc(const Tolerances& tolerances, const krLinear::Vector& normal,
             const krLinear::Point& centre, const krLinear::Point& rim)
      : PlanarDisc(nullptr, tolerances, normal, centre, rim) {}
  PlanarDisc(Topology* topology, const Tolerances& tolerances, const krLinear::Vector& normal,
             const krLinear::Point& centre, const krLinear::Point& rim)
      : Primitive(tolerances, topology), m_normal(normal), m_centre(centre), m_rim(rim) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  krLinear::Vector m_normal;
  krLinear::Point m_centre, m_rim;
};

// a along u and b along v. It runs along v first, so its normal is v x u.
class PlanarRect : public Primitive {
 public:
  PlanarRect(Topology* topology, const Tolerances& tolerances, const krLinear::Point& corner,
             const krLinear::Normal& u, const krLinear::Normal& v, double a, double b)
      : Primitive(tolerances, topology), m_corner(corner), m_alongU(u * a), m_alongV(v * b) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  krLinear::Point m_corner;
  krLinear::Vector m_alongU, m_alongV;
};

// Regular, with its corners on the unit circle.
class Polygon : public Primitive {
 public:
  Polygon(const Tolerances& tolerances, int numSides, const krLinear::Vector& normal,
          const krLinear::Point& centre)
      : Primitive(tolerances), m_numSides(numSides), m_normal(normal), m_centre(centre) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  int m_numSides;
  krLinear::Vector m_normal;
  krLinear::Point m_centre;
};

// A strip of at least one unit square along y, at z = 1. The edges of each long side share a curve.
class NSquares : public Primitive {
 public:
  NSquares(const Tolerances& tolerances, int n) : Primitive(tolerances), m_n(std::max(n, 1)) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

  int getN() const { return m_n; }
  Edge getConnectingEdge(int i) { return m_edges[3 * i]; }  // across the strip at y = i
  Face getFace(int i) { return m_faces[i]; }
  bool getEdgeChain1(EdgeChain& chain) { return getRail(1, chain); }  // at x = 1
  bool getEdgeChain2(EdgeChain& chain) { return getRail(2, chain); }  // at x = 0

 private:
  bool getRail(int firstEdge, EdgeChain& chain) const;

  int m_n;
};

// Triangles without surfaces that all share the edge from the origin to (0, 0, 1).
class SharkFin : public Primitive {
 public:
  SharkFin(const Tolerances& tolerances, int numFins) : Primitive(tolerances), m_numFins(numFins) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  int m_numFins;
};

// A square at x = 0 and a sagging lid, hinged on the first edge.
class ClamShell : public Primitive {
 public:
  explicit ClamShell(const Tolerances& tolerances) : Primitive(tolerances) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  void addCurvature(Edge edge);
};

}  // namespace krModeling::CNetTopo
