#pragma once

#include "modeldefn/toponet/core/Navigation.h"

// Boundaries in the parameter plane of a surface.
namespace krModeling::CNetTopo {

// New straight lines along the rim of the domain, each over the range of the parameter that rises.
SplineRef isoLineAtUMin(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtUMax(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtVMin(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtVMax(const krNQ::nqCompactSurface& surface);

// The curves of one boundary in their order. Null ones are passed over; gaps count as straight.
using ParamCurves = kr::vector<SplineRef>;

ParamCurves rimOf(const krNQ::nqCompactSurface& surface);  // counter-clockwise, from v = vmin on
ParamCurves collectParamCurves(Loop loop);
bool hasParamCurves(Face face);                                 // on all its coedges
bool signedParamArea(const ParamCurves& curves, double& area);  // positive counter-clockwise
// Whether a face with this outer boundary is reversed; false without curves.
bool computeFaceReversed(const ParamCurves& curves);

// A way on the surface that is no longer than this in space crosses a pole: the usual tolerance of
// modelling, and less on a surface so small that this would be a part of its shape.
double poleSizeOn(const krNQ::nqCompactSurface& surface);

// The way from one point to another, rounded to whole periods of the surface.
krLinear::Vector periodsBetween(const krLinear::Point2& from, const krLinear::Point2& to,
                                const krNQ::nqCompactSurface& surface);

// The step in (u, v) from the coedge's end to the next one's start where the loop passes a seam of
// the surface that is no edge. Zero elsewhere, also across a pole.
krLinear::Vector2 seamJumpAfter(Coedge coedge);
Coedge findSeamJump(Loop loop);  // the first coedge that has one after it, or null
// The loop's curves, moved by whole periods so that they meet. None is moved below the domain.
ParamCurves unrolledParamCurves(Loop loop);
bool leadsAroundSurface(Loop loop);  // then they don't close

Loop largestParamLoop(Face face);  // by the diagonal of its box; of equal ones the first

}  // namespace krModeling::CNetTopo
