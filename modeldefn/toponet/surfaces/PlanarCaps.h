#pragma once

#include "krLinear/Line.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Plane surfaces for faces whose boundary lies in a plane. They give the face its parameter curves
// too. A null handle, an edge without a curve or a failure of the kernel changes nothing.
namespace krModeling::CNetTopo {

// The square of the plane's parameters from -size to size. The first loop tells the orientation.
void setPlanarCapSurface(Topology& topology, Face face, const krLinear::ParamPlane& plane,
                         double size);
// A plane fitted to the first loop. The face keeps its reversed flag.
void setPlanarCapSurface(const Tolerances& tolerances, Topology& topology, Face face);

// Whether all boundary curves lie in one plane that they fix.
bool isFaceBoundaryPlanar(const Tolerances& tolerances, Face face, krLinear::Plane& plane);

// A square through the first point of the boundary that covers it.
void makePolygonFace(Topology& topology, const krLinear::Normal& normal, Face face);
// Makes a planar square where the boundary is planar, else calls setBoundarySurface.
void setCapSurface(const Tolerances& tolerances, Topology& topology, Face face);
// Moves the vertices of a face with one loop to a regular polygon; `start` stays.
void makePolygonFace(Topology& topology, Face face, const krLinear::Point& centre,
                     const krLinear::Normal& normal, Vertex start);

}  // namespace krModeling::CNetTopo
