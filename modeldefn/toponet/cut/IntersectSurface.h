#pragma once

#include "krLinear/Line.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Divides faces along their sections with a plane, from edge to edge. Where sections meet inside,
// as at the height of a saddle, each piece between them becomes a face. A section that runs along
// an edge cuts nothing, and neither does one inside a face without edges, such as a Sphere without
// a seam. A face between two loops around a closed surface first gets an edge along the seam, and
// one that lacks parameter curves gets those. It must not outlive the topology and the tolerances.
// For models in metres NQ_tol_dist has to be a thousandth of its value.
//
// To keep one side of a solid, delete the faces on the other with a Deleter. The edges in the plane
// then have one coedge; poles have one too, but no curve. Each outline gets a face, with a loop for
// each hole, and that its surface by setPlanarCapSurface. Then call orientOutwards.
//
// Holes have to run against their outline, else the mesh is right and the volume is not. A loop of
// one closed edge runs with the edge's curve if it is given Edge::reversed().
class IntersectSurface {
 public:
  IntersectSurface(Topology& topology, const Tolerances& tolerances)
      : m_topology(topology), m_tolerances(tolerances) {}

  bool intersect(const krLinear::Plane& plane);  // all faces; the result is always false

 protected:
  bool intersectFace(Face face, const krLinear::Plane& plane);  // whether its surface is met

 private:
  Topology& m_topology;
  const Tolerances& m_tolerances;
};

}  // namespace krModeling::CNetTopo
