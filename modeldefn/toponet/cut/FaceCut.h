#pragma once

#include "modeldefn/toponet/core/Topology.h"

// The one step that all ways of cutting a face end in.
namespace krModeling::CNetTopo {

// Both curves run from `from` to `to`, and either may be missing.
struct FaceCut {
  Vertex from, to;
  SplineRef curve, uv;
};

// Adds an edge between two vertices of the face, in space and on both its sides. Within one loop it
// parts off newFace, which gets the surface, the orientation and the holes that lie in it. Two
// loops it joins, and newFace is null. Where the boundary comes to a vertex more than once, as on a
// seam, the parameter curve tells which corner is meant; a cut back to the same vertex runs against
// its curve. Null, without a change, when a vertex isn't on the face or both mean the same corner.
Edge cutFace(Topology& topology, Face face, const FaceCut& cut, Face& newFace);

// Cuts the face along a curve that leads from a vertex through the face back to the same corner.
// The new face is what it encloses, with the holes there; the old one gets a hole that hangs on the
// vertex. That may also be one without edges, in the midst of the face. Null, without a change,
// when the curve isn't closed on the surface.
Edge cutLoop(Topology& topology, Face face, const FaceCut& cut, Face& newFace);

// The cut leads from a vertex of a loop around a pole of the surface to that pole, which gets a
// vertex. The new edge opens the loop, so that it no longer leads around. Null, without a change,
// when the vertex isn't on the loop.
Vertex openAtPole(Topology& topology, Loop loop, const FaceCut& cut);

// The shortest straight way between two vertices of the face in its parameter plane, or null.
SplineRef paramLineBetween(Face face, Vertex from, Vertex to);

// Whether its two first loops each lead once around a closed surface.
bool isBand(Face face);
// Joins these by an edge along the surface's seam.
void closeSeam(Topology& topology, Face band, double tolerance);

}  // namespace krModeling::CNetTopo
