#pragma once

#include <span>

#include "krLinear/Line.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Surfaces made of a face's own boundary curves. The face gets the surface, parameter curves on its
// rim and the orientation that fits its loops. When that fails they return false, and, unless said
// otherwise, leave the face without a surface.
namespace krModeling::CNetTopo {

// A ruled surface between the face's two loops, each of one closed edge.
bool setRuledSurface(Topology& topology, Face face);
// A ruled surface between an edge of a four-sided face and the opposite one. A failure changes
// nothing.
bool setRuledSurface(Topology& topology, Face face, Edge edge);
// A Coons surface over the two to four chains of the first loop. A loop that is one chain has a
// side for each coedge. Three sides make a fan whose tip lies opposite the loop's first side: for a
// piece of a cone, begin the loop with its arc.
bool setBoundarySurface(Topology& topology, Face face);
// The profile turned about the axis. It is followed in the first loop by the path of its end, the
// turned profile and the path of its start. The tolerance is kept as far as `reach` from the axis,
// or as far as the profile goes. Surfaces of one reach agree also about the parameter of a path
// that they share, which the kernel asks of both sides of an edge.
bool setRevolvedSurface(Topology& topology, Edge profile, Face face, const krLinear::Line& axis,
                        double radians, const Tolerances& tolerances, double reach = 0);
double reachFrom(const krLinear::Line& axis, const SplineRef& profile);  // 0 without one
// A surface whose rim lies under a loop of four, from v = vmin at `first` on.
void setSurfaceOnRim(Topology& topology, Coedge first, const SurfaceRef& surface);

// For debugging: writes the curves to "trimmedBoundaryEdges.nq" in the working folder.
void writeTrimmedBoundaryEdges(std::span<const krNQ::NQSharedHandle<nq_spline>> curves);

}  // namespace krModeling::CNetTopo
