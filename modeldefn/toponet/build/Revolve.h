#pragma once

#include "modeldefn/toponet/build/Extend.h"

// Angles are in radians, right-handed about the axis, and count up to a full turn either way.
namespace krModeling::CNetTopo {

// Joins the entities by surfaces of revolution to a turned copy, or after a full turn to
// themselves. The path of a vertex on the axis is an edge without a curve. Null, without a change,
// for an axis without a direction.
kr::Reference<RevolveAnnotation> revolve(Topology& topology, Expansion& expansion,
                                         const krLinear::Line& axis, double angle,
                                         const Tolerances& tolerances);

// Recomputes the face that one edge has swept. The top arc is the path of the input's v1, the
// bottom arc that of its v2. Without its edges it does nothing and all checks fail. It must not
// outlive the tolerances and the topology.
class RevolvedEdgeEditor {
 public:
  // For walls that meet, `reach` is that of all their profiles; see setRevolvedSurface.
  RevolvedEdgeEditor(const Tolerances& tolerances, Topology& topology, double reach = 0)
      : m_tolerances(tolerances), m_topology(topology), m_reach(reach) {}

  static bool isClosed(double angle);  // exactly a full turn
  static double clamp(double angle);

  void initialize(Edge input, Face revolvedFace) { m_wall.find(input, revolvedFace); }

  void update(const krLinear::Line& axis, double angle);          // the input edge stays
  void updateReversed(const krLinear::Line& axis, double angle);  // the revolved edge stays
  // The steps of both updates. The arcs follow the surface.
  void setRevolvedEdge(const krLinear::Line& axis, double angle);
  void setInputEdge(const krLinear::Line& axis, double angle);
  void setSurface(const krLinear::Line& axis, double angle);
  void setTop(const krLinear::Line& axis, double angle);
  void setBottom(const krLinear::Line& axis, double angle);

  // Whether the vertices, curve and arcs are those of this revolution.
  bool checkV1(const krLinear::Line& axis, double angle) const;
  bool checkV2(const krLinear::Line& axis, double angle) const;
  bool checkE(const krLinear::Line& axis, double angle) const;
  bool checkTA(const krLinear::Line& axis, double angle) const;
  bool checkBA(const krLinear::Line& axis, double angle) const;

  Edge getInputEdge() const { return m_wall.input; }
  Edge getRevolvedEdge() const { return m_wall.opposite; }
  Edge getTopArc() const { return m_wall.atV1; }
  Edge getBottomArc() const { return m_wall.atV2; }
  Face getRevolvedFace() const { return m_wall.face; }
  Topology& getTopo() const { return m_topology; }

 private:
  void setFace(const krLinear::Line& axis, double angle);
  void setArc(Edge arc, Vertex start, const krLinear::Line& axis);
  bool checkArc(Edge arc, Vertex start, const krLinear::Line& axis, double angle) const;

  const Tolerances& m_tolerances;
  Topology& m_topology;
  double m_reach;
  Wall m_wall;
};

}  // namespace krModeling::CNetTopo
