#pragma once

#include "modeldefn/toponet/primitives/Primitive.h"

// Closed solids with plane faces. Normals point outwards unless said otherwise.
namespace krModeling::CNetTopo {

// a along u, b along v and c along u x v.
class Box : public Primitive {
 public:
  Box(const Tolerances& tolerances, const krLinear::Point& corner, const krLinear::Normal& u,
      const krLinear::Normal& v, double a, double b, double c)
      : Box(nullptr, tolerances, corner, u, v, a, b, c) {}
  Box(Topology* topology, const Tolerances& tolerances, const krLinear::Point& corner,
      const krLinear::Normal& u, const krLinear::Normal& v, double a, double b, double c);
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  krLinear::AffineMatrix m_fromUnitCube;
};

// A cube of side 1, along the axes.
class Cube : public Box {
 public:
  explicit Cube(const Tolerances& tolerances, const krLinear::Point& centre = {0.5, 0.5, 0.5})
      : Box(tolerances, centre - krLinear::Vector(0.5, 0.5, 0.5), krLinear::Normal::xAxis,
            krLinear::Normal::yAxis, 1, 1, 1) {}
};

// The half of the unit cube with x + y <= 1. Its normals point inwards.
class TriPrism : public Primitive {
 public:
  TriPrism(const Tolerances& tolerances, bool withGeometry)
      : Primitive(tolerances), m_withGeometry(withGeometry) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  bool m_withGeometry;
};

// Regular, with two of its vertices on the axis.
class Octahedron : public Primitive {
 public:
  Octahedron(const Tolerances& tolerances, double radius, const krLinear::Vector& axis,
             const krLinear::Point& centre)
      : Primitive(tolerances), m_axis(axis), m_centre(centre), m_radius(radius) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 protected:
  void createFacesTopology();
  static void faceLoopNormal(Face face, krLinear::Normal& normal);

 private:
  krLinear::Normal m_axis;
  krLinear::Point m_centre;
  double m_radius;
};

// An octahedron on the plane's axes whose faces are cut into quads `level` times, with all
// vertices on the sphere.
class Polyhedron : public Primitive {
 public:
  Polyhedron(const Tolerances& tolerances, double radius, int level);  // about the origin and z
  Polyhedron(Topology* topology, const Tolerances& tolerances, double radius, int level,
             const krLinear::ParamPlane& plane)
      : Primitive(tolerances, topology), m_radius(radius), m_level(level), m_plane(plane) {}
  void createVertices() override {}
  void createEdges() override {}
  void createFaces() override;  // makes everything

 private:
  double m_radius;
  int m_level;
  krLinear::ParamPlane m_plane;
};

}  // namespace krModeling::CNetTopo
