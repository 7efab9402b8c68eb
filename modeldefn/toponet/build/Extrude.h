#pragma once

#include "modeldefn/toponet/build/Extend.h"

namespace krModeling::CNetTopo {

// Joins the entities by ruled walls to a copy that is moved by the vector. Faces keep their
// orientation, so a solid that results is not oriented yet (see ComputeManifold). Null, without a
// change, for a vector that isn't finite.
kr::Reference<ExtrudeAnnotation> extrude(Topology& topology, Expansion& expansion,
                                         const krLinear::Vector& direction,
                                         const Tolerances& tolerances);

// Recomputes the wall of one extruded edge. Without its edges it does nothing and all checks fail.
// It must not outlive the tolerances and the topology.
class EdgeExtrusionEditor {
 public:
  EdgeExtrusionEditor(const Tolerances& tolerances, Topology& topology)
      : m_tolerances(tolerances), m_topology(topology) {}

  void initialize(Edge input, Edge wall1, Edge wall2, Edge extruded, Face face) {
    m_wall = {input, wall1, wall2, extruded, face};
  }
  void initialize(Edge input, Face face) { m_wall.find(input, face); }
  bool isValid() const { return m_wall.isValid(); }

  void update(const krLinear::Vector& direction);  // the extruded edge, both sides and the face
  void updateExtrudeEdge(const krLinear::Vector& direction);
  void updateInputEdge(const krLinear::Vector& direction);  // the extruded one moved by the vector
  void updateWallEdge1();
  void updateWallEdge2();
  void updateFace();

  // Whether the vertices, sides and curve are those of an extrusion by the vector.
  bool checkV1(const krLinear::Vector& direction) const;
  bool checkV2(const krLinear::Vector& direction) const;
  bool checkW1(const krLinear::Vector& direction) const;
  bool checkW2(const krLinear::Vector& direction) const;
  bool checkE(const krLinear::Vector& direction) const;

  Topology& getTopo() const { return m_topology; }
  Edge getInputEdge() const { return m_wall.input; }
  Edge getWall1() const { return m_wall.atV1; }
  Edge getWall2() const { return m_wall.atV2; }
  Edge getExtrudedEdge() const { return m_wall.opposite; }
  Face getFace() const { return m_wall.face; }

 private:
  bool checkSide(Edge side, Vertex foot, const krLinear::Vector& direction) const;

  const Tolerances& m_tolerances;
  Topology& m_topology;
  Wall m_wall;
};

}  // namespace krModeling::CNetTopo
