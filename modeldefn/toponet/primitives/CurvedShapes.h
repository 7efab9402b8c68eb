#pragma once

#include <optional>

#include "modeldefn/toponet/primitives/Primitive.h"

// Shapes around an axis, whose length doesn't count. Normals point outwards.
namespace krModeling::CNetTopo {

// A cylinder of radius and height 1, on the origin. Its wall lies between two loops and has no
// seam.
class Cylinder : public Primitive {
 public:
  Cylinder(const Tolerances& tolerances, bool caps) : Primitive(tolerances), m_caps(caps) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  bool m_caps;
};

// A barrel of bands between circles, with two caps and without surfaces.
class CylinderWithRibs : public Primitive {
 public:
  CylinderWithRibs(const Tolerances& tolerances, int ribs)
      : Primitive(tolerances), m_numBands(std::max(ribs, 0) + 1) {}
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  int m_numBands;
};

// One face without loops.
class Torus : public Primitive {
 public:
  Torus(const Tolerances& tolerances, double ringRadius, double tubeRadius,
        const krLinear::Vector& axis, const krLinear::Point& centre)
      : Torus(nullptr, tolerances, ringRadius, tubeRadius, axis, centre) {}
  Torus(Topology* topology, const Tolerances& tolerances, double ringRadius, double tubeRadius,
        const krLinear::Vector& axis, const krLinear::Point& centre);
  void createVertices() override {}
  void createEdges() override {}
  void createFaces() override { addFace(m_surface); }

 private:
  SurfaceRef m_surface;
};

// A shape whose vertices and edges lie on the rim of one surface's parameter rectangle.
class SeamedShape : public Primitive {
 protected:
  enum Rim { kVMin, kUMax, kVMax, kUMin };  // counter-clockwise

  SeamedShape(Topology* topology, const Tolerances& tolerances, SurfaceRef surface)
      : Primitive(tolerances, topology), m_surface(std::move(surface)) {}

  void addCorner(Rim rim);            // where that side starts, going counter-clockwise
  SplineRef rimCurve(Rim rim) const;  // in the direction of its rising parameter
  // A face on the whole surface, whose coedges lie on these sides. Poles are left out.
  void addRimFace(const std::vector<Side>& loop, std::initializer_list<Rim> rims);
  // A plane face inside a circle edge.
  void addCap(Side circle, const krLinear::Point& centre, const krLinear::Vector& normal);

  SurfaceRef m_surface;  // null when the kernel failed
};

// One face, bounded by the two circles through its vertex.
class ClosedTorus : public SeamedShape {
 public:
  ClosedTorus(const Tolerances& tolerances, double ringRadius, double tubeRadius,
              const krLinear::Vector& axis, const krLinear::Point& centre);
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;
};

// One face, without loops or with a seam from pole to pole. The poles lie along z whatever the
// axis. The radius is 0.5 unless a point on the surface is given.
class Sphere : public SeamedShape {
 public:
  Sphere(const Tolerances& tolerances, const krLinear::Vector& axis, const krLinear::Point& centre,
         bool seam)
      : Sphere(nullptr, tolerances, axis, centre, seam) {}
  Sphere(Topology* topology, const Tolerances& tolerances, const krLinear::Vector& axis,
         const krLinear::Point& centre, bool seam);
  Sphere(Topology* topology, const Tolerances& tolerances, const krLinear::Point& onSurface,
         const krLinear::Point& centre, const krLinear::Vector& axis, bool seam);
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  bool m_seam;
};

// A wall with a seam, then the top and the bottom cap. The seam starts at the rim point if there is
// one. The wall is a cubic that lies up to 0.021 % of the radius too far in; a face that has an
// edge by nq_bs_carc_ang is exact when it is extruded.
class ClosedCylinder : public SeamedShape {
 public:
  ClosedCylinder(const Tolerances& tolerances, bool caps, const krLinear::Vector& axis,
                 const krLinear::Point& base, double radius, double height);
  ClosedCylinder(Topology* topology, const Tolerances& tolerances, bool caps,
                 const krLinear::Vector& axis, const krLinear::Point& base,
                 const krLinear::Point& rim, double height);
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  bool m_caps;
  krLinear::Normal m_axis;
  krLinear::Point m_base;
  double m_height;
  std::optional<krLinear::Point> m_rim;
};

// A wall with a seam from the rim to the apex, then the cap. Radius and height are 1 unless given.
class ClosedCone : public SeamedShape {
 public:
  ClosedCone(const Tolerances& tolerances, bool cap, const krLinear::Vector& axis,
             const krLinear::Point& base);
  ClosedCone(Topology* topology, const Tolerances& tolerances, bool cap,
             const krLinear::Vector& axis, const krLinear::Point& base, const krLinear::Point& rim,
             double height);
  void createVertices() override;
  void createEdges() override;
  void createFaces() override;

 private:
  bool m_cap;
  krLinear::Normal m_axis;
  krLinear::Point m_base;
};

}  // namespace krModeling::CNetTopo
